/*
 * Lays out the finished result of a change's checks as a headline, a list of checks with their
 * output, and a closing note. It keeps no state and judges nothing itself: every mark follows the
 * `ok` of its check. An empty list, an empty output or a missing note leaves out its own element.
 */
import { Check, X } from 'lucide-react';
import type { VerifyView } from '@/common/apps/verify-result';
import { cn } from '@/src/components/kit';

/** What the checks of a change found. */
export function VerifyResultView({ view }: { view: VerifyView }) {
  // These icons carry labels, because a check's name alone doesn't tell a screen reader whether it
  // passed. Passed names are greyed so that failed ones stand out.
  return (
    <div className="space-y-1.5">
      <p>{view.headline}</p>
      {view.checks.length > 0 ? (
        <ul className="space-y-1">
          {view.checks.map(({ name, ok, output }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two checks may share a name
            <li key={index}>
              <span className="flex items-center gap-1.5">
                {ok ? (
                  <Check role="img" aria-label="passed" className="size-3.5 text-success" />
                ) : (
                  <X role="img" aria-label="failed" className="size-3.5 text-warning" />
                )}
                <span className={cn(ok && 'text-muted-foreground')}>{name}</span>
              </span>
              {output ? (
                <pre className="mt-1 ml-5 max-h-52 overflow-auto whitespace-pre-wrap break-words rounded-md bg-sunken px-2.5 py-1.5 font-mono text-muted-foreground text-xs">
                  {output}
                </pre>
              ) : null}
            </li>
          ))}
        </ul>
      ) : null}
      {view.note ? <p className="text-muted-foreground">{view.note}</p> : null}
    </div>
  );
}
