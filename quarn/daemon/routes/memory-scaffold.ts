import { writeMemory } from '@/quarn/daemon/workbench/scaffold-templates';
import { scaffoldRoute } from './scaffold-answer';

export const handleMemoryScaffold = scaffoldRoute({
  part: 'memory',
  fields: ['description', 'backend'],
  noFolder: 'This app has no folder on this computer yet — link one before setting up memory.',
  failed: "Couldn't set up memory.",
  problemIn: ({ description, backend }) =>
    (!description && "Say what it should remember — that's the whole point of the field.") ||
    (!['file', 'db'].includes(backend) && 'backend must be "file" or "db".'),
  write: writeMemory,
});
