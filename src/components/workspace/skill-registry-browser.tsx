'use client';

import { Check, ChevronLeft, ChevronRight, ExternalLink, KeyRound } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { WorkspaceSkill } from '@/common/channels/workspace';
import type { RegistrySkill } from '@/common/records/registry-skill';
import { readInstallCommand } from '@/common/workspace/skill-source.pure';
import { getRegistryCategories, searchRegistrySkills } from '@/src/actions/skills-registry';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { SkillAvatar } from '@/src/components/agents/registry-skills';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  Button,
  EmptyState,
  ErrorNote,
  IconButton,
  SearchField,
  Skeleton,
  StatusPill,
  useBusyWith,
  useFailure,
} from '@/src/components/kit';
import { SkillConfigurationDialog } from './skill-configuration-dialog';
import { pageNumbers, skillSlug } from './skill-registry.pure';
import { addVariables, installTargetSkill, type SkillTarget } from './skill-target';

/**
 * Both the limit sent with a search and the divisor for the number of pages, which must agree or
 * the page bar would offer wrong pages.
 */
const PAGE = 20;
const TYPING_MS = 400;
/**
 * The category that stands for no filter. It is put before the loaded ones, so it can be chosen
 * even while those are missing.
 */
const EVERY = 'All';

/** Skills that Brimlet's own team has looked at, to be installed for one agent. */
export function SkillRegistryBrowser({
  target,
  installed,
  onInstalled,
}: {
  target: SkillTarget;
  /**
   * Only the names are used, to mark the skills that the agent already has.
   */
  installed: readonly WorkspaceSkill[];
  onInstalled: () => Promise<void>;
}) {
  const [search, setSearch] = useState('');
  // What the registry is asked for, as opposed to search, which is the raw text in the field. A
  // new keyword or category goes back to page 1, since the former page may not exist in the new
  // result.
  const [wanted, setWanted] = useState({ keyword: '', category: EVERY, page: 1 });
  // Holds the id of the skill being installed, or null. While it is set, the install buttons of
  // all rows are disabled, but only the row with that id shows progress.
  const [installing, during] = useBusyWith();
  // Set while a skill that needs configuration waits for its values, which are collected here as
  // they are typed.
  const [asking, setAsking] = useState<{ skill: RegistrySkill; values: Record<string, string> } | null>(null);
  const [error, setError] = useFailure('New skill');
  const { data: categories } = useCloudRead('skills-registry/categories', getRegistryCategories, {
    about: null,
  });
  // The name of the read contains the whole of wanted, so each combination of keyword, category
  // and page is told apart and a change leads to another read.
  const {
    data,
    loading,
    error: unread,
    reload,
  } = useCloudRead(
    `skills-registry/page ${JSON.stringify(wanted)}`,
    () => searchRegistrySkills({ ...wanted, limit: PAGE }),
    { about: null },
  );
  // Waits until typing has paused for 400 ms before it searches; an emptied field takes effect
  // without that wait.
  useEffect(() => {
    const keyword = search.trim();
    // An unchanged keyword returns the same object, which React takes as no change. Typing a blank
    // after "git" on page 3 therefore keeps page 3. The updater form also keeps a category that
    // was chosen during the wait.
    const later = setTimeout(
      () => setWanted((now) => (now.keyword === keyword ? now : { ...now, keyword, page: 1 })),
      keyword ? TYPING_MS : 0,
    );
    // Each keystroke cancels the wait of the one before, so only the last text becomes a keyword.
    return () => clearTimeout(later);
  }, [search]);

  const install = async (skill: RegistrySkill, values: Record<string, string>) => {
    // Closes the configuration dialog at once. The values aren't lost with it, as they came in as
    // an argument.
    setAsking(null);
    setError(null);
    const add = async () => {
      // The answer is either a reason or null, so it can be set as it is.
      setError(await installFromRegistry(target, skill, values));
      await onInstalled();
    };
    // Calling add() starts the work, and its promise goes to during together with the id of the
    // row. The catch covers saving the variables, installing and the caller's refresh alike.
    await during(skill.id, add()).catch((failure) => {
      console.error('Failed to install skill:', failure);
      setError('Failed to install skill');
    });
  };

  const skills = data?.data ?? [];
  // Falls back to the number of rows when there is no total, which makes it 0 before the first
  // answer.
  const total = data?.total ?? skills.length;
  // Rounded up so that a partly filled last page counts: 41 skills make 3 pages. With 0 or 1 the
  // page bar isn't shown.
  const pages = Math.ceil(total / PAGE);
  // Names are compared as slugs on both sides, because an installed skill may be written
  // differently from its entry in the registry.
  const has = new Set(installed.map(({ name }) => skillSlug(name)));
  // A skill with variables opens the dialog first and is installed on confirming; one without them
  // is installed straight away with an empty record.
  return (
    <section aria-label="Brimlet Skill Registry" className="space-y-3">
      <p className="text-muted-foreground">Curated and verified skills by the Brimlet team</p>
      {error ? <ErrorNote reason={error} /> : null}
      <SearchField
        label="Search the registry"
        placeholder="Search skills, providers, descriptions..."
        value={search}
        onChange={setSearch}
      />
      <div className="flex flex-wrap gap-1.5">
        {[EVERY, ...(categories ?? [])].map((category) => (
          <button
            key={category}
            type="button"
            aria-pressed={category === wanted.category}
            onClick={() => setWanted({ ...wanted, category, page: 1 })}
            className="bm-focus h-7 rounded-full border px-3 text-muted-foreground hover:bg-accent aria-pressed:border-transparent aria-pressed:bg-primary-soft aria-pressed:font-medium aria-pressed:text-link"
          >
            {category}
          </button>
        ))}
      </div>
      {loading ? <Skeleton className="h-40" /> : null}
      {unread && !data ? (
        <ErrorNote reason="The skill registry can’t be read right now." onRetry={reload} />
      ) : null}
      {data ? (
        <p className="text-faint text-xs">
          {total} {total === 1 ? 'skill' : 'skills'} found
        </p>
      ) : null}
      {data && skills.length === 0 ? (
        <EmptyState title="No skills found">Try adjusting your search or category filter.</EmptyState>
      ) : null}
      <ul className="divide-y rounded-lg border bg-raised empty:hidden">
        {skills.map((skill) => (
          <li key={skill.id} className="flex items-center gap-3 px-3 py-2.5">
            <SkillAvatar skill={skill} />
            <div className="min-w-0 flex-1">
              <p className="flex items-center gap-2">
                <span className="truncate font-medium">{skill.name}</span>
                <span className="shrink-0 text-faint text-xs">{skill.provider}</span>
                <StatusPill label={skill.category} />
                {Object.keys(skill.env_vars).length > 0 ? (
                  <KeyRound aria-label="Requires configuration" className="size-3.5 shrink-0 text-faint" />
                ) : null}
              </p>
              <p className="line-clamp-2 text-muted-foreground text-xs">{skill.description}</p>
            </div>
            {skill.reference_url ? (
              <IconButton
                size="xs"
                label={`Read about ${skill.name}`}
                title="Read about it"
                onClick={() => openExternalUrl(skill.reference_url)}
              >
                <ExternalLink aria-hidden="true" />
              </IconButton>
            ) : null}
            {has.has(skillSlug(skill.name)) ? (
              <span className="flex items-center gap-1 text-success text-xs">
                <Check aria-hidden="true" className="size-3.5" />
                Installed
              </span>
            ) : (
              <Button
                size="xs"
                variant="outline"
                aria-label={`Install ${skill.name}`}
                disabled={installing !== null}
                onClick={() =>
                  Object.keys(skill.env_vars).length > 0
                    ? setAsking({ skill, values: {} })
                    : void install(skill, {})
                }
                loading={installing === skill.id}
              >
                {installing === skill.id ? 'Installing...' : 'Install'}
              </Button>
            )}
          </li>
        ))}
      </ul>
      {pages > 1 ? (
        <PageBar page={wanted.page} pages={pages} onPage={(page) => setWanted({ ...wanted, page })} />
      ) : null}
      {asking ? (
        <SkillConfigurationDialog
          skill={asking.skill.name}
          variables={asking.skill.env_vars}
          values={asking.values}
          onChange={(values) => setAsking({ ...asking, values })}
          onCancel={() => setAsking(null)}
          onConfirm={() => void install(asking.skill, asking.values)}
        />
      ) : null}
    </section>
  );
}

