import type { DesktopKind } from '@/common/daemon/kinds';
import type { ChangedKind } from '@/common/daemon/routes';
import type * as aiAgentTasks from '@/src/actions/ai-agent-tasks';
import type * as aiRequests from '@/src/actions/ai-requests';
import type * as automations from '@/src/actions/automations';
import type * as organizations from '@/src/actions/organizations';
import type { Changing } from '@/src/actions/page-actions';
import type * as projectChannels from '@/src/actions/project-channels';
import type * as projects from '@/src/actions/projects';

/** The actions that change what no request to the daemon does. */
type Actions = typeof aiAgentTasks &
  typeof aiRequests &
  typeof automations &
  typeof organizations &
  typeof projectChannels &
  typeof projects;
type ActionKind = {
  [Name in keyof Actions]: Actions[Name] extends Changing<infer K> ? K : never;
}[keyof Actions];

/** Somebody tells when such things change. Others would be shown as they once were, for as long as a page is open. */
export type ToldKind = ChangedKind | ActionKind | DesktopKind;
