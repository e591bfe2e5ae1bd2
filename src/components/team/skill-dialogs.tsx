'use client';

import { Eye } from 'lucide-react';
import { useId, useState } from 'react';
import { searchText } from '@/common/text/search-text.pure';
import { parseSkillInstallInput, type SkillSource } from '@/common/workspace/skill-source.pure';
import { RegistrySkills } from '@/src/components/agents/registry-skills';
import { MarkdownView } from '@/src/components/common/markdown-view';
import {
  Button,
  Checkbox,
  cn,
  EmptyState,
  ErrorNote,
  Field,
  Form,
  IconButton,
  Input,
  LEAVING,
  Modal,
  SearchField,
  Skeleton,
  useTry,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** Chooses among the skills of this computer; what the role has already comes last. */
export function AddSkillPicker({
  installed,
  taken,
  chosen = [],
  roleLabel,
  onAdd,
  onLookInside,
  onClose,
}: {
  installed: readonly string[];
  /**
   * These stay in the list, ticked and disabled, so that a search for one explains why it can't be
   * added.
   */
  taken: readonly string[];
  /** Ticked from the start. */
  chosen?: readonly string[];
  roleLabel: string;
  /**
   * Gets only names that are new to the role: those in `taken` are filtered out at the start, and
   * their boxes can't be ticked. The caller can simply append them.
   */
  onAdd: (skills: string[]) => void;
  onLookInside: (skill: string) => void;
  onClose: () => void;
}) {
  const [search, setSearch] = useState('');
  // The function runs once, when the picker appears. A later change of `chosen` ticks nothing, so
  // the caller has to mount the picker anew for another selection.
  const [ticked, setTicked] = useState(() => chosen.filter((name) => !taken.includes(name)));
  // The search and the names go through the same searchText, since they can only be compared in
  // the same form.
  const wanted = searchText(search.trim());
  // filter makes a new array, so sorting it leaves the list of the caller alone. False counts as 0
  // and comes first: with c, a and b installed and a taken, the order is b, c, a.
  const shown = installed
    .filter((name) => searchText(name).includes(wanted))
    .sort((a, b) => Number(taken.includes(a)) - Number(taken.includes(b)) || a.localeCompare(b));
  // Works on all ticked names and not on those in view. One that the search hides stays ticked, is
  // counted on the button and is added with the rest.
  const toggle = (name: string) =>
    setTicked(ticked.includes(name) ? ticked.filter((other) => other !== name) : [...ticked, name]);
  return (
    <Modal
      title={`Add a skill to ${roleLabel}`}
      description="Already on this computer. The role reads one only when a task actually calls for it."
      onClose={onClose}
      action={
        <Button
          size="sm"
          disabled={ticked.length === 0}
          onClick={() => {
            // The choice is handed over before the dialog closes, because the ticks live in this
            // component and go with it.
            onAdd([...ticked]);
            onClose();
          }}
        >
          {ticked.length > 0 ? `Add ${ticked.length}` : 'Add'}
        </Button>
      }
    >
      <SearchField autoFocus label="Search" placeholder="Search" value={search} onChange={setSearch} />
      <ul className="mt-2 h-72 overflow-y-auto">
        {shown.map((name) => {
          // A taken skill is ticked by this alone; it isn't part of `ticked` and doesn't count on
          // the button.
          const has = taken.includes(name);
          return (
            <li key={name} className="flex items-center gap-1">
              {/* biome-ignore lint/a11y/noLabelWithoutControl: the tick box is inside */}
              <label
                className={cn(
                  'flex h-8 min-w-0 flex-1 items-center gap-2.5 rounded-sm px-2',
                  has ? 'text-faint' : 'hover:bg-accent',
                )}
              >
                <Checkbox
                  checked={has || ticked.includes(name)}
                  disabled={has}
                  onCheckedChange={() => toggle(name)}
                />
                <span className="truncate">{name}</span>
                {has ? <span className="ml-auto text-xs">Already added</span> : null}
              </label>
              <IconButton size="xs" label={`Look inside ${name}`} onClick={() => onLookInside(name)}>
                <Eye aria-hidden="true" />
              </IconButton>
            </li>
          );
        })}
        {shown.length === 0 ? (
          <li className="px-2 py-3 text-muted-foreground">
            {installed.length > 0
              ? 'Nothing here matches that.'
              : 'No skills on this computer yet. Use “Install a new skill” to fetch one.'}
          </li>
        ) : null}
      </ul>
    </Modal>
  );
}

/** What a skill tells an agent, and what it brings along. */
export function SkillPreview({
  name,
  projectDir,
  onClose,
}: {
  name: string;
  projectDir: string;
  onClose: () => void;
}) {
  // Read for the name and the project folder together. An error is shown only without data, so a
  // preview that is already there isn't covered by it.
  const { data, error, loading } = useQuarnFetch('/skills/detail', {
    query: { name, projectDir },
  });
  // Folders are left out, since the relative path of each file names them anyway. Before the
  // answer comes the list is empty.
  const files = data?.files.filter(({ directory }) => !directory) ?? [];
  return (
    <Modal title={name} description={data?.description} width="wide" onClose={onClose}>
      {loading ? <Skeleton className="h-48" /> : null}
      {error && !data ? <ErrorNote reason={error.message} /> : null}
      {data ? (
        <>
          {data.hasExecutable ? (
            <p className="mb-3 rounded-md bg-(--bm-warning-dot)/12 px-3 py-2 text-warning">
              It brings programs that an agent can run. Look at them before you trust it.
            </p>
          ) : null}
          {data.body.trim() ? (
            <MarkdownView content={data.body} />
          ) : (
            <EmptyState title="It has no instructions" />
          )}
          <h3 className="mt-5 mb-1 font-medium text-faint text-xs">
            {data.global ? 'Files, for every project on this computer' : 'Files, in this project'}
          </h3>
          <ul className="font-mono text-xs">
            {files.map(({ rel }) => (
              <li key={rel} className="truncate py-0.5">
                {rel}
              </li>
            ))}
          </ul>
        </>
      ) : null}
    </Modal>
  );
}

/** Fetches a skill into the project. The daemon asks the owner once more before it does. */
export function InstallSkillDialog({
  projectDir,
  onInstalled,
  onClose,
}: {
  projectDir: string;
  /** Goes on from here; with the skill's name if only one was asked for. */
  onInstalled: (skill?: string) => Promise<void>;
  onClose: () => void;
}) {
  // Ties the Install button to the form by id, because the button stands in the action area of the
  // dialog, outside the form element. Without it a click would submit nothing.
  const form = useId();
  const call = useQuarnAction();
  const [repo, setRepo] = useState('');
  const [skill, setSkill] = useState('');
  // Returns a text when the installation fails, which appears below the fields, and LEAVING when
  // it worked.
  const [busy, install, error] = useTry('New skill', async (source: SkillSource) => {
    const reply = await call({
      path: '/skills/install',
      method: 'POST',
      body: { ...source, projectDir },
    });
    // Two kinds of failure end here: a request that went wrong, and one that was answered but
    // reports no success. The first message that isn't empty is shown, and the fixed sentence if
    // there is none.
    if (!reply.ok || !reply.data.success)
      return reply.error?.message || reply.data?.error || 'The skill couldn’t be installed. Try again.';
    // Awaited, so the dialog stays busy until its opener has read the new list. SkillsSection
    // replaces it with the picker in this step; calling onClose afterwards would clear the fresh
    // skills and shut that picker again, which is why it isn't called here.
    await onInstalled(source.skill);
    return LEAVING;
  });
  // Both fields are parsed together, since the first may hold a whole install command. Nothing is
  // sent unless that yields a source.
  const submit = () => {
    const source = parseSkillInstallInput(repo, skill);
    if (source) void install(source);
  };
  return (
    <Modal
      title="Install a new skill"
      description="A skill is a guide that somebody wrote for agents. It comes from a public repository."
      width="narrow"
      busy={busy}
      onClose={onClose}
      action={
        <Button size="sm" type="submit" form={form} disabled={!repo.trim()} loading={busy}>
          Install
        </Button>
      }
    >
      <Form id={form} onSubmit={submit} className="space-y-4">
        <Field label="Repository" hint="Or the whole install command, as a web page shows it.">
          {(control) => (
            <Input
              {...control}
              autoFocus
              placeholder="owner/repo"
              value={repo}
              onChange={({ target }) => setRepo(target.value)}
            />
          )}
        </Field>
        <Field label="Skill" hint="Leave it empty to install all that the repository has.">
          {(control) => (
            <Input {...control} value={skill} onChange={({ target }) => setSkill(target.value)} />
          )}
        </Field>
        {error ? <ErrorNote reason={error} /> : null}
      </Form>
      <RegistrySkills
        onChoose={(source) => {
          // Choosing from the registry only fills in the form; the installation still begins with
          // the button.
          setRepo(source.repo);
          // Emptied when the choice names no skill, or the name from an earlier choice would be
          // sent with this repository.
          setSkill(source.skill ?? '');
        }}
      />
    </Modal>
  );
}
