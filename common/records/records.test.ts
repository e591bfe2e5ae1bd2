/*
 * Reads raw answers with readAs and checks what the schemas make of them: other spellings and
 * older names, missing or unreadable fields, lists in several shapes. Some results are read a
 * second time and must stay equal, because pages read again what the daemon has read. The choice
 * of matcher matters: toMatchObject ignores fields it doesn't name, while toEqual also fails on an
 * extra one that holds a value.
 */
import { expect, test } from 'vitest';
import { AiUsageSummary } from './ai-usage';
import { AppRecord } from './app';
import { ChatWebhookTrigger } from './automation';
import { BusinessSettings } from './business';
import { ProductVariant } from './commerce';
import { ComposioTool, ConnectedAccount, ConnectionList, StartedConnection } from './connection';
import { Conversation } from './conversation';
import { CreditPage } from './credit';
import { Deployment, DeploymentList } from './deployment';
import { DocumentRow } from './project-memory';
import { ProjectTask, TaskDetail } from './project-task';
import { listOf, readAs } from './schema';
import { hudContentOf } from './voice-hud-content';
import { AttachmentRow } from './work-item';
import { scheduleOf, WorkflowTrigger } from './workflow';

test('a record is read in either spelling, with what nobody knows and without what has a default', () => {
  // Each odd value stands for one rule. The 7 is dropped from a list of texts, the number 30 is no
  // text and so becomes null, and of three subtasks only the one with an id is left. task_id
  // reaches parentTaskId by way of the second name that TaskRow gives it.
  const row = {
    id: 't',
    task_id: 'plan',
    scope_paths: ['a.ts', 7],
    agent_override: 'codex',
    estimate: 30,
    subtasks: [{ id: 's', dependsOn: null }, { title: 'Without an id' }, 'none'],
    colour_of_tomorrow: { hue: 3 },
  };
  expect(readAs(TaskDetail, row)).toMatchObject({
    title: 'Untitled',
    parentTaskId: 'plan',
    scopePaths: ['a.ts'],
    estimate: null,
    override: { agentType: 'codex', model: null },
    work: { workers: [], questions: [] },
    subtasks: [{ id: 's', dependsOn: [] }],
    colour_of_tomorrow: { hue: 3 },
  });
  // What was read can be read again, as pages do with what the daemon has read.
  const app = readAs(AppRecord, { id: 'a', type: 'python', deployment_status: 'live', preview_url: 'u' });
  // An app's kind and state are translated on the first read, "python" to "api" and "live" to
  // "previewed". The second read therefore gets words that are already translated and must leave
  // them alone.
  expect(app).toMatchObject({ type: 'api', status: 'previewed', preview: { kind: 'endpoint' } });
  expect(readAs(AppRecord, app)).toEqual(app);
});

test.each([
  [
    { id: 'd', commit_sha: 'abc', error_message: '\x1b[31mNo space\x1b[0m', environment: 'elsewhere' },
    Deployment,
  ],
  [{ id: 'd', gitSha: 'abc', message: 'No space', environment: 'preview' }, Deployment],
])('%o is a deployment under its own names', (row, schema) => {
  // Both rows must end up the same. "elsewhere" is no known environment and falls back to the
  // first word, "preview", and the colour codes are gone from the message. Optional fields that
  // weren't sent must stay unset, since a null would fail toEqual.
  expect(readAs(schema, row)).toEqual({
    id: 'd',
    git_sha: 'abc',
    message: 'No space',
    environment: 'preview',
    status: 'unknown',
  });
});

test('what is stored in another form than it is used in is read into that, also a second time', () => {
  const trigger = { id: 't', type: 'schedule', configuration: '{"cron": "0 9 * * *", "timezone": "UTC"}' };
  const schedule = readAs(WorkflowTrigger, trigger)!;
  expect(scheduleOf(schedule)).toEqual({ cron: '0 9 * * *', timezone: 'UTC' });
  expect(readAs(WorkflowTrigger, schedule)).toEqual(schedule);
  const document = readAs(DocumentRow, { id: 'd', content_json: [{ type: 'paragraph' }], doc_kind: 'poem' });
  expect(document).toMatchObject({ contentJson: '[{"type":"paragraph"}]', docKind: null, labels: [] });
  // By now contentJson is JSON text, not a list. blocksAsText has to parse it and write it out
  // again; wrapping it as a paragraph would nest the document in itself with every read.
  expect(readAs(DocumentRow, document)).toEqual(document);
  // Neither text parses to a list of blocks. The empty one gives no blocks at all, the other
  // becomes the content of a single paragraph.
  const texts = ['', 'Buy flour'].map((contentJson) => readAs(DocumentRow, { id: 'd', contentJson }));
  expect(texts.map((row) => row?.contentJson)).toEqual([
    '[]',
    '[{"type":"paragraph","content":"Buy flour"}]',
  ]);
  const file = readAs(AttachmentRow, { id: 'f', file_name: 'a.png', size_bytes: '12' });
  expect(file).toMatchObject({ fileName: 'a.png', sizeBytes: 12 });
});

