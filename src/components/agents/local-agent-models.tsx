'use client';

import { Check, ChevronDown, Cloud } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { roleAgentName } from '@/common/agents/agent-catalogue';
import { ROLE_AGENTS, type RoleAgent } from '@/common/agents/agent-ids.pure';
import {
  isLocalAgentModel,
  localAgentIdFromModel,
  localAgentModelValue,
  localEffortFromModel,
  localModelFromModel,
  stripGatewayPrefix,
} from '@/common/agents/model-ids.pure';
import { prettyModelName } from '@/common/agents/model-names.pure';
import {
  cn,
  POPOVER_LIST_FIT,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Spinner,
  StatusPill,
} from '@/src/components/kit';
import {
  CUSTOM_MODEL,
  effortsFor,
  effortsForModel,
  modelRow,
  modelsFor,
  requiresExplicitModel,
  supportsEffort,
} from '@/src/constants/model-options';
import { AgentMark } from './agent-mark';
import { useAgentSetup } from './use-agent-setup';
import { FALLBACK_MODEL, useResolvedAgents } from './use-default-model';
import { isAgentReady, useAgentModels, useLocalAgents } from './use-local-agents';

/**
 * Passed on so that users of the picker can take a model id apart without a second import.
 */
export { isLocalAgentModel, localAgentIdFromModel, localEffortFromModel, localModelFromModel };

export interface ModelPickerProps {
  /** A model id; empty while none is chosen. */
  selectedModel: string;
  /**
   * Gets a whole id: a local agent with its model and effort, or a plain cloud model. It can be
   * called several times before the list closes, for instance for the agent first and its model
   * next.
   */
  onModelChange: (modelId: string) => void;
  compact?: boolean;
  dropDirection?: 'up' | 'down';
  disabled?: boolean;
  /** Stays open after a model that can think more or less, until that is chosen too. */
  byStep?: boolean;
  /** Also offers models that run in the cloud, without an agent on this computer. */
  withCloud?: boolean;
  /** Takes the focus; without it the button has it. */
  onClosed?: () => void;
  label?: string;
  /** What else the choice holds for. */
  note?: string;
  className?: string;
}

