import { validateReadPath } from '@/collab/access-roots';
import { announceChange } from '@/system/changes';
import { pageChannels } from '@/system/page-channels';
import * as files from './agent-files';
import { CronScheduler, type SchedulePorts } from './cron-scheduler';
import * as schedule from './schedule-store';
import * as skills from './skills';
import * as agents from './sub-agents';

const DONE = { success: true } as const;

/** Every window that shows the workspace hears of what a page changes there. */
const WRITES = /:(?:write|save|delete|install|uninstall|initializeSubAgent|copy|updateGoalStatus)/;

let scheduler: CronScheduler | undefined;

/** How pages reach the local workspace, and the clock of its standing work. */
export async function setupWorkspaceIPC(ports: Omit<SchedulePorts, 'emitToRenderers'>): Promise<void> {
  const { handle: answer, broadcast } = pageChannels();
  const handle: typeof answer = (channel, act) =>
    answer(channel, (page, ...args) => {
      const done = act(page, ...args);
      const tell = () => announceChange({ kind: 'workspace', of: { projectId: String(args[0]) } });
      if (WRITES.test(channel)) void Promise.resolve(done).then(tell, () => {});
      return done;
    });
  const clock = new CronScheduler({ ...ports, emitToRenderers: broadcast });
  scheduler = clock;
  const ofProject = files.workspaceProjectFolder;
  const ofAgent = agents.subAgentFolder;

  handle('workspace:initialize', files.initialize);
  handle('workspace:checkProjectExists', (_page, project) => files.checkProjectExists(project));
  handle('workspace:initializeProject', async (_page, project) => {
    await files.initializeProject(project);
  });
  handle('workspace:bootstrapProject', (_page, project) => files.bootstrapProject(project));
  handle('workspace:listAgentFiles', (_page, project) => files.listAgentFiles(project));
  handle('workspace:readAgentFile', (_page, project, name) => files.readAgentFile(project, name));
  handle('workspace:writeAgentFile', (_page, project, name, text) =>
    files.writeAgentFile(project, name, text),
  );
  handle('workspace:listDirectoryFiles', (_page, path) => files.listDirectoryFiles(path));
  handle('workspace:readFileContent', (_page, path) => files.readFileContent(path));

  handle('workspace:checkNodeAvailable', skills.checkNodeAvailable);
  handle('workspace:clearNodeAvailableCache', skills.clearNodeAvailableCache);
  handle('workspace:listLocalSkills', (_page, project) => skills.listLocalSkills(ofProject(project)));
  handle('workspace:listInstalledSkills', (_page, project) => skills.listInstalledSkills(ofProject(project)));
  handle('workspace:installSkill', (_page, project, repo, skill) =>
    skills.installSkill(ofProject(project), repo, skill),
  );
  handle('workspace:uninstallSkill', (_page, project, skill) =>
    skills.uninstallSkill(ofProject(project), skill),
  );
  handle('workspace:listSubAgentLocalSkills', (_page, project, agent) =>
    skills.listLocalSkills(ofAgent(project, agent)),
  );
  handle('workspace:listSubAgentInstalledSkills', (_page, project, agent) =>
    skills.listInstalledSkills(ofAgent(project, agent)),
  );
  handle('workspace:installSubAgentSkill', (_page, project, agent, repo, skill) =>
    skills.installSkill(ofAgent(project, agent), repo, skill),
  );
  handle('workspace:uninstallSubAgentSkill', (_page, project, agent, skill) =>
    skills.uninstallSkill(ofAgent(project, agent), skill),
  );

  handle('workspace:listSubAgents', (_page, project) => agents.listSubAgents(project));
  handle('workspace:getSubAgent', (_page, project, agent) => agents.getSubAgent(project, agent));
  handle('workspace:saveSubAgent', (_page, project, record) => agents.saveSubAgent(project, record));
  handle('workspace:deleteSubAgent', (_page, project, agent) => agents.deleteSubAgent(project, agent));
  handle('workspace:initializeSubAgent', (_page, project, agent, name, domain) =>
    agents.initializeSubAgent(project, agent, name, domain),
  );
  handle('workspace:listSubAgentFiles', (_page, project, agent) => agents.listSubAgentFiles(project, agent));
  handle('workspace:readSubAgentFile', (_page, project, agent, name) =>
    agents.readSubAgentFile(project, agent, name),
  );
  handle('workspace:writeSubAgentFile', (_page, project, agent, name, text) =>
    agents.writeSubAgentFile(project, agent, name, text),
  );
  // A copy can be read back, so it is made only of what the page may read anyway.
  handle('workspace:copySubAgentImage', async (_page, project, agent, source) =>
    agents.copySubAgentImage(project, agent, await validateReadPath(source)),
  );
  handle('workspace:readSubAgentImageAsDataUrl', (_page, project, agent) =>
    agents.readSubAgentImageAsDataUrl(project, agent),
  );

  handle('workspace:listCronJobs', (_page, project) => schedule.listCronJobs(project));
  handle('workspace:saveCronJob', async (_page, project, job) => {
    await schedule.saveCronJob(project, job);
    clock.scheduleJob({ ...job, projectId: project });
  });
  handle('workspace:deleteCronJob', async (_page, project, job) => {
    clock.unscheduleJob(job);
    await schedule.deleteCronJob(project, job);
  });
  handle('workspace:getCronStatus', () => clock.getStatus());
  handle('workspace:runCronJobNow', async (_page, project, id) => {
    const job = await schedule.getCronJob(project, id);
    if (job) await clock.executeJob({ ...job, projectId: project });
  });

  handle('workspace:listGoals', (_page, project) => schedule.listGoals(project));
  handle('workspace:saveGoal', (_page, project, goal) => schedule.saveGoal(project, goal));
  handle('workspace:deleteGoal', async (_page, project, goal) => {
    clock.unscheduleGoal(goal);
    await schedule.deleteGoal(project, goal);
  });
  handle('workspace:updateGoalStatus', async (_page, project, id, status) => {
    const goal = await schedule.updateGoalStatus(project, id, status);
    if (goal) clock.scheduleGoal({ ...goal, id, projectId: project });
    return { ...DONE, goal };
  });
  handle('workspace:scheduleGoal', async (_page, project, id) => {
    const goal = await schedule.getGoal(project, id);
    if (goal?.status !== 'active') return { success: false as const, error: 'Goal not found or not active' };
    clock.scheduleGoal({ ...goal, projectId: project });
    return DONE;
  });
  handle('workspace:unscheduleGoal', (_page, _project, goal) => clock.unscheduleGoal(goal));

  for (const project of await schedule.listProjectIds()) {
    await clock
      .loadJobs(project)
      .catch((error) => console.error('[Workspace] Schedules not loaded for', project, error));
  }
}

export function cleanupWorkspaceIPC(): void {
  scheduler?.destroy();
  scheduler = undefined;
}
