'use client';

import { ChevronDown, ChevronRight, MessageCircle } from 'lucide-react';
import Link from 'next/link';
import type { ReactNode } from 'react';
import type { AppRecord } from '@/common/records/app';
import { AppManageMenu } from '@/src/components/apps/app-manage-menu';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { projectHref } from '@/src/components/common/page-links.pure';
import {
  Button,
  InlineStatus,
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuItem,
  MenuTrigger,
  QuietAction,
} from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import type { PublishState } from './publish-state.pure';

/**
 * Shared by the two switches. The pressed look hangs on `aria-pressed`, so what one sees can't
 * differ from what a screen reader is told.
 */
const SWITCH = 'h-8 aria-pressed:bg-(--bm-fill) aria-pressed:text-foreground';

/** Which app one looks at, how it stands, what to do next, and whether the agent's side is open. */
export function StudioHeader({
  projectId,
  apps,
  hasNoApps,
  selected,
  state,
  action,
  folder,
  onSelect,
  onChanged,
  onDeleted,
  onOpenFiles,
  isAdvanced,
  onAdvancedChange,
  assistantOpen,
  onToggleAssistant,
}: {
  projectId: string;
  apps: readonly AppRecord[];
  /** An empty list may also be one that couldn’t be read. */
  hasNoApps: boolean;
  /**
   * While null, the title asks to select an app, and the manage menu and both switches are left
   * out. The status and `action` don't depend on it, so the caller decides about those.
   */
  selected: AppRecord | null;
  /**
   * Null leaves the status out altogether.
   */
  state: PublishState | null;
  /** The next step on the app's way online. */
  action: ReactNode;
  /** Where the selected app's code lies. */
  folder: string | null;
  /**
   * Also called when the app that is already selected gets chosen again, since the menu's handler
   * ignores the checked value.
   */
  onSelect: (app: AppRecord) => void;
  onChanged: () => void;
  onDeleted: () => void;
  onOpenFiles: () => void;
  isAdvanced: boolean;
  /**
   * Gets the new value, whereas `onToggleAssistant` gets none and leaves the flip to the caller.
   * The header stores neither of the two.
   */
  onAdvancedChange: (isAdvanced: boolean) => void;
  assistantOpen: boolean;
  onToggleAssistant: () => void;
}) {
  // An empty name falls back to "Project" in the link, which would otherwise have nothing to click
  // on.
  const project = useProjectStore(({ name }) => name);
  // The bar gives up its parts step by step. Up to 1200px the project link and its chevron go; up
  // to 1000px the status detail and the visible word on the assistant's switch go too, though
  // screen readers still get that word and the detail stays in the tooltip. Up to 760px the bar
  // wraps into rows. The key on the manage menu mounts it anew for each app, so nothing it holds,
  // such as an open dialog, carries over from one app to the next.
  return (
    <header className="flex h-12 shrink-0 items-center gap-2 border-b px-4 max-[760px]:h-auto max-[760px]:flex-wrap max-[760px]:py-2">
      {/* The project's name stands in the bar above, too: it gives way first. */}
      <Link
        href={projectHref(projectId)}
        className="bm-focus max-w-48 shrink-0 truncate rounded-sm text-muted-foreground hover:text-foreground max-[1200px]:hidden"
      >
        {project || 'Project'}
      </Link>
      <ChevronRight aria-hidden="true" className="size-3.5 shrink-0 text-faint max-[1200px]:hidden" />
      {/* A long name gives way before the app's state does. */}
      <h1 className="flex min-w-40 shrink-[99]">
        <Menu>
          <MenuTrigger asChild>
            <Button variant="ghost" size="sm" className="-ml-1 min-w-0 shrink px-2 text-foreground">
              {selected ? <AppTypeIcon type={selected.type} framework={selected.framework} /> : null}
              <span className="truncate font-semibold">{selected?.name ?? 'Select an app'}</span>
              <ChevronDown aria-hidden="true" className="text-faint" />
            </Button>
          </MenuTrigger>
          <MenuContent>
            {hasNoApps ? <MenuItem disabled>No apps yet</MenuItem> : null}
            {apps.map((app) => (
              <MenuCheckboxItem
                key={app.id}
                checked={app.id === selected?.id}
                onCheckedChange={() => onSelect(app)}
              >
                <AppTypeIcon type={app.type} framework={app.framework} />
                {app.name}
              </MenuCheckboxItem>
            ))}
          </MenuContent>
        </Menu>
      </h1>
      {state ? (
        <InlineStatus
          live
          status={state.dot}
          label={state.label}
          detail={state.detail}
          title={state.detail ?? undefined}
          className="text-xs max-[1000px]:[&_[data-slot=detail]]:hidden"
        />
      ) : null}
      <span className="flex-1" />
      {selected ? (
        <AppManageMenu
          key={selected.id}
          app={selected}
          folder={folder}
          onChanged={onChanged}
          onDeleted={onDeleted}
          onOpenFiles={onOpenFiles}
        />
      ) : null}
      {selected ? (
        <QuietAction
          aria-pressed={isAdvanced}
          title={isAdvanced ? 'Show only what most people need' : 'Show more of how things work'}
          onClick={() => onAdvancedChange(!isAdvanced)}
          className={SWITCH}
        >
          {isAdvanced ? 'Simple' : 'Advanced'}
        </QuietAction>
      ) : null}
      {selected ? (
        <QuietAction
          aria-pressed={assistantOpen}
          title="Brimlet"
          onClick={onToggleAssistant}
          icon={<MessageCircle aria-hidden="true" className="size-4" />}
          className={SWITCH}
        >
          <span className="max-[1000px]:sr-only">Brimlet</span>
        </QuietAction>
      ) : null}
      {action}
    </header>
  );
}
