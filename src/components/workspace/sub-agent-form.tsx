'use client';

import { Check, FolderOpen } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { WorkspaceSubAgent } from '@/common/records/workspace-agent';
import { messageOf } from '@/common/text/error-message.pure';
import { changesTo } from '@/src/components/common/use-changes';
import { useUnsavedEdits } from '@/src/components/common/use-entered';
import {
  Button,
  ErrorNote,
  Field,
  Form,
  IconButton,
  Input,
  Switch,
  useBusyWith,
  useFailure,
} from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { domainIcon } from './domains.pure';
import { ImageButton, SubAgentAvatar, SubAgentFields } from './sub-agent-fields';
import { changeSubAgentImage, saveWorkspaceAgent } from './sub-agents';

/**
 * Holds only the fields that differ from the agent, which is why each is optional. The image is
 * not among them: it is uploaded on its own, without waiting for Save.
 */
type Edits = Partial<
  Pick<
    WorkspaceSubAgent,
    'name' | 'domain' | 'icon' | 'description' | 'enabled' | 'model' | 'systemPrompt' | 'localDirectory'
  >
>;

/** The settings of one sub-agent. What was typed stays until it is saved, whatever else changes the agent. */
export function SubAgentForm({
  agent,
  onSaved,
}: {
  agent: WorkspaceSubAgent;
  /** Reads the agents again. */
  onSaved: () => Promise<void>;
}) {
  // The key contains the agent's id, so what was typed for one agent is kept apart from what was
  // typed for another.
  const [edits, setEdits] = useUnsavedEdits<Edits>('typed', `sub-agent ${agent.id}`, {});
  const [busy, during] = useBusyWith<'saving' | 'uploading'>();
  const [saved, setSaved] = useState(false);
  const [error, setError] = useFailure(agent.name);
  // Edits lie over the agent as last read, so a reread updates the untouched fields and leaves the
  // typed ones alone.
  const shown = { ...agent, ...edits };
  // Counts keys, so it relies on every update going through changesTo rather than storing fields
  // that equal the agent's.
  const changed = Object.keys(edits).length > 0;

  // The "Saved" note goes after two seconds. The cleanup stops the timer when the note is
  // withdrawn earlier or the form goes away.
  useEffect(() => {
    if (!saved) return;
    const timer = setTimeout(() => setSaved(false), 2000);
    return () => clearTimeout(timer);
  }, [saved]);

  // Merges into the current edits, not those of this render, so two changes in quick succession
  // are both kept. The note "Saved" is withdrawn because it no longer holds.
  const edit = (changes: Edits) => {
    setSaved(false);
    setEdits((current) => changesTo<Edits>(agent, { ...current, ...changes }));
  };

  // The work is a promise that already runs when it is passed in, so callers must check beforehand
  // whether they may start. A failure is logged and shown here and not thrown on, so callers need
  // no catch.
  const attempt = async (what: 'saving' | 'uploading', work: Promise<void>, failed: string) => {
    setError(null);
    await during(what, work).catch((failure) => {
      console.error(failed, failure);
      setError(`${failed} Try again. ${messageOf(failure)}`);
    });
  };
  // The order matters: the agent is written, then read again, and only then are the saved edits
  // dropped, so the fields don't fall back to old values in between. If writing fails, the edits
  // stay for another try.
  const saveEdits = async () => {
    await saveWorkspaceAgent(agent, edits);
    await onSaved();
    // What was typed meanwhile is still to be saved.
    setEdits((current) => changesTo(edits, current));
    setSaved(true);
  };
  // Checks the same conditions as the Save button, before saveEdits() is called, since that call
  // starts writing at once. A name of blanks only is not saved.
  const save = () => {
    if (!changed || busy || !shown.name.trim()) return;
    void attempt('saving', saveEdits(), 'The agent couldn’t be saved.');
  };
  // Takes effect at once and rereads the agents; edits not yet saved are left untouched.
  const upload = (image: File) =>
    attempt('uploading', changeSubAgentImage(agent, image).then(onSaved), 'The image couldn’t be uploaded.');

  // The picked folder becomes an ordinary edit, kept only on Save. Closing the picker without a
  // path changes nothing.
  const chooseFolder = async () => {
    try {
      const picked = await desktopApi()?.selectFolder();
      if (picked?.path) edit({ localDirectory: picked.path });
    } catch (failure) {
      console.error('Failed to open directory dialog:', failure);
      setError('The folder picker didn’t open. Type the folder’s path instead.');
    }
  };

  return (
    <Form aria-label={agent.name} onSubmit={save} className="mx-auto max-w-xl space-y-4 px-6 py-5">
      <div className="flex items-center gap-3">
        <SubAgentAvatar agent={shown} size={48} />
        <div className="min-w-0 flex-1">
          <h2 className="truncate font-semibold text-lg">{agent.name}</h2>
          <div className="mt-1">
            <ImageButton
              label="Upload Image"
              busy={busy === 'uploading'}
              disabled={busy !== null}
              onChoose={upload}
            />
          </div>
        </div>
        <label htmlFor="agent-enabled" className="font-medium text-sm">
          Enabled
        </label>
        <Switch id="agent-enabled" checked={shown.enabled} onCheckedChange={(enabled) => edit({ enabled })} />
      </div>
      <SubAgentFields
        value={shown}
        onChange={(changes) =>
          edit(changes.domain ? { ...changes, icon: domainIcon(changes.domain) } : changes)
        }
      />
      <Field label="Local Directory">
        {(control) => (
          <div className="flex gap-2">
            <Input
              {...control}
              className="font-mono text-xs"
              placeholder="/path/to/agent/workspace"
              value={shown.localDirectory}
              onChange={({ target }) => edit({ localDirectory: target.value })}
            />
            <IconButton size="sm" variant="outline" label="Choose a folder" onClick={chooseFolder}>
              <FolderOpen aria-hidden="true" />
            </IconButton>
          </div>
        )}
      </Field>
      {error ? <ErrorNote reason={error} /> : null}
      <div className="flex items-center gap-3">
        <Button type="submit" size="sm" disabled={!changed || busy !== null || !shown.name.trim()}>
          Save
        </Button>
        <span role="status" className="flex items-center gap-1 text-sm text-success">
          {saved ? (
            <>
              <Check aria-hidden="true" className="size-4" />
              Saved
            </>
          ) : null}
        </span>
      </div>
    </Form>
  );
}
