import { isRecord, parseJson } from '@/common/daemon/json.pure';

/** The fields of a request, as rows to edit and as the JSON text in which they are stored. */

export interface SchemaField {
  name: string;
  type: string;
  required: boolean;
  description: string;
  /** What was written by hand and has no place in a row, such as the fields of an object. */
  more?: Record<string, unknown>;
}

/** Null when it can't be read. */
export function readSchema(text: string): SchemaField[] | null {
  if (!text.trim()) return [];
  const value = parseJson(text);
  if (value === undefined || value === null) return null;
  if (!isRecord(value)) return [];
  return Object.entries(value).map(([name, entry]) => {
    const { type, required, description, ...more } = isRecord(entry) ? entry : {};
    return {
      name,
      type: typeof type === 'string' ? type : 'string',
      required: Boolean(required),
      description: typeof description === 'string' ? description : '',
      more,
    };
  });
}

export function writeSchema(fields: readonly SchemaField[]): string {
  const entries = fields.flatMap(({ name, more, ...field }) =>
    name.trim() ? [[name.trim(), { ...field, ...more }] as const] : [],
  );
  return JSON.stringify(Object.fromEntries(entries), null, 2);
}

/** "field_1": the first name that none of them has. */
export function newField(fields: readonly SchemaField[]): SchemaField {
  const taken = new Set(fields.map(({ name }) => name));
  let number = fields.length + 1;
  while (taken.has(`field_${number}`)) number++;
  return { name: `field_${number}`, type: 'string', required: false, description: '' };
}
