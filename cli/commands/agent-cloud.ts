/*
 * Builds, tries and publishes a project's hosted agents through the /agent-cloud routes. Apart
 * from the catalogue, requests carry the project's id from `here`. The parts of an agent, such as
 * skills and secrets, share one set of commands: `partOf` checks the typed part against a list
 * before it enters a route, and `fieldsOf` makes the body. `tryOut` alone waits: it starts a run
 * and asks for its state until it ends or time is up. What it prints and its exit code are shared
 * with `runs <id>`.
 */
import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  answerBy,
  type CommandInput,
  CommandRefusal,
  command,
  type Desk,
  type Group,
  misuse,
} from '@/cli/command';
import { recordTable, table } from '@/cli/print';
import { readText } from '@/cli/text-file';
import { AGENT_CLOUD_NAME } from '@/common/agents/agent-catalogue';
import { HOSTED_PARTS, HOSTED_RECORDS } from '@/common/agents/hosted-parts';
import { parseEnvText } from '@/common/apps/env-lines.pure';
import { to } from '@/common/daemon/routes';
import { HostedAccess, HostedAgent, HostedRun, isHostedRunLive } from '@/common/records/hosted-agent';
import { AnyRow, listOf, readAs, record, text } from '@/common/records/schema';
import { timeAgo } from '@/common/text/relative-time.pure';
import { BODY, bodyFromInput } from './business';
import { needProject } from './project';

type Item = Record<string, unknown>;

const here = ({ place }: Desk) => ({ project_id: needProject(place) });

/**
 * Returns the entry of `parts` that equals the typed word, not the word itself. That gives it the
 * narrow type and means that only a listed name can enter a route. The refusal names the list that
 * the calling command allows.
 */
function partOf<Part extends string>(input: CommandInput, parts: readonly Part[]): Part {
  const given = input.need('part');
  const part = parts.find((one) => one === given);
  if (part) return part;
  throw misuse(`"${given}" is no part of an agent that this works with. There are: ${parts.join(', ')}.`);
}

const agentOf = (input: CommandInput) => ({ agentId: input.need('agent') });
const itemOf = (input: CommandInput) => ({ ...agentOf(input), itemId: input.need('id') });

const ABOUT = {
  '--model <id>': 'one of `brimlet agent-cloud catalog models`',
  '--description <text>': 'one line for the owner',
  '--instructions <text>': 'what it is told before every message',
};

/**
 * An option that was left out stays undefined here. `edit` counts on that to see whether anything
 * is to change.
 */
const aboutOf = (input: CommandInput) => ({
  model: input.text('model'),
  description: input.text('description'),
  instructions: input.text('instructions'),
});

const FIELDS = {
  ...BODY,
  '--env-file <file>': "for secrets: the file that has the value, under the secret's name",
};

/** The value of a secret comes out of a file: a command line is kept in the log of the run that it belongs to. */
function fieldsOf(input: CommandInput, { place }: Desk, isNew: boolean): Item {
  // Secrets need a body as well: its "name" is the key that the file is searched for.
  const body = bodyFromInput(input);
  const file = input.text('env-file');
  // An unknown part has been refused by now: `add` and `update` call `partOf` for the address, and
  // arguments are worked out from left to right.
  if (input.need('part') !== 'secrets') {
    if (file) throw misuse('--env-file is for secrets alone.');
    return body;
  }
  // It is the key "value" that counts, so even an empty one in the body is refused. `add` needs
  // the file too, while `update` may go without it to change other fields: with `{"name":
  // "SHOP_KEY"}` and no --env-file, `update` passes and `add` is refused.
  if ('value' in body || (isNew && !file))
    throw misuse('Never write a secret into a command. Name the file that has its value: --env-file .env');
  if (!file) return body;
  // A relative path counts from the folder in `place.cwd`, or from the root when there is none. Of
  // several entries with the same key the last wins: SHOP_KEY=a and later SHOP_KEY=b give b.
  const value = parseEnvText(readText(resolve(place.cwd ?? '/', file))).findLast(
    ({ key }) => key === body.name,
  )?.value;
  // An empty value is refused just like a missing one, so no blank secret is sent.
  if (!value) throw misuse(`${file} has no value for the "name" in --body. Ask the owner for it.`);
  return { ...body, value };
}

