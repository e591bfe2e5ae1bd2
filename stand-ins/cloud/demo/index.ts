/*
 * Fills a user's active project with sample data and returns how many rows of each counted kind
 * were added. addExamples opens a session for the user and makes one request function from it,
 * which the helpers share, passing ids from one answer into the next request. Apps come first
 * because tasks point at one, and usage comes last because its charges point at tasks made before.
 * Deployments, connection statuses, support conversations and usage go through the cloud object
 * instead of requests. Nothing is undone here if a step throws.
 */
import { AI_TASK_REF } from '@/common/steps/conversation-records';
import type { Cloud } from '@/stand-ins/cloud/cloud';
import { settleCharge } from '@/stand-ins/cloud/credits';
import type { UserRow } from '@/stand-ins/cloud/rows';
import { type SendToCloud, sender } from '@/stand-ins/cloud/sender';
import { openSession } from '@/stand-ins/cloud/sessions';
import { CARDS, QUESTIONS } from './cards';

/**
 * One example of everything, so that each screen has something to show. It is made by the same requests that
 * the app sends, so that it keeps to the same rules.
 */

async function addApps(cloud: Cloud, ask: SendToCloud, projectId: string): Promise<string[]> {
  // The ids keep the order of the entries below, so ids[0] is the web app. The failed deployment
  // and addTasks both rely on that, so a new type belongs after web.
  const ids: string[] = [];
  for (const [type, name] of Object.entries({
    web: 'Example shop',
    mobile: 'Example phone app',
    'api-hono': 'Example service',
    'api-python': 'Example analysis',
  }))
    ids.push((await ask('POST /quarn/apps', { projectId, type, name })).id);
  for (const id of ids) await cloud.deployer.example(cloud.store.get('app', id)!, 'ready');
  // The web app is read again because example() has given it a preview_url by now. The deployer
  // sets deployment_status to error only while that address is empty, so this app stays live
  // although its newest deployment failed.
  await cloud.deployer.example(cloud.store.get('app', ids[0]!)!, 'error');
  return ids;
}

const STATUSES = ['backlog', 'todo', 'working', 'checking', 'ready', 'accepted', 'archived', 'failed'];

async function addTasks(ask: SendToCloud, projectId: string, app: string): Promise<void> {
  const targets = [{ kind: 'app', appId: app, isPrimary: true }];
  // The title gets its prefix here, so callers pass it bare: 'Store orders' becomes 'Example:
  // Store orders'.
  const add = (title: string, more: object = {}) =>
    ask('POST /quarn/project-tasks', { projectId, title: `Example: ${title}`, ...more });
  for (const status of STATUSES) {
    const { id } = await add(`a task that is ${status}`, { category: 'web', targets });
    await ask(`POST /quarn/project-tasks/${id}/approval`, { decision: 'approved' });
    await ask(`POST /quarn/project-tasks/${id}/move`, { status });
  }
  // This one gets neither an approval nor a move, so it stays as the request creates it.
  const waiting = await add('a plan that waits for you', {
    summary: 'Three steps, not started yet.',
    targets,
  });
  // Holds the id of the step made last, and nothing for the first. So backend depends on nothing,
  // frontend on backend, and qa on frontend alone.
  let before: string[] = [];
  for (const [role, title] of Object.entries({
    backend: 'Store orders',
    frontend: 'Show the cart',
    qa: 'Try it out',
  })) {
    const step = await add(title, { parentTaskId: waiting.id, role, dependsOn: before, estimate: '30m' });
    before = [step.id];
  }
  await addWork(ask, await add('a task with two attempts', { category: 'data_reports', targets }));
}

/**
 * Gives the task one step and that step two runs, then moves both to ready. The id of the step
 * serves the project-tasks routes as well as the project-subtasks ones.
 */
async function addWork(ask: SendToCloud, task: { id: string }): Promise<void> {
  await ask(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });
  const step = await ask('POST /quarn/project-tasks', {
    title: 'Example: write the report',
    parentTaskId: task.id,
    role: 'analyst',
  });
  // The failed run comes first, so the passed one is the later attempt. 'failed' gets a failed
  // command and no artifacts, 'passed' a completed command and three artifacts.
  for (const status of ['failed', 'passed']) {
    const run = await ask(`POST /quarn/project-subtasks/${step.id}/runs`, {
      agentType: 'codex',
      agentModel: 'gpt-5',
    });
    const at = `/quarn/project-subtasks/runs/${run.id}`;
    await ask(`POST ${at}/steps`, {
      type: 'command',
      title: 'npm test',
      status: status === 'passed' ? 'completed' : 'failed',
    });
    if (status === 'passed')
      for (const [kind, title] of Object.entries({
        report: 'Sales report',
        sheet: 'Numbers',
        link: 'Source',
      }))
        await ask(`POST ${at}/artifacts`, {
          kind,
          title: `Example: ${title}`,
          location: 'cloud',
          cloudUrl: 'https://example.com/',
          promote: true,
        });
    // Sent after the steps and artifacts, so a run gets its result once its contents are there.
    await ask(`PATCH ${at}`, { status, resultSummary: `Example: this attempt ${status}.` });
  }
  await ask(`POST /quarn/project-tasks/${step.id}/move`, { status: 'ready' });
  await ask(`POST /quarn/project-tasks/${task.id}/move`, { status: 'ready' });
}

