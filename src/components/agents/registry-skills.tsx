'use client';

import { useState } from 'react';
import type { RegistrySkill } from '@/common/records/registry-skill';
import { readInstallCommand, type SkillSource } from '@/common/workspace/skill-source.pure';
import { searchRegistrySkills } from '@/src/actions/skills-registry';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { ErrorNote, SearchField, Skeleton } from '@/src/components/kit';

/** The skill's own picture, else its maker's; its first letter where there is none to see. */
export function SkillAvatar({ skill }: { skill: RegistrySkill }) {
  // One flag is enough, as a single address is tried: the maker's picture steps in when the skill
  // has no address, not when its own picture fails to load. The list below keys its rows by skill
  // id, which keeps a failure with its skill.
  const [failed, setFailed] = useState(false);
  const address = skill.skill_image_url ?? skill.skill_provider_image_url;
  if (!address || failed) {
    return (
      <span className="grid size-9 shrink-0 place-items-center rounded-md bg-muted font-semibold text-muted-foreground">
        {skill.name.charAt(0).toUpperCase()}
      </span>
    );
  }
  return (
    // biome-ignore lint/performance/noImgElement: a small picture of another site
    <img
      alt=""
      src={address}
      onError={() => setFailed(true)}
      className="size-9 shrink-0 rounded-md border bg-white object-contain"
    />
  );
}

/** Skills that Brimlet's own team has looked at. Choosing one installs nothing yet. */
export function RegistrySkills({ onChoose }: { onChoose: (source: SkillSource) => void }) {
  const [keyword, setKeyword] = useState('');
  const wanted = keyword.trim();
  // The trimmed keyword goes into both the read's name and the request, so the two must change
  // together. Spaces around a word make no difference: "pdf " and "pdf" give the same name.
  const { data, loading, error, reload } = useCloudRead(
    `skills-registry/search ${wanted}`,
    () => searchRegistrySkills({ keyword: wanted }),
    { about: null },
  );
  // A skill whose install command yields no source is left out, since its row would have nothing
  // to hand to onChoose. The empty states below therefore count usable skills, not those the
  // registry returned.
  const skills = (data?.data ?? []).flatMap((skill) => {
    const source = readInstallCommand(skill.command);
    return source ? [{ skill, source }] : [];
  });
  // Hides the section when the registry answered with nothing usable and no keyword is set. With a
  // keyword it has to stay, or the search field would vanish along with the text that needs
  // changing. While data is missing, during loading or after an error, it stays too.
  if (data && !wanted && skills.length === 0) return null;
  // Results at hand are kept on screen: the skeleton needs an empty list and the error note needs
  // missing data, so neither replaces rows that are already shown.
  return (
    <section aria-label="Brimlet Skill Registry" className="mt-5 border-t pt-4">
      <h3 className="font-medium">Brimlet Skill Registry</h3>
      <p className="mb-2 text-muted-foreground text-xs">Curated and verified skills by the Brimlet team</p>
      <SearchField
        label="Search the registry"
        placeholder="Search skills, providers, descriptions..."
        value={keyword}
        onChange={setKeyword}
      />
      <ul className="mt-1 h-52 overflow-y-auto">
        {skills.map(({ skill, source }) => (
          <li key={skill.id}>
            <button
              type="button"
              onClick={() => onChoose(source)}
              className="flex w-full items-center gap-3 rounded-md p-2 text-left outline-none hover:bg-accent focus-visible:bg-accent"
            >
              <SkillAvatar skill={skill} />
              <span className="min-w-0">
                <span className="block truncate">
                  {skill.name} <span className="text-faint text-xs">{skill.provider}</span>
                </span>
                <span className="block truncate text-muted-foreground text-xs">{skill.description}</span>
              </span>
            </button>
          </li>
        ))}
        {loading && skills.length === 0 ? <Skeleton className="mt-2 h-12" /> : null}
        {error && !data ? (
          <li>
            <ErrorNote
              reason="The skill registry can’t be read right now."
              onRetry={reload}
              className="mt-2"
            />
          </li>
        ) : null}
        {data && skills.length === 0 ? <li className="p-2 text-muted-foreground">No skills found</li> : null}
      </ul>
    </section>
  );
}
