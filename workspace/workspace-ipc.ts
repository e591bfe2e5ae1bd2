/*
 * Connects the pages' workspace requests to the functions for files, skills, sub-agents and
 * schedules, and owns the one scheduler that runs cron jobs and goals. Each request passes through
 * `tellingOfWrites`, which announces a change to the workspace once a writing request has
 * succeeded. Setup registers the answers first and then loads the stored schedules of each
 * project; cleanup destroys the scheduler. Handlers that change standing work keep the store and
 * the scheduler in step, so the order of their calls matters.
 */
import { validateReadPath } from '@/collab/access-roots';
import type { WorkspaceRequests } from '@/common/channels/workspace';
import { announceChange } from '@/system/changes';
import {
  answerPages,
  type PageAnswer,
  type PageAnswers,
  type PageCaller,
  pageChannels,
} from '@/system/page-channels';
import * as files from './agent-files';
import { CronScheduler, type SchedulePorts } from './cron-scheduler';
import * as schedule from './schedule-store';
import * as skills from './skills';
import * as agents from './sub-agents';

/**
 * `as const` keeps `success` the literal `true`, so the answer can be told from the refusal with
 * `false` by its type.
 */
const DONE = { success: true } as const;

/** Every window that shows the workspace hears of what a page changes there. */
const WRITES = /:(?:write|save|delete|install|uninstall|initializeSubAgent|copy|updateGoalStatus)/;

type Answers = PageAnswers<WorkspaceRequests>;

/**
 * Held here only so that cleanup can reach it; the handlers use the `clock` of their own setup.
 */
let scheduler: CronScheduler | undefined;

