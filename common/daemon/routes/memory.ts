/*
 * Declares which requests the daemon answers about a project's documents, labels, notes,
 * requirements, architecture decisions and cards, and what goes in and comes out of them. Nothing
 * is handled here: each key is a method and a path, and each value a description that other code
 * looks up. The kind given to `shows` or `changes` lets `changedBy` and `shownBy` in news.ts tell
 * which answers a write makes old. The map given to `asks` or `takes` says what the ids in the
 * query or body name, which `recordsNamed` in records.ts collects. Both find a line by its key, so
 * key and description have to be changed together.
 */
import type { Conversation, ConversationArtifact } from '@/common/records/conversation';
import type { FoundNotes, KeptNote } from '@/common/records/memory-note';
import type {
  ArchitectureDecisionRow,
  DecisionChanges,
  DocumentChanges,
  DocumentRow,
  NewDecision,
  RecordPage,
  RequirementChanges,
  RequirementRow,
} from '@/common/records/project-memory';
import type { AttachmentRow, LabelRow, WorkItemFields, WorkItemRow } from '@/common/records/work-item';
import { changes, shows } from './line';

/** What a step of a plan tells the others. */
export interface TeamNote {
  /**
   * Required here, although `POST /team-notes` lets the sender leave it out: whoever answers has
   * to put a string in its place.
   */
  role: string;
  /**
   * Optional in what is sent as well, so whoever shows a note has to cope without it.
   */
  agent?: string;
  /**
   * The one field that a sender can't leave out. `at` isn't among the fields that the POST takes,
   * so the time isn't the sender's to give.
   */
  text: string;
  /** Milliseconds since the epoch. */
  at: number;
}

/**
 * The answer of the four DELETE lines below. `deleted` is a boolean and the id stands beside it,
 * unlike the deletion of an analysis workflow in workbench.ts, which answers with a string under
 * `deleted`.
 */
interface Deleted {
  deleted: boolean;
  id: string;
}

/** What a list of records is narrowed to. */
type Listing = 'q' | 'label' | 'webAppId' | 'infra' | 'limit' | 'offset' | 'withTotal';
/** All of them, or with `withTotal` one page: whoever asks knows by which schema to read it. */
type Listed = { id: string }[] | RecordPage<{ id: string }>;

/** People type the words of the board, too: the daemon refuses those that it doesn't have. */
type CardFields = Omit<WorkItemFields, 'status' | 'priority'> & { status?: string; priority?: string };

/**
 * The names after the colons become the keys under which news.ts and records.ts hold the ids, so
 * renaming one is more than cosmetic. Take a PATCH of `/projects/p1/work-items/c1` with `webAppId`
 * "a1" and `milestoneId` "m1". `changedBy` gives the kind `cards` with `projectId` "p1" and
 * `cardId` "c1". `recordsNamed` gives the app "a1" and nothing else: `projectId` stands as null in
 * NAMED_IN_PATHS, the longer address up to `:cardId` has no entry there, and the null for
 * `milestoneId` adds no record.
 */
