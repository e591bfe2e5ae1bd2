'use client';

import { Check, ChevronDown, Layers, Plus } from 'lucide-react';
import { appTypeMeta } from '@/common/apps/app-types.pure';
import type { AppRecord } from '@/common/records/app';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { Button, Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '@/src/components/kit';

/** The app that a request is about, or the way to a new one. */
export function AppTargetPicker({
  apps,
  value,
  onChange,
  onCreateApp,
}: {
  /**
   * Shown in the order given, without sorting or filtering.
   */
  apps: readonly AppRecord[];
  /**
   * The id of the chosen app. Null, undefined and an id that isn't in the list all show the picker
   * as not yet chosen.
   */
  value?: string | null;
  /**
   * Gets the id of the pressed app, also when it is the chosen one already. The picker keeps no
   * choice of its own, so the caller must pass the new value back.
   */
  onChange: (id: string) => void;
  /**
   * Without it the entry for a new app is missing. With it but without apps, that entry stands
   * alone and the separator is left out.
   */
  onCreateApp?: () => void;
}) {
  // Looked up on each render, so a renamed app shows its new name and a removed one falls back to
  // the prompt.
  const selected = apps.find(({ id }) => id === value);
  // Serves as the visible text and within the label for screen readers. With nothing chosen it
  // tells an empty project from one where a choice is still open.
  const text = selected?.name ?? (apps.length > 0 ? 'Choose an app' : 'No apps yet');
  return (
    <Menu>
      <MenuTrigger asChild>
        <Button
          variant="outline"
          size="xs"
          className="max-w-60 rounded-full"
          aria-label={`Working on ${text}. Change which app this is for`}
        >
          {selected ? (
            <AppTypeIcon type={selected.type} framework={selected.framework} />
          ) : (
            <Layers aria-hidden="true" />
          )}
          <span className="truncate">{text}</span>
          <ChevronDown aria-hidden="true" className="text-faint" />
        </Button>
      </MenuTrigger>
      <MenuContent align="start" sideOffset={6} className="w-64">
        {apps.map(({ id, name, type, framework }) => (
          <MenuItem key={id} onSelect={() => onChange(id)} className="items-start">
            <AppTypeIcon type={type} framework={framework} className="mt-0.5" />
            <span className="min-w-0 flex-1">
              <span className="block truncate">{name}</span>
              <span className="block text-faint text-xs">{appTypeMeta(type, framework).label}</span>
            </span>
            {id === value ? <Check aria-hidden="true" className="mt-0.5 size-3.5 text-link" /> : null}
          </MenuItem>
        ))}
        {onCreateApp ? (
          <>
            {apps.length > 0 ? <MenuSeparator /> : null}
            <MenuItem onSelect={onCreateApp} className="items-start">
              <Plus aria-hidden="true" className="mt-0.5" />
              <span>
                New app…
                <span className="block text-faint text-xs">Pick what you want to build.</span>
              </span>
            </MenuItem>
          </>
        ) : null}
      </MenuContent>
    </Menu>
  );
}
