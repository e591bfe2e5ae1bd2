import { changes, shows } from './line';

/** What a step of a plan tells the others. */
export interface TeamNote {
  role: string;
  agent?: string;
  text: string;
  /** Milliseconds since the epoch. */
  at: number;
}

export const memoryLines = {
  // documents
  'GET /projects/:projectId/documents': shows('documents'),
  'POST /projects/:projectId/documents': changes('documents'),
  'GET /projects/:projectId/documents/:documentId': shows('documents'),
  'PATCH /projects/:projectId/documents/:documentId': changes('documents'),
  'DELETE /projects/:projectId/documents/:documentId': changes('documents'),

  // labels
  'GET /projects/:projectId/labels': shows('labels'),
  'POST /projects/:projectId/labels': changes('labels'),
  'DELETE /projects/:projectId/labels/:labelId': changes('labels'),

  // memory
  'POST /projects/:projectId/memory': changes('notes'),
  'GET /projects/:projectId/memory/search': shows('notes'),
  'POST /projects/:projectId/memory/:noteId/forget': changes('notes'),

  // memory_entities
  'GET /projects/:projectId/requirements': shows('requirements'),
  'POST /projects/:projectId/requirements': changes('requirements'),
  'GET /projects/:projectId/requirements/:requirementId': shows('requirements'),
  'PATCH /projects/:projectId/requirements/:requirementId': changes('requirements'),
  'GET /projects/:projectId/architecture-decisions': shows('decisions'),
  'POST /projects/:projectId/architecture-decisions': changes('decisions'),
  'GET /projects/:projectId/architecture-decisions/:decisionId': shows('decisions'),
  'PATCH /projects/:projectId/architecture-decisions/:decisionId': changes('decisions'),
  'DELETE /projects/:projectId/architecture-decisions/:decisionId': changes('decisions'),

  // team_notes
  'GET /team-notes': shows('notes').asks<'cwd' | 'taskId'>().gives<{ notes: TeamNote[] }>(),
  'POST /team-notes': changes('notes')
    .takes<{ cwd?: string; taskId?: string; text: string; role?: string; agent?: string }>()
    .gives<{ notes: TeamNote[] }>(),

  // work_items
  'GET /projects/:projectId/work-items': shows('cards'),
  'POST /projects/:projectId/work-items': changes('cards'),
  'GET /projects/:projectId/work-items/:cardId': shows('cards'),
  'PATCH /projects/:projectId/work-items/:cardId': changes('cards'),
  'DELETE /projects/:projectId/work-items/:cardId': changes('cards'),
  'GET /projects/:projectId/work-items/:cardId/attachments': shows('cards'),
  'POST /projects/:projectId/work-items/:cardId/attachments': changes('cards'),
  'POST /projects/:projectId/work-items/:cardId/dispatch': changes('cards').takes<{ autonomy?: string }>(),
};
