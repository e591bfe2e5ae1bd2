import { isRecord, parseExactly } from '@/common/daemon/json.pure';
import { toNumberText } from '@/common/text/number-text.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { inWords, textForm } from './cell-format.pure';

/** One field of the editor that every kind of business record shares. */
export interface FieldSpec {
  key: string;
  /** Made from the key when left out. */
  label?: string;
  type?: 'text' | 'email' | 'number' | 'currency' | 'textarea' | 'select' | 'boolean' | 'date' | 'datetime';
  options?: readonly { value: string; label: string }[];
  placeholder?: string;
  hint?: string | ((values: Values) => string);
  /** For a "number": what people may write behind it, such as "%". */
  unit?: (values: Values) => string;
  /** Why it can't hold what stands there. */
  problem?: (values: Values) => string | null;
  /** Nothing can be saved without it. Of a "select", one of the options holds always. */
  required?: boolean;
  /** Takes a line of its own. */
  wide?: boolean;
  /** Only when an existing record is edited. */
  hideOnCreate?: boolean;
}

export type BusinessRecord = Record<string, unknown>;
export type Values = Readonly<Record<string, string>>;

/** Whether somebody has to write something into it first. */
export const needsText = ({ required, type }: FieldSpec) => required === true && type !== 'select';

export const fieldLabel = ({ key, label }: FieldSpec) => label ?? inWords(key);

export const shownFields = (fields: readonly FieldSpec[], existing: BusinessRecord | null) =>
  existing ? fields : fields.filter(({ hideOnCreate }) => !hideOnCreate);

export const initialRecordValues = (fields: readonly FieldSpec[], existing: BusinessRecord | null): Values =>
  Object.fromEntries(fields.map(({ key }) => [key, textForm(existing?.[key])]));

/** The number as it is sent; null for what is none. */
function numberIn({ key, unit }: FieldSpec, values: Values): string | null {
  const typed = (values[key] ?? '').trim();
  const sign = unit?.(values) ?? '';
  return toNumberText(typed.endsWith(sign) ? typed.slice(0, typed.length - sign.length) : typed);
}

/** Why a form can't be sent as it stands. What is stored may stay, whatever it is. */
export function valuesProblem(
  fields: readonly FieldSpec[],
  values: Values,
  existing: BusinessRecord | null,
): string | null {
  const stored = initialRecordValues(fields, existing);
  const missing = fields.find(
    (field) => needsText(field) && !values[field.key]?.trim() && (!existing || stored[field.key]),
  );
  if (missing) return `${fieldLabel(missing)} is required.`;
  const wrong = fields.find((field) => {
    const { key, type } = field;
    const value = values[key] ?? '';
    if (type !== 'number' || !value.trim() || value === stored[key]) return false;
    return numberIn(field, values) === null;
  });
  if (wrong) return `“${values[wrong.key]}” is no number. Write it like 1000 or 12.5.`;
  const stays = ({ key, problem }: FieldSpec) => values[key] === stored[key] && problem?.(stored);
  return fields.map((field) => (stays(field) ? null : field.problem?.(values))).find(Boolean) ?? null;
}

/** What is sent: of a new record all that was filled in, of an existing one all that changed. */
export function recordBody(
  fields: readonly FieldSpec[],
  values: Values,
  existing: BusinessRecord | null,
): BusinessRecord {
  const body: BusinessRecord = {};
  for (const field of fields) {
    const { key, type } = field;
    const value = values[key] ?? '';
    if (type === 'boolean') {
      const on = value === 'true';
      if (!existing || on !== (existing[key] === true)) body[key] = on;
    } else if (value !== textForm(existing?.[key]))
      body[key] = type === 'number' ? (numberIn(field, values) ?? value.trim()) : value;
  }
  return body;
}

const EXAMPLE = 'e.g. {"text": "Hello world"}.';

const refuse = (message: string) => ({ ok: false as const, error: { message } });

/**
 * The content of a page is an object that people edit as JSON: this sends it as one, or says why it can't. Left blank,
 * what is stored stays.
 */
export async function withJsonBody<Reply>(
  record: BusinessRecord,
  submit: (record: BusinessRecord) => Promise<Reply>,
): Promise<Reply | ReturnType<typeof refuse>> {
  if (!('body' in record)) return submit(record);
  const { body: typed, ...rest } = record;
  if (typeof typed !== 'string' || !typed.trim()) return submit(rest);
  const body = parseExactly(typed);
  if (body === undefined) return refuse(`Body must be valid JSON, ${EXAMPLE}`);
  if (!isRecord(body)) return refuse(`Body must be a JSON object, ${EXAMPLE}`);
  return submit({ ...rest, body });
}

/** An ISO time as a date-and-time field shows it, in the user's own zone; and back. */
export function toLocalTime(iso: string): string {
  const time = new Date(readTime(iso));
  if (Number.isNaN(time.getTime())) return '';
  // Part by part: a year that is still being typed lies in times when zones differed by seconds too.
  const two = (part: number) => String(part).padStart(2, '0');
  const day = [String(time.getFullYear()).padStart(4, '0'), two(time.getMonth() + 1), two(time.getDate())];
  return `${day.join('-')}T${two(time.getHours())}:${two(time.getMinutes())}`;
}

export function fromLocalTime(local: string): string {
  // A digit too many stays until it is taken back.
  const readable = local.replace(/^\d{5,}/, (year) => `+${year.padStart(6, '0')}`);
  return readable && new Date(readable).toISOString();
}