async function addGoal(ask: SendToCloud, projectId: string): Promise<void> {
  // The task below names its phase by the text 'Service', so that name has to stay the same in
  // both places. The last phase shows an empty list of criteria.
  const phases = [
    { name: 'Service', criteria: ['Orders are stored'] },
    { name: 'Pages', criteria: ['The cart shows what is in it', 'It works on phones'] },
    { name: 'Opening', criteria: [] },
  ];
  // Takes the first channel. With an empty list, channel.id would throw, so the project needs a
  // channel beforehand.
  const [channel] = await ask(`GET /projects/${projectId}/channels`);
  const goal = await ask('POST /quarn/project-goals', {
    projectId,
    channelId: channel.id,
    title: 'Example: open the shop',
    status: 'agreed',
    phases,
  });
  const task = { projectId, title: 'Example: orders', goalId: goal.id, phase: 'Service' };
  const { id } = await ask('POST /quarn/project-tasks', task);
  await ask(`POST /quarn/project-tasks/${id}/move`, { status: 'working' });
}

async function addTalks(ask: SendToCloud, projectId: string): Promise<void> {
  for (const title of ['Example: a question about the shop', 'Example: a plan for spring']) {
    const { id } = await ask('POST /quarn/conversations', { projectId, title });
    const at = `POST /quarn/conversations/${id}`;
    await ask(`${at}/messages`, { role: 'user', sender: 'user', content: 'What sells best?' });
    await ask(`${at}/steps`, {
      type: 'tool_call',
      title: 'Read the orders',
      status: 'completed',
      agent: 'codex',
    });
    const content = 'The **blue cup**, with 17 pieces this week.';
    await ask(`${at}/messages`, { role: 'assistant', sender: 'codex', agentType: 'codex', content });
  }
  const [channel] = await ask(`GET /projects/${projectId}/channels`);
  const inChannel = (what: string, body: object) =>
    ask(`POST /projects/${projectId}/channels/${channel.id}/${what}`, body);
  await inChannel('messages', { content: 'Example: good morning, team!' });

  // An agent of the cloud asks in the channel from the task in which it works.
  const { id } = await ask('POST /v1/ai-agent-tasks', {
    project_id: projectId,
    task: 'Example: send the parcel',
    is_primary: false,
    skip_agent_call: true,
  });
  await ask(`PUT /v1/ai-agent-tasks/${id}`, { status: 'waiting_human' });
  await addCard(ask, id, 'choice');
  // The id is renamed because the step below sends it as message_id. That step ties the two
  // together: ref_id names the waiting task, message_id the message that asks.
  const { id: message_id } = await inChannel('messages', {
    content: 'Example: the parcel is packed. Where should it go?',
    agent_type: 'opencode',
    agent_model: 'deepseek-v4-pro',
  });
  const step = { type: 'task', title: 'Asked you', status: 'in_progress', ref_type: AI_TASK_REF };
  await inChannel('steps', { ...step, ref_id: id, message_id });
}

/**
 * genui_type has to be a key of CARDS, as it picks both the data and the name. With another key,
 * reading title would throw before any request is sent.
 */
const addCard = (ask: SendToCloud, task: string, genui_type: string) =>
  ask(`POST /v1/ai-agent-tasks/${task}/steps`, {
    name: String(CARDS[genui_type]!.title),
    type: 'genui',
    // It only tells something.
    status: genui_type === 'display' ? 'completed' : 'in_progress',
    metadata: { genui_type, genui_data: CARDS[genui_type] },
  });

