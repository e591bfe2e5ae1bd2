import { isRecord } from '@/common/daemon/json.pure';
import { emailProblem } from '@/common/text/email-address.pure';
import {
  cardAnything,
  cardFlag,
  cardMaybe,
  cardNumber,
  cardRecord,
  cardRecords,
  cardText,
} from './card-data.pure';

/** Which fields of a form show, and whether their values can be sent. */

export const readFormFields = cardRecords({
  name: cardText,
  type: cardText,
  label: cardText,
  placeholder: cardText,
  required: cardFlag,
  default_value: cardAnything,
  disabled: cardFlag,
  helper_text: cardText,
  rows: cardNumber,
  options: cardRecords({ value: cardText, label: cardText, disabled: cardFlag }, 'value', 'label'),
  min: cardNumber,
  max: cardNumber,
  step: cardNumber,
  conditions: cardRecords({ field: cardText, operator: cardText, value: cardAnything }),
  validation: cardMaybe(
    cardRecord({
      pattern: cardText,
      custom_message: cardText,
      min_length: cardNumber,
      max_length: cardNumber,
    }),
  ),
});
export type FormField = ReturnType<typeof readFormFields>[number];

export type FormValues = Readonly<Record<string, unknown>>;

const valueAt = (values: FormValues, name: string) =>
  Object.hasOwn(values, name) ? values[name] : undefined;

/** The ends of a slider. */
export const sliderRange = ({ min = 0, max = 100 }: Pick<FormField, 'min' | 'max'>) => ({ min, max });

/** Where a slider rests: at its default, which may have been written as a text, or lie beyond its ends. */
function restOf(field: FormField): number {
  const { min, max } = sliderRange(field);
  const wanted = Number(field.default_value ?? min);
  return Number.isNaN(wanted) ? min : Math.max(min, Math.min(max, wanted));
}

/** What a field stands at before anybody touches it: what one sees there, however its default was written. */
function startOf(field: FormField): unknown {
  const { type, default_value: given, options } = field;
  if (type === 'slider') return restOf(field);
  if (given === undefined || given === null) return undefined;
  const offered = [given]
    .flat()
    .map(cardText)
    .filter((value) => options.some((option) => option.value === value));
  switch (type) {
    case 'checkbox':
    case 'toggle':
      return String(given) === 'true';
    case 'multi_select':
      return offered;
    case 'select':
    case 'radio':
      return offered[0];
    case 'number': {
      const number = Number.parseFloat(cardText(given));
      return Number.isNaN(number) ? undefined : number;
    }
  }
  return given;
}

/** What a form starts with. Secrets that were sent before don't come back. */
export function initialFormValues(fields: readonly FormField[], sent?: unknown): FormValues {
  const given = isRecord(sent) ? sent : {};
  const secrets = new Set(fields.filter(({ type }) => type === 'password').map(({ name }) => name));
  return Object.fromEntries<unknown>([
    ...fields.flatMap((field) => {
      const value = startOf(field);
      return value === undefined ? [] : [[field.name, value] as const];
    }),
    ...Object.entries(given).filter(([name]) => !secrets.has(name)),
  ]);
}

export const isShown = ({ conditions }: FormField, values: FormValues): boolean =>
  conditions.every(({ field, operator, value: wanted }) => {
    const value = valueAt(values, field);
    switch (operator) {
      case 'equals':
        return same(value, wanted);
      case 'not_equals':
        return !same(value, wanted);
      case 'contains':
        return typeof value === 'string' && value.includes(String(wanted));
      case 'not_empty':
        return value !== undefined && value !== null && value !== '';
    }
    return true;
  });

const same = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

/** Whether a text fits a pattern; fails where the pattern is no use. */
export type PatternTest = (pattern: string, text: string) => Promise<boolean>;

/** Why a text doesn't fit an agent's pattern; empty when it does, or when there is none. */
export async function patternProblem(
  test: PatternTest,
  pattern: string | undefined,
  value: string,
  message?: string,
): Promise<string> {
  if (!pattern) return '';
  return test(pattern, value).then(
    (fits) => (fits ? '' : message || 'Invalid format'),
    () => 'The agent’s rule for this field can’t be used. Cancel, and tell the agent.',
  );
}

async function problemOf({ type, required, validation }: FormField, value: unknown, test: PatternTest) {
  const { pattern, custom_message: message, min_length: least, max_length: most } = validation ?? {};
  const missing = value === undefined || value === null || value === '';
  const problem = required && missing ? message || 'Required' : '';
  if (typeof value !== 'string') return problem;
  if (most && value.length > most) return `Maximum ${most} characters`;
  if (least && value.length < least) return `Minimum ${least} characters`;
  const wrong = type === 'email' && value.trim() ? emailProblem(value) : null;
  return (await patternProblem(test, pattern, value, message)) || wrong || problem;
}

/** What is wrong with the fields on show, by their names. */
export async function formProblems(
  fields: readonly FormField[],
  values: FormValues,
  test: PatternTest,
): Promise<Record<string, string>> {
  const shown = fields.filter((field) => isShown(field, values));
  const problems = await Promise.all(
    shown.map(
      async (field) => [field.name, await problemOf(field, valueAt(values, field.name), test)] as const,
    ),
  );
  return Object.fromEntries(problems.filter(([, problem]) => problem));
}

/** An answer as the summary writes it; undefined where there is none. */
export function summaryOf({ name, type }: FormField, sent: FormValues): string | undefined {
  const value = valueAt(sent, name);
  if (value === undefined || value === null) return undefined;
  if (type === 'password') return '••••••';
  if (Array.isArray(value)) return value.join(', ');
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
