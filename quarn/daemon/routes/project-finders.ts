import { AppFolders } from '@/common/records/app-folder';
import { ConnectionList } from '@/common/records/connection';
import { id, listOf, record, type Schema, text } from '@/common/records/schema';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { readAppSoon } from '@/quarn/daemon/apps/resolve-app';
import type { UpstreamRequest, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { getAsk } from '@/quarn/daemon/runs/agent-asks';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal } from '@/quarn/daemon/server/respond';
import type { FindProject, ProjectFinders } from '@/quarn/daemon/server/types';

const Owned = record({ projectId: text() });
const OfStep = record({ subtask_id: text() });
const OfWorkflow = record({ workflow_id: id() });
const Named = record({ id: id() });

/** Whose a record is. Nearly always the cloud has to say: its id alone doesn't tell. */
export const projectFinders: ProjectFinders = {
  'ai-task': ({ upstream }, task) =>
    ownerIn(upstream.callAbsolute(`/v1${upstreamPath('ai-agent-tasks', task)}`, { reads: Owned })),
  // Much of what agents do with an app needs no cloud. While that is away, its last word counts.
  app: ({ upstream }, app) => ownerIn(readAppSoon(upstream, app)),
  async 'app-folder'({ upstream }, folder) {
    const links = dataOf(await upstream.call({ path: '/app-folders', reads: AppFolders }));
    return links.find((link) => link.id === folder)?.project_id ?? undefined;
  },
  ask: async (_, ask) => getAsk(ask)?.projectId,
  card: inCloud('work-items'),
  channel: inCloud('project-channels'),
  connection: amongOwn((own) => ({
    path: upstreamPath('projects', own, 'integrations'),
    reads: ConnectionList,
  })),
  conversation: inCloud('conversations'),
  goal: inCloud('project-goals'),
  'hosted-agent': amongOwn((project_id) => ({
    path: '/agent-cloud',
    query: { project_id },
    reads: listOf(Named),
  })),
  async 'hosted-run'({ upstream }, run, project_id) {
    const path = upstreamPath('agent-cloud', 'runs', run);
    const owner = await ownerIn(upstream.call({ path, query: { project_id }, reads: Owned }));
    return owner && owner !== project_id ? notOf(project_id, run) : owner;
  },
  job: inCloud('job-runs'),
  // The cloud finds a message only where it stands. Tasks are filed for the one that an agent is answering.
  async message(_, message) {
    const run = listActiveRuns().find((each) => each.projectChannelMessageId === message);
    if (run) return run.projectId;
    throw new Refusal('A task can only belong to the message that is being answered.', 403, 'out_of_scope');
  },
  async 'step-attempt'(daemon, attempt, own) {
    for (const part of ['steps', 'artifacts']) {
      const path = `/project-subtasks${upstreamPath('runs', attempt, part)}`;
      const [first] = dataOf(await daemon.upstream.call({ path, reads: listOf(OfStep) }));
      if (first?.subtask_id) return projectFinders.task(daemon, first.subtask_id, own);
    }
    return undefined;
  },
  task: inCloud('project-tasks'),
  workflow: ({ upstream }, workflow) => ownerIn(upstream.callAbsolute(...inService(Owned, workflow))),
  'workflow-node': partOfWorkflow('nodes'),
  'workflow-run': partOfWorkflow('executions'),
  // It doesn't tell whose it is.
  async 'workflow-trigger'() {
    throw new Refusal('Triggers are changed on the page of their workflow.', 403, 'out_of_scope');
  },
};

function dataOf<T>(answer: UpstreamResult<T>): T {
  if (answer.ok) return answer.data;
  throw new Refusal(answer.errorMessage, answer.status, answer.errorCode);
}

const ownerIn = async (answer: Promise<UpstreamResult<{ projectId?: string | null }>>) =>
  dataOf(await answer).projectId ?? undefined;

function inCloud(family: string): FindProject {
  return ({ upstream }, record) =>
    ownerIn(upstream.call({ path: upstreamPath(family, record), reads: Owned }));
}

/** For what doesn't say whose it is: the caller's own project has it in its list, or it is another's. */
function amongOwn(listOfOwn: (own: string) => UpstreamRequest<readonly { id: string }[]>): FindProject {
  return async ({ upstream }, record, own) => {
    const list = dataOf(await upstream.call(listOfOwn(own)));
    return list.some((each) => each.id === record) ? own : notOf(own, record);
  };
}

/** Its project does not matter: the cloud is asked for such things in the name of one project. */
function notOf(project: string, record: string): never {
  const message = `You are working on project ${project}, and "${record}" isn't one of its own. Do it from its project's folder.`;
  throw new Refusal(message, 403, 'out_of_scope');
}

const inService = <T>(reads: Schema<T>, ...path: string[]) =>
  [upstreamPath('workflow', ...path), { base: workflowServiceUrl(), reads }] as const;

/** Only the workflow itself knows its project. */
function partOfWorkflow(family: string): FindProject {
  return async (daemon, part, own) => {
    const found = dataOf(await daemon.upstream.callAbsolute(...inService(OfWorkflow, family, part)));
    return projectFinders.workflow(daemon, found.workflow_id, own);
  };
}
