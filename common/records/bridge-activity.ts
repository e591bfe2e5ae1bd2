import {
  AnyRow,
  anything,
  count,
  optional,
  optionalText,
  type Read,
  record,
  textOr,
  withDefault,
  wordOf,
} from './schema';

/** One thing that an agent of the cloud did on this computer, or wanted to, as the activity log keeps it. */
export const BridgeActivityEntry = record({
  /** The cloud's id of its command. */
  id: anything(),
  /** Milliseconds since the epoch, when handling began. */
  timestamp: count(),
  capability: textOr(''),
  method: textOr(''),
  params: withDefault(AnyRow, {}),
  result: wordOf('error', 'success', 'denied'),
  error: optionalText(),
  executionTimeMs: optional(count()),
  /** Only when the user was asked. */
  approvalAction: optional(wordOf('denied', 'allowed_once', 'allowed_always')),
});

export type BridgeActivityEntry = Read<typeof BridgeActivityEntry>;
