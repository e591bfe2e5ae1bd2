'use client';

import { Boxes, Plus, Tag } from 'lucide-react';
import { useId, useLayoutEffect } from 'react';
import { appTypeMeta } from '@/common/apps/app-types.pure';
import type { ProjectTask } from '@/common/records/project-task';
import { categoryMeta, INFRA_OPTIONS, TASK_CATEGORY_OPTIONS } from '@/common/tasks/task-vocabulary.pure';
import { plural } from '@/common/text/title-case.pure';
import { useRecentWork } from '@/src/components/common/recent-work';
import { useDialogChanges } from '@/src/components/common/use-changes';
import {
  Badge,
  Button,
  cn,
  ErrorNote,
  Form,
  IconRenderer,
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
  Modal,
  sendForm,
  useTry,
} from '@/src/components/kit';
import { type NewTask, useTaskActions } from '@/src/components/tasks/use-task-actions';

/**
 * Shared by the title input and the context textarea; each adds its own text size.
 */
const FIELD = 'w-full resize-none bg-transparent outline-none';

/**
 * Returns a new list and leaves the given one alone: an entry that is there is taken out, a
 * missing one goes to the end. With ['a', 'b'], toggling 'a' gives ['b'], and toggling it once
 * more gives ['b', 'a'], so an app that is unticked and ticked again loses its first place.
 */
const toggled = (list: readonly string[], entry: string) =>
  list.includes(entry) ? list.filter((other) => other !== entry) : [...list, entry];

/**
 * What the dialog holds before anything is entered. The casts widen `null` and the empty lists, so
 * that chosen values can be put there later.
 */
const BLANK = {
  title: '',
  context: '',
  category: null as string | null,
  /** In the order in which they were ticked: the first app is what the task is mainly about. */
  picked: { apps: [] as string[], infra: [] as string[] },
};