/** A command that does something else is no way to install a skill, whatever its words are. */
const RUNS_SKILLS = /^\s*(?:\$\s+)?(?:npx|bunx|pnpm)\s(?:.*\s)?skills(?:@\S+)?\s+add\s/;

/** Answers why it couldn't be installed. */
async function installFromRegistry(
  target: SkillTarget,
  skill: RegistrySkill,
  values: Record<string, string>,
): Promise<string | null> {
  const { command } = skill;
  // The pattern comes before the reading, so other commands are turned down whatever they contain.
  // "npx skills add a/b" and "$ pnpm dlx skills@latest add a/b" pass, while "npx skills list" and
  // "npx my-skills add a/b" don't.
  const source = RUNS_SKILLS.test(command) ? readInstallCommand(command) : null;
  // Also reached when the command passed the pattern but no source could be read from it. Nothing
  // has been saved or installed by then.
  if (!source)
    return `Cannot parse install command for "${skill.name}". Try installing from the Custom Skills tab using the command: ${command}`;
  // The variables are saved before the installation, so they are in place once the skill is. If
  // saving rejects, the skill isn't installed.
  if (Object.keys(values).length > 0) await addVariables(target, values);
  // Only the repository and the skill are taken from the command, which isn't run as written. When
  // it names no skill, the slug of the registry name is used, so that one skill is asked for and
  // not the whole repository.
  const result = await installTargetSkill(target, source.repo, source.skill ?? skillSlug(skill.name));
  // An empty error text is replaced too, since an empty answer would show no error at all.
  return result.success ? null : result.error || 'Installation failed';
}

/**
 * Counts pages from 1 and holds no state: the parent puts the chosen page into wanted, which
 * starts the next read. The arrows are disabled at the ends, so on page 1 of 3 only "Next" works
 * and onPage isn't called with 0 or 4.
 */
function PageBar({ page, pages, onPage }: { page: number; pages: number; onPage: (page: number) => void }) {
  return (
    <nav aria-label="Pages" className="flex justify-center gap-1">
      <IconButton size="xs" label="Previous" disabled={page <= 1} onClick={() => onPage(page - 1)}>
        <ChevronLeft aria-hidden="true" />
      </IconButton>
      {pageNumbers(page, pages).map((number) => (
        <Button
          key={number}
          size="xs"
          variant={number === page ? 'secondary' : 'ghost'}
          aria-current={number === page ? 'page' : undefined}
          onClick={() => onPage(number)}
        >
          {number}
        </Button>
      ))}
      <IconButton size="xs" label="Next" disabled={page >= pages} onClick={() => onPage(page + 1)}>
        <ChevronRight aria-hidden="true" />
      </IconButton>
    </nav>
  );
}
