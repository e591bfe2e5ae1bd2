import type { AnswerDiff, Replay } from '@/common/apps/agent-reply';
import { firstText, isRecord, parseExactly, parseRecord } from '@/common/daemon/json.pure';
import { channelRoute } from './eve-contract';

/**
 * Messages as a messaging service would send them, so that an owner sees how their agent answers before any customer does.
 * Only forms that are public and stable: a made-up one would pass where the first real message breaks.
 */
export interface SimulatedMessage {
  channelId: string;
  route: string;
  body: string;
  headers: Record<string, string>;
  /** What is not real about it. */
  caveats: string[];
}

/** Every time comes from here and the message's number, never from the clock: the same message is the same bytes. */
const FIXED_TIMESTAMP = 1_760_000_000_000;
const secondsAt = (seq: number) => Math.floor((FIXED_TIMESTAMP + seq) / 1000);
const padded = (seq: number, digits: number) => String(seq).padStart(digits, '0');

type Builder = (text: string, seq: number) => { body: object; caveats: string[] };

const BUILDERS: Readonly<Record<string, Builder>> = {
  line: (text, seq) => ({
    body: {
      destination: `Ubrimlet${padded(0, 25)}`,
      events: [
        {
          type: 'message',
          mode: 'active',
          timestamp: FIXED_TIMESTAMP + seq,
          source: { type: 'user', userId: 'Utestcustomer0000000000000000000' },
          webhookEventId: `01SIMULATED${padded(seq, 10)}`,
          deliveryContext: { isRedelivery: false },
          replyToken: padded(0, 32),
          message: { id: String(1_000_000_000_000 + seq), type: 'text', text },
        },
      ],
    },
    caveats: [
      'The request is not signed, so a handler that checks the LINE signature will reject it — which is correct, and worth knowing.',
      'The reply token is not real, so the agent cannot actually send a message back. What you see is what it tried to say.',
    ],
  }),
  eve: (text) => ({
    body: { message: text },
    caveats: ["This is Brimlet's own test channel, not a place your customers are."],
  }),
  slack: (text, seq) => ({
    body: {
      type: 'event_callback',
      team_id: 'T0SIMULATED',
      api_app_id: 'A0SIMULATED',
      event_id: `Ev0SIM${padded(seq, 6)}`,
      event_time: secondsAt(seq),
      event: {
        type: 'message',
        channel: 'C0SIMULATED',
        user: 'U0TESTCUSTOMER',
        text,
        ts: `${secondsAt(seq)}.000100`,
        channel_type: 'im',
      },
    },
    caveats: [
      'The request carries no Slack signature, so a handler that verifies one will reject it.',
      'The channel id is not a real Slack channel, so a reply goes nowhere.',
    ],
  }),
  telegram: (text, seq) => ({
    body: {
      update_id: 100_000 + seq,
      message: {
        message_id: seq + 1,
        from: { id: 555_000_111, is_bot: false, first_name: 'Test', language_code: 'en' },
        chat: { id: 555_000_111, first_name: 'Test', type: 'private' },
        date: secondsAt(seq),
        text,
      },
    },
    caveats: [
      'The chat id is not a real conversation, so any message the agent sends back will not arrive anywhere.',
    ],
  }),
};

export const simulatableChannels = () => Object.keys(BUILDERS);

const canSimulate = (channelId: string) => Object.hasOwn(BUILDERS, channelId.toLowerCase());

export const unsupportedReason = (channelId: string) =>
  `We cannot make a realistic ${channelId} message yet, so we will not pretend to. Testing this one needs a real message from ${channelId}. Everything else about the agent can be checked here.`;

export function buildMessage(channelId: string, text: string, seq = 0): SimulatedMessage | null {
  if (!canSimulate(channelId)) return null;
  const id = channelId.toLowerCase();
  const { body, caveats } = BUILDERS[id]!(text, seq);
  return {
    channelId: id,
    route: channelRoute(id),
    body: JSON.stringify(body),
    // Lets a handler tell a test from a customer.
    headers: { 'Content-Type': 'application/json', 'X-Brimlet-Simulated': '1' },
    caveats,
  };
}

/** Where an app keeps messages that are worth sending again, such as one that broke it. */
export const REPLAYS_DIR = 'agent/replays';

/** A text goes out byte for byte; anything else is JSON that people can read in the file. */
const textForm = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

export function readReplay(id: string, text: string | undefined): Replay | null {
  const file = parseRecord(text ?? '');
  const channelId = firstText(file?.channelId)?.toLowerCase();
  if (!file || !channelId) return null;
  const headers = Object.entries(isRecord(file.headers) ? file.headers : {}).filter(
    (header): header is [string, string] => typeof header[1] === 'string' && isHeader(header[0], header[1]),
  );
  return {
    id,
    channelId,
    note: firstText(file.note) ?? null,
    body: textForm(file.body ?? {}),
    headers: withHeaders({ 'Content-Type': 'application/json' }, headers),
  };
}

/** They belong to the connection that a message came with, and each connection has its own. */
const OF_THE_CONNECTION =
  /^(connection|content-length|expect|host|keep-alive|te|trailer|transfer-encoding|upgrade)$/i;

/** One that can't be sent would keep the whole message back. */
function isHeader(name: string, value: string): boolean {
  if (OF_THE_CONNECTION.test(name)) return false;
  try {
    new Headers({ [name]: value });
    return !/[\r\n]/.test(value);
  } catch {
    return false;
  }
}

/** However a file writes a header's name, it takes the place of ours. */
function withHeaders(own: Record<string, string>, more: [string, string][]): Record<string, string> {
  const names = new Set(more.map(([name]) => name.toLowerCase()));
  const kept = Object.entries(own).filter(([name]) => !names.has(name.toLowerCase()));
  return Object.fromEntries([...kept, ...more]);
}

/** The answer that a replay's file expects. */
export function expectedOf(text: string): string | null {
  const { expected } = parseRecord(text) ?? {};
  return expected === undefined ? null : textForm(expected);
}

/** Compares what two answers say, whatever their spacing and the order of their keys. */
export function diffAnswer(expected: string | null | undefined, actual: string): AnswerDiff | null {
  if (expected === null || expected === undefined) return null;
  const [before, now] = [normalized(expected), normalized(actual)];
  return { changed: before !== now, expected: before, actual: now };
}

function normalized(text: string): string {
  const value = parseExactly(text);
  return value === undefined ? text.trim() : JSON.stringify(value, sortKeys);
}

const sortKeys = (_key: string, value: unknown) =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1)))
    : value;
