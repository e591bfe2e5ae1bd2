import { requestNoticeFor } from '@/common/cards/message-type.pure';
import type { RunSink } from './run-sink';

/** What a run belongs to, as far as a link to it needs to know. */
export interface RunPlace {
  projectId?: string;
  projectChannelId?: string;
  parentTaskId?: string;
  projectTaskId?: string;
  taskId?: string;
}

/** The page on which the owner answers a run: its channel or task, else the project's home. */
export function agentRequestHref(place: RunPlace): string {
  const [project, channel, task] = [
    place.projectId,
    place.projectChannelId,
    [place.parentTaskId, place.projectTaskId, place.taskId].find((id) => id?.trim()),
  ].map((id) => encodeURIComponent(id?.trim() ?? ''));
  if (!project) return '/';
  if (channel) return `/projects/${project}/channel/${channel}${task ? `?task=${task}` : ''}`;
  return task ? `/projects/${project}/tasks?task=${task}` : `/projects/${project}/home`;
}

export type NotifyRequest = (
  projectId: string | undefined,
  title: string,
  body: string | undefined,
  href: string,
) => void;

/** The same sink, which also tells the owner when a message asks something of them: once it can be read there. */
export function withAgentRequestNotifications(
  sink: RunSink,
  place: RunPlace,
  notify: NotifyRequest,
): RunSink {
  return {
    ...sink,
    async createMessage(message) {
      await sink.createMessage(message);
      const notice = requestNoticeFor(message);
      if (notice) notify(place.projectId, notice.title, notice.body ?? undefined, agentRequestHref(place));
    },
  };
}
