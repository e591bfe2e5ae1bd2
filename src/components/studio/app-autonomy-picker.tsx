'use client';

import { Check, ListChecks, type LucideIcon, PencilLine, Zap } from 'lucide-react';
import { ROOMY_LABEL } from '@/src/components/composer/composer-toolbar';
import { Button, Menu, MenuContent, MenuItem, MenuLabel, MenuTrigger, Tooltip } from '@/src/components/kit';
import { useRemembered } from '@/src/quarn-client/remembered';

/**
 * The order counts twice: the menu lists the rows as they stand here, and the picker falls back to
 * `LEVELS[2]`, so 'auto' has to stay third. `as const` keeps the ids as literals for the type
 * below, while `satisfies` checks the shape of the rows without widening them.
 */
const LEVELS = [
  { id: 'plan', icon: ListChecks, label: 'Plan only', hint: 'Reads the code and says what it would do.' },
  { id: 'ask', icon: PencilLine, label: 'Edit files', hint: 'Changes the code, and runs nothing unasked.' },
  { id: 'auto', icon: Zap, label: 'Just do it', hint: 'Writes, runs and checks until it works.' },
] as const satisfies readonly { id: string; icon: LucideIcon; label: string; hint: string }[];

/**
 * Read off the table as 'plan' | 'ask' | 'auto', so a row added there widens the type too.
 */
export type AppAutonomy = (typeof LEVELS)[number]['id'];

/**
 * What was stored is plain text and may be absent or name a level that isn't in the table. Both
 * become 'auto': 'ask' gives 'ask', null gives 'auto', and so does 'Ask', as the comparison is
 * exact.
 */
const autonomyOf = (stored: string | null): AppAutonomy =>
  LEVELS.find(({ id }) => id === stored)?.id ?? 'auto';

/** Whoever holds an agent back in an app relies on it, also after a look at another page. */
export const useAppAutonomy = (appId: string) => useRemembered(`brimlet-app-autonomy:${appId}`, autonomyOf);

/** How far the agent goes with the next message. */
export function AppAutonomyPicker({
  value,
  onChange,
}: {
  value: AppAutonomy;
  onChange: (value: AppAutonomy) => void;
}) {
  // A typed value has its row; the fallback settles the undefined that `find` may return, with the
  // same default as `autonomyOf`.
  const { icon: Icon, label } = LEVELS.find(({ id }) => id === value) ?? LEVELS[2];
  return (
    <Menu>
      <Tooltip label="How much the agent may do on its own">
        <MenuTrigger asChild>
          <Button variant="ghost" size="xs" className="h-6.5">
            <Icon aria-hidden="true" />
            <span className={ROOMY_LABEL}>{label}</span>
          </Button>
        </MenuTrigger>
      </Tooltip>
      <MenuContent side="top" className="w-72">
        <MenuLabel>How much can it do on its own?</MenuLabel>
        {LEVELS.map(({ id, icon: LevelIcon, label: name, hint }) => (
          <MenuItem key={id} onSelect={() => onChange(id)} className="items-start">
            <LevelIcon aria-hidden="true" className="mt-0.5" />
            <span className="min-w-0 flex-1">
              {name}
              <span className="block text-faint text-xs">{hint}</span>
            </span>
            {id === value ? <Check aria-hidden="true" className="mt-0.5 size-3.5 text-link" /> : null}
          </MenuItem>
        ))}
      </MenuContent>
    </Menu>
  );
}
