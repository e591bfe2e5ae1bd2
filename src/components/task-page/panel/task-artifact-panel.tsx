'use client';

import { Plus, X } from 'lucide-react';
import { Fragment, type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import type { ProjectTask, TaskRunner } from '@/common/records/project-task';
import { primaryApp } from '@/common/tasks/project-task';
import { captionFor } from '@/src/components/apps/target-caption.pure';
import {
  CAPTIONS,
  closeTab,
  FIRST_TABS,
  focusTab,
  isOfProject,
  offeredTabs,
  openTab,
  type PanelTab,
  targetTab,
} from '@/src/components/common/panel-tabs.pure';
import {
  cn,
  IconButton,
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
  PanelCaption,
  scrollSideways,
} from '@/src/components/kit';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useStoppedSteps } from '@/src/components/tasks/use-task-records';
import { type ArtifactContentProps, TaskArtifactContent } from './task-artifact-content';

export interface TaskArtifactPanelProps
  extends Omit<ArtifactContentProps, 'stopped' | 'onStop' | 'onRetry' | 'onRemove' | 'onRunOn'> {
  /** A kind of tab to bring forward, once; or the id of one. */
  focus?: string | null;
  onFocused?: () => void;
  /** A tab to open, once, that is in no menu: a page or files of this computer. */
  request?: PanelTab | null;
  onOpened?: () => void;
  /** Something about the plan is different now. Without it the plan can't be changed here. */
  onChanged?: () => unknown;
  onStopStep?: (subtask: ProjectTask) => unknown;
  onRetryStep?: (subtask: ProjectTask) => unknown;
}

