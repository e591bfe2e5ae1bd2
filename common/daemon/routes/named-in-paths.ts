import type { DaemonLine } from '.';
import type { Named } from './named';

/** The part of a line's path up to the first id in it. */
type Address<Line extends string> = Line extends `${string} ${infer Before}:${infer Rest}`
  ? `${Before}:${Rest extends `${infer Name}/${string}` ? Name : Rest}`
  : never;

/**
 * What the ids in paths name, by the way to them. What stands further down is looked for in what these name, except for the
 * apps of a project, which not every road to them looks for there.
 */
export const NAMED_IN_PATHS = {
  '/agent-cloud/:agentId': 'hosted-agent',
  '/agent-cloud/catalog/:name': null,
  '/agent-cloud/runs/:runId': 'hosted-run',
  '/apps/:appId': 'app',
  '/asks/:askId': 'ask',
  '/conversations/:conversationId': 'conversation',
  '/executions/:executionId': 'workflow-run',
  '/jobs/:jobId': 'job',
  '/local-agents/:agent': null,
  '/manifests/:type': null,
  '/node-types/:name': null,
  '/project-channels/:channelId': 'channel',
  '/project-goals/:goalId': 'goal',
  // Only the owner chooses what a task hands over.
  '/project-subtask-artifacts/:artifactId': null,
  '/project-subtask-runs/:runId': 'step-attempt',
  '/project-subtasks/:taskId': 'task',
  '/project-tasks/:taskId': 'task',
  '/projects/:projectId': null,
  '/projects/:projectId/web-apps/:appId': 'app',
  // Whatever a run reports, it does to itself; its routes know whose it is.
  '/runs/:runId': null,
  '/simulators/expo-go/:jobId': null,
  '/tasks/:taskId': 'ai-task',
  '/tool/:name': null,
  // Only the owner's own words are written down there.
  '/voice-talks/:talkId': null,
  '/workflows/:workflowId': 'workflow',
  '/workflows/nodes/:nodeId': 'workflow-node',
  '/workflows/triggers/:triggerId': 'workflow-trigger',
} as const satisfies Named<Address<DaemonLine> | '/projects/:projectId/web-apps/:appId'>;
