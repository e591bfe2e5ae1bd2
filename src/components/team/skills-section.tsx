'use client';

import { Plus, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button, Chip, cn } from '@/src/components/kit';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AddSkillPicker, InstallSkillDialog, SkillPreview } from './skill-dialogs';

/**
 * The names and the folder they were read for travel together, so that previews and installations
 * use the same project as the list.
 */
export interface InstalledSkills {
  names: readonly string[];
  projectDir: string;
  reload: () => void;
}

/** Those that a project's agents find on this computer. */
export function useInstalledSkills(projectId: string): {
  installed: InstalledSkills | null;
  loading: boolean;
} {
  // Comes first, because the list can't be asked for without the folder's path. As long as that is
  // empty, the fetch below gets no address.
  const folder = useEnsureProjectFolder(projectId);
  const { path } = folder;
  const { data, loading, reload } = useQuarnFetch(path && '/skills', {
    query: { projectDir: path },
  });
  // Never half filled: without a path or an answer it is null as a whole. `loading` covers both
  // steps, one after the other.
  return {
    installed: path && data ? { names: data.skills, projectDir: path, reload } : null,
    loading: folder.loading || loading,
  };
}

export const TeamSection = ({
  title,
  hint,
  children,
}: {
  title: string;
  hint?: ReactNode;
  children: ReactNode;
}) => (
  <section aria-label={title}>
    <h3 className={cn('font-medium', !hint && 'mb-1.5')}>{title}</h3>
    {hint ? <p className="mb-1.5 text-muted-foreground text-xs">{hint}</p> : null}
    {children}
  </section>
);

/** The skills that an agent is told of, and the way to more of them. */
export function SkillsSection({
  skills,
  label,
  installed,
  onChange,
}: {
  skills: readonly string[];
  /** Whose they are. */
  label: string;
  installed: InstalledSkills;
  onChange: (skills: string[]) => void;
}) {
  // One value for two dialogs, so they can't be open at once. The preview has its own state: it
  // can open over the picker, and closing it leads back there with the ticks intact.
  const [open, setOpen] = useState<'add' | 'install' | null>(null);
  const [shown, setShown] = useState<string | null>(null);
  // The names that the picker ticks when it opens.
  const [fresh, setFresh] = useState<readonly string[]>([]);
  const call = useQuarnAction();
  const { names, projectDir, reload } = installed;
  /** Whoever fetches one from here wants it for this role. */
  const offer = async (asked?: string) => {
    // Asked for directly, because `names` still holds the list from before the installation, and
    // reload doesn't hand back the new one.
    const { data } = await call({ path: '/skills', query: { projectDir } });
    reload();
    // Keeps what wasn't there before, and the skill that was asked for even if it was. From a, b
    // to a, b, c this gives c; asking for a again gives a. Without an answer nothing is ticked.
    setFresh(data?.skills.filter((name) => name === asked || !names.includes(name)) ?? []);
    // Takes the place of the install dialog, and mounts the picker with the fresh names already
    // set.
    setOpen('add');
  };
  // Forgets the fresh names as well, or the next 'Add a skill' would begin with them ticked.
  const close = () => {
    setFresh([]);
    setOpen(null);
  };
  // A skill that isn't on this computer keeps its chip, marked as not installed, and can still be
  // taken off. Added names are appended, so the order of the others stays.
  return (
    <TeamSection title="Skills" hint="Guides that it can read when a task calls for one.">
      <div className={cn('flex flex-wrap items-center gap-1.5', skills.length === 0 && '-ml-2')}>
        {skills.map((skill) => (
          <Chip key={skill} className="h-6 pr-0.5 text-foreground">
            <span className="flex items-center gap-0.5">
              <button type="button" className="bm-focus rounded-sm" onClick={() => setShown(skill)}>
                {skill}
                {names.includes(skill) ? null : <span className="text-faint"> · not installed</span>}
              </button>
              <button
                type="button"
                aria-label={`Take ${skill} off`}
                className="bm-focus grid size-4.5 place-items-center rounded-sm text-faint hover:text-foreground"
                onClick={() => onChange(skills.filter((other) => other !== skill))}
              >
                <X aria-hidden="true" />
              </button>
            </span>
          </Chip>
        ))}
        <Button variant="ghost" size="xs" onClick={() => setOpen('add')}>
          <Plus aria-hidden="true" />
          Add a skill
        </Button>
        <Button variant="ghost" size="xs" onClick={() => setOpen('install')}>
          Install a new skill
        </Button>
      </div>
      {open === 'add' ? (
        <AddSkillPicker
          installed={names}
          taken={skills}
          chosen={fresh}
          roleLabel={label}
          onAdd={(added) => onChange([...skills, ...added])}
          onLookInside={setShown}
          onClose={close}
        />
      ) : null}
      {open === 'install' ? (
        <InstallSkillDialog projectDir={projectDir} onInstalled={offer} onClose={close} />
      ) : null}
      {shown ? <SkillPreview name={shown} projectDir={projectDir} onClose={() => setShown(null)} /> : null}
    </TeamSection>
  );
}
