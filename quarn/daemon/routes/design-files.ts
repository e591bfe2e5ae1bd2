import { homedir } from 'node:os';
import { anyText } from '@/common/daemon/json.pure';
import { resolveProjectFolder } from '@/quarn/daemon/apps/app-workspace';
import { scanDesignFiles } from '@/quarn/daemon/design/design-walk';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';

/** The design files that lie in a project's folder, whether the board shows them or not. */
export const designFileRoutes = routes({
  'GET /design-files'({ response, query }) {
    const root = folderFor(namedProject(query.get('projectId') ?? query.get('project')));
    sendData(response, { root, groups: scanDesignFiles(root) });
  },
});

/** The project a request is about. */
export function namedProject(value: unknown): string {
  const projectId = anyText(value)?.trim();
  if (!projectId) throw new Refusal('Which project?');
  return projectId;
}

/** Where the project's design files lie, or would: nobody may have worked in it on this computer yet. */
export const folderFor = (projectId: string) => resolveProjectFolder({ home: homedir() }, { projectId });
