import { requestNoticeFor } from '@/common/cards/message-type.pure';
import type { AgentRequest } from '@/quarn/daemon/server/local-work';
import type { RunSink } from './run-sink';

/** What a run belongs to, as far as a link to it needs to know. */
export interface RunPlace {
  projectId?: string;
  projectChannelId?: string;
  parentTaskId?: string;
  projectTaskId?: string;
  /** An AI task, which has a page of its own. */
  taskId?: string;
  webAppId?: string;
}

/** The page on which the owner answers a run: its channel, task or app, else the project's home. */
export function agentRequestHref(place: RunPlace): string {
  const [project, channel, task, aiTask, app] = [
    place.projectId,
    place.projectChannelId,
    [place.parentTaskId, place.projectTaskId].find((id) => id?.trim()),
    place.taskId,
    place.webAppId,
  ].map((id) => encodeURIComponent(id?.trim() ?? ''));
  if (!project) return '/';
  if (channel) return `/projects/${project}/channel/${channel}${task ? `?task=${task}` : ''}`;
  if (task) return `/projects/${project}/tasks?task=${task}`;
  if (aiTask) return `/dashboard?taskId=${aiTask}`;
  return app ? `/quarn/studio?project=${project}&webApp=${app}` : `/projects/${project}/home`;
}

/** The same sink, which also tells the owner when a message asks something of them: once it can be read there. */
export function withAgentRequestNotifications(
  sink: RunSink,
  place: RunPlace,
  notify: (request: AgentRequest) => void,
): RunSink {
  return {
    ...sink,
    async createMessage(message) {
      await sink.createMessage(message);
      const notice = requestNoticeFor(message);
      const { projectId, parentTaskId, projectTaskId } = place;
      const taskId = parentTaskId ?? projectTaskId;
      if (notice) notify({ ...notice, projectId, taskId, href: agentRequestHref(place) });
    },
  };
}