async function addComputerTasks(ask: SendToCloud, project_id: string): Promise<void> {
  // The fields in more are spread last, so they replace the defaults: the follow-up below turns
  // is_primary to false this way.
  const add = (task: string, more: object = {}) =>
    ask('POST /v1/ai-agent-tasks', {
      project_id,
      task: `Example: ${task}`,
      is_primary: true,
      skip_agent_call: true,
      ...more,
    });
  const task = await add('sort the invoices');
  for (const type of Object.keys(CARDS)) await addCard(ask, task.id, type);
  for (const [type, question] of Object.entries(QUESTIONS))
    await ask('POST /v1/ai-requests', {
      task_id: task.id,
      type,
      title: `Example: ${type.replace('_', ' ')}`,
      ...question,
    });
  const followUp = await add('write to those who are late', { is_primary: false, primary_task_id: task.id });
  const artifact = { name: 'Example letter', url: 'https://example.com/', type: 'url' };
  await ask(`POST /v1/ai-agent-tasks/${followUp.id}/artifacts`, artifact);
  await ask(`PUT /v1/ai-agent-tasks/${followUp.id}`, { status: 'completed' });
}

async function addKnowledge(ask: SendToCloud, projectId: string): Promise<void> {
  const block = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] });
  // The project id goes into each body, also where the path names the project already, as for the
  // memory below.
  const write = (path: string, fields: object) => ask(`POST /quarn/${path}`, { projectId, ...fields });
  await write('documents', {
    title: 'Example: how orders flow',
    kind: 'flow',
    contentJson: [block('An order is paid first.')],
    labels: ['orders'],
  });
  await write('requirements', { title: 'Example: fast pages', body: 'Each page opens within a second.' });
  await write('architecture-decisions', {
    title: 'Example: one database',
    context: 'Two apps need orders.',
    decision: 'They share one database.',
  });
  for (const status of ['backlog', 'in-progress', 'in-review', 'done'])
    await write('work-items', {
      title: `Example: a card ${status}`,
      status,
      labels: ['example'],
      priority: 'high',
    });
  await write(`projects/${projectId}/memory`, { content: 'Example: the owner prefers short letters.' });
}

async function addConnections(cloud: Cloud, ask: SendToCloud, projectId: string): Promise<void> {
  for (const [toolkit, status] of [
    ['gmail', 'ACTIVE'],
    ['notion', 'EXPIRED'],
  ] as const) {
    const { connection_id } = await ask(`POST /quarn/projects/${projectId}/integrations/connect`, {
      toolkit,
    });
    await ask(`POST /connect/${connection_id}`, { allow: true });
    // Written straight into the store after the requests, so this status remains whatever they
    // left there. That is how a connection can be EXPIRED although it was allowed a moment ago.
    cloud.store.change('connection', connection_id, { status });
  }
}

async function addWorkflows(ask: SendToCloud, project_id: string): Promise<void> {
  // The cron fields mean 09:00 each Monday, in the time zone beside them.
  const schedule = { schedule: { cron: '0 9 * * 1', timezone: 'Europe/Berlin' } };
  // The same schedule is passed once as an object and once as JSON text, so both forms have an
  // example.
  for (const [name, configuration] of [
    ['Example: weekly report', schedule],
    ['Example: weekly clean-up', JSON.stringify(schedule)],
  ] as const) {
    const { id } = await ask('POST /workflow', { project_id, name });
    // The node comes before the triggers, because each trigger is joined to report.id as soon as
    // it is made.
    const report = await ask(`POST /workflow/${id}/nodes`, {
      name: 'Report',
      node_type: 'code_javascript',
      position_x: 320,
      position_y: 120,
      parameters: { code: "return { report: 'ready' };" },
    });
    const trigger = async (type: string, more: object) => {
      const made = await ask(`POST /workflow/${id}/triggers`, { type, ...more });
      const ends = { source_node_id: made.id, target_node_id: report.id };
      await ask(`POST /workflow/${id}/connections`, ends);
    };
    // Switched off, so that an example never starts anything by itself.
    await trigger('schedule', { configuration, enabled: false });
    await trigger('webhook', {
      configuration: { webhook: { method: 'POST', path: `/webhook/${id}`, authentication: true } },
    });
    await ask(`POST /workflow/${id}/execute?wait=true`, {});
  }
}

