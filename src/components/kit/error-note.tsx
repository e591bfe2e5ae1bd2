import { CircleAlert, RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from './cn';

/** What a service says that has no words for it: a bare number, or a page meant for a browser. */
const WORDLESS = /^\s*(?:Upstream \d+\s*$|The server refused this \(5\d\d\) without|<!doctype|<html)/i;
/** Goes on with an address and a code, which help whoever reads the log. */
const UNREACHABLE = /^Couldn't reach (?:Brimlet \(|the service)/;

/** A failure as it is shown: what doesn't speak to a person is told as what it means to them. */
export function failureInWords<T extends ReactNode>(reason: T): T | string {
  if (typeof reason !== 'string') return reason;
  const said = reason.replace(/^Internal daemon error: /, '');
  if (WORDLESS.test(said)) return 'Brimlet’s cloud can’t answer right now. Try again in a moment.';
  if (UNREACHABLE.test(said))
    return 'Brimlet’s cloud can’t be reached right now. Check your connection, then try again.';
  // Only the app itself can start it.
  if (said === 'Brimlet Code daemon not running.')
    return `${said} If it doesn’t come back, start Brimlet again.`;
  return reason;
}

/** Says what went wrong and, where trying again can help, offers that. */
export function ErrorNote({
  reason,
  onRetry,
  compact = false,
  className,
}: {
  reason: ReactNode;
  onRetry?: () => void;
  compact?: boolean;
  className?: string;
}) {
  if (compact) {
    return (
      <p role="alert" className={cn('flex items-start gap-1 text-2xs text-danger', className)}>
        <CircleAlert aria-hidden="true" className="mt-px size-3 shrink-0" />
        <span className="min-w-0">{failureInWords(reason)}</span>
      </p>
    );
  }
  return (
    <div
      role="alert"
      className={cn(
        'flex items-start gap-2.5 rounded-md border border-danger/35 bg-danger/7 px-3 py-2.5 text-sm',
        className,
      )}
    >
      <CircleAlert aria-hidden="true" className="mt-px size-4 shrink-0 text-danger" />
      <span className="min-w-0 flex-1 text-foreground">{failureInWords(reason)}</span>
      {onRetry ? (
        <button
          type="button"
          onClick={onRetry}
          className="-my-0.5 bm-focus inline-flex h-6 shrink-0 items-center gap-1 rounded-full bg-danger/12 px-2.5 font-medium text-danger text-xs hover:bg-danger/20"
        >
          <RotateCw aria-hidden="true" className="size-3" />
          Retry
        </button>
      ) : null}
    </div>
  );
}
