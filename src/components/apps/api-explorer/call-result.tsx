/*
 * Shows the outcome of one call: a spinner until there is a result, then headline, notes, advice
 * and body. The words and the tone come from the helpers for API calls, and this component only
 * lays them out. It holds no state.
 */
import type { ApiCallResult } from '@/common/apps/api-calls';
import { durationLabel } from '@/common/text/duration.pure';
import {
  callAdvice,
  callHeadline,
  callTone,
  contentTypeOf,
  formatBody,
} from '@/src/components/apps/api-call.pure';
import { Mono, PanelCaption, Spinner, StatusDot } from '@/src/components/kit';

/**
 * From the tone of a call to the status the dot knows. Each tone needs an entry, or the lookup
 * below no longer type-checks.
 */
const DOT = { idle: 'idle', failed: 'failed', attention: 'waiting', passed: 'success' } as const;

/** How a call went, and what came back. */
export function CallResult({ result }: { result: ApiCallResult | null }) {
  // Null means that a call is under way, not that none was sent.
  if (!result) return <Spinner label="Waiting for its answer…" />;
  const { durationMs, url, headers, truncated, notes = [] } = result;
  // A JSON object that was cut short doesn't parse, so it appears as it came.
  const body = formatBody(result.body, contentTypeOf(headers));
  // May be null; the list below then skips it.
  const advice = callAdvice(result);
  return (
    <section aria-label="Answer" className="space-y-2 rounded-lg border bg-surface p-3">
      <p role="status" className="flex items-center gap-2">
        <StatusDot status={DOT[callTone(result)]} />
        <span className="min-w-0 flex-1 font-medium text-sm">{callHeadline(result)}</span>
        {durationMs > 0 ? (
          <span className="shrink-0 text-muted-foreground text-xs tabular-nums">
            {durationLabel(durationMs)}
          </span>
        ) : null}
      </p>
      {[...notes, advice].map((text) =>
        text ? (
          <p key={text} className="text-muted-foreground text-sm">
            {text}
          </p>
        ) : null,
      )}
      {body ? (
        <pre
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
          tabIndex={0}
          className="bm-focus max-h-72 overflow-auto rounded-md bg-muted p-3 font-mono text-xs"
        >
          {body}
        </pre>
      ) : null}
      {truncated ? <PanelCaption>The answer goes on. This is its beginning.</PanelCaption> : null}
      <Mono className="block truncate text-2xs text-faint" title={url}>
        {url}
      </Mono>
    </section>
  );
}
