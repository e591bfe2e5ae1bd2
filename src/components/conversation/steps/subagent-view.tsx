/*
 * Renders one handover from the data that stepSubagent has already sorted out: who took over, the
 * prompt, the actions and the closing words. It keeps no state and loads nothing, and each part
 * without data is left out. The name comes from subagentName, which is exported so that other
 * places can word it alike.
 */
import { roleLabel } from '@/common/tasks/roles.pure';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { cn } from '@/src/components/kit';
import { WORK_ICON } from './kind-meta';
import type { StepSubagent } from './subagents.pure';
import { kindOfStep } from './work-log.pure';

/**
 * Typed by the kinds themselves, so a new kind does not compile until it has its words here.
 */
const KIND: Record<StepSubagent['kind'], string> = {
  role: 'your teammate',
  internal: 'its own subagent',
  cli: 'another local agent',
};

/** "Tester · Codex": who took over, as whom. */
export const subagentName = ({ name, role }: StepSubagent) => (role ? `${roleLabel(role)} · ${name}` : name);

/** Whom a step handed its work to, what they were asked, and what they did and said. */
export function SubagentView({ sub }: { sub: StepSubagent }) {
  const { agent, kind, prompt, actions, actionCount, summary } = sub;
  // The count may exceed the list: with 12 actions taken and 5 kept, the heading says 12 and the
  // last line says +7. With none kept, the whole section is left out, count included.
  const missing = actionCount - actions.length;
  return (
    <div className="space-y-2">
      <p className="flex items-center gap-1.5">
        <AgentMark agent={agent} size={16} />
        <span>
          Handed to {subagentName(sub)} <span className="text-faint">({KIND[kind]})</span>
        </span>
      </p>
      {prompt ? (
        <p className="max-h-40 overflow-y-auto whitespace-pre-wrap break-words rounded-lg border bg-sunken px-3 py-2 text-muted-foreground">
          {prompt}
        </p>
      ) : null}
      {actions.length > 0 ? (
        <section aria-label="What it did" className="rounded-lg border px-3 py-2">
          <h3 className="text-faint text-xs">
            {sub.name} took {actionCount} {actionCount === 1 ? 'action' : 'actions'}
          </h3>
          <ol className="mt-1 max-h-64 space-y-0.5 overflow-y-auto">
            {actions.map(({ type, title, status }, index) => {
              // The icon follows from type and title alone. A failure changes only the colour of
              // the line.
              const Icon = WORK_ICON[kindOfStep({ type, title })];
              return (
                <li
                  // biome-ignore lint/suspicious/noArrayIndexKey: what was done stays as it was
                  key={index}
                  className={cn('flex items-center gap-2', status === 'failed' && 'text-danger')}
                >
                  <Icon aria-hidden="true" className="size-3.5 shrink-0 opacity-70" strokeWidth={1.75} />
                  <span className="truncate" title={title}>
                    {title}
                  </span>
                </li>
              );
            })}
          </ol>
          {missing > 0 ? <p className="mt-1 text-faint text-xs">+{missing} more not kept</p> : null}
        </section>
      ) : null}
      {summary ? <p className="whitespace-pre-wrap break-words text-muted-foreground">{summary}</p> : null}
    </div>
  );
}