/** How pages reach the local workspace, and the clock of its standing work. */
export async function setupWorkspaceIPC(ports: Omit<SchedulePorts, 'emitToRenderers'>): Promise<void> {
  // The caller's ports lack the way to the pages, which is added here: what the scheduler emits is
  // broadcast over the page channels.
  const clock = new CronScheduler({ ...ports, emitToRenderers: pageChannels().broadcast });
  scheduler = clock;
  /** Whoever saves standing work has it run in their name. */
  const owned = async <T extends { account?: string }>(record: T): Promise<T> => ({
    ...record,
    account: (await clock.account()) ?? record.account,
  });
  // The functions for skills take a folder and not an id, so these two turn the ids of a request
  // into one.
  const ofProject = files.workspaceProjectFolder;
  const ofAgent = agents.subAgentFolder;

  answerPages<WorkspaceRequests>(
    tellingOfWrites({
      'workspace:initialize': files.initialize,
      'workspace:checkProjectExists': (_page, project) => files.checkProjectExists(project),
      'workspace:initializeProject': async (_page, project) => {
        // Awaited without returning, so the page learns only that it finished or failed.
        await files.initializeProject(project);
      },
      'workspace:bootstrapProject': (_page, project) => files.bootstrapProject(project),
      'workspace:listAgentFiles': (_page, project) => files.listAgentFiles(project),
      'workspace:readAgentFile': (_page, project, name) => files.readAgentFile(project, name),
      'workspace:writeAgentFile': (_page, project, name, text) => files.writeAgentFile(project, name, text),
      'workspace:listDirectoryFiles': (_page, path) => files.listDirectoryFiles(path),
      'workspace:readFileContent': (_page, path) => files.readFileContent(path),

      'workspace:checkNodeAvailable': skills.checkNodeAvailable,
      'workspace:clearNodeAvailableCache': skills.clearNodeAvailableCache,
      'workspace:listLocalSkills': (_page, project) => skills.listLocalSkills(ofProject(project)),
      'workspace:listInstalledSkills': (_page, project) => skills.listInstalledSkills(ofProject(project)),
      'workspace:installSkill': (_page, project, repo, skill) =>
        skills.installSkill(ofProject(project), repo, skill),
      'workspace:uninstallSkill': (_page, project, skill) => skills.uninstallSkill(ofProject(project), skill),
      'workspace:listSubAgentLocalSkills': (_page, project, agent) =>
        skills.listLocalSkills(ofAgent(project, agent)),
      'workspace:listSubAgentInstalledSkills': (_page, project, agent) =>
        skills.listInstalledSkills(ofAgent(project, agent)),
      'workspace:installSubAgentSkill': (_page, project, agent, repo, skill) =>
        skills.installSkill(ofAgent(project, agent), repo, skill),
      'workspace:uninstallSubAgentSkill': (_page, project, agent, skill) =>
        skills.uninstallSkill(ofAgent(project, agent), skill),

      'workspace:listSubAgents': (_page, project) => agents.listSubAgents(project),
      'workspace:getSubAgent': (_page, project, agent) => agents.getSubAgent(project, agent),
      'workspace:saveSubAgent': (_page, project, record) => agents.saveSubAgent(project, record),
      'workspace:deleteSubAgent': (_page, project, agent) => agents.deleteSubAgent(project, agent),
      'workspace:initializeSubAgent': (_page, project, agent, name, domain) =>
        agents.initializeSubAgent(project, agent, name, domain),
      'workspace:listSubAgentFiles': (_page, project, agent) => agents.listSubAgentFiles(project, agent),
      'workspace:readSubAgentFile': (_page, project, agent, name) =>
        agents.readSubAgentFile(project, agent, name),
      'workspace:writeSubAgentFile': (_page, project, agent, name, text) =>
        agents.writeSubAgentFile(project, agent, name, text),
      // A copy can be read back, so it is made only of what the page may read anyway.
      'workspace:copySubAgentImage': async (_page, project, agent, source) =>
        agents.copySubAgentImage(project, agent, await validateReadPath(source)),
      'workspace:readSubAgentImageAsDataUrl': (_page, project, agent) =>
        agents.readSubAgentImageAsDataUrl(project, agent),

      'workspace:listCronJobs': (_page, project) => schedule.listCronJobs(project),
      'workspace:saveCronJob': async (_page, project, job) => {
        // The project of the request wins over one that the job brings along. The account is the
        // clock's current one, or the job's own when there is none.
        const own = await owned({ ...job, projectId: project });
        // Stored before it is scheduled, so a job that could not be saved does not run either.
        // Both steps take the same `own`, with its account and project.
        await schedule.saveCronJob(project, own);
        clock.scheduleJob(own);
      },
      'workspace:deleteCronJob': async (_page, project, job) => {
        // Taken off the clock first, so that it does not come due while its record is being
        // deleted.
        clock.unscheduleJob(job);
        await schedule.deleteCronJob(project, job);
      },
      'workspace:getCronStatus': () => clock.getStatus(),
      'workspace:runCronJobNow': async (_page, project, id) => {
        // The job is read from the store, so the page can only name one and not bring its own. An
        // unknown id does nothing and raises no error.
        const job = await schedule.getCronJob(project, id);
        if (job) await clock.executeJob({ ...job, projectId: project });
      },

      'workspace:listGoals': (_page, project) => schedule.listGoals(project),
      'workspace:saveGoal': async (_page, project, goal) => schedule.saveGoal(project, await owned(goal)),
      'workspace:deleteGoal': async (_page, project, goal) => {
        // As with jobs, the clock lets go of the goal before its record is deleted.
        clock.unscheduleGoal(goal);
        await schedule.deleteGoal(project, goal);
      },
      'workspace:updateGoalStatus': async (_page, project, id, status) => {
        // Saving a goal does not schedule it; this and `workspace:scheduleGoal` do. The current
        // account goes into the update, as `owned` does for saved work.
        const goal = await schedule.updateGoalStatus(project, id, status, await clock.account());
        // The clock gets the goal whatever its new status is, with the id and project of the
        // request over those stored.
        if (goal) clock.scheduleGoal({ ...goal, id, projectId: project });
        return { ...DONE, goal };
      },
      'workspace:scheduleGoal': async (_page, project, id) => {
        const goal = await schedule.getGoal(project, id);
        // One test covers a goal that doesn't exist and one that isn't active. The page gets the
        // refusal as an answer, not as an exception.
        if (goal?.status !== 'active')
          return { success: false as const, error: 'Goal not found or not active' };
        clock.scheduleGoal({ ...goal, projectId: project });
        return DONE;
      },
      'workspace:unscheduleGoal': (_page, _project, goal) => clock.unscheduleGoal(goal),
    }),
  );

  // One project after another, each with its own catch: schedules that fail to load are logged and
  // the next project still gets its turn.
  for (const project of await schedule.listProjectIds()) {
    await clock
      .loadJobs(project)
      .catch((error) => console.error('[Workspace] Schedules not loaded for', project, error));
  }
}

/**
 * Wraps each answer without changing what the page receives. `WRITES` looks at the word after the
 * colon and matches beginnings, so `install` covers `workspace:installSubAgentSkill` too. A new
 * writing channel is announced only if its name begins with one of those words.
 */
function tellingOfWrites(answers: Answers): Answers {
  const telling = Object.entries<PageAnswer<never>>(answers).map(([channel, answer]) => [
    channel,
    (page: PageCaller, ...args: unknown[]) => {
      const done = answer(page, ...(args as never));
      // The first argument is taken for the project id, which holds for the channels that `WRITES`
      // matches; a new one has to keep to that order.
      const tell = () => announceChange({ kind: 'workspace', of: { projectId: String(args[0]) } });
      // Announced only after the answer is fulfilled, when the change can be read. An answer of
      // `success: false` is fulfilled too and is announced. The empty handler quiets this side
      // chain alone; the page still gets the rejection through `done`.
      if (WRITES.test(channel)) void Promise.resolve(done).then(tell, () => {});
      return done;
    },
  ]);
  return Object.fromEntries(telling);
}

export function cleanupWorkspaceIPC(): void {
  // Forgotten after it is destroyed, so a second cleanup, or one without a setup, does nothing.
  scheduler?.destroy();
  scheduler = undefined;
}
