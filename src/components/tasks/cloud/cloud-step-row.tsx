'use client';

import { ChevronRight, CircleCheck, CircleX, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import type { TaskStep } from '@/src/actions/task-records';
import { cn, Spinner } from '@/src/components/kit';

const ICONS: Readonly<Record<string, [LucideIcon, string]>> = {
  completed: [CircleCheck, 'text-success'],
  failed: [CircleX, 'text-danger'],
};

/** What a step gave back, as text; tools often wrap it, and store it as text of JSON. */
export function stepResultText(results: unknown, depth = 0): string {
  if (results === null || results === undefined) return '';
  if (typeof results === 'string') {
    const text = results.trim();
    if (depth < 6 && (/^\{[\s\S]*\}$/.test(text) || /^\[[\s\S]*\]$/.test(text))) {
      try {
        return stepResultText(JSON.parse(text), depth + 1);
      } catch {
        return text;
      }
    }
    return text;
  }
  if (typeof results !== 'object') return String(results);
  const [only, ...others] = Object.entries(results);
  if (!only) return '';
  if (others.length === 0 && depth < 6 && ['result', 'results', 'output'].includes(only[0])) {
    return stepResultText(only[1], depth + 1);
  }
  return JSON.stringify(results, null, 2);
}

/** One step of a cloud task; what it gave back, or why it failed, is one press away. */
export function AiAgentTaskChatStep({ step }: { step: TaskStep }) {
  const [open, setOpen] = useState(false);
  const { name, description, status, error_message: reason } = step;
  const results = reason || stepResultText(step.results);
  const [Icon, tone] = ICONS[status] ?? [];
  const row = (
    <>
      {status === 'in_progress' ? (
        <Spinner className="mt-0.5 [&_svg]:size-4" />
      ) : Icon ? (
        <Icon aria-hidden="true" className={cn('mt-0.5 size-4 shrink-0', tone)} />
      ) : (
        <span aria-hidden="true" className="m-1 mt-1.5 size-2 shrink-0 rounded-full border border-input" />
      )}
      <span className="min-w-0 flex-1">
        <span className="block">{name}</span>
        {description && description !== name ? (
          <span className="line-clamp-2 block text-muted-foreground text-xs">{description}</span>
        ) : null}
      </span>
    </>
  );
  if (!results) return <li className="flex items-start gap-2 px-2 py-1.5">{row}</li>;
  return (
    <li>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex w-full items-start gap-2 rounded-md px-2 py-1.5 text-left hover:bg-accent"
      >
        {row}
        <ChevronRight
          aria-hidden="true"
          className={cn('mt-0.5 size-4 shrink-0 text-faint transition-transform', open && 'rotate-90')}
        />
      </button>
      {open ? (
        <pre
          className={cn(
            'mt-1 mb-2 ml-8 max-h-72 overflow-auto whitespace-pre-wrap break-words rounded-md bg-muted p-3 font-mono text-xs',
            reason && 'text-danger',
          )}
        >
          {results}
        </pre>
      ) : null}
    </li>
  );
}