async function addBusiness({ store }: Cloud, ask: SendToCloud, projectId: string): Promise<void> {
  const at = `/quarn/projects/${projectId}`;
  await ask(`PUT ${at}/business-settings`, {
    business_name: 'Example shop',
    brand_colors: { primary: '#0071e3' },
  });
  // The price stands here and again as unit_price in the orders, so change both together. At 900
  // the orders come to 1800, 900 and 2700, the last one pending.
  const product = await ask(`POST ${at}/products`, {
    name: 'Example cup',
    price_amount: 900,
    status: 'active',
  });
  const customer = await ask(`POST ${at}/customers`, {
    first_name: 'Example',
    last_name: 'Customer',
    email: 'customer@example.com',
  });
  for (const [payment_status, quantity] of [
    ['paid', 2],
    ['paid', 1],
    ['pending', 3],
  ] as const)
    await ask(`POST ${at}/orders`, {
      customer_id: customer.id,
      payment_status,
      status: 'confirmed',
      line_items: [{ name: product.name, product_id: product.id, unit_price: 900, quantity }],
    });
  await ask(`POST ${at}/sales/deals`, {
    title: 'Example: cups for a café',
    amount: 45_000,
    customer_id: customer.id,
  });
  // Customers write through the business's own apps, which no request of this computer can stand for.
  for (const subject of ['Example: where is my order?', 'Example: a cup arrived broken'])
    store.insert('support_conversation', projectId, {
      subject,
      customer_id: customer.id,
      status: 'open',
      assigned_to: null,
    });
}

/** A month of small charges. They can't be made by requests, which always happen now. */
function addUsage({ store }: Cloud, organization: string, project_id: string): void {
  const models = ['openrouter/deepseek/deepseek-v4-flash-0731', 'openrouter/deepseek/deepseek-v4-pro'];
  // The keys match the values of surface below, so surface picks the list.
  const tasks = {
    quarn: store.list('project_task', { project: project_id }),
    computer: store.list('ai_task', { project: project_id }),
  };
  // Goes from the oldest day to the latest, so charges are settled in the order of their later
  // dates. Day 30 goes to computer as 30 % 3 is 0, uses models[0] and costs 0.02 + 2 / 100 = 0.04.
  // Cached tokens stay below the input tokens, 6000 of 7000 on day 30, but would pass them beyond
  // day 40.
  for (let day = 30; day > 0; day--) {
    const surface = day % 3 ? 'quarn' : 'computer';
    // With an empty task list, day % 0 is NaN, the lookup finds undefined and task_id becomes
    // null.
    const row = settleCharge(store, organization, {
      turn_id: `example-${project_id}-${day}`,
      surface,
      model: models[day % 2]!,
      costUsd: 0.02 + (day % 7) / 100,
      task_id: tasks[surface][day % tasks[surface].length]?.id ?? null,
      project_id,
      remark: 'Example turn',
      measured: {
        inputTokens: 4000 + day * 100,
        outputTokens: 900,
        cachedInputTokens: day * 200,
        modelCalls: 3,
        finishReason: 'stop',
      },
    });
    const then = { created_at: new Date(Date.now() - day * 86_400_000).toISOString() };
    store.change('usage', row.id, then);
    // The newest entry of the organization is taken to be the one for this charge. Nothing is
    // awaited between settling and reading, so no other request can add one in between; an await
    // here would break that.
    const charge = store.first('credit_entry', { under: organization, order: 'newest' })!;
    store.change('credit_entry', charge.id, then);
  }
}

const COUNTED = [
  'app',
  'deployment',
  'project_task',
  'goal',
  'conversation',
  'ai_task',
  'ai_request',
  'document',
  'work_item',
  'connection',
  'workflow',
  'order',
  'ai_automation',
];

/**
 * Needs a user with both an active project and an active organization.
 */
export async function addExamples(cloud: Cloud, user: UserRow): Promise<Record<string, number>> {
  const project = user.active_project_id!;
  const count = () => COUNTED.map((kind) => cloud.store.count(kind, { project }));
  const before = count();
  const ask = sender(cloud.url, openSession(cloud, user, 'password').access_token);
  const apps = await addApps(cloud, ask, project);
  await addTasks(ask, project, apps[0]!);
  await addGoal(ask, project);
  await addTalks(ask, project);
  await addComputerTasks(ask, project);
  await addKnowledge(ask, project);
  await addConnections(cloud, ask, project);
  await addWorkflows(ask, project);
  await addBusiness(cloud, ask, project);
  await ask('POST /v1/ai-automations', {
    project_id: project,
    name: 'Example: answer customers',
    category: 'computer',
  });
  addUsage(cloud, user.active_organization_id!, project);
  const after = count();
  // Both lists follow the order of COUNTED, so one index means one kind. With 2 apps before and 6
  // after, app is 4.
  return Object.fromEntries(COUNTED.map((kind, at) => [kind, after[at]! - before[at]!]));
}

/** With its setting on, every new account starts with the examples. */
export async function welcome(cloud: Cloud, user: UserRow): Promise<void> {
  // Only the exact text 1 turns it on; 'true' or an unset variable doesn't.
  if (cloud.env.BRIMLET_CLOUD_DEMO === '1') await addExamples(cloud, user);
}
