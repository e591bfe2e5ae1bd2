/*
 * Checks the plain functions behind navigation, the palette, project news and the activity shown
 * on recent work, without rendering anything. Small literal objects stand in for records and
 * feeds, cast to their types where fields are left out. In the palette tests, conversations and
 * tasks go through `workEntries` first, and its result is then grouped by `taskGroups` or indexed
 * and searched. The list `work` is built once and shared by several of these tests, so none of
 * them may change it. The news test compares two states of a feed, while the last test looks up
 * single items in one.
 */
import { describe, expect, test } from 'vitest';
import type { AttentionItem, ConsolePayload } from '@/common/daemon/console';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import type { AppRecord } from '@/common/records/app';
import { activeDestination, pushedPath, sidebarProject } from '@/src/components/common/navigation.pure';
import { underWay } from '@/src/components/common/under-way.pure';
import { itemActivity } from './item-activity.pure';
import { bestEntry, searchGroups, searchIndex, taskGroups, workEntries } from './palette.pure';
import { teamNews } from './team-news.pure';

// A project id in the address wins over the open project: p1 is shown although "now" is open. The
// word `settings` after `/projects/` is not taken for an id. Some pages show no project's sidebar
// even while one is open, and an empty id counts as none.
test.each([
  ['/projects/p1/home', 'now', 'p1'],
  ['/projects/p1/channel/c', '', 'p1'],
  ['/projects', 'now', 'now'],
  ['/projects/settings/x', 'now', 'now'],
  ['/settings/general', 'now', 'now'],
  ['/settings/general', '', null],
  ['/workspace/agents', 'now', 'now'],
  ['/configurations/connections', 'now', null],
  ['/home', 'now', null],
])('%s with "%s" open shows the sidebar of %s', (path, open, shown) => {
  expect(sidebarProject(path, open)).toBe(shown);
});

// The more exact address decides: connections have a destination of their own, while their
// neighbour under `/configurations` belongs to settings. An unknown address belongs to none, so
// nothing is marked.
test.each([
  ['/home', 'work'],
  ['/quarn/studio', 'build'],
  ['/quarn/business', 'business'],
  ['/quarn/workflow/editor', 'automations'],
  ['/configurations/connections', 'connections'],
  ['/configurations/browser', 'settings'],
  ['/nowhere', null],
])('%s belongs to %s', (path, id) => {
  expect(activeDestination(path)).toBe(id);
});

test('every old address of the daemon monitor leads to its page', () => {
  for (const path of ['/quarn/daemon', '/projects/settings/daemon-monitor', '/settings/daemon-monitor']) {
    expect(pushedPath(path)).toBe('/settings/daemon-monitor');
  }
  // A path without a newer address comes back unchanged.
  expect(pushedPath('/home')).toBe('/home');
});

