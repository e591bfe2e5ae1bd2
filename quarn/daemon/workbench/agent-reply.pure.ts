import type { AgentToolUse } from '@/common/apps/agent-reply';
import { isRecord, parseJson, parseRecord, textOf } from '@/common/daemon/json.pure';

/** What an agent app said, found in whatever form its answer has. */

/** Puts together what an agent said and used, from the events of its session, one a line. New kinds change nothing. */
export function parseEveStream(body: string): { reply: string; activity: AgentToolUse[] } {
  let reply = '';
  const activity = new Map<string, AgentToolUse['status']>();
  for (const line of body.split('\n')) {
    // The last line of a stream that was cut is only half there.
    const event = parseRecord(line);
    if (event?.type === 'message.appended') reply += deltaOf(event);
    if (event?.type === 'actions.requested')
      for (const name of toolNamesFrom(event)) activity.set(name, activity.get(name) ?? 'running');
    if (event?.type === 'action.result') for (const name of toolNamesFrom(event)) activity.set(name, 'done');
  }
  return { reply: reply.trim(), activity: [...activity].map(([name, status]) => ({ name, status })) };
}

function deltaOf(event: unknown): string {
  if (!isRecord(event)) return '';
  return (
    textOf(event.delta) ?? textOf(event.text) ?? textOf(event.content) ?? deltaOf(event.message ?? event.part)
  );
}

function toolNamesFrom(event: Record<string, unknown>): string[] {
  const actions = event.actions ?? event.action;
  const named = (Array.isArray(actions) ? actions : [actions]).filter(isRecord);
  const names = [event.name, event.toolName, ...named.map((one) => textOf(one.name) ?? one.toolName)];
  return names.filter((name): name is string => textOf(name) !== undefined);
}

/** The reply in an answer that arrives whole: as events, as JSON of some form, or as plain text. */
export function extractReply(contentType: string, body: string): string | undefined {
  const text = body.trim();
  if (contentType.includes('text/event-stream') || /^data:/m.test(body)) return joinEvents(body);
  if (contentType.includes('application/json') || /^[[{]/.test(text)) return findText(parseJson(text));
  return text || undefined;
}

function joinEvents(body: string): string | undefined {
  const pieces = body.split('\n').flatMap((line) => {
    const [, payload = ''] = /^\s*data: ?(.*?)\r?$/.exec(line) ?? [];
    if (payload.trim() === '' || payload.trim() === '[DONE]') return [];
    return [findText(parseJson(payload)) ?? payload];
  });
  return pieces.join('').trim() || undefined;
}

const TEXT_FIELDS = ['text', 'reply', 'message', 'content', 'output', 'answer'];
const LIST_FIELDS = ['messages', 'choices', 'parts'];

/** The newest text in a value of a form that nobody has promised. */
function findText(value: unknown): string | undefined {
  if (typeof value === 'string') return value || undefined;
  if (!isRecord(value)) return undefined;
  for (const name of TEXT_FIELDS) {
    const field = value[name];
    const found = typeof field === 'string' ? (field.trim() ? field : undefined) : findText(field);
    if (found) return found;
  }
  for (const name of LIST_FIELDS) {
    const list = value[name];
    const found = Array.isArray(list) ? findText(list.at(-1)) : undefined;
    if (found) return found;
  }
  return undefined;
}