/** The tabs beside a task's conversation: its plan, what it delivered, what was checked. */
export function TaskArtifactPanel({
  focus,
  onFocused,
  request,
  onOpened,
  onChanged,
  onStopStep,
  onRetryStep,
  ...content
}: TaskArtifactPanelProps) {
  const id = useId();
  const actions = useTaskActions();
  const { stopped, reload } = useStoppedSteps(content.task.id);
  const [state, setState] = useState(FIRST_TABS);
  const tabs = useRef<HTMLDivElement>(null);
  const active = state.tabs.find((tab) => tab.id === state.active) ?? state.tabs[0]!;
  const offered = offeredTabs(content.task.targets);
  const more = offered.filter((tab) => !state.tabs.some((open) => open.id === tab.id));

  // Once there is an app that the task is about, it has its tab, until that is closed.
  const app = primaryApp(content.task.targets);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each answer brings the same app as a new object
  useEffect(() => {
    if (app) setState((known) => ({ ...openTab(known, targetTab(app)), active: known.active }));
  }, [app?.appId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what is offered counts at the moment of the wish
  useEffect(() => {
    if (!focus) return;
    setState((known) => focusTab(known, focus, offered));
    onFocused?.();
  }, [focus, onFocused]);

  useEffect(() => {
    if (!request) return;
    setState((known) => openTab(known, request));
    onOpened?.();
  }, [request, onOpened]);

  // Steps are stopped from the conversation too.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another plan is what to look again for
  useEffect(reload, [content.task.subtasks, reload]);

  // A narrow panel hides some tabs; the one on show is never among them.
  useEffect(() => {
    const tab = document.getElementById(`${id}-${state.active}`)?.parentElement;
    tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [id, state.active]);

  /** Does something to a step, then reads again what that may have changed. */
  const acting =
    <A extends unknown[]>(act: (subtask: ProjectTask, ...args: A) => unknown) =>
    async (subtask: ProjectTask, ...args: A) => {
      await act(subtask, ...args);
      reload();
      await onChanged?.();
    };
  const changing = <A extends unknown[]>(act: (subtask: ProjectTask, ...args: A) => unknown) =>
    onChanged ? acting(act) : undefined;

  const close = (tab: PanelTab) => setState(closeTab(state, tab.id));
  const onTabKey = (event: KeyboardEvent, tab: PanelTab) => {
    if (event.key === 'Delete' && canClose(tab)) {
      close(tab);
      // The keyboard goes on from what is shown instead.
      requestAnimationFrame(() => tabs.current?.querySelector<HTMLElement>('[aria-selected=true]')?.focus());
      return;
    }
    const step = event.key === 'ArrowRight' ? 1 : event.key === 'ArrowLeft' ? -1 : 0;
    const at = state.tabs.indexOf(active);
    const next = step && state.tabs[(at + step + state.tabs.length) % state.tabs.length];
    if (!next) return;
    event.preventDefault();
    setState({ ...state, active: next.id });
    document.getElementById(`${id}-${next.id}`)?.focus();
  };
  const caption = active.target ? captionFor(active.target) : CAPTIONS[active.kind];
  return (
    <div className="flex h-full min-h-0 flex-col">
      <div className="flex h-10 shrink-0 items-center gap-0.5 border-b px-2">
        <div
          ref={tabs}
          role="tablist"
          aria-label="Beside the conversation"
          onWheel={scrollSideways}
          className="flex min-w-0 items-center gap-0.5 overflow-x-auto [scrollbar-width:none]"
        >
          {state.tabs.map((tab) => (
            <Tab
              key={tab.id}
              id={`${id}-${tab.id}`}
              tab={tab}
              selected={tab.id === active.id}
              onSelect={() => setState({ ...state, active: tab.id })}
              onKeyDown={(event) => onTabKey(event, tab)}
              onClose={canClose(tab) ? () => close(tab) : undefined}
            />
          ))}
        </div>
        {more.length > 0 ? (
          <Menu>
            <MenuTrigger asChild>
              <IconButton size="xs" label="Open something else">
                <Plus aria-hidden="true" />
              </IconButton>
            </MenuTrigger>
            <MenuContent>
              <MenuLabel>Open in a tab</MenuLabel>
              {more.map((tab, index) => (
                <Fragment key={tab.id}>
                  {index > 0 && isOfProject(tab) !== isOfProject(more[index - 1]!) ? <MenuSeparator /> : null}
                  <MenuItem onSelect={() => setState(openTab(state, tab))}>{tab.title}</MenuItem>
                </Fragment>
              ))}
            </MenuContent>
          </Menu>
        ) : null}
      </div>
      <div
        role="tabpanel"
        aria-labelledby={`${id}-${active.id}`}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabIndex={0}
        className="min-h-0 flex-1 overflow-y-auto bm-focus -outline-offset-2"
      >
        <TaskArtifactContent
          tab={active}
          stopped={stopped}
          onStop={onStopStep ? acting(onStopStep) : changing(({ id: step }) => actions.stopSubtask(step))}
          onRetry={onRetryStep ? acting(onRetryStep) : changing(({ id: step }) => actions.retrySubtask(step))}
          onRemove={changing(({ id: step }) => actions.deleteTask(step))}
          onRunOn={changing(({ id: step }, runner: Partial<TaskRunner>) =>
            actions.setStepRunOn(step, runner),
          )}
          {...content}
        />
      </div>
      {caption ? <PanelCaption className="shrink-0 border-t px-4 py-2">{caption}</PanelCaption> : null}
    </div>
  );
}

const canClose = ({ id }: PanelTab) => id !== 'steps';

function Tab({
  id,
  tab,
  selected,
  onSelect,
  onClose,
  onKeyDown,
}: {
  id: string;
  tab: PanelTab;
  selected: boolean;
  onSelect: () => void;
  onClose?: () => void;
  onKeyDown: (event: KeyboardEvent) => void;
}) {
  return (
    <span
      className={cn(
        'group flex h-7 shrink-0 items-center rounded-md text-muted-foreground hover:text-foreground',
        selected && 'bg-muted font-medium text-foreground',
      )}
    >
      <button
        type="button"
        id={id}
        role="tab"
        aria-selected={selected}
        tabIndex={selected ? 0 : -1}
        onClick={onSelect}
        onKeyDown={onKeyDown}
        aria-keyshortcuts={onClose ? 'Delete' : undefined}
        className={cn('bm-focus h-full rounded-md pl-2.5', onClose ? 'pr-1' : 'pr-2.5')}
      >
        {tab.title}
      </button>
      {onClose ? (
        // For the mouse. Among tabs there may be nothing else, and the keyboard has a key for it.
        <button
          type="button"
          aria-hidden="true"
          tabIndex={-1}
          title={`Close ${tab.title}`}
          onClick={onClose}
          className="bm-focus mr-1 grid size-4.5 place-items-center rounded-sm text-faint opacity-0 hover:bg-accent hover:text-foreground focus-visible:opacity-100 group-hover:opacity-100"
        >
          <X aria-hidden="true" className="size-3" />
        </button>
      ) : null}
    </span>
  );
}