export const memoryLines = {
  // documents
  'GET /projects/:projectId/documents': shows('documents')
    .asks<Listing | 'kind' | 'workItemId'>({ webAppId: 'app', workItemId: 'card' })
    .relays<Listed>(),
  'POST /projects/:projectId/documents': changes('documents')
    .takes<DocumentChanges & { title: string; workItemId?: string }>({ webAppId: 'app', workItemId: 'card' })
    .gives<DocumentRow>(),
  'GET /projects/:projectId/documents/:documentId': shows('documents')
    .asks<'markdown' | 'for'>()
    .gives<DocumentRow & { markdown?: string }>(),
  'PATCH /projects/:projectId/documents/:documentId': changes('documents')
    // `basedOn` is the state that was read before it was written.
    .takes<DocumentChanges & { basedOn?: string }>({ webAppId: 'app' })
    .gives<DocumentRow>(),
  'DELETE /projects/:projectId/documents/:documentId': changes('documents').gives<Deleted>(),

  // labels
  'GET /projects/:projectId/labels': shows('labels').gives<LabelRow[]>(),
  'POST /projects/:projectId/labels': changes('labels')
    .takes<{ name: string; color?: string }>()
    .gives<LabelRow>(),
  'DELETE /projects/:projectId/labels/:labelId': changes('labels').gives<Deleted>(),

  // memory
  'POST /projects/:projectId/memory': changes('notes').takes<{ content: string }>().relays<KeptNote>(),
  'GET /projects/:projectId/memory/search': shows('notes')
    .asks<'q' | 'limit' | 'threshold'>()
    .relays<FoundNotes>(),
  'POST /projects/:projectId/memory/:noteId/forget': changes('notes'),

  // memory_entities
  'GET /projects/:projectId/requirements': shows('requirements').gives<RequirementRow[]>(),
  'POST /projects/:projectId/requirements': changes('requirements')
    .takes<RequirementChanges & { title: string }>()
    .gives<RequirementRow>(),
  'GET /projects/:projectId/requirements/:requirementId': shows('requirements').gives<RequirementRow>(),
  'PATCH /projects/:projectId/requirements/:requirementId': changes('requirements')
    .takes<RequirementChanges>()
    .gives<RequirementRow>(),
  'GET /projects/:projectId/architecture-decisions': shows('decisions')
    .asks<Listing | 'status'>({ webAppId: 'app' })
    .relays<Listed>(),
  'POST /projects/:projectId/architecture-decisions': changes('decisions')
    .takes<NewDecision>({ webAppId: 'app' })
    .gives<ArchitectureDecisionRow>(),
  'GET /projects/:projectId/architecture-decisions/:decisionId': shows('decisions')
    .asks<'for'>()
    .gives<ArchitectureDecisionRow>(),
  'PATCH /projects/:projectId/architecture-decisions/:decisionId': changes('decisions')
    .takes<DecisionChanges>({ webAppId: 'app' })
    .gives<ArchitectureDecisionRow>(),
  'DELETE /projects/:projectId/architecture-decisions/:decisionId': changes('decisions').gives<Deleted>(),

  // team_notes
  'GET /team-notes': shows('notes').asks<'cwd' | 'taskId'>({ taskId: null }).gives<{ notes: TeamNote[] }>(),
  'POST /team-notes': changes('notes')
    .takes<{ cwd?: string; taskId?: string; text: string; role?: string; agent?: string }>({ taskId: null })
    .gives<{ notes: TeamNote[] }>(),

  // work_items
  'GET /projects/:projectId/work-items': shows('cards')
    .asks<'app' | 'label'>({ app: 'app' })
    .gives<WorkItemRow[]>(),
  'POST /projects/:projectId/work-items': changes('cards')
    .takes<CardFields & { title: string }>({ milestoneId: null, webAppId: 'app' })
    .gives<WorkItemRow>(),
  'GET /projects/:projectId/work-items/:cardId': shows('cards').asks<'for'>().gives<WorkItemRow>(),
  'PATCH /projects/:projectId/work-items/:cardId': changes('cards')
    .takes<CardFields>({ milestoneId: null, webAppId: 'app' })
    .gives<WorkItemRow>(),
  'DELETE /projects/:projectId/work-items/:cardId': changes('cards').gives<Deleted>(),
  'GET /projects/:projectId/work-items/:cardId/attachments': shows('cards').gives<AttachmentRow[]>(),
  'POST /projects/:projectId/work-items/:cardId/attachments': changes('cards')
    .takes<{ fileName: string; dataBase64: string; mimeType?: string }>()
    .gives<AttachmentRow>(),
  /** In which an agent was last at work on the card. */
  'GET /projects/:projectId/work-items/:cardId/conversation': shows(
    'conversations',
  ).gives<Conversation | null>(),
  /** What agents made for the card, however often it was handed to one. */
  'GET /projects/:projectId/work-items/:cardId/artifacts': shows('results').relays<ConversationArtifact[]>(),
  'POST /projects/:projectId/work-items/:cardId/dispatch': changes('cards')
    .takes<{ autonomy?: string }>()
    .gives<{ started: true; conversationId: string; workItemId: string }>(),
};
