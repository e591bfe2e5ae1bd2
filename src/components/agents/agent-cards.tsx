'use client';

import { Plus, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { roleAgentName } from '@/common/agents/agent-catalogue';
import type { AgentConfig, RoleConfig } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { roleMeta } from '@/common/tasks/roles.pure';
import { cn, IconButton, StatusPill } from '@/src/components/kit';
import { AgentMark } from './agent-mark';
import { type AgentPresence, AgentStatusPill } from './cli-option-card';
import { isCustomized } from './own-team.pure';

/**
 * A round badge for an agent, with a question mark where none is assigned. Letter and logo scale
 * with `size` but have floors of 11 and 16 pixels to stay legible: 48 gives 15 and 28, 64 gives 20
 * and 37, while 24 would give 8 and 14 and so gets 11 and 16.
 */
export function AgentAvatar({
  agent,
  label,
  size = 48,
}: {
  agent: RoleAgent | null;
  label: string;
  size?: number;
}) {
  return (
    <span
      title={label}
      className="grid shrink-0 place-items-center rounded-full border bg-muted text-faint"
      style={{ width: size, height: size, fontSize: Math.max(11, Math.round(size * 0.32)) }}
    >
      {agent ? <AgentMark agent={agent} size={Math.max(16, Math.round(size * 0.58))} /> : '?'}
    </span>
  );
}

/**
 * One truncated line such as "Backup: None", or the agent's name followed by its model. The full
 * text is repeated in the tooltip because the line may be cut off.
 */
function AgentModelLine({
  label,
  agent,
  model,
  muted = false,
}: {
  label?: string;
  agent: RoleAgent | null;
  model?: string;
  muted?: boolean;
}) {
  const name = `${label ? `${label}: ` : ''}${agent ? roleAgentName(agent) : 'None'}`;
  // Falsy without an agent, and also when the model is missing or blank. In the second case the
  // line says "default model" in italics and the tooltip leaves the model out.
  const chosen = agent && model?.trim();
  return (
    <span
      title={chosen ? `${name} · ${chosen}` : name}
      className={cn('block max-w-full truncate text-xs', muted ? 'text-faint' : 'text-muted-foreground')}
    >
      {name}
      {agent ? <> · {chosen || <i>default model</i>}</> : null}
    </span>
  );
}

/** A card that is one button, with room for another one in its corner. */
function ChartCard({
  name,
  selected,
  customized,
  faded = false,
  onSelect,
  corner,
  children,
  className,
}: {
  name: string;
  /**
   * `aria-pressed` takes this as it is. When it is undefined React leaves the attribute out, so
   * the card is announced as a plain button and not as a toggle.
   */
  selected?: boolean;
  customized: boolean;
  faded?: boolean;
  onSelect: () => void;
  /**
   * Drawn beside the card's button, not inside it, since HTML allows no button within a button. It
   * has to be positioned above the button's stretched area, as the `z-10` in `SubagentCard` does,
   * or clicks on it would select the card.
   */
  corner?: ReactNode;
  children: ReactNode;
  className?: string;
}) {
  // The button has no content of its own. Its `after` layer is stretched over the nearest
  // positioned ancestor, which is this `relative` box, so a click anywhere on the card lands on
  // it. Without `relative` here, or with it on the button, the clickable area would no longer
  // match the card. Fading applies to the children alone, so the corner button and the dot for
  // customized cards keep their full strength.
  return (
    <div
      className={cn(
        'group relative flex flex-col items-center gap-1.5 rounded-lg border bg-raised px-3 pt-5 pb-3 text-center shadow-sm transition-colors hover:border-input',
        selected && 'border-primary ring-1 ring-primary',
        className,
      )}
    >
      {customized ? (
        <span title="Customized" className="absolute top-2.5 left-2.5 size-2 rounded-full bg-primary" />
      ) : null}
      <button
        type="button"
        aria-label={name}
        aria-pressed={selected}
        onClick={onSelect}
        className="outline-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:ring-2 focus-visible:after:ring-ring"
      />
      {corner}
      <div className={cn('flex w-full flex-col items-center gap-1.5', faded && 'bm-recedes')}>{children}</div>
    </div>
  );
}

/**
 * The card at the top of the chart. A change to either the main or the backup agent's settings
 * marks it as customized. The backup line is drawn even when there is no backup and then reads
 * "Backup: None", unlike in `SubagentCard`, which leaves the line out.
 */
export function ManagerCard({
  team,
  presence,
  onSelect,
}: {
  team: AgentConfig;
  /**
   * Null draws no status pill.
   */
  presence: AgentPresence | null;
  onSelect: () => void;
}) {
  const { mainAgent, mainAgentConfig, backupAgent, backupAgentConfig } = team;
  // A display name of nothing but spaces counts as none, so the agent's own name takes its place.
  const name =
    mainAgentConfig?.displayName?.trim() || (mainAgent ? roleAgentName(mainAgent) : 'No agent selected');
  return (
    <ChartCard
      name={`${name}, the manager`}
      customized={isCustomized(mainAgentConfig) || isCustomized(backupAgentConfig)}
      onSelect={onSelect}
      className="w-72"
    >
      <StatusPill label="MANAGER" tone="accent" className="-top-2.5 absolute bg-primary text-white" />
      <AgentAvatar agent={mainAgent} label={name} size={64} />
      <span className="max-w-full truncate font-semibold text-base">{name}</span>
      {mainAgent ? (
        <AgentModelLine agent={mainAgent} model={mainAgentConfig?.model} />
      ) : (
        <span className="text-muted-foreground text-xs">Choose a primary CLI</span>
      )}
      {presence ? <AgentStatusPill {...presence} /> : null}
      <AgentModelLine muted label="Backup" agent={backupAgent} model={backupAgentConfig?.model} />
    </ChartCard>
  );
}

/**
 * A subagent that is switched off keeps its place in the chart, faded, and says "disabled" where
 * its presence would stand. Its remove button stays invisible until the card is hovered or the
 * button gets keyboard focus. As it is a sibling of the select button, removing doesn't also call
 * `onSelect`.
 */
export function SubagentCard({
  role,
  presence,
  onSelect,
  onRemove,
}: {
  role: RoleConfig;
  presence: AgentPresence;
  onSelect: () => void;
  onRemove: () => void;
}) {
  // The label of a known role wins. Any other role shows its own text, trimmed, and one that is
  // blank becomes "Unnamed subagent".
  const name = roleMeta(role.role)?.label ?? (role.role.trim() || 'Unnamed subagent');
  return (
    <ChartCard
      name={name}
      customized={isCustomized(role)}
      faded={!role.enabled}
      onSelect={onSelect}
      className="min-h-42"
      corner={
        <IconButton
          size="xs"
          label={`Remove subagent ${name}`}
          title="Remove subagent"
          onClick={onRemove}
          className="absolute top-1.5 right-1.5 z-10 opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
        >
          <X aria-hidden="true" />
        </IconButton>
      }
    >
      <AgentAvatar agent={role.agent} label={name} />
      <span className="max-w-full truncate font-medium">{name}</span>
      <AgentModelLine agent={role.agent} model={role.model} />
      {role.enabled ? <AgentStatusPill {...presence} /> : <StatusPill label="disabled" />}
      {role.backupAgent ? (
        <AgentModelLine muted label="Backup" agent={role.backupAgent} model={role.backupModel} />
      ) : null}
    </ChartCard>
  );
}

/**
 * Has the same minimum height as `SubagentCard`, so the tile lines up with the cards.
 */
export function AddSubagentTile({ disabled, onAdd }: { disabled: boolean; onAdd: () => void }) {
  return (
    <button
      type="button"
      disabled={disabled}
      title={disabled ? 'No installed agent to assign — connect one in onboarding first.' : undefined}
      onClick={onAdd}
      className="bm-focus flex min-h-42 w-full flex-col items-center justify-center gap-2 rounded-lg border border-input border-dashed text-muted-foreground hover:bg-accent hover:text-foreground disabled:pointer-events-none disabled:opacity-50"
    >
      <Plus aria-hidden="true" className="size-5" />
      Add subagent
    </button>
  );
}

/** One place under the manager. The lines of all columns together make one bar. */
export function OrgChartColumn({
  index,
  count,
  children,
}: {
  /**
   * Counted from zero; together with `count` it decides where this column's piece of the bar
   * begins and ends.
   */
  index: number;
  count: number;
  /**
   * The last child is stretched to the full height of the column, so the card belongs at the end.
   */
  children: ReactNode;
}) {
  // With three columns, the first draws its piece from the middle to the right edge, the second
  // from edge to edge, and the third from the left edge to the middle. The pieces join as long as
  // the columns touch, which is why the spacing is padding inside the column; a gap between
  // columns would break the bar. A single column needs no bar and keeps just the upright line,
  // whose `h-6` fills the `pt-6` above the card.
  const line = 'absolute bg-(--bm-border-control)';
  return (
    <li className="relative flex w-46 shrink-0 flex-col px-1.5 pt-6 [&>*:last-child]:flex-1">
      {count > 1 ? (
        <span
          aria-hidden="true"
          className={cn(
            line,
            'top-0 h-px',
            index === 0 ? 'left-1/2' : 'left-0',
            index === count - 1 ? 'right-1/2' : 'right-0',
          )}
        />
      ) : null}
      <span aria-hidden="true" className={cn(line, 'top-0 left-1/2 h-6 w-px')} />
      {children}
    </li>
  );
}
