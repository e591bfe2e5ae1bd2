import { isRecord } from '@/common/daemon/json.pure';

/** What somebody answered to a card that a cloud agent showed. */
export interface GenUIState {
  action_type: string;
  action_data: Record<string, unknown>;
  /** ISO time. */
  acted_at: string;
}

/** What stands where a secret was. */
const HIDDEN = '••••••';

/**
 * An answer with each secret in it replaced. The agent that waits gets the secrets themselves; whatever is kept or
 * shown has been through here.
 */
export function replaceSecrets(
  { genui_type, genui_data }: { genui_type?: unknown; genui_data?: unknown },
  answer: Record<string, unknown>,
  replace: (name: string, value: string) => string = () => HIDDEN,
): Record<string, unknown> {
  const card = isRecord(genui_data) ? genui_data : {};
  const hidden = (values: Record<string, unknown>, key: string, name = key) => {
    const value = Object.hasOwn(values, key) ? values[key] : undefined;
    return typeof value === 'string' && value ? { ...values, [key]: replace(name, value) } : values;
  };
  if (genui_type === 'secret_input') return hidden(answer, 'secret_value', String(card.key_name || 'secret'));
  if (genui_type !== 'form' || !isRecord(answer.form_data) || !Array.isArray(card.fields)) return answer;
  const form_data = card.fields
    .filter(isRecord)
    .filter(({ type }) => type === 'password')
    .reduce((values, field) => hidden(values, String(field.name)), answer.form_data);
  return { ...answer, form_data };
}
