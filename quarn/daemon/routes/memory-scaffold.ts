/*
 * Registers the one call that sets up an app's memory, leaving the shared steps to `scaffolding`
 * and supplying the fields, texts, check and writer.
 */
import { routes } from '@/quarn/daemon/server/route';
import { writeMemory } from '@/quarn/daemon/workbench/scaffold-templates';
import { scaffolding } from './scaffold-answer';

export const memoryScaffoldRoutes = routes({
  'POST /apps/:appId/memory': scaffolding({
    fields: ['description', 'backend'],
    noFolder: 'This app has no folder on this computer yet — link one before setting up memory.',
    failed: "Couldn't set up memory.",
    // Gives the first problem, the description's before the backend's, or false when there is
    // none.
    problemIn: ({ description, backend }) =>
      (!description && "Say what it should remember — that's the whole point of the field.") ||
      (!['file', 'db'].includes(backend) && 'backend must be "file" or "db".'),
    write: writeMemory,
  }),
});