describe('palette', () => {
  const project = { id: 'p', name: 'Bakery' };
  // The id doubles as the creation time in seconds, so a higher number is a newer task. `more` is
  // spread last and can replace any of the defaults.
  const task = (id: number, status: string, more: Partial<AiAgentTask> = {}) =>
    ({
      id: String(id),
      name: `Task ${id}`,
      task: '',
      status,
      created_at: new Date(id * 1000).toISOString(),
      ...more,
    }) as AiAgentTask;
  // Task 3 has no name, so its title is the first line of its text that isn't blank, trimmed to
  // "Bake bread". Task 4 has a `trigger_id` and is left out of the list.
  const tasks = [
    task(1, 'completed'),
    task(2, 'waiting_human'),
    task(3, 'in_progress', { name: null, task: '\n Bake bread \nnow' }),
    task(4, 'in_progress', { trigger_id: 'schedule' }),
  ];
  // Without a title the conversation is named after its scope, "Shop conversation". Without a last
  // message its creation time counts: 9 seconds, later than any of the tasks.
  const talk = {
    id: 'c',
    title: null,
    scope_label: 'Shop',
    status: 'ended',
    project_task_id: null,
    last_message_at: null,
    created_at: new Date(9000).toISOString(),
  };
  // The first conversation belongs to neither an app nor a task, so there is no page to open it on
  // and it is dropped. The second has an app, which leaves four entries with the three tasks.
  const work = workEntries(tasks, [talk, { ...talk, web_app_id: 'shop' }], 'p');

  test('work is listed newest first, without what a schedule started or no page shows', () => {
    expect(work[0]?.href).toBe('/quarn/studio?project=p&webApp=shop');
    expect(work.map(({ title, status }) => `${title}: ${status}`)).toEqual([
      'Shop conversation: Ended',
      'Bake bread: Working',
      'Task 2: Waiting on you',
      'Task 1: Done',
    ]);
  });

  test('earlier runs of a scheduled job are there for those who look for them', () => {
    // All three runs carry the same job. With an empty search they fold into one entry, while
    // "task" matches each of their names and brings back all three.
    const runs = [3, 2, 1].map((id) => ({ ...task(id, 'completed'), job: 'news' }));
    const entries = workEntries(runs, [], 'p');
    const recent = (query: string) => taskGroups(entries, query, 'All', project).counts.Recent;
    expect([recent(''), recent('task')]).toEqual([1, 3]);
  });

  test('the conversation of an app is called what its app is called now, and is gone with it', () => {
    const talks = [
      { ...talk, title: 'Tickets', web_app_id: 'shop' },
      { ...talk, title: 'A task of a deleted app', web_app_id: 'shop', project_task_id: 't' },
    ];
    // An empty list and null mean different things. With `[]` the apps are known and "shop" is not
    // among them, so its conversation goes. With null they are not known, so the conversation
    // stays under its own title. The second conversation also belongs to a task, which keeps it
    // and its title in all three cases.
    const titles = (apps: { id: string; name: string }[] | null) =>
      workEntries([], talks, 'p', { apps }).map(({ title }) => title);
    expect(titles([{ id: 'shop', name: 'Festival' }])).toEqual(['Festival', talks[1]?.title]);
    expect(titles([])).toEqual([talks[1]?.title]);
    expect(titles(null)).toEqual(['Tickets', talks[1]?.title]);
  });

  test('a task that ended is at work again with its agent, and waits with its questions', () => {
    const ended = ['old', 'asked', 'again'].map((id) => task(0, 'completed', { id }));
    const talks = ['plan', 'other'].map((id) => ({ ...talk, project_task_id: id }));
    // The feed overrides what the records say, by a different link each time: the agent on the app
    // names the task "again", the ask names "asked" only in its address, and the attention item
    // names "plan".
    const now = underWay({
      apps: [{ appId: 'shop', agent: { runKey: 'r', taskId: 'again' } }],
      unattached: [],
      asks: [{ id: 'a', href: '/dashboard?taskId=asked' }],
      attention: [{ taskId: 'plan' }],
    } as unknown as ConsolePayload);
    const entries = workEntries(ended, [...talks, { ...talk, web_app_id: 'shop' }], 'p', undefined, now);
    const { counts } = taskGroups(entries, '', 'All', project);
    // The conversations date from second 9 and the tasks from second 0, so the order is plan,
    // other, shop, old, asked, again. Only "other" and "old" keep the status of their record;
    // "shop" is working because an agent runs on that app.
    expect(entries.map(({ status }) => status)).toEqual([
      'Waiting on you',
      'Ended',
      'Working',
      'Done',
      'Waiting on you',
      'Working',
    ]);
    expect(counts).toEqual({ All: 6, 'Needs you': 2, Working: 2, Recent: 2 });
  });

  test('the talk about a task is over with the task', () => {
    const talks = ['open', 'accepted'].map((id) => ({ ...talk, status: 'open', project_task_id: id }));
    const said = (openTasks: ReadonlySet<string> | null) =>
      workEntries([], talks, 'p', { openTasks }).map(({ status }) => status);
    // Both conversations are stored as open, but "accepted" is missing from the set of open tasks
    // and so counts as ended. Null means that the set is not known, and then the stored status
    // stands.
    expect(said(new Set(['open']))).toEqual(['Open', 'Ended']);
    expect(said(null)).toEqual(['Open', 'Open']);
  });

  test('a search finds whatever holds the letters, in the order of the groups', () => {
    const channels = [{ id: 'c1', name: 'bread-talk' }];
    const index = searchIndex({ project, projects: [project], channels, apps: [], work });
    const found = (query: string) =>
      searchGroups(index, query).map(({ title, entries }) => [title, entries.map((entry) => entry.title)]);
    expect(found('bread')).toEqual([
      ['Channels', ['bread-talk']],
      ['Tasks', ['Bake bread']],
    ]);
    // These words are not in the title that is found, so an entry is also searched by text that it
    // doesn't show.
    expect(found('build an app')).toEqual([['Create', ['Start new work']]]);
    // The key comes from the map, by the id of the task that the conversation is about. A search
    // in small letters finds it, and the hint shows it as written.
    const planned = workEntries([], [{ ...talk, project_task_id: 't' }], 'p', {
      keys: new Map([['t', 'BAK-9']]),
    });
    expect(searchGroups({ ...index, work: planned }, 'bak-9')[0]?.entries[0]?.hint).toBe('BAK-9');
    // What is called just so comes before the many that begin like it.
    const rooms = Array.from({ length: 30 }, (_, at) => ({ id: `${at}`, name: `room-${30 - at}` }));
    // The names run down from room-30 at index 0, so room-3 stands at index 27. Both contain the
    // search, and the exact match has to overtake the longer name that comes earlier.
    const [found3] = searchGroups(
      searchIndex({ project, projects: [], channels: rooms, apps: [], work }),
      'room-3',
    );
    expect(found3?.entries.map(({ title }) => title)).toEqual(['room-3', 'room-30']);
    expect(found('').map(([title]) => title)).toContain('Bakery');
  });

  // The start of a title is enough for "termin". For "team" the whole word at the end of "AI
  // software team" beats the "teams" in an app's name. "erminal" is in neither app's name nor in
  // the title it opens, so that entry is found by its hidden text.
  test.each([
    ['termin', 'Terminplan'],
    ['plan for team', 'Plan for teams'],
    ['team', 'AI software team'],
    ['erminal', 'Work in a folder'],
  ])('Enter after “%s” opens “%s”', (query, title) => {
    const apps = ['Terminplan', 'Plan for teams'].map((name) => ({ id: name, name }) as AppRecord);
    const index = searchIndex({ project, projects: [], channels: [], apps, work });
    const entries = searchGroups(index, query).flatMap((group) => group.entries);
    // `bestEntry` returns a position in the flattened list of all groups, so its choice need not
    // be in the first group.
    expect(entries[bestEntry(entries, query)]?.title).toBe(title);
  });

  test('each view of the tasks counts and shows its own', () => {
    const { counts, groups } = taskGroups(work, '', 'Needs you', project);
    // The counts cover all the views, whichever is chosen: one task waits, one is working, and the
    // finished task and the ended conversation are recent. Only the groups follow the chosen view.
    expect(counts).toEqual({ All: 4, 'Needs you': 1, Working: 1, Recent: 2 });
    expect(groups.map(({ title }) => title)).toEqual(['Needs you', 'Actions']);
    expect(taskGroups([], '', 'Working', project).empty).toBe('No working tasks right now.');
  });
});

