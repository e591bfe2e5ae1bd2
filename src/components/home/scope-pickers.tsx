'use client';

import { ChevronDown, FolderClosed, LayoutGrid, Plus, Users } from 'lucide-react';
import { useState } from 'react';
import { NewAppDialog } from '@/src/components/apps/new-app-dialog';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { useRecentWork } from '@/src/components/common/recent-work';
import { Menu, MenuCheckboxItem, MenuItem, MenuSeparator, MenuTrigger } from '@/src/components/kit';
import { CreateProjectDialog } from '@/src/components/organization/create-project-dialog';
import { useProjectChoice } from '@/src/components/organization/project-switcher';
import { switchActiveProject, useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { CHIP, ChipMenu } from './destination-picker';
import type { AppChoice } from './home-send';

/** The project that the request belongs to. Another one becomes the open project, and the text stays. */
export function ProjectPicker({
  open,
  onOpenChange,
  onClosed,
}: {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * Goes to the menu alone; the dialog for a new project doesn't report to it.
   */
  onClosed: () => void;
}) {
  const { id, name } = useProjectStore();
  const userId = useBrimletUserStore((user) => user.id);
  const { projects, loading, failed } = useProjectChoice(open);
  // Kept here and not in the menu: the dialog stands beside the menu, so it can stay open after
  // the menu has closed.
  const [creating, setCreating] = useState(false);
  // The note below the list has three forms. A failure is told even when some projects are listed.
  // Without one, an empty list reads “Loading…” while it is being read and “No projects yet” after
  // that; a list with entries needs no note.
  return (
    <>
      <Menu open={open} onOpenChange={onOpenChange}>
        <MenuTrigger
          aria-label={id ? `In the project ${name}. Choose another` : 'Choose a project'}
          className={`${CHIP} text-muted-foreground`}
        >
          <FolderClosed aria-hidden="true" className="size-3.5 shrink-0" />
          <span className="max-w-52 truncate">{name || 'Choose a project'}</span>
          <ChevronDown aria-hidden="true" className="size-3 shrink-0 text-faint" />
        </MenuTrigger>
        <ChipMenu onClosed={onClosed}>
          {projects.map((project) => (
            <MenuCheckboxItem
              key={project.id}
              checked={project.id === id}
              onCheckedChange={() => void switchActiveProject(project, userId)}
            >
              <span className="truncate">{project.name}</span>
            </MenuCheckboxItem>
          ))}
          {failed ? (
            <p className="px-2 py-1.5 text-faint">Your projects can’t be read at the moment.</p>
          ) : projects.length === 0 ? (
            <p className="px-2 py-1.5 text-faint">{loading ? 'Loading…' : 'No projects yet'}</p>
          ) : null}
          <MenuSeparator />
          <MenuItem onSelect={() => setCreating(true)}>
            <Plus /> New project
          </MenuItem>
        </ChipMenu>
      </Menu>
      <CreateProjectDialog stay open={creating} onOpenChange={setCreating} />
    </>
  );
}

/** The app that software work is about. Without one the team finds out, or proposes to make it. */
export function ScopeAppPicker({
  choice,
  onChoose,
  onClosed,
}: {
  /**
   * Null stands for any app. An `app` choice carries the record of one that is there, a `new`
   * choice only the wish for one.
   */
  choice: AppChoice | null;
  onChoose: (choice: AppChoice | null) => void;
  onClosed: () => void;
}) {
  // The same source that `RequestPage` reloads once a new app has been made, which is how that app
  // gets into this list.
  const { apps } = useRecentWork();
  // The dialog is mounted only while this is true, so it begins afresh each time and keeps nothing
  // of a name that was given up.
  const [naming, setNaming] = useState(false);
  // A wish named Tarts reads “New: Tarts”, an app whose name is empty “Untitled app”, and no
  // choice “Any app”. The same words go into the label for screen readers.
  const label =
    choice?.kind === 'new'
      ? `New: ${choice.wish.name}`
      : choice
        ? choice.app.name || 'Untitled app'
        : 'Any app';
  // Apps are compared by id, since the chosen record and the one in the list may be different
  // objects for the same app. While a new app is chosen, no entry is checked, and only the label
  // on the button tells of it. The handlers ignore the checked state they are given: picking the
  // checked entry chooses it again and doesn't clear it. “Any app” is the way back to null.
  return (
    <>
      <Menu>
        <MenuTrigger
          aria-label={`About: ${label}. Choose an app`}
          className={`${CHIP} text-muted-foreground`}
        >
          <LayoutGrid aria-hidden="true" className="size-3.5 shrink-0" />
          <span className="max-w-52 truncate">{label}</span>
          <ChevronDown aria-hidden="true" className="size-3 shrink-0 text-faint" />
        </MenuTrigger>
        <ChipMenu onClosed={onClosed}>
          <MenuCheckboxItem checked={choice === null} onCheckedChange={() => onChoose(null)}>
            <Users /> Any app
          </MenuCheckboxItem>
          {apps.map((app) => (
            <MenuCheckboxItem
              key={app.id}
              checked={choice?.kind === 'app' && choice.app.id === app.id}
              onCheckedChange={() => onChoose({ kind: 'app', app })}
            >
              <AppTypeIcon type={app.type} framework={app.framework} size={15} />
              <span className="truncate">{app.name || 'Untitled app'}</span>
            </MenuCheckboxItem>
          ))}
          <MenuSeparator />
          <MenuItem onSelect={() => setNaming(true)}>
            <Plus /> New app…
          </MenuItem>
        </ChipMenu>
      </Menu>
      {naming ? (
        <NewAppDialog
          confirmLabel="Choose"
          onClose={() => setNaming(false)}
          onCreate={(type, manifest, name) => {
            // The manifest can be absent. The empty object then leaves its three fields undefined,
            // and the wish has just a type and a name.
            const { variantId, framework, manifestId } = manifest ?? {};
            // Nothing is made at this point. The wish travels with the request, and
            // `startSoftware` spreads it into `createApp` when the work begins, so its field names
            // have to fit that call. `variantId` is therefore renamed to `manifestVariant`.
            const wish = { type, name, framework, manifestId, manifestVariant: variantId };
            // The choice is handed up before the dialog closes; closing it in any other way leaves
            // the earlier choice as it was.
            onChoose({ kind: 'new', wish });
            setNaming(false);
          }}
        />
      ) : null}
    </>
  );
}