/** Chooses what runs a prompt: an agent of this computer with its model and effort, or a model of the cloud. */
export default function ModelPicker({
  selectedModel,
  onModelChange,
  compact = false,
  dropDirection = 'up',
  disabled,
  byStep = false,
  withCloud = true,
  onClosed,
  label = 'Agent and model',
  note,
  className,
}: ModelPickerProps) {
  const [open, setOpen] = useState(false);
  // Holds one agent id, so unfolding a row folds the one that was open.
  const [expanded, setExpanded] = useState<string | null>(null);
  // Undefined for a cloud model or an empty choice; the button then shows no mark and the list
  // opens with no row unfolded.
  const agent = localAgentIdFromModel(selectedModel);
  const { setUp, dialog } = useAgentSetup({
    // Whoever sets one up here wants it for this prompt, also where another one worked before.
    onConnected: (id, { model, effort }) => {
      // An agent that can't run without a model is passed on only if the setup also yielded one.
      // Otherwise the selection stays as it was.
      if (model || !requiresExplicitModel(id)) onModelChange(localAgentModelValue(id, model, effort));
    },
  });
  // The team itself isn't read here, just whether an answer or an error has arrived. Until then an
  // empty selection reads "Your usual agent" and not "Choose an agent".
  const { data: team, error } = useResolvedAgents();
  // After a start it takes a moment to know who that is. What is sent until then waits for it, and nobody has to choose.
  const chosen = selectedModel || team || error ? describe(selectedModel) : 'Your usual agent';
  // It opens once the list has closed, and so gives the focus back to the button.
  const toSetUp = useRef<[agent: RoleAgent, becomesDefault: boolean]>(undefined);
  // `stay` is for steps with more to choose after them; without it the choice closes the list.
  const change = (model: string, stay = false) => {
    onModelChange(model);
    if (!stay) setOpen(false);
  };
  // The dialog is rendered beside the popover and not in its content, so it isn't taken away when
  // the list closes.
  return (
    <>
      <Popover
        open={open}
        onOpenChange={(next) => {
          // Each opening starts from the selected agent again, whatever was unfolded before.
          // Closing leaves `expanded` alone, so the rows don't fold while the list goes away.
          setOpen(next);
          if (next) setExpanded(agent ?? null);
        }}
      >
        <PopoverTrigger
          disabled={disabled}
          aria-label={`${label}: ${chosen}`}
          title={label}
          className={cn(
            'bm-focus inline-flex min-w-0 items-center gap-1.5 rounded-md px-2 text-muted-foreground hover:bg-accent hover:text-foreground disabled:pointer-events-none disabled:opacity-50 data-[state=open]:bg-accent',
            compact ? 'h-6.5 text-xs' : 'h-8 text-sm',
            className,
          )}
        >
          {agent ? <AgentMark agent={agent} size={compact ? 13 : 15} /> : null}
          <span className="truncate">{chosen}</span>
          <ChevronDown aria-hidden="true" className="size-3 shrink-0 text-faint" />
        </PopoverTrigger>
        <PopoverContent
          side={dropDirection === 'up' ? 'top' : 'bottom'}
          aria-label={label}
          className="w-76 p-1"
          style={POPOVER_LIST_FIT}
          onKeyDown={moveByArrows}
          onCloseAutoFocus={() => {
            // A setup that was asked for takes precedence over onClosed, which would move the
            // focus away from the dialog about to open.
            if (toSetUp.current) setUp(...toSetUp.current);
            // Whoever pressed something else on the page is there.
            else if (document.activeElement === document.body) onClosed?.();
            // Cleared each time, or the next ordinary closing would start the same setup again.
            toSetUp.current = undefined;
          }}
        >
          {note ? <p className="px-2 py-1.5 text-muted-foreground text-xs">{note}</p> : null}
          {ROLE_AGENTS.map((id) => (
            <AgentRow
              key={id}
              agent={id}
              selected={selectedModel}
              expanded={expanded === id}
              byStep={byStep}
              onExpand={setExpanded}
              onSelect={change}
              onSetUp={(...missing) => {
                // Must be stored before the list closes, since the closing handler reads it. A ref
                // does that without another render.
                toSetUp.current = missing;
                setOpen(false);
              }}
              onClose={() => setOpen(false)}
            />
          ))}
          {withCloud ? <CloudModels selected={selectedModel} onSelect={change} /> : null}
        </PopoverContent>
      </Popover>
      {dialog}
    </>
  );
}

/**
 * Joins agent, model and effort with dots and leaves out what is missing: an id with just an agent
 * gives the agent's name alone, and one without an effort gives two parts.
 */
function describe(modelId: string): string {
  if (!modelId) return 'Choose an agent';
  const agent = localAgentIdFromModel(modelId);
  // Without a local agent in it the id is a cloud model, which has no effort to show.
  if (!agent) return prettyModelName(modelId);
  const [model, effort] = [localModelFromModel(modelId), localEffortFromModel(modelId)];
  // As the list beside it calls the model.
  const name =
    modelsFor(agent).find(({ value }) => value === model)?.label ?? (model && prettyModelName(model));
  return [roleAgentName(agent), name, effort].filter(Boolean).join(' · ');
}

/** Up and down go through the rows, as in any menu. */
function moveByArrows(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
  // Taken from the page in the order shown, so unfolded models, effort buttons and cloud models
  // are part of the round. Disabled buttons can't take the focus and are passed over.
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('button:not(:disabled)')];
  if (rows.length === 0) return;
  // Keeps the arrow keys from scrolling the list as well.
  event.preventDefault();
  const at = rows.indexOf(document.activeElement as HTMLElement);
  // Wraps at both ends. With 5 rows, down from row 4 gives (4 + 1 + 5) % 5 = 0, and up from row 0
  // gives (0 - 1 + 5) % 5 = 4. Adding the length keeps the left side from going below zero, where
  // the remainder would be negative.
  rows[(at + (event.key === 'ArrowDown' ? 1 : -1) + rows.length) % rows.length]?.focus();
}

const ROW =
  'flex w-full items-center gap-2 rounded-sm px-2 py-1.5 text-left text-sm outline-none hover:bg-accent focus-visible:bg-accent';

/**
 * One agent in the list. What a press does depends on its state: an agent that isn't ready goes to
 * setup, a ready one is selected, and its models unfold or fold if it has any.
 */
