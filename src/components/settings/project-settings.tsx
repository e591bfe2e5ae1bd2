'use client';

import { useRouter } from 'next/navigation';
import { useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { AppList } from '@/common/records/app';
import { isTypedAs } from '@/common/text/search-text.pure';
import { deleteProject, resetProject, updateProjectSettings } from '@/src/actions/projects';
import { NoProject } from '@/src/components/common/no-project';
import { changedTexts, changesTo } from '@/src/components/common/use-changes';
import { forgetEdits, useUnsavedEdits } from '@/src/components/common/use-entered';
import { forgetMessages, holdMessages } from '@/src/components/composer/message-queue';
import {
  Button,
  ConfirmDialog,
  ErrorNote,
  Field,
  Form,
  Input,
  Mono,
  Textarea,
  useTry,
} from '@/src/components/kit';
import { followUpGoals } from '@/src/components/workspace/standing-work';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { clearSharedReads } from '@/src/quarn-client/reads';
import { leaveDeletedProject, type ProjectState, useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { SettingsGroup, SettingsPage, SettingsRow } from './settings-frame';

/**
 * Edits, empties or deletes the chosen project. The page takes the project from the store and
 * hands it to two parts: Details saves name and description, and Danger holds the two steps that
 * can't be undone. Both need a project id, so without one only a notice is shown. Danger goes
 * through ConfirmByName, which calls back only after the project's name has been typed. The order
 * of calls in its `run` matters, as work has to be held and paused before data goes away.
 */
export function ProjectSettingsPage() {
  const project = useProjectStore();
  if (!project.id) {
    return <NoProject>Choose one above to change its settings.</NoProject>;
  }
  // The key makes React build Details anew for another project, so no state of the form is carried
  // from one project to the next.
  return (
    <SettingsPage title="Project">
      <Details key={project.id} project={project} />
      <Danger project={project} />
    </SettingsPage>
  );
}

interface Words {
  name: string;
  description: string;
}

function Details({ project }: { project: ProjectState }) {
  const update = useProjectStore(({ updateProjectStore }) => updateProjectStore);
  // A project without a description is treated as having an empty one. The text fields and the
  // comparison below then deal with strings only.
  const stored: Words = { name: project.name, description: project.description ?? '' };
  // Unsaved text is filed under the project's id, and holds only the fields that were edited.
  const [edits, setEdits] = useUnsavedEdits<Partial<Words>>('typed', `project ${project.id}`, {});
  // Edits lie over the stored words, so a field that was not touched follows the store. If only
  // the name was edited, the description still comes from the project.
  const { name, description } = { ...stored, ...edits };
  const edit = (more: Partial<Words>) => setEdits((known) => changesTo(stored, { ...known, ...more }));
  // Works from the merged words, not from the raw edits. The result is what gets sent, and an
  // empty one keeps the Save button disabled.
  const changes = changedTexts(stored, { name, description });

  const [saving, save, error] = useTry('Project settings', async () => {
    // The store is updated before the edits are reduced, so that fields without an edit fall back
    // to the saved words and not to the former ones. If the request throws, neither step runs and
    // the edits remain.
    update(await updateProjectSettings(project.id, changes));
    // What was typed meanwhile is still to be saved.
    setEdits((known) => changesTo(edits, known));
    toast.success('Project saved');
  });

  // A blank name blocks saving, but a blank description is allowed. Saving is also blocked while a
  // request is under way.
  return (
    <Form className="space-y-4" onSubmit={save}>
      <Field label="Name">
        {(control) => (
          <Input
            {...control}
            maxLength={120}
            value={name}
            onChange={(event) => edit({ name: event.target.value })}
          />
        )}
      </Field>
      <Field label="Description" hint="Your team reads it before it begins.">
        {(control) => (
          <Textarea
            {...control}
            maxLength={2000}
            value={description}
            onChange={(event) => edit({ description: event.target.value })}
          />
        )}
      </Field>
      {error ? <ErrorNote reason={error} /> : null}
      <Button type="submit" size="sm" disabled={Object.keys(changes).length === 0 || !name.trim() || saving}>
        Save
      </Button>
    </Form>
  );
}

function Danger({ project }: { project: ProjectState }) {
  const router = useRouter();
  const userId = useBrimletUserStore(({ id }) => id);
  // Holds both whether the dialog is open and which of the two actions it is for. null closes it.
  const [asking, setAsking] = useState<'reset' | 'delete' | null>(null);

  const run = async () => {
    // What agents still do for it would have no place any more, nor anybody who could end it.
    holdMessages(project.id);
    // Messages are held before the pause is requested, so that none of them starts new work in
    // between. The reply to the pause is not looked at, so a refusal reported there doesn't stop
    // the reset or deletion.
    const pause = to('/projects/:projectId/console/pause', { projectId: project.id });
    await askDaemon({ path: pause, method: 'POST' });
    if (asking === 'reset') {
      await resetProject(userId, project.id);
      // Reached only once the reset has succeeded. If it throws, the held messages are not
      // forgotten.
      forgetMessages(project.id);
      // Talks are only read on from where they were.
      clearSharedReads();
      // Not waited for, and a failure is dropped: the reset itself is done by then, and its
      // success is reported regardless.
      void followUpGoals(project.id).catch(() => {});
      toast.success('The project is empty again');
    } else {
      // The apps have to be listed before the project is deleted, because the list is asked for by
      // project. Their ids are needed afterwards to end the dev servers; without a list, the loop
      // has nothing to go through.
      const apps = await askDaemon({ path: '/apps', query: { project: project.id }, reads: AppList });
      await deleteProject(project.id);
      // Nobody could end them any more, or look at them.
      for (const { id: webAppId } of apps.data ?? [])
        void askDaemon({ path: '/dev-server', method: 'DELETE', query: { webAppId } });
      forgetMessages(project.id);
      forgetEdits(project.id);
      toast.success(`${project.name} was deleted`);
      // A notice may have led to another project meanwhile.
      if (useProjectStore.getState().id !== project.id) return null;
      // `getState` above gives the project chosen at this moment, while `project` is the one this
      // callback was made with. Only if they are still the same is the user taken to the list of
      // projects; otherwise they stay where they are.
      void leaveDeletedProject(userId);
      router.push('/projects');
    }
    return null;
  };
  return (
    <>
      <SettingsGroup title="Danger zone">
        <SettingsRow
          label="Reset"
          hint="Removes tasks, messages, documents, memory and all data that apps have stored. Apps and channels stay."
        >
          <Button size="sm" variant="outline" onClick={() => setAsking('reset')}>
            Reset project
          </Button>
        </SettingsRow>
        <SettingsRow
          label="Delete"
          hint="Removes the project with its apps and everything they store. Folders on this computer stay."
        >
          <Button size="sm" variant="destructive" onClick={() => setAsking('delete')}>
            Delete project
          </Button>
        </SettingsRow>
      </SettingsGroup>
      {asking ? (
        <ConfirmByName
          title={asking === 'reset' ? `Reset ${project.name}?` : `Delete ${project.name}?`}
          name={project.name}
          action={asking === 'reset' ? 'Reset project' : 'Delete project'}
          onConfirm={run}
          onClose={() => setAsking(null)}
        />
      ) : null}
    </>
  );
}

/** For what can't be taken back: the name has to be typed. */
function ConfirmByName({
  title,
  name,
  action,
  onConfirm,
  onClose,
}: {
  title: string;
  name: string;
  action: string;
  onConfirm: () => Promise<null>;
  onClose: () => void;
}) {
  // Starts empty each time, as the dialog is only mounted while an action is being asked about. A
  // name typed for a reset therefore doesn't unlock a later deletion.
  const [typed, setTyped] = useState('');
  // The action stays disabled until isTypedAs accepts the text for this name. The label shows the
  // name to copy, so nobody has to remember it.
  return (
    <ConfirmDialog
      title={title}
      description="This can’t be undone."
      action={action}
      disabled={!isTypedAs(typed, name)}
      onConfirm={onConfirm}
      onClose={onClose}
    >
      <Field
        label={
          <>
            Type <Mono>{name}</Mono> to go on
          </>
        }
      >
        {(control) => (
          <Input {...control} autoFocus value={typed} onChange={(event) => setTyped(event.target.value)} />
        )}
      </Field>
    </ConfirmDialog>
  );
}
