import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { getActiveRun, listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { sender } from '@/stand-ins/cloud/test-account';
import { addBrimletTool } from '@/test/brimlet-tool';
import { startComputer } from '@/test/computer';
import { type FakeAgents, fakeAgents, run, say, write } from '@/test/fake-agents';

/** A board whose cards agents work on, with the `brimlet` command that they are taught. */
const { home, account, cloud, daemon } = await startComputer();
/**
 * Just a path at this point. Creating the folder here or in `beforeAll` would break the first
 * dispatch below, which has to be refused while nothing is linked.
 */
const folder = join(home, 'brimlet', 'acme', 'shop');
let agents: FakeAgents;
let items: string;
let other: string;

beforeAll(async () => {
  // With `claude` as the one agent present, a card delegated to `codex` gives the "isn’t
  // installed" refusal that the dispatch test relies on.
  agents = fakeAgents({ only: ['claude'] });
  items = `/v1/projects/${account.project}/work-items`;
  const next = await account.page('POST /projects', { name: 'Next', organization_id: account.organization });
  other = `/v1/projects/${next.id}`;
});
afterAll(async () => {
  agents.remove();
});

test('cards take the words of the board and are changed field by field', async () => {
  // Pairs of what is sent and the exact refusal. A status of `null` is refused like an unknown
  // word, not replaced by the default that a missing status gets.
  const refusals: [object, string][] = [
    [{ title: ' ' }, '`title` is required.'],
    [
      { title: 'a', status: null },
      'Unknown status "null". Use one of: backlog, in-progress, in-review, done.',
    ],
    [
      { title: 'a', priority: 'urgentest' },
      'Unknown priority "urgentest". Use one of: low, normal, high, urgent.',
    ],
  ];
  for (const [sent, message] of refusals) {
    expect((await daemon.post(items, sent)).body.error).toMatchObject({ code: 'bad_request', message });
  }
  // Shows what is tidied and what is filled in: ' Pay ' is trimmed to 'Pay', the number 1 drops
  // out of the labels, and the status and priority that aren't named become `backlog` and
  // `normal`.
  const sent = { title: ' Pay ', description: null, labels: ['api', 1], delegateAgentType: 'codex' };
  const { status, body } = await daemon.post(items, sent);
  const card = { title: 'Pay', status: 'backlog', priority: 'normal', labels: ['api'], ownerHuman: null };
  expect([status, body.data]).toMatchObject([201, card]);

  const at = `${items}/${body.data.id}`;
  // The number 7 is no usable app id: the request succeeds, and the query with `app=none` further
  // down still finds the card.
  const changed = await daemon.patch(at, { ownerHuman: 'Jane', webAppId: 7 });
  expect(changed.body.data).toMatchObject({
    ownerHuman: 'Jane',
    delegateAgentType: 'codex',
    labels: ['api'],
  });
  // `null` empties a field, while leaving the field out, as in the change before, keeps its value.
  expect((await daemon.patch(at, { delegateAgentType: null })).body.data.delegateAgentType).toBe(null);
  expect((await daemon.get(`${items}?label=api&app=none`)).body.data).toHaveLength(1);
  expect((await daemon.get(`${other}/work-items`)).body.data).toEqual([]);
  // The id is real but asked for under the wrong project. Reading, changing and removing must
  // answer just as for an id that doesn't exist.
  for (const call of [daemon.get, daemon.patch, daemon.remove]) {
    const { id } = body.data;
    const { error } = (await call(`${other}/work-items/${id}`)).body;
    expect(error).toMatchObject({ status: 404, message: `No work item with id "${id}".` });
  }
});

test('labels are known once, and only where they belong', async () => {
  const at = `/v1/projects/${account.project}/labels`;
  const first = await daemon.post(at, { name: ' growth ', color: '' });
  // ' growth ' is trimmed and compared without regard to case, so 'Growth' gets the first label
  // back, with the same id, instead of a second one.
  expect([first.status, (await daemon.post(at, { name: 'Growth' })).body]).toEqual([200, first.body]);
  const { id } = first.body.data;
  expect((await daemon.remove(`${other}/labels/${id}`)).body.error.message).toBe(`No label with id "${id}".`);
  expect((await daemon.remove(`${at}/${id}`)).body.data).toEqual({ deleted: true, id });
});

test('attached files stay on this computer, in the folder of their card', async () => {
  const at = `${items}/${(await daemon.post(items, { title: 'Files' })).body.data.id}`;
  // Base64 makes the body about a third larger than the file: the 4 MiB below travel as 5,592,408
  // characters.
  const attach = (fileName: string, bytes: Buffer) =>
    daemon.post(`${at}/attachments`, { fileName, dataBase64: bytes.toString('base64') });
  // More than other requests may carry.
  const big = Buffer.alloc(4 * 1024 * 1024, 'x');
  // The name tries to climb out of the folder. Its last part, `passwd`, is what remains, both on
  // the record and in the path.
  const { data } = (await attach('../../../etc/passwd', big)).body;
  expect(data).toMatchObject({
    fileName: 'passwd',
    sizeBytes: big.length,
    mimeType: 'application/octet-stream',
  });
  // The card's id names the folder and the attachment's id goes before the file name, so two files
  // of the same name on one card don't collide.
  expect(data.storagePath).toBe(
    join(home, '.brimlet', 'quarn', 'attachments', data.workItemId, `${data.id}-passwd`),
  );
  expect(readFileSync(data.storagePath).equals(big)).toBe(true);
  // No bytes encode to an empty `dataBase64`, which counts as missing. The list after it proves
  // that the refusal left no record.
  expect((await attach('empty.txt', Buffer.alloc(0))).body.error.message).toMatch(/are required/);
  expect((await daemon.get(`${at}/attachments`)).body.data).toEqual([data]);
  await daemon.remove(at);
  expect(() => readFileSync(data.storagePath)).toThrow('ENOENT');

  // What couldn't be written here isn't on the card.
  const { id } = (await daemon.post(items, { title: 'No room' })).body.data;
  // Two steps up from the stored file is the folder of all attachments. A plain file named after
  // the new card stands where that card's own folder would have to be, so the write fails.
  writeFileSync(join(dirname(dirname(data.storagePath)), id), 'in the way');
  const lost = await daemon.post(`${items}/${id}/attachments`, { fileName: 'a.txt', dataBase64: 'YQ==' });
  expect([lost.status, lost.body.error.message]).toEqual([500, expect.stringMatching(/^Could not save/)]);
  expect((await daemon.get(`${items}/${id}/attachments`)).body.data).toEqual([]);
});

test('an agent works on a card and writes down what it learned', async () => {
  const card = (await daemon.post(items, { title: 'Take payments', description: 'By card' })).body.data;
  // Has to come before the folder is made below; afterwards this refusal can't be reached any
  // more.
  const refused = await daemon.post(`${items}/${card.id}/dispatch`);
  expect(refused.body.error.message).toBe(
    'No local folder is linked for this project — link one before dispatching an agent.',
  );

  mkdirSync(folder, { recursive: true });
  // This file is what links the folder to the project: it holds the project's id.
  writeFileSync(join(folder, '.brimlet-project'), JSON.stringify({ projectId: account.project }));
  const at = `${items}/${card.id}`;
  await daemon.patch(at, { delegateAgentType: 'codex' });
  expect((await daemon.post(`${at}/dispatch`)).body.error.message).toMatch(/^Codex isn’t installed/);
  // The refused dispatch must not have moved the card, hence `backlog`. Taking the delegate away
  // lets the next dispatch fall to `claude`.
  expect((await daemon.patch(at, { delegateAgentType: null })).body.data.status).toBe('backlog');

  await addBrimletTool(agents, daemon);

  // The order matters: the lists and the `doc show` further down read what the `create` commands
  // before them have stored.
  const commands = [
    'brimlet decision create "One provider" --context "Two would cost more" --decision "The first" --json',
    'brimlet requirement create "Refunds" --body "Within a day" --status draft',
    'brimlet doc create "How paying works" --markdown "# Paying\n\nSee my_own_word." --kind flow',
    'brimlet memory add "The sandbox declines odd amounts"',
    'brimlet memory search "sandbox amounts"',
    'brimlet decision list && brimlet goal list && brimlet requirement list && brimlet doc list --kind flow',
    'brimlet doc show $(brimlet doc list --kind flow | cut -d" " -f1) --markdown',
    'brimlet board list',
  ];
  // The parentheses send the output of a whole `&&` chain, errors included, to `out.txt`; without
  // them the redirection would cover the last command alone.
  agents.turn('claude', [
    ...commands.map((command) => run(`(${command}) >> out.txt 2>&1`)),
    write('fees.md', '2 %'),
    say('Paid.'),
  ]);
  const file = { fileName: 'Fees & rates.csv', dataBase64: btoa('card;2 %') };
  const { storagePath } = (await daemon.post(`${at}/attachments`, file)).body.data;
  const gone = (await daemon.post(`${at}/attachments`, { ...file, fileName: 'Elsewhere.csv' })).body.data;
  // The record stays on the card while its file is gone, as with a file attached on another
  // computer. The prompt has to name it without offering a path.
  rmSync(gone.storagePath);
  const started = await daemon.post(`${items}/${card.id}/dispatch`, { autonomy: 'auto' });
  const { conversationId } = started.body.data;
  // 202, because the answer comes while the agent is still at work. The active run is therefore
  // looked at right away, before the wait for its end.
  expect([started.status, started.body.data]).toMatchObject([202, { started: true, workItemId: card.id }]);
  expect(getActiveRun(conversationId)).toMatchObject({
    origin: 'board-dispatch',
    autonomy: 'auto',
    cwd: folder,
  });
  await vi.waitFor(() => expect(listActiveRuns()).toEqual([]));

  const talk = await account.computer(`GET /quarn/conversations/${conversationId}`);
  expect(talk.metadata.workItemId).toBe(card.id);
  expect(agents.calls('claude').at(-1)?.prompt).toContain('Work item: Take payments\n\nBy card');
  expect(agents.calls('claude').at(-1)?.prompt).toContain(`- ${storagePath} — Fees & rates.csv`);
  expect(agents.calls('claude').at(-1)?.prompt).toContain('not on this computer:\n- Elsewhere.csv\n');
  const said = readFileSync(join(folder, 'out.txt'), 'utf8');
  // A dot matches no line break, so this also checks that the four lists print one line each, in
  // the order of the commands.
  expect(said).toMatch(
    /accepted +One provider\nThere are no plans.\n.* draft +Refunds\n.* flow +How paying works/,
  );
  expect(said).toContain('# Paying\n\nSee my_own_word.\n');
  const [decision] = (await daemon.get(`/v1/projects/${account.project}/architecture-decisions`)).body.data;
  // The command never named a conversation; the decision got it from the run in which the command
  // was called.
  expect(decision).toMatchObject({ title: 'One provider', conversationId });
  const { data: steps } = await account.computer(`GET /quarn/conversations/${conversationId}/steps`);
  const told = { ref_type: 'agent_created_decision', ref_id: decision.id };
  expect(steps).toContainEqual(expect.objectContaining(told));
  expect(readFileSync(join(folder, decision.filePath), 'utf8')).toContain('Two would cost more');
  expect((await daemon.get(`${items}/${card.id}`)).body.data.status).toBe('in-progress');

  // Handed over once more, it is gone on with, by one agent at a time, on whichever computer.
  const before = agents.calls('claude').at(-1);
  // The long sleep keeps this run alive, so that the second hand-over and the removal of the card
  // both meet an agent at work.
  agents.turn('claude', [write('terms.md', '30 days'), say('On it.'), run('sleep 30')]);
  const handOver = () => daemon.post(`${at}/dispatch`);
  const device = { userId: account.user, projectId: account.project, deviceId: 'laptop' };
  const laptop = sender(cloud.url, (await account.page('POST /bridge/login', device)).token);
  // A running job under the card's conversation makes the card look taken by the laptop. Marking
  // the job completed sets it free again.
  const job = await laptop('POST /job-runs', { runKey: conversationId, conversationId, status: 'running' });
  expect((await handOver()).body.error.message).toMatch(/already, on another computer/);
  await laptop(`PATCH /job-runs/${job.id}`, { status: 'completed' });
  // Which of the two wins is open, so the answers are sorted by status: 202 comes first, 409
  // second.
  const [first, second] = (await Promise.all([handOver(), handOver()])).sort((a, b) => a.status - b.status);
  expect([first!.status, second!.status]).toEqual([202, 409]);
  expect(second!.body.error.message).toMatch(/working on this card already/);
  await vi.waitFor(() => expect(agents.calls('claude').at(-1)).not.toEqual(before));
  const { args, prompt } = agents.calls('claude').at(-1)!;
  // The second run resumes the agent's session and is told not to repeat what was done.
  expect([args.includes('--resume'), prompt]).toEqual([true, expect.stringContaining('do nothing twice')]);
  const made = async () => JSON.stringify((await daemon.get(`${at}/artifacts`)).body.data);
  // Newest first: `terms.md` is from this run, `fees.md` from the one before, and both stay on the
  // card.
  await vi.waitFor(async () => expect(await made()).toMatch(/terms\.md.*fees\.md/));
  // A card that is gone has no place from which its agent could be stopped, so it stays until that is found.
  const { id: fault } = cloud.faults.add({ path: '/quarn/conversations', status: 503 });
  // While the conversations can't be read, the run of the card can't be found. The removal fails
  // as a whole, and the agent works on.
  expect((await daemon.remove(at)).status).toBe(503);
  cloud.faults.remove(fault);
  expect(listActiveRuns()).toHaveLength(1);
  await daemon.remove(at);
  await vi.waitFor(() => expect(listActiveRuns()).toEqual([]));
});
