/*
 * Prepares the projects and the folder that the heavy measurements need. `heavyProject` makes one
 * app, task, channel and document by request, then reads their rows from the cloud's database file
 * and inserts changed copies, so the bulk needs no requests. `firstDay` makes a small project to
 * compare with. Both dismiss the dialog after sign-up before they go on. `heavyFolder` only writes
 * files, below the home it is given.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Stamped } from '@/stand-ins/cloud/rows/row';
import { Store } from '@/stand-ins/cloud/store';
import type { DrivenApp } from '@/test/app-driver';

/** What a busy team has after two years. */
const TASKS = 10_000;
/** Of each hundred, so many wait for their owner or are worked on. */
const OPEN = 9;
const CHANNELS = 500;
const APPS = 100;
const DOCUMENTS = 2_000;
const STORED_FILES = 10_000;
const FILES = 100_000;

const DAY_MS = 24 * 3_600_000;

/** Signs a person up who has just begun. */
export async function firstDay(app: DrivenApp): Promise<string> {
  const { project, computer } = await app.signUp();
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  await app.page.getByRole('dialog').waitFor({ state: 'detached' });
  await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'App 0' });
  // The title has the form of the copied ones below, so a wait for "shop, part" and a digit can
  // find it in both projects.
  await computer('POST /quarn/project-tasks', { title: 'Improve the shop, part 1' });
  return project;
}

/** Signs a person up whose project is that large. One of each thing is made by a request; the others are copies of its row. */
export async function heavyProject(app: DrivenApp) {
  const account = await app.signUp();
  const { project, computer } = account;
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  await app.page.getByRole('dialog').waitFor({ state: 'detached' });
  const made = {
    app: await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'App 0' }),
    task: await computer('POST /quarn/project-tasks', { title: 'The oldest task' }),
    channel: await account.page(`POST /projects/${project}/channels`, { name: 'room-0' }),
    document: await computer('POST /quarn/documents', { title: 'Document 0', contentJson: [] }),
  };
  const store = new Store(join(app.home, 'cloud', 'cloud.db'));
  const copy = <
    K extends
      | 'app'
      | 'project_task'
      | 'channel'
      | 'document'
      | 'conversation'
      | 'message'
      | 'channel_message'
      | 'file',
  >(
    kind: K,
    parent: string,
    row: object,
    changes: object,
  ) => {
    // The old id is dropped, so the copy doesn't share it; callers use the id of the row that
    // `insert` returns.
    const { id: _, ...fields } = row as Stamped;
    return store.insert(kind, parent, { ...fields, ...changes } as never) as Stamped;
  };
  // Spreads the rows over 700 days: part 0 lies 700 days back, part 0.5 lies 350 days back, and
  // part 1 is now. A higher index is therefore a younger row.
  const at = (part: number) => {
    const time = new Date(Date.now() - (1 - part) * 700 * DAY_MS).toISOString();
    return { created_at: time, updated_at: time, last_message_at: time };
  };
  // `more` may replace the fields above it, but not the times or the parent, which come after it.
  const said = (parent: string, part: number, more: object) => ({
    seq: 1,
    content: 'It is done. Have a look when you have a minute.',
    mentions: [],
    ...more,
    ...at(part),
    parent,
  });
  store.atomically(() => {
    const task = store.get('project_task', made.task.id)!;
    const talk = store.get('conversation', task.conversation_id!)!;
    // Begins at 1, as the row made by request stands for number 0 and makes the total 10,000.
    for (let index = 1; index < TASKS; index++) {
      const part = index / TASKS;
      // Of the indexes 100 to 199, those from 100 to 108 are open. Number 101 is 'working' (101 %
      // 3 = 2) and awaits approval, as it is odd; number 109 is accepted.
      const isOpen = index % 100 < OPEN;
      const conversation = copy('conversation', project, talk, { title: `Task ${index}`, ...at(part) });
      const status = isOpen ? (['todo', 'ready', 'working'] as const)[index % 3] : 'accepted';
      const row = copy('project_task', project, task, {
        key: `HVY-${index}`,
        title: `Improve the shop, part ${index}`,
        summary: 'What customers see first should load at once, on a phone as well.',
        status,
        approval_state: isOpen && index % 2 ? 'awaiting' : 'approved',
        accepted_at: isOpen ? null : at(part).created_at,
        conversation_id: conversation.id,
        ...at(part),
      });
      // The two rows refer to each other. The conversation is made first, as the task needs its
      // id, and only now is there a task id to give back to it.
      store.change('conversation', conversation.id, { project_task_id: row.id, ...at(part) });
      if (isOpen)
        copy(
          'message',
          conversation.id,
          said(conversation.id, part, { role: 'assistant', sender: 'codex' }),
          {
            conversation_id: conversation.id,
            message_type: 'text',
          },
        );
    }
    const channel = store.get('channel', made.channel.id)!;
    for (let index = 1; index < CHANNELS; index++) {
      const { id } = copy('channel', project, channel, { name: `room-${index}`, ...at(index / CHANNELS) });
      copy('channel_message', id, said(id, index / CHANNELS, { author_kind: 'agent', agent_role: 'pm' }), {
        channel_id: id,
        ask_replies: [],
      });
    }
    const shop = store.get('app', made.app.id)!;
    for (let index = 1; index < APPS; index++) {
      const { id } = copy('app', project, shop, {
        name: `App ${index}`,
        is_primary: false,
        ...at(index / APPS),
      });
      // This one starts as a copy of a task's conversation, so its link to the task is cleared and
      // its scope set to the app.
      copy('conversation', project, talk, { web_app_id: id, scope_type: 'app', project_task_id: null });
    }
    const document = store.get('document', made.document.id)!;
    for (let index = 1; index < DOCUMENTS; index++)
      copy('document', project, document, { title: `Document ${index}`, ...at(index / DOCUMENTS) });
    // Begins at 0, unlike the others: no file was made by request, and the row to copy is written
    // out here.
    for (let index = 0; index < STORED_FILES; index++) {
      const file_name = `picture-${index}.png`;
      const path = `projects/${project}/pictures/${file_name}`;
      copy('file', project, { path, file_name, content_type: 'image/png', size: 20_000 } as never, {
        ...at(index / STORED_FILES),
      });
    }
  });
  store.close();
  return account;
}

/** A folder with more files than anybody scrolls through, and a few beside them. */
export function heavyFolder(home: string): { folder: string; full: string } {
  const folder = join(home, 'Documents/archive');
  const full = join(folder, 'data');
  mkdirSync(full, { recursive: true });
  for (let index = 0; index < FILES; index++) writeFileSync(join(full, `${index}.txt`), '');
  for (const name of ['readme.md', 'notes.md']) writeFileSync(join(folder, name), `# ${name}\n`);
  return { folder, full };
}
