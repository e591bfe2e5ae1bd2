'use client';

import { createContext, type ReactNode, useContext, useMemo, useRef } from 'react';
import type { TaskRunner } from '@/common/records/project-task';
import { FileLinks } from '@/src/components/files/file-links';
import type { Openers } from '@/src/components/files/openers';
import type { TaskThreadProps, Viewer } from './types';

/** What every row of a thread needs and no row owns. */
export interface ThreadScope
  extends Openers,
    Pick<
      TaskThreadProps,
      | 'onSend'
      | 'onAnswerAsk'
      | 'onCreateApp'
      | 'onStop'
      | 'onStopSubtask'
      | 'onRemoveSubtask'
      | 'onShowSubtasks'
      | 'onLoadStepDetail'
      | 'renderAsks'
      | 'renderSubtaskBrief'
      | 'renderSeeIt'
      | 'wording'
    > {
  viewer: Viewer;
  runsOn?: Partial<TaskRunner>;
  cwd?: string | null;
  /** A turn is under way: questions wait until it is over. */
  running: boolean;
  /** What the work as a whole waits for. */
  task?: TaskThreadProps['task'];
  signedByTool?: boolean;
}

const Scope = createContext<ThreadScope | null>(null);

export function useThread(): ThreadScope {
  const scope = useContext(Scope);
  if (!scope) throw new Error('Rows of a thread must stand inside one.');
  return scope;
}

type Facts = 'viewer' | 'runsOn' | 'cwd' | 'running' | 'task' | 'signedByTool';
type Handlers = Omit<ThreadScope, Facts>;

/**
 * Pages hand in new functions with every render. Rows get the same ones all the time, which call the latest,
 * so that a keystroke in the composer draws no message again.
 */
function useSteadyHandlers<H extends object>(handlers: H): H {
  const latest = useRef(handlers);
  latest.current = handlers;
  const given = Object.entries(handlers)
    .filter(([, handler]) => typeof handler === 'function')
    .map(([name]) => name)
    .join(' ');
  return useMemo(() => {
    const steady = given
      .split(' ')
      .filter(Boolean)
      .map((name) => {
        const call = (...args: unknown[]) =>
          (latest.current as Record<string, (...args: unknown[]) => unknown>)[name]?.(...args);
        return [name, call];
      });
    return Object.fromEntries(steady) as H;
  }, [given]);
}

/** The same object for as long as it says the same. */
function useSteady<T extends object | undefined>(value: T): T {
  const text = JSON.stringify(value);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for the value
  return useMemo(() => value, [text]);
}

export function ThreadScopeProvider({
  viewer,
  runsOn,
  cwd,
  running,
  task,
  signedByTool,
  handlers: given,
  children,
}: Pick<ThreadScope, Facts> & {
  handlers: Handlers;
  children: ReactNode;
}) {
  const handlers = useSteadyHandlers(given);
  const who = useSteady(viewer);
  const runner = useSteady(runsOn);
  const state = useSteady(task && { status: task.status, approvalState: task.approvalState });
  const scope = useMemo(
    () => ({
      ...handlers,
      viewer: who,
      runsOn: runner,
      cwd,
      running,
      task: state,
      signedByTool,
    }),
    [handlers, who, runner, cwd, running, state, signedByTool],
  );
  return (
    <Scope value={scope}>
      <FileLinks cwd={cwd} openers={handlers}>
        {children}
      </FileLinks>
    </Scope>
  );
}