/**
 * The pause between two looks at a run. With the patience below that makes about 100 looks at
 * most, and fewer when the answers are slow.
 */
const LOOK_MS = 1_000;
/** The shells of most agents end a command after two minutes. */
const PATIENCE_MS = 100_000;

/**
 * Returns the run as last seen, which need not be a finished one: when time is up it is still
 * live, and `showRun` then says how to ask again. The clock starts once the post is answered, so
 * the whole command can take longer than PATIENCE_MS.
 */
async function tryOut(input: CommandInput, desk: Desk): Promise<HostedRun> {
  const project = here(desk);
  const sent = { ...project, input: { message: input.need('message') } };
  const begun = await desk
    .post(to('/agent-cloud/:agentId/test-runs', agentOf(input)), sent)
    .catch((error) => {
      // Only a refusal with the status 402 gets the added advice. Other errors go on untouched.
      if (!(error instanceof CommandRefusal && error.status === 402)) throw error;
      const { code, message, status, details } = error;
      const remedy = 'Only the owner can add credits or raise the limit: ask for it in your reply, and stop.';
      // Code, status and details are carried over, so whoever catches this can still tell a 402
      // from other refusals; only the message grows.
      throw new CommandRefusal(code, `${message} ${remedy}`, status, details);
    });
  let run = answerBy(HostedRun, begun);
  // The loop has no step of its own: `run` is replaced in the body. A run that is over in the
  // first answer is never asked for again. The time is checked before each pause, so the last look
  // can begin up to a second after the deadline.
  for (const until = Date.now() + PATIENCE_MS; isHostedRunLive(run) && Date.now() < until; ) {
    await sleep(LOOK_MS);
    // A failed request becomes undefined, and `?? run` then keeps the last known state. One lost
    // answer costs a turn of the loop and doesn't end the try.
    const path = to('/agent-cloud/runs/:runId', { runId: run.id });
    // It is paid for and goes on, also while it can't be asked.
    run = readAs(HostedRun, await desk.get(path, project).catch(() => undefined)) ?? run;
  }
  return run;
}

/**
 * The order matters: a live run has its own sentence, then output comes before error. `||` also
 * passes over empty texts, so a run that ended with an empty output shows its error, or else its
 * status.
 */
const showRun = (run: HostedRun) =>
  isHostedRunLive(run)
    ? `It is still at work. \`brimlet agent-cloud runs ${run.id}\` tells what came out.`
    : run.output || run.error || `The run ended without an answer: ${run.status}.`;
/**
 * A live run gives 0, since running out of patience is no failure of the agent. Of the runs that
 * have ended only 'completed' gives 0.
 */
const exitCodeOf = (run: HostedRun) => (isHostedRunLive(run) || run.status === 'completed' ? 0 : 1);

