'use client';

import { Trash2 } from 'lucide-react';
import { type FormEvent, useCallback, useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { WorkspaceSkill, WorkspaceSubAgent } from '@/common/channels/workspace';
import { messageOf } from '@/common/text/error-message.pure';
import { Button, ErrorNote, Field, Input, Skeleton, Spinner } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** The installer knows a skill by its folder; the name that it gives itself can be any text. */
const folderName = ({ path }: WorkspaceSkill) => path.split(/[\\/]/).pop() ?? '';

/** The skills that one sub-agent has of its own, and a way to fetch more from a repository. */
export function SubAgentSkills({ agent: { id, projectId, name } }: { agent: WorkspaceSubAgent }) {
  // Null means not read yet and shows the skeleton; an empty list means that the agent has none
  // and shows the hint.
  const [skills, setSkills] = useState<WorkspaceSkill[] | null>(null);
  const [repository, setRepository] = useState('');
  const [skill, setSkill] = useState('');
  /** The folder of the skill that is being removed, or that one is being installed. */
  const [busy, setBusy] = useState<string | null>(null);
  // Shared by reading, installing and removing, so the latest failure replaces the one before it.
  const [error, setError] = useState<string | null>(null);

  // Catches its own failures, so whoever awaits it always gets to the next step. A failed read
  // leaves the list as it was and only sets the error. It changes only with the project or the
  // agent, which is what makes the effect below read again.
  const reload = useCallback(async () => {
    try {
      // Without the desktop bridge the call gives undefined, which becomes an empty list, so the
      // skeleton doesn't stay for ever.
      setSkills((await desktopApi()?.workspaceListSubAgentInstalledSkills(projectId, id)) ?? []);
    } catch (failure) {
      console.error('Failed to load installed skills:', failure);
      setError(`The skills of this agent couldn’t be read. Open the page again. ${messageOf(failure)}`);
    }
  }, [projectId, id]);
  // An effect may return only a cleanup function, so the promise is discarded with void.
  useEffect(() => void reload(), [reload]);

  // Does nothing while another install or removal runs, or when either field holds only blanks.
  // The button is disabled under the same conditions.
  const install = async (event: FormEvent) => {
    event.preventDefault();
    if (busy || !repository.trim() || !skill.trim()) return;
    setBusy('install');
    setError(null);
    try {
      // The const assertion makes this a pair rather than an array of any length, so it can be
      // spread into the two last parameters.
      const wanted = [repository.trim(), skill.trim()] as const;
      const result = await desktopApi()?.workspaceInstallSubAgentSkill(projectId, id, ...wanted);
      // The fields are emptied only on success; after a failure they keep what was typed, ready
      // for another try.
      if (result?.success) {
        toast.success('Skill installed successfully!');
        setRepository('');
        setSkill('');
      } else setError(result?.error || 'Installation failed');
    } catch (failure) {
      console.error('Failed to install skill:', failure);
      setError('Failed to install skill');
    }
    // The list is read again before busy is released, so the buttons stay disabled until it shows
    // the result. This also runs after a failure, and a successful read doesn't clear the error
    // set above.
    await reload();
    setBusy(null);
  };

  // Busy takes the path, which is also the row's key, so the spinner appears in this row alone
  // while the other buttons are merely disabled.
  const remove = async (installed: WorkspaceSkill) => {
    setBusy(installed.path);
    setError(null);
    try {
      // For a path such as /work/skills/web-scraper this gives web-scraper, even if the skill
      // calls itself "Web Scraper".
      const folder = folderName(installed);
      const result = await desktopApi()?.workspaceUninstallSubAgentSkill(projectId, id, folder);
      // No answer at all, as without the desktop bridge, counts as a failure too. The installer's
      // own message is preferred when it gives one.
      if (!result?.success) setError(result?.error || `${installed.name} couldn’t be removed. Try again.`);
    } catch (failure) {
      console.error('Failed to remove skill:', failure);
      setError(`${installed.name} couldn’t be removed. Try again.`);
    }
    // Read again whether or not the removal worked, so the row goes only when the skill is no
    // longer reported as installed.
    await reload();
    setBusy(null);
  };

  return (
    <section aria-label="Skills" className="mx-auto max-w-xl space-y-4 border-t px-6 py-5">
      <h3 className="font-semibold text-base">Skills</h3>
      {skills === null ? (
        error ? null : (
          <Skeleton className="h-10" />
        )
      ) : skills.length === 0 ? (
        <p className="text-muted-foreground">
          {name} has no skills of its own yet. Install one from a repository.
        </p>
      ) : (
        <ul className="divide-y rounded-lg border bg-raised">
          {skills.map((installed) => (
            <li key={installed.path} className="flex items-center gap-3 px-3 py-2">
              <div className="min-w-0 flex-1">
                <p className="truncate font-medium">{installed.name}</p>
                {installed.description ? (
                  <p className="line-clamp-2 text-muted-foreground text-xs">{installed.description}</p>
                ) : null}
              </div>
              <Button
                size="icon-xs"
                variant="ghost"
                aria-label={`Remove ${installed.name}`}
                title="Remove"
                disabled={busy !== null}
                onClick={() => remove(installed)}
              >
                {busy === installed.path ? <Spinner /> : <Trash2 aria-hidden="true" />}
              </Button>
            </li>
          ))}
        </ul>
      )}
      <form aria-label="Install a skill" onSubmit={install} className="space-y-4">
        <div className="grid grid-cols-2 gap-3">
          <Field label="Repository">
            {(control) => (
              <Input
                {...control}
                placeholder="owner/repository"
                value={repository}
                onChange={({ target }) => setRepository(target.value)}
              />
            )}
          </Field>
          <Field label="Skill Name">
            {(control) => (
              <Input
                {...control}
                placeholder="e.g. coding-agent"
                value={skill}
                onChange={({ target }) => setSkill(target.value)}
              />
            )}
          </Field>
        </div>
        {error ? <ErrorNote reason={error} /> : null}
        <Button
          type="submit"
          size="sm"
          variant="outline"
          disabled={busy !== null || !repository.trim() || !skill.trim()}
        >
          {busy === 'install' ? <Spinner className="text-inherit" /> : null}
          {busy === 'install' ? 'Installing...' : 'Install Skill'}
        </Button>
      </form>
    </section>
  );
}
