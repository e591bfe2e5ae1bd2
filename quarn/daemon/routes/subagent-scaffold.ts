/*
 * Serves the route that adds a subagent to an app, by giving `scaffolding` its fields, messages,
 * check and writer.
 */
import { routes } from '@/quarn/daemon/server/route';
import { writeSubagent } from '@/quarn/daemon/workbench/scaffold-templates';
import { isValidScaffoldId } from '@/quarn/daemon/workbench/scaffold-util';
import { scaffolding } from './scaffold-answer';

export const subagentScaffoldRoutes = routes({
  'POST /apps/:appId/subagents': scaffolding({
    fields: ['id', 'description'],
    noFolder: 'This app has no folder on this computer yet — link one before adding a subagent.',
    failed: "Couldn't create the subagent.",
    // Gives the first problem found, or `false`: a bad `id` hides a missing `description`, as `||`
    // stops at the first message.
    problemIn: ({ id, description }) =>
      (!isValidScaffoldId(id) &&
        "The subagent's id must be lowercase letters, numbers and dashes, starting with a letter — the same shape as a tool file name.") ||
      (!description &&
        "Say what this subagent should handle — that's what its parent reads to decide whether to delegate to it."),
    write: writeSubagent,
  }),
});