test('what comes up in a project is said once, in words, unless its own page is open', () => {
  const nothing = { apps: [], unattached: [], asks: [], attention: [], handedOver: [] };
  // The ask shares its `runKey` with the run, which supplies both the agent's name, "Claude Code",
  // and the channel where the question can be read. The asterisks are stripped from the title.
  const later = {
    ...nothing,
    unattached: [{ runKey: 'r', agent: 'claude-code', channelId: 'general', startedAt: 0 }],
    asks: [{ id: 'a', runKey: 'r', type: 'input', title: '**Which size?**', createdAt: 0 }],
    handedOver: [{ taskId: 't1', title: 'Walrus', deliveredAt: '', targets: [] }],
  };
  // Gives the texts that are new between two states, less those that the page at this address
  // already shows.
  const toldAt = (before: Parameters<typeof teamNews>[0], now: typeof before, address: string) =>
    teamNews(before, now).flatMap(({ text, isShownAt }) => (isShownAt(address) ? [] : text));
  const question = 'Claude Code has a question: Which size?';
  expect(toldAt(nothing, later, '/projects')).toEqual([question, 'Walrus is finished.']);
  expect(toldAt(nothing, later, '/projects/p/channel/general')).toEqual(['Walrus is finished.']);
  expect(toldAt(nothing, later, '/projects/p/tasks?task=t1')).toEqual([question]);
  // Nothing differs between the two states, so nothing is told a second time.
  expect(toldAt(later, later, '/projects')).toEqual([]);

  // Whoever files a task knows that it has no plan; a question that was written down is heard where it stands.
  const plan = (proposal: 'unplanned' | 'proposed') =>
    ({ id: 't2', taskId: 't2', kind: 'task_approval', title: 'Menu', proposal }) as AttentionItem;
  const href = '/projects/p/channel/baking?ask=1';
  const made = { ...later, attention: [plan('unplanned')] };
  // The attention item keeps its id while its proposal goes from unplanned to proposed, and that
  // change alone is news. The run "s" is not in the feed, so the asker is just "An agent". The
  // earlier question is gone, which isn't announced.
  const waits = {
    ...later,
    attention: [plan('proposed')],
    asks: [{ id: 'b', runKey: 's', type: 'question', title: 'Which day?', createdAt: 0, href }],
  };
  const planned = 'A plan waits for your approval: Menu';
  expect(toldAt(later, made, '/projects')).toEqual([]);
  expect(toldAt(made, waits, '/projects')).toEqual(['An agent has a question: Which day?', planned]);
  // The address is a full one here while `href` is only a path, and the two still have to match.
  expect(toldAt(made, waits, `http://app${href}`)).toEqual([planned]);
});

