/*
 * Describes the requests about hosted agents, their parts, records and runs, nearly all under
 * `/agent-cloud`. Single lines are written out, while `linesFor` makes one for each name in
 * `HOSTED_PARTS` and `HOSTED_RECORDS`, so a name added there brings its paths along. Answers typed
 * with `relays` come from the cloud and stay `unknown` to `GivenBy` until a schema has read them.
 */
import { HOSTED_PARTS, HOSTED_RECORDS } from '@/common/agents/hosted-parts';
import type { HostedAccess, HostedAgent, HostedRun } from '@/common/records/hosted-agent';
import { changes, linesFor, looks, shows } from './line';

/**
 * Fields are `unknown`, so whoever reads one has to narrow or parse it first.
 */
type Row = Record<string, unknown>;

/** Each call is made for one project. */
type OfProject = { project_id: string };

/**
 * Only `project_id` is required, so a PATCH may send `{ project_id, model }` alone. The POST that
 * creates an agent adds `{ name: string }`, which makes the name required there.
 */
interface AgentFields extends OfProject {
  name?: string;
  model?: string;
  description?: string;
  instructions?: string;
}

/**
 * The conversation's id sits inside `input`, hence the dotted 'input.conversation_id' where this
 * is taken. A test run changes 'usage' but not 'runs', so the list of runs isn't read again for
 * it.
 */
interface Message extends OfProject {
  input: { message: string; conversation_id?: string | null; mentions?: readonly unknown[] };
}

/**
 * One line object stands under publish, rollback and duplicate. Sharing it works because each
 * chained call returns a new `Line` and leaves this one as it was.
 */
const changed = changes('hosted-agents').takes<OfProject>().relays<HostedAgent>();
/**
 * Shared by the POST and PATCH of every part. `Row` lets any further field through, so the
 * compiler checks little beyond `project_id`.
 */
const partChanged = changes('hosted-agents').takes<OfProject & Row>().unmasked().relays<Row>();

// What runs in the cloud goes on by itself: who began it is told here, and nobody tells of its end.
export const hostedAgentsLines = {
  'GET /agent-cloud/catalog/:name': looks().relays<Row[]>(),
  'GET /agent-cloud/channels': looks().relays<Row[]>(),
  'GET /agent-cloud/access': looks().asks<'project_id'>().relays<HostedAccess>(),
  'GET /agent-cloud/approvals': looks().asks<'project_id'>(),
  'GET /agent-cloud/artifacts': looks().asks<'project_id'>(),
  'GET /agent-cloud/usage': shows('usage').asks<'project_id' | 'group_by' | 'from'>(),
  'GET /agent-cloud/runs': shows('runs').asks<'project_id' | 'limit'>().relays<HostedRun[]>(),
  'GET /agent-cloud/runs/:runId': looks().asks<'project_id'>().relays<HostedRun>(),
  'GET /agent-cloud/runs/:runId/artifacts': looks().asks<'project_id'>(),
  'GET /agent-cloud/runs/:runId/events': looks().asks<'after_seq'>(),

  'GET /agent-cloud': shows('hosted-agents').asks<'project_id'>().relays<HostedAgent[]>(),
  'POST /agent-cloud': changes('hosted-agents').takes<AgentFields & { name: string }>().relays<HostedAgent>(),
  'GET /agent-cloud/:agentId': shows('hosted-agents').asks<'project_id'>().relays<HostedAgent>(),
  'PATCH /agent-cloud/:agentId': changes('hosted-agents').takes<AgentFields>().relays<HostedAgent>(),
  'POST /agent-cloud/:agentId/runs': changes('runs', 'usage')
    .takes<Message>({ 'input.conversation_id': 'conversation' })
    .relays<HostedRun>(),
  'POST /agent-cloud/:agentId/test-runs': changes('usage')
    .takes<Message>({ 'input.conversation_id': 'conversation' })
    .relays<HostedRun>(),
  'GET /agent-cloud/:agentId/triggers/:triggerId/setup': looks().asks<'project_id'>(),

  ...linesFor(
    'GET /agent-cloud/:agentId/',
    HOSTED_PARTS,
    '',
    shows('hosted-agents').asks<'project_id'>().relays<Row[]>(),
  ),
  ...linesFor('POST /agent-cloud/:agentId/', HOSTED_PARTS, '', partChanged),
  ...linesFor('PATCH /agent-cloud/:agentId/', HOSTED_PARTS, '/:itemId', partChanged),
  ...linesFor(
    'DELETE /agent-cloud/:agentId/',
    HOSTED_PARTS,
    '/:itemId',
    changes('hosted-agents').asks<'project_id'>(),
  ),
  ...linesFor('GET /agent-cloud/:agentId/', HOSTED_RECORDS, '', looks().asks<'project_id'>().relays<Row[]>()),
  'POST /agent-cloud/:agentId/publish': changed,
  'POST /agent-cloud/:agentId/rollback': changed,
  'POST /agent-cloud/:agentId/duplicate': changed,
};