function AgentRow({
  agent,
  selected,
  expanded,
  byStep,
  onExpand,
  onSelect,
  onSetUp,
  onClose,
}: {
  agent: RoleAgent;
  selected: string;
  expanded: boolean;
  byStep: boolean;
  onExpand: (agent: string | null) => void;
  /**
   * `stay` asks the picker to keep the list open after the choice.
   */
  onSelect: (model: string, stay?: boolean) => void;
  /**
   * The second value says whether the agent becomes the default for new work once it is connected.
   */
  onSetUp: (agent: RoleAgent, becomesDefault: boolean) => void;
  onClose: () => void;
}) {
  const { resolved, get } = useLocalAgents();
  const found = get(agent);
  const installed = found?.installed ?? false;
  const connected = isAgentReady(found);
  const isSelected = localAgentIdFromModel(selected) === agent;
  // Goes by the fixed options for the agent and not by the models it reports, so a row knows at
  // once whether it unfolds.
  const expandable = modelsFor(agent).length > 0 || effortsFor(agent).length > 0;
  // Empty until detection has answered; otherwise each agent would briefly ask to be set up. A
  // missing program comes before a missing connection.
  const hint = !resolved ? null : !installed ? 'Set up' : !connected ? 'Connect' : null;

  // An agent that isn't installed, or whose status isn't 'connected', becomes the default after
  // its setup. One that is installed and has that status but isn't ready gets false and leaves the
  // default alone. Either way the press ends there, with nothing selected yet.
  const press = () => {
    // Whoever only signs in to it again, for this prompt, keeps their default agent.
    if (!connected) return onSetUp(agent, !installed || found?.status !== 'connected');
    // One that can't run without a model is chosen together with it.
    if (!isSelected && !requiresExplicitModel(agent)) onSelect(localAgentModelValue(agent), expandable);
    else if (!expandable) onClose();
    // On a ready agent that isn't selected, the first press chooses it with its default model and
    // unfolds it. Once it is selected, further presses just fold and unfold.
    if (expandable) onExpand(expanded ? null : agent);
  };
  // The models get an empty selection while another agent is chosen. Otherwise that agent's model
  // could be ticked here, and its effort carried over with the next choice.
  return (
    <>
      <button
        type="button"
        onClick={press}
        aria-expanded={connected && expandable ? expanded : undefined}
        aria-current={isSelected || undefined}
        className={cn(ROW, isSelected && 'bg-primary-soft', resolved && !installed && 'bm-recedes')}
      >
        <AgentMark agent={agent} size={20} />
        <span className="min-w-0 flex-1 truncate">{roleAgentName(agent)}</span>
        {hint ? <span className="text-faint text-xs">{hint}</span> : null}
        {isSelected ? <Check aria-hidden="true" className="size-3.5 text-link" /> : null}
      </button>
      {connected && expandable && expanded ? (
        <AgentModels
          agent={agent}
          selected={isSelected ? selected : ''}
          byStep={byStep}
          onSelect={onSelect}
        />
      ) : null}
    </>
  );
}