/** Files a task: what should change, not how. */
export function NewTaskDialog({
  projectId,
  initialTitle = '',
  onCreated,
  onClose,
}: {
  projectId: string;
  /**
   * Left empty, it means that no title was given, and the fields are then not reset on opening.
   */
  initialTitle?: string;
  /**
   * Gets the task from the reply, before `onClose` is called. Its return value isn't awaited, so a
   * promise it returns goes on after the dialog has closed.
   */
  onCreated?: (task: ProjectTask) => unknown;
  onClose: () => void;
}) {
  // The submit button stands in the footer, outside the form element; this id ties the two
  // together.
  const form = useId();
  const { createTask } = useTaskActions();
  const { apps } = useRecentWork();
  // The project is part of the key, so that a half-written task belongs to the project it was
  // begun in. The fields below pass `set` just what they change.
  const { shown, set, clear } = useDialogChanges(`new task ${projectId}`, BLANK);
  const { title, context, category, picked } = shown;
  // Whatever was left half done: whoever has just named a task means this one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each opening
  useLayoutEffect(() => {
    // Spreads BLANK first, so that the old context, kind and ticks go as well as the old title. A
    // layout effect runs before the browser paints, so the old fields don't flash up.
    if (initialTitle) set({ ...BLANK, title: initialTitle });
  }, []);

  const kind = categoryMeta(category);
  // Apps and shared setup count together: two apps and one setup entry give 3 on the button. At 0
  // the form says that the work is project-wide, and the request carries no targets.
  const targetCount = picked.apps.length + picked.infra.length;
  // Apps that belong to no project are offered too; those of another project are not.
  const own = apps.filter((app) => !app.projectId || app.projectId === projectId);

  // A text returned from here is the reason shown in the footer; returning nothing leaves no
  // reason to show.
  const [creating, submit, error] = useTry('New task', async () => {
    const wanted = title.trim();
    // The button is disabled for a blank title, but the context field has a key handler of its
    // own, so the title is checked here as well. A submit while a request is running does nothing.
    if (!wanted || creating) return;
    // The order of ticking decides the primary app: with 'x' ticked before 'y', x gets `isPrimary:
    // true` and y gets false. Setup entries follow the apps and carry no such mark.
    const targets: NewTask['targets'] = [
      ...picked.apps.map((appId, index) => ({ kind: 'app', appId, isPrimary: index === 0 })),
      ...picked.infra.map((ref) => ({ kind: 'infra', ref })),
    ];
    // Spreading an empty string, null or false adds no field, so what was left out is absent from
    // the request. A title with blank context, no kind and no ticks sends the title alone.
    const reply = await createTask({
      title: wanted,
      ...(context.trim() && { summary: context.trim() }),
      ...(category && { category }),
      ...(targets.length > 0 && { targets }),
    });
    // Leaves before the fields are cleared and the dialog closed, so what was typed is still there
    // for another try. `||` also replaces a message that is empty.
    if (!reply.ok) return reply.error.message || 'Could not create the task.';
    // Cleared only once the task exists; otherwise the next opening would offer the same task
    // again.
    clear?.();
    onCreated?.(reply.data);
    onClose();
  });
  return (
    <Modal
      title={
        <span className="flex items-center gap-2">
          <Badge variant="secondary">
            <Boxes aria-hidden="true" /> Task
          </Badge>
          New task
        </span>
      }
      onClose={onClose}
      busy={creating}
      forgets
      lasts
      footer={
        <>
          {error ? <ErrorNote compact className="mr-auto" reason={error} /> : null}
          <Button
            size="sm"
            variant="ghost"
            disabled={creating}
            onClick={() => {
              // Cancel gives up what was typed, so the fields are cleared before closing.
              clear?.();
              onClose();
            }}
          >
            Cancel
          </Button>
          <Button size="sm" type="submit" form={form} disabled={!title.trim()} loading={creating}>
            Create task
          </Button>
        </>
      }
    >
      <Form id={form} onSubmit={submit}>
        <p className="sr-only">
          Describe the outcome you want. The manager reads it, proposes how to do it, and waits for you before
          anything starts.
        </p>
        <input
          // biome-ignore lint/a11y/noAutofocus: whoever opens the dialog wants to write this
          autoFocus
          value={title}
          onChange={({ target }) => set({ title: target.value })}
          aria-label="What should change?"
          placeholder="What should change?"
          className={cn(FIELD, 'font-medium text-lg')}
        />
        <textarea
          rows={2}
          value={context}
          onChange={({ target }) => set({ context: target.value })}
          onKeyDown={sendForm}
          aria-label="Context"
          placeholder="Add context — constraints, the month you care about…"
          className={cn(FIELD, 'field-sizing-content mt-2 max-h-60 min-h-11 text-base')}
        />
        <div className="mt-3 flex flex-wrap items-center gap-2">
          <Menu>
            <MenuTrigger asChild>
              <Button size="xs" variant="outline" className={cn('h-7', !kind && 'text-muted-foreground')}>
                {kind ? <IconRenderer icon={kind.icon} size={13} /> : <Tag aria-hidden="true" />}
                {kind?.label ?? 'Kind of work'}
              </Button>
            </MenuTrigger>
            <MenuContent>
              {TASK_CATEGORY_OPTIONS.map(({ value, label }) => (
                <MenuCheckboxItem
                  key={value}
                  checked={value === category}
                  onCheckedChange={(checked) => set({ category: checked ? value : null })}
                >
                  <IconRenderer icon={categoryMeta(value)!.icon} size={15} />
                  {label}
                </MenuCheckboxItem>
              ))}
            </MenuContent>
          </Menu>
          <Menu>
            <MenuTrigger asChild>
              <Button
                size="xs"
                variant="outline"
                className={cn('h-7', targetCount === 0 && 'text-muted-foreground')}
              >
                <Plus aria-hidden="true" />
                {targetCount > 0 ? plural(targetCount, 'target') : 'Anything it touches'}
              </Button>
            </MenuTrigger>
            <MenuContent>
              {own.length > 0 ? (
                <>
                  <MenuLabel>Apps</MenuLabel>
                  {own.map(({ id, name, type, framework }) => (
                    <MenuCheckboxItem
                      key={id}
                      checked={picked.apps.includes(id)}
                      onCheckedChange={() => set({ picked: { ...picked, apps: toggled(picked.apps, id) } })}
                      onSelect={(event) => event.preventDefault()}
                    >
                      <IconRenderer icon={appTypeMeta(type, framework).icon} size={15} />
                      {name}
                    </MenuCheckboxItem>
                  ))}
                  <MenuSeparator />
                </>
              ) : null}
              <MenuLabel>Shared setup</MenuLabel>
              {INFRA_OPTIONS.map(({ ref, label, icon }) => (
                <MenuCheckboxItem
                  key={ref}
                  checked={picked.infra.includes(ref)}
                  onCheckedChange={() => set({ picked: { ...picked, infra: toggled(picked.infra, ref) } })}
                  onSelect={(event) => event.preventDefault()}
                >
                  <IconRenderer icon={icon} size={15} />
                  {label}
                </MenuCheckboxItem>
              ))}
            </MenuContent>
          </Menu>
          {targetCount === 0 ? <span className="text-faint text-xs">Project-wide work</span> : null}
        </div>
      </Form>
    </Modal>
  );
}
