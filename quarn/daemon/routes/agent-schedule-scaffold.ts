import { routes } from '@/quarn/daemon/server/route';
import { writeSchedule } from '@/quarn/daemon/workbench/scaffold-templates';
import { isValidScaffoldId } from '@/quarn/daemon/workbench/scaffold-util';
import { scaffolding } from './scaffold-answer';

/** Work that an agent does by itself. `schedule`, without the s, is another question: when an app's job runs. */
export const scheduleScaffoldRoutes = routes({
  'POST /apps/:appId/schedules': scaffolding({
    fields: ['id', 'cron', 'prompt'],
    noFolder: 'This app has no folder on this computer yet — link one before adding a schedule.',
    failed: "Couldn't create the schedule.",
    problemIn: ({ id, cron, prompt }) =>
      (!isValidScaffoldId(id) &&
        "The schedule's id must be lowercase letters, numbers and dashes, starting with a letter.") ||
      // The framework reads it, and decides: only what is clearly no expression is refused.
      (!/^[\d*/,-]+(\s+[\d*/,-]+){4}$/.test(cron) &&
        'That doesn\'t look like a cron expression — 5 fields, e.g. "0 9 * * *" for every morning at 9am.') ||
      (!prompt && 'Say what it should do when it runs.'),
    write: writeSchedule,
  }),
});
