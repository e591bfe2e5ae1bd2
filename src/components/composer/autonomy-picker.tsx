'use client';

import { Check, Hand, type LucideIcon, Sparkles, Zap } from 'lucide-react';
import { AUTONOMY_LEVELS, type AutonomyLevel } from '@/common/tasks/plan-autonomy.pure';
import {
  Button,
  cn,
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
  Tooltip,
} from '@/src/components/kit';
import { channelModeHint, channelModeLabel } from './autonomy.pure';
import { ROOMY_LABEL } from './composer-toolbar';

/**
 * Typed as a full record: a level added to `AutonomyLevel` doesn't compile until it has an icon
 * here.
 */
const ICON: Readonly<Record<AutonomyLevel, LucideIcon>> = { approve: Hand, smart: Sparkles, auto: Zap };

/** What happens once the manager has filed a plan. */
export function AutonomyPicker({
  value,
  onChange,
  disabled,
}: {
  /**
   * The picker keeps no choice of its own. Icon, label and check mark follow this value, so they
   * change only when the parent passes another one.
   */
  value: AutonomyLevel;
  /**
   * Called for the level that is already chosen, too, since nothing here compares them first.
   */
  onChange: (level: AutonomyLevel) => void;
  disabled?: boolean;
}) {
  // The capital letter matters: JSX takes a lowercase tag for an HTML element, not for a component
  // held in a variable.
  const Icon = ICON[value];
  // The button's name for screen readers holds both question and answer, for `smart` “When a plan
  // is ready to run: Start small plans”, because the visible label gives the answer alone. Levels
  // other than `approve` are tinted, so that it shows when plans may start unasked.
  return (
    <Menu>
      <Tooltip label={channelModeHint(value)}>
        <MenuTrigger asChild>
          <Button
            variant="ghost"
            size="xs"
            disabled={disabled}
            aria-label={`When a plan is ready to run: ${channelModeLabel(value)}`}
            className={cn('h-6.5', value !== 'approve' && 'text-link')}
          >
            <Icon aria-hidden="true" />
            <span className={ROOMY_LABEL}>{channelModeLabel(value)}</span>
          </Button>
        </MenuTrigger>
      </Tooltip>
      <MenuContent side="top" className="w-72">
        <MenuLabel>When a plan is ready to run</MenuLabel>
        {AUTONOMY_LEVELS.map((level) => {
          // Entries come in the order of `AUTONOMY_LEVELS`. With `value` at `auto`, its row has
          // the `Zap` icon, “Start every plan” and the check mark; the other rows have none.
          const LevelIcon = ICON[level];
          return (
            <MenuItem key={level} onSelect={() => onChange(level)} className="items-start">
              <LevelIcon aria-hidden="true" className="mt-0.5" />
              <span className="min-w-0 flex-1">
                {channelModeLabel(level)}
                <span className="block text-faint text-xs">{channelModeHint(level)}</span>
              </span>
              {level === value ? <Check aria-hidden="true" className="mt-0.5 size-3.5 text-link" /> : null}
            </MenuItem>
          );
        })}
        <MenuSeparator />
        <p className="px-2 py-1.5 text-faint text-xs">
          Deploying to production, real payments and deleting data still ask, whichever you pick.
        </p>
      </MenuContent>
    </Menu>
  );
}