function AgentModels({
  agent,
  selected,
  byStep,
  onSelect,
}: {
  agent: string;
  selected: string;
  byStep: boolean;
  onSelect: (model: string, stay?: boolean) => void;
}) {
  // `isUnread` parts a list that couldn't be read from one that is empty; the two get different
  // messages below.
  const { models, loading, isUnread } = useAgentModels(agent);
  const model = localModelFromModel(selected);
  const effort = localEffortFromModel(selected);
  // Depends on the model, as one may offer efforts that another lacks. An empty list hides the
  // effort row.
  const effortsOf = (id: string | undefined) =>
    supportsEffort(agent, id) ? effortsForModel(agent, id, models) : [];
  // These belong to the model already selected, not to one about to be pressed. Choosing an effort
  // calls onSelect without `stay`, so it closes the list even with byStep. "Default" has an empty
  // value, which is why a missing effort is compared as ''.
  const efforts = effortsOf(model);
  // Such an agent gets no "Agent default" row, and has to say so when there is no model to pick.
  const explicit = requiresExplicitModel(agent);
  const name = roleAgentName(agent);

  // Carries the effort over only where the next model offers it: with "high" chosen, a model that
  // offers just "low" and "medium" is selected without an effort. Going back to the agent's
  // default keeps it.
  const choose = (next: string | undefined) => {
    const offered = effortsOf(next);
    const keeps = !next || offered.some(({ value }) => value === effort);
    // With byStep the list waits for an effort, but closes at once if the new model has none to
    // offer.
    onSelect(localAgentModelValue(agent, next, keeps ? effort : undefined), byStep && offered.length > 0);
  };
  // The entry for a custom model is filtered out, as a row here can only pass on a value that is
  // already complete.
  return (
    <div className="mb-1 ml-4.5 border-l pl-2.5">
      {loading ? <Spinner label={`Asking ${name} for its models…`} className="px-2 py-1.5 text-xs" /> : null}
      {explicit ? (
        !loading && models.length === 0 ? (
          <p className="px-2 py-1.5 text-muted-foreground text-xs">
            {isUnread
              ? `The models of ${name} can’t be read at the moment.`
              : `No models configured. Connect a provider in ${name} first.`}
          </p>
        ) : null
      ) : (
        <Option checked={!model} onClick={() => choose(undefined)}>
          Agent default
        </Option>
      )}
      {models
        .filter(({ value }) => value !== CUSTOM_MODEL)
        .map((option) => {
          // The row's text and its "Free" mark come from here, while the untouched description
          // serves as the tooltip.
          const { label, free } = modelRow(option.label, option.description);
          return (
            <Option
              key={option.value}
              checked={option.value === model}
              title={option.description}
              hint={'hint' in option ? String(option.hint) : undefined}
              free={free}
              onClick={() => choose(option.value)}
            >
              {label}
            </Option>
          );
        })}
      {efforts.length > 0 ? (
        <div className="px-2 pt-1.5 pb-2">
          <p className="mb-1 text-faint text-xs">Effort</p>
          <div className="flex flex-wrap gap-1">
            {[{ value: '', label: 'Default' }, ...efforts].map((option) => (
              <button
                key={option.value}
                type="button"
                title={'hint' in option ? option.hint : undefined}
                aria-pressed={(effort ?? '') === option.value}
                onClick={() => onSelect(localAgentModelValue(agent, model, option.value))}
                className="bm-focus h-6 rounded-sm border px-2 text-xs hover:bg-accent aria-pressed:border-primary/60 aria-pressed:bg-primary-soft"
              >
                {option.label}
              </button>
            ))}
          </div>
        </div>
      ) : null}
    </div>
  );
}

/**
 * The row shared by the agents' models and the cloud's. `checked` sets both the tick and
 * aria-current, so the choice is also announced and not just seen.
 */
function Option({
  checked,
  title,
  hint,
  free = false,
  icon,
  onClick,
  children,
}: {
  checked: boolean;
  title?: string;
  hint?: string;
  free?: boolean;
  icon?: ReactNode;
  onClick: () => void;
  children: ReactNode;
}) {
  return (
    <button type="button" onClick={onClick} title={title} aria-current={checked || undefined} className={ROW}>
      {icon}
      <span className="min-w-0 truncate">{children}</span>
      {free ? <StatusPill tone="success" label="Free" /> : null}
      {hint ? <span className="shrink-0 text-faint text-xs">{hint}</span> : null}
      {checked ? <Check aria-hidden="true" className="ml-auto size-3.5 shrink-0 text-link" /> : null}
    </button>
  );
}

function CloudModels({ selected, onSelect }: { selected: string; onSelect: (model: string) => void }) {
  // The cloud's offer is the model list of this one agent, so it comes through the same hook as
  // the others.
  const { models } = useAgentModels('brimlet_code');
  // The fallback stands first and is there even while the list is loading or empty. Removing the
  // gateway prefix can make two ids alike, or equal to the fallback; the Set keeps one of each, as
  // the ids also serve as React keys.
  const ids = [...new Set([FALLBACK_MODEL, ...models.map(({ value }) => stripGatewayPrefix(value))])];
  return (
    <div className="mt-1 border-t pt-1">
      <p className="px-2 pt-1 pb-0.5 text-faint text-xs">In the cloud</p>
      {ids.map((id) => (
        <Option
          key={id}
          checked={id === selected}
          icon={<Cloud aria-hidden="true" className="size-3.5 shrink-0 text-faint" />}
          onClick={() => onSelect(id)}
        >
          {prettyModelName(id)}
        </Option>
      ))}
    </div>
  );
}
