import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AgentAdapter, ParsedEvent } from './adapter-types';

/** How long lines may be worked off before everything else gets its turn. */
const SLICE_MS = 3;
/** A longer line would take too long to parse; the tools' own limits lie far below. */
const MAX_LINE_CHARS = 2_000_000;

/**
 * Calls `onLine` with every line of a child's output, in order, and waits for it. An agent can print a
 * hundred thousand lines at once, so the event loop is given back every few milliseconds, and the child
 * waits in its turn.
 */
export async function eachLine(
  stream: Readable,
  onLine: (line: string) => void | Promise<void>,
): Promise<void> {
  const decoder = new StringDecoder('utf8');
  let since = performance.now();
  let rest = '';
  let tooLong = false;
  for await (const chunk of stream) {
    const text: string = rest + (typeof chunk === 'string' ? chunk : decoder.write(chunk));
    let start = 0;
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      const line = tooLong ? '' : text.slice(start, end).trim();
      start = end + 1;
      tooLong = false;
      const working = line === '' ? undefined : onLine(line);
      if (working) await working;
      if (performance.now() - since > SLICE_MS) {
        await nextTurn();
        since = performance.now();
      }
    }
    rest = text.slice(start);
    if (rest.length > MAX_LINE_CHARS) {
      rest = '';
      tooLong = true;
    }
  }
  const last = tooLong ? '' : (rest + decoder.end()).trim();
  if (last !== '') await onLine(last);
}

/** Reads a tool's events. What it says in pieces comes as one text, together with what it does next. */
export function eventReader({ parseEvent, speaksInPieces }: Speaking) {
  let said = '';
  const take = () => {
    const assistantText = said;
    said = '';
    return assistantText ? { assistantText } : {};
  };
  return {
    read(value: unknown): ParsedEvent {
      const event = parseEvent(value);
      if (!speaksInPieces) return event;
      const { assistantText = '', ...rest } = event;
      said += assistantText;
      return rest.toolCall || rest.done || rest.errorText ? { ...take(), ...rest } : rest;
    },
    /** What was said last, when nothing follows any more. */
    end: (): ParsedEvent => take(),
  };
}

type Speaking = Pick<AgentAdapter, 'parseEvent' | 'speaksInPieces'>;

/** The same for a tool that prints JSON: every event with the value it came from. Other lines are skipped. */
export async function eachEvent(
  stream: Readable,
  adapter: Speaking,
  onEvent: (event: ParsedEvent, value?: unknown) => void | Promise<void>,
): Promise<void> {
  const events = eventReader(adapter);
  await eachLine(stream, (line) => {
    let value: unknown;
    try {
      value = JSON.parse(line);
    } catch {
      return;
    }
    return onEvent(events.read(value), value);
  });
  const last = events.end();
  if (last.assistantText) await onEvent(last);
}
