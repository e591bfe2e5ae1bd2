import { isRecord, parseExactly } from '@/common/daemon/json.pure';
import type { WorkflowParameters } from '@/src/components/workflow/workflow-daemon-client';

/** Between the parameters of a node and what their fields show. */

/** A copy with one value set; `undefined` takes it away. */
export function withValue(record: WorkflowParameters, key: string, value: unknown): WorkflowParameters {
  const next = { ...record, [key]: value };
  if (value === undefined) delete next[key];
  return next;
}

export function shownText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/** JSON as its value, so that texts in it can't change what it means; anything else, such as a reference, as typed. */
export function readJsonField(text: string): unknown {
  return text.trim() ? (parseExactly(text) ?? text) : undefined;
}

export interface Header {
  name: string;
  value: string;
}

export const headerRows = (headers: unknown): Header[] =>
  isRecord(headers)
    ? Object.entries(headers).map(([name, value]) => ({ name, value: shownText(value) }))
    : [];

/** Of two headers with one name the later counts. One that has no name yet is only shown. */
export const headersOf = (rows: readonly Header[]): Record<string, string> =>
  Object.fromEntries(rows.flatMap(({ name, value }) => (name.trim() ? [[name.trim(), value]] : [])));

export const hasDouble = (names: readonly string[]) => {
  const named = names.map((name) => name.trim()).filter(Boolean);
  return new Set(named).size < named.length;
};

/** "output_0", "output_1": the first that no rule leads to yet. */
export function freeRuleOutput(rules: readonly WorkflowParameters[]): string {
  const taken = new Set(rules.map(({ output }) => output));
  let number = rules.length;
  while (taken.has(`output_${number}`)) number++;
  return `output_${number}`;
}