test('recent work shows that its agent asks, whether it is on an app or was asked for directly', () => {
  const run = (runKey: string, taskId?: string) => ({ runKey, taskId, startedAt: 0 });
  // The first ask reaches its task through the `runKey` "t". The second has no run at all and is
  // matched by its `href`, so a task that has ended can wait too. The run "u" has no ask and is
  // simply working.
  const feed = {
    apps: [{ appId: 'shop', agent: run('r') }],
    unattached: [run('t', 't'), run('u', 'u')],
    asks: [
      { id: 'a', runKey: 't', title: 'Which folder?' },
      { id: 'b', title: 'Which colour?', href: '/dashboard?taskId=ended' },
    ],
    handedOver: [],
  } as unknown as ConsolePayload;
  const shown = [{ taskId: 't' }, { taskId: 'u' }, { taskId: 'other' }, { appId: 'shop' }];
  const ended = { taskId: 'ended', href: '/dashboard?taskId=ended' };
  // "other" is in no part of the feed and gets no activity, which leaves its own status to be
  // shown.
  expect([ended, ...shown].map((item) => itemActivity(item, feed, 60_000)?.status)).toEqual([
    'waiting',
    'waiting',
    'working',
    undefined,
    'working',
  ]);
  // A question by the name of its task doesn't say that name twice.
  const named = { taskId: 't', title: 'Which folder?' };
  expect(itemActivity(named, feed, 60_000)?.subtitle).toBe('Waiting on you');
});
