/*
 * Draws what a step gave back in a framed box that scrolls, with a button that copies the same
 * text.
 */
import { CopyButton, cn } from '@/src/components/kit';
import type { StepResults } from './step-results.pure';

/**
 * An empty `body` still draws the heading and the button, so leaving the block out is up to the
 * caller. `isJson` changes only the typeface and size.
 */
export const StepResultsBlock = ({ body, isJson, glass = false }: StepResults & { glass?: boolean }) => (
  <section
    aria-label="Results"
    data-theme={glass ? 'dark' : undefined}
    className={cn('rounded-md border', glass ? 'bg-white/8' : 'bg-sunken')}
  >
    <header className="flex items-center justify-between border-b py-0.5 pr-1 pl-3">
      <h3 className="font-medium text-2xs text-faint uppercase tracking-wider">Results</h3>
      <CopyButton text={body} />
    </header>
    <pre
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls has to scroll by keyboard too
      tabIndex={0}
      className={cn(
        'bm-focus max-h-72 overflow-auto whitespace-pre-wrap break-words px-3 py-2',
        isJson ? 'font-mono text-2xs' : 'font-sans text-xs',
      )}
    >
      {body}
    </pre>
  </section>
);
