'use client';

import { useRouter } from 'next/navigation';
import { useState } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { createProject, getProjectsByOrganizationId } from '@/src/actions/projects';
import { createNamed } from '@/src/actions/sent-once';
import { projectHref } from '@/src/components/common/page-links.pure';
import { Form, Input, Modal, PrimaryAction, useBusy } from '@/src/components/kit';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { switchActiveProject } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/** Names a new project, opens it and makes it the active one. */
export function CreateProjectDialog({
  open,
  onOpenChange,
  onCreated,
  organizationId,
  returnTo,
  stay = false,
}: {
  /**
   * Closing doesn't unmount the component, it only makes it draw nothing, so its state outlives a
   * closed dialog.
   */
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onCreated?: () => void;
  /** The current organization unless named. */
  organizationId?: string;
  /** A page of the app area to go on to instead of the project's home. */
  returnTo?: string;
  /** The page that is open goes on with the new project. */
  stay?: boolean;
}) {
  // The hooks from here on run even while the dialog is closed. They have to stay above the early
  // return, since React needs the same hooks in the same order at each render.
  const router = useRouter();
  const userId = useBrimletUserStore(({ id }) => id);
  const currentOrganization = useBrimletOrganizationStore(({ id }) => id);
  const [name, setName] = useState('');

  // Empties the name as well, or the text of a cancelled project would be back at the next
  // opening.
  const close = () => {
    setName('');
    onOpenChange(false);
  };

  // The closing, the callback and the move to the new project come after the awaited creation, so
  // none of them happens if it fails.
  const [creating, create] = useBusy(async () => {
    try {
      // With `||` an empty id falls back to the current organization too, not only a missing one.
      const organization_id = organizationId || currentOrganization;
      // The trimmed name is what is created and what is searched for below, so both calls speak of
      // the same text.
      const wanted = { organization_id, user_id: userId, name: name.trim() };
      // Besides the record and the function that creates it, `createNamed` gets a way to look up
      // projects of that name in the same organization.
      const project = await createNamed(
        wanted,
        createProject,
        async () => (await getProjectsByOrganizationId(organization_id, { search: wanted.name })).data,
      );
      toast.success('Project created!');
      close();
      onCreated?.();
      // Not awaited, so the change of page below doesn't wait for it.
      void switchActiveProject(project, userId);
      // `stay` comes first and leaves the page as it is. Otherwise `returnTo` wins over the
      // project's home: 'studio' leads to /quarn/studio.
      if (!stay) router.push(returnTo ? `/quarn/${returnTo}` : projectHref(project.id));
    } catch (error) {
      // `close` hasn't run if the creation failed, so the dialog stays open with the typed name
      // and the user can try again.
      console.error('Failed to create project:', error);
      toast.error(messageOf(error) || 'Couldn’t create the project.');
    }
  });

  if (!open) return null;
  // The name can be sent by the button or by submitting the form. The form repeats the check for a
  // blank name and also looks at `creating`, because the button's disabled state doesn't cover it.
  return (
    <Modal
      title="Create New Project"
      description="Set up a new project for your organization"
      width="narrow"
      busy={creating}
      onClose={close}
      footer={
        <PrimaryAction loading={creating} disabled={!name.trim()} onClick={create}>
          Create Project
        </PrimaryAction>
      }
    >
      <Form onSubmit={() => name.trim() && !creating && create()}>
        <Input
          autoFocus
          aria-label="Project name"
          placeholder="Project name *"
          maxLength={120}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </Form>
    </Modal>
  );
}
