'use client';

import { useState } from 'react';
import {
  isUnreadCommand,
  parseSkillInstallInput,
  readInstallCommand,
} from '@/common/workspace/skill-source.pure';
import { withoutSent } from '@/src/components/common/drafts';
import { Button, ErrorNote, Field, Form, Input, Mono, useBusy, useFailure } from '@/src/components/kit';
import { installTargetSkill, type SkillTarget } from './skill-target';

/**
 * Installs from any repository. Skill sites tell their readers a whole command; of one that is pasted here only the
 * repository and the skill are taken.
 */
export function CustomSkillForm({
  target,
  onInstalled,
}: {
  /**
   * The agent or project to install for. It is passed on to installTargetSkill as it is, and
   * nothing here reads it.
   */
  target: SkillTarget;
  onInstalled: () => Promise<void>;
}) {
  const [repository, setRepository] = useState('');
  const [skill, setSkill] = useState('');
  // Tells of the last finished attempt and is cleared when the next one starts.
  const [installed, setInstalled] = useState(false);
  const [error, setError] = useFailure('New skill');
  // Both fields are read anew on each render, so the preview, the placeholder of the skill field
  // and the installation share one reading. The result can be null, which hides the preview and
  // stops the installation.
  const source = parseSkillInstallInput(repository, skill);
  /** Pressing says what is wrong with it. */
  const isUnread = source !== null && isUnreadCommand(source.repo);
  // A command may ask for all skills of its repository.
  const ready = Boolean(source?.skill || isUnread || readInstallCommand(repository));

  const [busy, install] = useBusy(async () => {
    // Being ready doesn't prove that there is a source, because the last condition of ready looks
    // at the repository text alone. Both are therefore checked before source.repo is used.
    if (busy || !source || !ready) return;
    // The last outcome goes first, so an old success note can't stand beside the error of a new
    // attempt.
    setInstalled(false);
    setError(null);
    try {
      // A source without a skill name is sent with an empty one, as a command may ask for a whole
      // repository.
      const result = await installTargetSkill(target, source.repo, source.skill ?? '');
      if (result.success) {
        // The text handed over is what this attempt was started with, not what the field may hold
        // after the wait.
        setRepository(withoutSent(repository));
        setSkill(withoutSent(skill));
        setInstalled(true);
      } else setError(result.error || 'Installation failed');
      // Also runs after a refused installation, so the caller gets to refresh whatever the result
      // said.
      await onInstalled();
    } catch (failure) {
      // Reached when a call rejects. A result that merely says it had no success is shown with its
      // own error text above.
      console.error('Failed to install skill:', failure);
      setError('Failed to install skill');
    }
  });

  return (
    <Form aria-label="Install a skill" onSubmit={install} className="space-y-4">
      <div className="grid grid-cols-2 gap-3">
        <Field label="Repository" hint="Or the whole command that a skill site tells you">
          {(control) => (
            <Input
              {...control}
              placeholder="owner/repository"
              value={repository}
              onChange={(event) => setRepository(event.target.value)}
            />
          )}
        </Field>
        <Field label="Skill Name">
          {(control) => (
            <Input
              {...control}
              placeholder={source?.skill ?? 'e.g. coding-agent'}
              value={skill}
              onChange={(event) => setSkill(event.target.value)}
            />
          )}
        </Field>
      </div>
      {source && !isUnread ? (
        <p className="rounded-md bg-muted px-3 py-2 text-muted-foreground text-xs">
          Will execute <Mono>{commandOf(source)}</Mono>
        </p>
      ) : null}
      {installed ? (
        <p role="status" className="text-success">
          Skill installed successfully!
        </p>
      ) : null}
      {error ? <ErrorNote reason={error} /> : null}
      <Button type="submit" size="sm" variant="outline" disabled={!ready} loading={busy}>
        {busy ? 'Installing...' : 'Install Skill'}
      </Button>
    </Form>
  );
}

/**
 * Builds the text of the preview; the installation itself gets repository and skill as separate
 * values. { repo: 'a/b', skill: 'c' } gives "npx skills add a/b --skill c --agent openclaw -y",
 * and without a skill the "--skill c" part is left out.
 */
const commandOf = ({ repo, skill }: { repo: string; skill?: string }) =>
  ['npx skills add', repo, ...(skill ? ['--skill', skill] : []), '--agent openclaw -y'].join(' ');
