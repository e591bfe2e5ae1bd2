'use client';

import { Sparkles } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { plural } from '@/common/text/title-case.pure';
import type { SkillPacks } from '@/common/workspace/skill-packs';
import { Button, ErrorNote, Spinner, useTry } from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { InstalledSkills } from './skills-section';

/**
 * Milliseconds between two looks at a run, in force while one is going on.
 */
const LOOK_MS = 1_000;
/**
 * Characters kept of the first line of an error, so that a long one doesn't fill the list.
 */
const MAX_ERROR = 140;

/** How far the skills are that a project is being given. */
export const useSkillPackRun = (projectDir: string | undefined, refreshMs?: number) =>
  useQuarnFetch(projectDir && '/skills/pack', { query: { projectDir }, refreshMs });

/** Offers the skills that every team starts with where a project lacks some, and shows how they arrive. */
export function DefaultSkillsBanner({
  packs,
  installed: { names, projectDir, reload },
  onSetUp,
}: {
  packs: SkillPacks;
  installed: InstalledSkills;
  /** The roles are to have them as well. */
  onSetUp: () => void;
}) {
  const call = useQuarnAction();
  // The interval has to be handed to the hook whose answer says whether a run is going on. This
  // state breaks that circle: the effect below copies running into it, and the next render fetches
  // with or without the interval.
  const [polls, setPolls] = useState(false);
  const { data: run, reload: look } = useSkillPackRun(projectDir, polls ? LOOK_MS : undefined);
  const running = run?.status === 'running';
  // Whether the previous pass of the effect saw a run. It is a ref because a change of it needs no
  // render.
  const ran = useRef(false);
  // When running goes from false to true, polling starts. When it goes back to false, polling
  // stops and the installed skills are read once more, since the run may have added some. On a
  // first pass without a run, ran is still false and nothing is reloaded.
  useEffect(() => {
    setPolls(running);
    if (ran.current && !running) reload();
    ran.current = running;
  }, [running, reload]);

  // The roles are given the skills before the request goes out, so that has happened even when the
  // server refuses. A refusal returns its message and skips both refreshes below; the message is
  // shown in the banner as the problem.
  const [starting, setUp, problem] = useTry('Skills', async () => {
    onSetUp();
    const reply = await call({ path: '/skills/pack', method: 'POST', body: { projectDir } });
    if (!reply.ok) return reply.error.message || 'The skills couldn’t be set up. Try again.';
    // Polling is off until a run has been seen, so this one look is what lets running turn true
    // and the polling begin.
    look();
    // It may be over before anybody looks.
    reload();
  });
  const skills = run?.skills ?? [];
  // What was fetched since, one by one, is there.
  const failed = skills.filter(({ skill, state }) => state === 'failed' && !names.includes(skill));
  // A skill may be in several packs and counts once. With packs [a, b] and [b, c] and a installed,
  // b and c are left, which makes 2.
  const missing = [...new Set(Object.values(packs).flat())].filter((skill) => !names.includes(skill)).length;

  // The order of the cases matters: a run hides the failures of its skills until it ends, and
  // failures come before the plain offer, because a failed skill that a pack names is counted in
  // missing too.
  if (running) {
    // A failed skill counts as done as well: of 6 with 2 still installing, 4 are done.
    const done = skills.filter(({ state }) => state !== 'installing').length;
    return (
      <Banner icon={<Spinner />} note="You can keep working; they arrive as they finish.">
        Setting up the team's skills
        <span aria-live="off">
          {' '}
          — {done} of {skills.length} done.
        </span>
      </Banner>
    );
  }
  if (failed.length > 0) {
    return (
      <Banner
        note="The rest of the team is set up. These roles just won't have that expertise until it lands."
        problem={problem}
        action={
          <Button size="xs" variant="outline" disabled={starting} onClick={() => void setUp()}>
            Try again
          </Button>
        }
        more={failed.map(({ skill, error }) => (
          <li key={skill}>
            {skill}
            {error ? ` — ${error.split('\n', 1)[0]!.slice(0, MAX_ERROR)}` : null}
          </li>
        ))}
      >
        {failed.length === 1
          ? "One skill couldn't be installed."
          : `${failed.length} skills couldn't be installed.`}
      </Banner>
    );
  }
  if (missing === 0) return null;
  return (
    <Banner
      note="Projects created from now on get these automatically."
      problem={problem}
      action={
        <Button size="xs" variant="outline" onClick={() => void setUp()} loading={starting}>
          {starting ? 'Starting…' : 'Set up the default skills'}
        </Button>
      }
    >
      This team is missing {missing === 1 ? 'a skill' : plural(missing, 'skill')}.
    </Banner>
  );
}

/**
 * The frame that the three cases share. It is a status region, so a new text is announced; the
 * running count inside it turns that off for itself, or every poll could be read aloud.
 */
function Banner({
  icon = <Sparkles aria-hidden="true" className="size-4 text-faint" />,
  note,
  problem,
  action,
  more,
  children,
}: {
  icon?: ReactNode;
  note: string;
  /** Why it couldn't be begun. */
  problem?: string | null;
  action?: ReactNode;
  more?: ReactNode;
  children: ReactNode;
}) {
  return (
    <div role="status" className="flex flex-wrap items-start gap-3 rounded-lg border bg-raised px-4 py-3">
      <span className="pt-0.5">{icon}</span>
      <div className="min-w-48 flex-1">
        <p>
          {children} <span className="text-muted-foreground">{note}</span>
        </p>
        {more ? (
          <ul className="mt-1 gap-x-6 text-muted-foreground text-xs columns-[2_12rem] [&>li]:break-inside-avoid">
            {more}
          </ul>
        ) : null}
        {problem ? <ErrorNote compact className="mt-1" reason={problem} /> : null}
      </div>
      {action}
    </div>
  );
}