test('a field is read from whichever of its names says something, and a number as a text', () => {
  // An empty step_name says nothing, so the title is taken in its place. Numbers turn into texts
  // here, 7 into "7", unlike a task's estimate, where a number is given up for null.
  const shown = hudContentOf('step_result', { step_name: '', title: 'Build', result_text: 7 });
  expect(shown).toMatchObject({ stepName: 'Build', resultText: '7' });
  const variant = readAs(ProductVariant, { id: 'v', option_values: { size: 42, colour: 'red' } });
  expect(variant?.option_values).toEqual({ size: '42', colour: 'red' });
});

test('what is written back whole keeps all that it held', () => {
  // Whatever the read dropped or converted would be lost when the settings are saved. So the empty
  // tagline, the numeric postal code, the null line and the unknown motto all have to come back as
  // they were, under their own spelling.
  const settings = {
    tagline: '',
    brand_colors: { primary: '#112233', accent: { dark: '#000000' } },
    address: { postal_code: 1010, line2: null },
    motto_of_tomorrow: 'Onward',
  };
  expect(readAs(BusinessSettings, settings)).toEqual(settings);
  const chat_webhook_config = { app_type: 'line', bot_token: '••t', app_config: { port: 443, region: '' } };
  expect(readAs(ChatWebhookTrigger, { id: 't', chat_webhook_config })).toMatchObject({ chat_webhook_config });
});

test('a record that nobody wrote yet and a list in its older shape are read as such', () => {
  // Null means that nothing was written yet and stays null. A list or a bare word is an unreadable
  // answer and gives undefined, so callers can tell the two apart.
  expect([null, [], 'none'].map((answer) => readAs(BusinessSettings, answer))).toEqual([
    null,
    undefined,
    undefined,
  ]);
  const rows = [{ id: 'c', status: 'ACTIVE' }, { status: 'ACTIVE' }];
  for (const answer of [rows, { items: rows }]) {
    expect(readAs(ConnectionList, answer)).toEqual([{ id: 'c', status: 'ACTIVE' }]);
  }
  for (const answer of [rows, { items: rows }, { deployments: rows }]) {
    expect(readAs(DeploymentList, answer)?.deployments).toMatchObject([{ id: 'c' }]);
  }
});

test('what is no such record at all is told apart from one that lacks something', () => {
  for (const value of [null, 'text', [], {}, { id: '' }, { id: 7 }]) {
    expect(readAs(ProjectTask, value)).toBeUndefined();
    expect(readAs(Conversation, value)).toBeUndefined();
  }
  // A bad entry costs only itself, but something that isn't a list makes the whole read fail. An
  // object with items is accepted only by schemas that provide for it, as ConnectionList does.
  expect(readAs(listOf(ProjectTask), [{}, { id: 'a' }])).toHaveLength(1);
  expect(readAs(listOf(ProjectTask), { items: [] })).toBeUndefined();
});

test('what was never counted is told apart from none', () => {
  const summary = readAs(AiUsageSummary, {
    totals: { creditsSpent: '1.5', requests: 0 },
    window: {},
    series: [{ at: '2026-05-04', inputTokens: 3 }, { inputTokens: 4 }],
  });
  // A count of 0 stays 0 and a missing one becomes null. The second point of the series has no
  // time and is left out.
  expect(summary).toMatchObject({
    totals: { creditsSpent: 1.5, requests: 0, inputTokens: null, cacheHitRate: null },
    previous: null,
    series: [{ inputTokens: 3, outputTokens: null }],
    window: { interval: 'day' },
    groups: [],
  });
  // Without totals there is no summary, though an empty window is fine and gets its interval by
  // default.
  expect(readAs(AiUsageSummary, { window: {}, series: [] })).toBeUndefined();
  const charges = [{ id: 'a', credit_amount: '0.25' }];
  for (const answer of [charges, { data: charges }])
    expect(readAs(CreditPage, answer)).toMatchObject({ rows: [{ credit_amount: 0.25 }], total: 1 });
  // A total that was sent outranks the number of rows at hand: 40 here, though only one charge
  // came along.
  expect(readAs(CreditPage, { data: charges, total: 40 })).toMatchObject({ total: 40 });
});

test('accounts, actions and sign-ins are read alike from both services that tell of them', () => {
  // The toolkit is an object with a slug in one answer and null in the other, where appUniqueId
  // has to stand in for it.
  const accounts = [
    { id: '1', toolkit: { slug: 'gmail' } },
    { id: '2', appUniqueId: 'gmail', toolkit: null },
  ];
  for (const account of accounts)
    expect(readAs(ConnectedAccount, account)).toMatchObject({ toolkit: 'gmail' });
  const parameters = { properties: { to: { type: 'string', enum: null } }, required: ['to'] };
  const action = { slug: 'GMAIL_SEND', description: 'Sends', parameters };
  expect(readAs(ComposioTool, { name: 'GMAIL_SEND', description: 'Sends', parameters })).toEqual(action);
  // The undefined parameters must not hide input_parameters, which holds the real value.
  expect(readAs(ComposioTool, { ...action, parameters: undefined, input_parameters: parameters })).toEqual(
    action,
  );
  expect(readAs(ComposioTool, { slug: 'GMAIL_SEND' })?.parameters).toEqual({ properties: {}, required: [] });
  for (const begun of [
    { id: 'c', redirectUrl: 'u' },
    { connection_id: 'c', oauth_url: 'u' },
  ])
    expect(readAs(StartedConnection, begun)).toEqual({ id: 'c', redirectUrl: 'u' });
});