export const agentCloud: Group = {
  name: 'agent-cloud',
  about: 'hosted agents: what they can do, trying them, publishing them',
  guide: `A hosted agent lives in Brimlet's cloud and works while this computer is off. It has its own model, instructions, skills,
tools and secrets. The owner knows hosted agents as ${AGENT_CLOUD_NAME}, and can mention a published one in a conversation to
have it answer there.

They fit what answers people or needs judgement again and again: a help desk, a daily look at the orders. They don't fit
what plain code does as well. When one needs data of an app, give the app a small read-only endpoint for it.

Look at \`brimlet agent-cloud list\` before you plan one: an agent that is there may only need another skill. Otherwise create
one, teach it, try it and publish it. Only the owner deletes agents.

Only runs cost credits: each \`try\`, and each message or trigger that an agent answers. Everything else is free. When an
answer has the status 402, ask the owner in your reply to add credits, and stop. Don't build a replacement.

  brimlet agent-cloud list
  brimlet agent-cloud credits
  brimlet agent-cloud catalog models
  brimlet agent-cloud create "Help desk" --model <id> --instructions "Answer questions about orders, kindly and briefly."
  brimlet agent-cloud edit <agent> --instructions "Answer in the language of the question."
  brimlet agent-cloud show <agent> skills
  brimlet agent-cloud add <agent> skills --body '{"name": "returns", "content": "Goods come back within 30 days."}'
  brimlet agent-cloud add <agent> secrets --body '{"name": "SHOP_KEY"}' --env-file .env
  brimlet agent-cloud update <agent> skills <id> --body '{"content": "Goods come back within 14 days."}'
  brimlet agent-cloud delete <agent> skills <id>
  brimlet agent-cloud try <agent> "Can I return a cup?"
  brimlet agent-cloud publish <agent>
  brimlet agent-cloud runs
  brimlet agent-cloud copy <agent>

Agents and what they have are named by their ids. You can change these parts of an agent:
${HOSTED_PARTS.join(', ')}.
Only a try shows whether it uses what you gave it, so try it before you publish.`,
  commands: [
    command({
      reads: listOf(HostedAgent),
      usage: 'agent-cloud list',
      about: "The project's hosted agents; with --json also their instructions",
      run: (_, desk) => desk.get('/agent-cloud', here(desk)),
      print: (agents) =>
        table(
          agents.map(({ id, name, status, version, model, description }) => [
            id,
            name,
            version > 0 ? `${status}, version ${version}` : status,
            model,
            description,
          ]),
          'This project has no hosted agent.',
        ),
    }),
    command({
      reads: HostedAccess,
      usage: 'agent-cloud credits',
      about: 'Whether there is enough credit for a run',
      run: (_, desk) => desk.get('/agent-cloud/access', here(desk)),
      // A null credit means that there is no figure to show, and the sentence ends after "Agents
      // can run". Zero is a figure and is printed.
      print: ({ allowed, available_credit, reason }) =>
        allowed
          ? `Agents can run${available_credit === null ? '' : `: ${available_credit} credits are left`}.`
          : `${reason ?? 'Agents can’t run now.'} Ask the owner to add credits.`,
    }),
    command({
      reads: listOf(AnyRow),
      usage: 'agent-cloud catalog <what>',
      about: 'What the cloud offers to agents: models, capabilities or channels',
      // Channels have a route of their own. Any other word goes into the catalogue's address
      // without a check here. Neither request names the project.
      run: (input, desk) => {
        const name = input.need('what');
        return name === 'channels'
          ? desk.get('/agent-cloud/channels')
          : desk.get(to('/agent-cloud/catalog/:name', { name }));
      },
      print: (rows) => recordTable(rows, 'There is nothing to choose from.'),
    }),
    command({
      reads: HostedAgent,
      usage: 'agent-cloud create <name...>',
      about: 'Make a hosted agent; people reach it once it is published',
      only: 'builder',
      options: ABOUT,
      run: (input, desk) =>
        desk.post('/agent-cloud', { ...here(desk), name: input.need('name'), ...aboutOf(input) }),
      print: ({ name, id }) => `Made "${name}". Its id is ${id}.`,
    }),
    command({
      reads: HostedAgent,
      usage: 'agent-cloud edit <agent>',
      about: "Change an agent's name, model, description or instructions",
      only: 'builder',
      options: { '--name <text>': 'what it is called', ...ABOUT },
      run: (input, desk) => {
        const changes = { name: input.text('name'), ...aboutOf(input) };
        // The project's id is left out of this check: it is there every time and would make an
        // edit without options look like a change.
        if (Object.values(changes).every((value) => value === undefined))
          throw misuse('Name what to change, such as --instructions "…".');
        return desk.patch(to('/agent-cloud/:agentId', agentOf(input)), { ...here(desk), ...changes });
      },
      print: ({ name }) => `Changed "${name}". Publish it for people to meet it so.`,
    }),
    command({
      reads: listOf(AnyRow),
      usage: 'agent-cloud show <agent> <part>',
      about: 'What an agent has of one part, such as skills, or its versions, test-runs or artifacts',
      run(input, desk) {
        // Records, such as versions and test runs, can be looked at but not written. So this
        // command alone adds them to the allowed names; `add`, `update` and `delete` take
        // HOSTED_PARTS.
        const part = partOf(input, [...HOSTED_PARTS, ...HOSTED_RECORDS]);
        return desk.get(to(`/agent-cloud/:agentId/${part}`, agentOf(input)), here(desk));
      },
      print: (rows) => recordTable(rows, 'There are none yet.'),
    }),
    command({
      reads: record({ id: text() }),
      usage: 'agent-cloud add <agent> <part>',
      about: 'Give an agent a skill, a tool, a secret …',
      only: 'builder',
      options: FIELDS,
      // The project's id is spread after the fields, so a "project_id" inside --body can't take
      // its place. `update` keeps the same order.
      run: (input, desk) =>
        desk.post(to(`/agent-cloud/:agentId/${partOf(input, HOSTED_PARTS)}`, agentOf(input)), {
          ...fieldsOf(input, desk, true),
          ...here(desk),
        }),
      // Not everything that is added comes back with an id; without one the sentence stays short.
      print: ({ id }) => (id ? `Added. Its id is ${id}.` : 'Added.'),
    }),
    command({
      usage: 'agent-cloud update <agent> <part> <id>',
      about: 'Change the fields that the body names',
      only: 'builder',
      options: FIELDS,
      // Two ids fill this address, the agent's and the item's. The `false` tells `fieldsOf` that
      // the item exists, so a secret may be changed without naming a file.
      run: (input, desk) =>
        desk.patch(to(`/agent-cloud/:agentId/${partOf(input, HOSTED_PARTS)}/:itemId`, itemOf(input)), {
          ...fieldsOf(input, desk, false),
          ...here(desk),
        }),
      print: () => 'Updated.',
    }),
    command<unknown>({
      usage: 'agent-cloud delete <agent> <part> <id>',
      about: 'Take something from an agent; it cannot be undone',
      only: 'builder',
      run: (input, desk) => {
        const part = partOf(input, HOSTED_PARTS);
        return desk.remove(to(`/agent-cloud/:agentId/${part}/:itemId`, itemOf(input)), here(desk));
      },
      print: () => 'Deleted.',
    }),
    command({
      reads: HostedRun,
      usage: 'agent-cloud try <agent> <message...>',
      about: 'Send an agent a message as a test and read its answer; it costs credits',
      run: tryOut,
      print: showRun,
      exitCode: exitCodeOf,
    }),
    command({
      reads: HostedAgent,
      usage: 'agent-cloud publish <agent>',
      about: 'Make an agent as it is now the one that people reach',
      only: 'builder',
      run: (input, desk) => desk.post(to('/agent-cloud/:agentId/publish', agentOf(input)), here(desk)),
      print: ({ name, version }) => `${name} is published as version ${version}.`,
    }),
    command<HostedRun[] | HostedRun>({
      usage: 'agent-cloud runs [id]',
      about: 'The latest runs, tests apart, or what came out of one run',
      // The id may be left out, so it is taken from the list that `all` gives, where the first
      // entry is then undefined. One run and many have different shapes: each branch reads its
      // answer by its own schema, and `print` and `exitCode` tell them apart with Array.isArray.
      run: async (input, desk) => {
        const [id] = input.all('id');
        if (id)
          return answerBy(
            HostedRun,
            await desk.get(to('/agent-cloud/runs/:runId', { runId: id }), here(desk)),
          );
        return answerBy(listOf(HostedRun), await desk.get('/agent-cloud/runs', here(desk)));
      },
      print: (data) =>
        Array.isArray(data)
          ? table(
              data.map(({ id, status, created_at, input }) => [
                id,
                status,
                created_at && timeAgo(created_at),
                input?.message?.split('\n', 1)[0],
              ]),
              'No agent has run yet.',
            )
          : showRun(data),
      // A list gives 0 even when runs in it have failed. A single run is judged as in `try`, so
      // asking for a failed one gives 1.
      exitCode: (data) => (Array.isArray(data) ? 0 : exitCodeOf(data)),
    }),
    command({
      reads: HostedAgent,
      usage: 'agent-cloud copy <agent>',
      about: 'Make another agent with the same model and instructions',
      only: 'builder',
      run: (input, desk) => desk.post(to('/agent-cloud/:agentId/duplicate', agentOf(input)), here(desk)),
      print: ({ name, id }) => `Made "${name}". Its id is ${id}.`,
    }),
  ],
};
