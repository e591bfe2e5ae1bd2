'use client';

import { Trash2 } from 'lucide-react';
import { Activity, useState } from 'react';
import type { WorkspaceSkill } from '@/common/channels/workspace';
import {
  ErrorNote,
  IconButton,
  SegmentedTabs,
  Skeleton,
  useBusyWith,
  useFailure,
} from '@/src/components/kit';
import { CustomSkillForm } from './custom-skill-form';
import { NodeRequiredBanner } from './node-required-banner';
import { SkillRegistryBrowser } from './skill-registry-browser';
import { listSkills, type SkillTarget, uninstallTargetSkill } from './skill-target';
import { useWorkspaceRead } from './use-workspace-read';

/** The installer knows a skill by its folder; the name that it gives itself can be any text. */
const folderName = ({ path }: WorkspaceSkill) => path.split(/[\\/]/).pop() ?? '';

/**
 * `as const` keeps the values literal, so the type of `view` follows from this list. A new entry
 * gets its tab by itself but also needs its own branch in the markup below.
 */
const VIEWS = [
  { value: 'installed', label: 'Installed' },
  { value: 'registry', label: 'Skill registry' },
  { value: 'custom', label: 'Custom skills' },
] as const;

/** The skills that one agent has of its own, and the ways to more. */
export function AgentSkills({ projectId, agentId, name }: SkillTarget & { name: string }) {
  const [view, setView] = useState<(typeof VIEWS)[number]['value']>('installed');
  // The key names both agent and project, so another agent is another read: agent a1 in project p1
  // gives `skills/a1?projectId=p1`, and no agent leaves the first part empty. `skills` is null
  // until a read has succeeded, which is not the same as an empty list: null shows the skeleton,
  // or just the error note if the read failed.
  const {
    data: skills,
    error: unread,
    reload,
  } = useWorkspaceRead(`skills/${agentId ?? ''}?projectId=${projectId}`, () =>
    listSkills({ projectId, agentId }),
  );
  /** The folder of the skill that is being removed. */
  const [removing, during] = useBusyWith();
  // Kept apart from `unread`, so a failed removal and a failed read can both be on screen.
  const [error, setError] = useFailure('Skills');

  // Takes nothing out of the list itself; the list changes through the read at the end.
  const remove = async (installed: WorkspaceSkill) => {
    setError(null);
    try {
      // A path such as `/skills/pdf-tools` sends `pdf-tools`, whatever the skill calls itself.
      const result = await uninstallTargetSkill({ projectId, agentId }, folderName(installed));
      // A removal can fail without throwing. `||` also replaces an empty error text with the
      // general sentence.
      if (!result.success) setError(result.error || `${installed.name} couldn’t be removed. Try again.`);
    } catch (failure) {
      console.error('Failed to remove skill:', failure);
      setError(`${installed.name} couldn’t be removed. Try again.`);
    }
    // Runs after a failure as well, so the list shows what is really installed. The promise given
    // to `during` settles only after this read.
    await reload();
  };

  // Both ways to install write to the same target and end in the same read, so a new skill shows
  // up in the list and in what the registry counts as installed.
  const ways = { target: { projectId, agentId }, onInstalled: reload };
  // While one skill is being removed, the buttons of all rows are disabled, but only the row with
  // that path shows it. Rows go by path because a name is free text.
  return (
    <section aria-label="Skills" className="mx-auto max-w-xl space-y-4 px-6 py-5">
      <header className="flex items-center justify-between gap-4">
        <h3 className="font-semibold text-base">Skills</h3>
        <SegmentedTabs size="sm" label="Skills to show" value={view} onChange={setView} options={VIEWS} />
      </header>
      {error ? <ErrorNote reason={error} /> : null}
      {unread ? (
        <ErrorNote reason={`The skills of this agent couldn’t be read. ${unread.message}`} onRetry={reload} />
      ) : null}
      {view === 'installed' ? null : <NodeRequiredBanner />}
      {/* An installation goes on, and says what came of it, while its owner looks at another view. */}
      <Activity mode={view === 'registry' ? 'visible' : 'hidden'}>
        <SkillRegistryBrowser {...ways} installed={skills ?? []} />
      </Activity>
      <Activity mode={view === 'custom' ? 'visible' : 'hidden'}>
        <CustomSkillForm {...ways} />
      </Activity>
      {view !== 'installed' ? null : skills === null ? (
        unread ? null : (
          <Skeleton className="h-10" />
        )
      ) : skills.length === 0 ? (
        <p className="text-muted-foreground">
          {name} has no skills of its own yet{agentId ? ', and no message can call on it without one' : ''}.
          Choose one from the registry, or install one from a repository.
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
              <IconButton
                size="xs"
                label={`Remove ${installed.name}`}
                title="Remove"
                disabled={removing !== null}
                onClick={() => during(installed.path, remove(installed))}
                loading={removing === installed.path}
              >
                <Trash2 aria-hidden="true" />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
