'use client';

import { Boxes, Check } from 'lucide-react';
import { appTypeMeta } from '@/common/apps/app-types.pure';
import type { AppRecord } from '@/common/records/app';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { Button, Menu, MenuContent, MenuItem, MenuLabel, MenuTrigger, Tooltip } from '@/src/components/kit';

/** Which of the project's apps the next messages are about. Until one is chosen, it is the app one looks at. */
export function StudioAppPicker({
  apps,
  value,
  onChange,
  unlinkedAppIds,
}: {
  apps: readonly AppRecord[];
  /**
   * Without it the button shows the boxes and is announced as 'Choose an app', and no row has a
   * tick.
   */
  value?: AppRecord;
  /**
   * Gets the whole record, not just the id. The choice is held by the caller: the button and the
   * tick change once a new `value` comes back.
   */
  onChange: (app: AppRecord) => void;
  /** Their code isn't on this computer. */
  unlinkedAppIds: ReadonlySet<string>;
}) {
  // With no app or a single one there is nothing to choose between, so the button goes too, not
  // just the menu.
  if (apps.length < 2) return null;
  // The tick goes by id, so a `value` from an earlier load of the list still finds its row, even
  // as a different object. An app without a folder here can be chosen like the others; its second
  // line then says so in place of the kind of app.
  return (
    <Menu>
      <Tooltip label="Which app this message is about">
        <MenuTrigger asChild>
          <Button
            variant="ghost"
            size="xs"
            className="h-6.5 min-w-0 max-w-36"
            aria-label={value ? `About ${value.name}` : 'Choose an app'}
          >
            {value ? (
              <>
                <AppTypeIcon type={value.type} framework={value.framework} />
                <span className="truncate">{value.name}</span>
              </>
            ) : (
              <Boxes aria-hidden="true" />
            )}
          </Button>
        </MenuTrigger>
      </Tooltip>
      <MenuContent side="top" className="w-64">
        <MenuLabel>What is this message about?</MenuLabel>
        {apps.map((app) => (
          <MenuItem key={app.id} onSelect={() => onChange(app)} className="items-start">
            <AppTypeIcon type={app.type} framework={app.framework} className="mt-0.5" />
            <span className="min-w-0 flex-1">
              <span className="block truncate">{app.name}</span>
              <span className="block text-faint text-xs">
                {unlinkedAppIds.has(app.id)
                  ? 'No folder linked yet'
                  : appTypeMeta(app.type, app.framework).label}
              </span>
            </span>
            {app.id === value?.id ? <Check aria-hidden="true" className="mt-0.5 size-3.5 text-link" /> : null}
          </MenuItem>
        ))}
      </MenuContent>
    </Menu>
  );
}
