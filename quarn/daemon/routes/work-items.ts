/*
 * Serves the cards of a project's board, with their attachments, conversations and artifacts.
 * Routes for a single card look it up through `find` first, which holds it to the project in the
 * path. Descriptions that a caller has read or written are remembered, and a run may replace a
 * description only if it knows the present one. Handing out and deleting a card go through one
 * queue by card id, so neither overlaps the other.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { anyText } from '@/common/daemon/json.pure';
import { fileNameOf } from '@/common/files/path-text.pure';
import { MOST_ATTACHED_BYTES } from '@/common/files/upload-limit';
import type { WorkItemRow } from '@/common/records/work-item';
import {
  isPriority,
  isStatus,
  WORK_ITEM_PRIORITIES,
  WORK_ITEM_STATUSES,
  type WorkItemPriority,
  type WorkItemStatus,
} from '@/common/tasks/work-items.pure';
import { messageOf } from '@/common/text/error-message.pure';
import {
  attachmentsDir,
  createAttachment,
  createWorkItem,
  deleteWorkItem,
  getWorkItem,
  listAttachments,
  listWorkItems,
  updateWorkItem,
} from '@/quarn/daemon/memory/work-items-store';
import { stopRunsEverywhere } from '@/quarn/daemon/planning/project-task-runner';
import { getActiveRun } from '@/quarn/daemon/runs/active-runs';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { serialQueue } from '@/system/serial-queue';
import { putInPlace } from '@/system/whole-file';
import { clearableField, noRecord, textsField } from './record-fields';
import { seenByAgents } from './seen-by-agents';
import { dispatchWorkItem, madeFor, talksAbout } from './work-item-dispatch';

type Fields = Record<string, unknown>;

/** The cards of a project's board. A card of another project doesn't show through this one's path. */
export const workItemRoutes = routes({
  async 'GET /projects/:projectId/work-items'({ response, upstream, query, projectId }) {
    // An empty `app` or `label` becomes undefined and so doesn't filter.
    const filters = { webAppId: query.get('app') || undefined, label: query.get('label') || undefined };
    sendData(response, await listWorkItems(upstream, projectId, filters));
  },
  'POST /projects/:projectId/work-items': create,
  async 'GET /projects/:projectId/work-items/:cardId'(call) {
    const card = await find(call);
    // Reading the card is what lets a run change its description afterwards; the list above notes
    // nothing.
    seenBy(call).set(card.id, card.description);
    sendData(call.response, card);
  },
  'PATCH /projects/:projectId/work-items/:cardId': change,
  'DELETE /projects/:projectId/work-items/:cardId': (call) => inTurn(call.cardId, () => remove(call)),

  'GET /projects/:projectId/work-items/:cardId/attachments': async (call) =>
    sendData(call.response, await listAttachments(call.daemon, (await find(call)).id)),
  // Files come as base64 text, which is a third longer than they are.
  'POST /projects/:projectId/work-items/:cardId/attachments': {
    limit: MOST_ATTACHED_BYTES * 1.5,
    answer: attach,
  },
  async 'GET /projects/:projectId/work-items/:cardId/conversation'(call) {
    // The conversations come newest first, so the first is the latest; a card without any answers
    // null.
    const [latest] = await talksAbout(call.upstream, await find(call));
    sendData(call.response, latest ?? null);
  },
  async 'GET /projects/:projectId/work-items/:cardId/artifacts'(call) {
    sendData(call.response, await madeFor(call.upstream, await find(call)));
  },
  async 'POST /projects/:projectId/work-items/:cardId/dispatch'(call) {
    const { autonomy } = await sentFields(call);
    // The card is looked up inside the queue, so whoever waited sees the status that the one
    // before left behind.
    await inTurn(call.cardId, async () => dispatchWorkItem(call, await find(call), anyText(autonomy)));
  },
});

/** The descriptions of cards. */
const seenBy = seenByAgents<string | null>();

/** Of two windows that hand out one card, the second finds an agent at it; and none begins on a card that goes. */
const inTurn = serialQueue();

type CardCall = Call<'projectId' | 'cardId'>;

async function find({ upstream, projectId, cardId }: CardCall): Promise<WorkItemRow> {
  const card = await getWorkItem(upstream, cardId);
  // A card that doesn't exist and one of another project give the same answer, so the caller can't
  // tell them apart.
  if (card?.projectId !== projectId) throw noRecord('work item', cardId);
  return card;
}

async function create(call: Call<'POST /projects/:projectId/work-items'>): Promise<void> {
  const fields = await sentFields(call);
  const title = anyText(fields.title)?.trim();
  if (!title) throw new Refusal('`title` is required.');
  const created = await createWorkItem(call.upstream, call.projectId, { ...cardFields(fields), title });
  // Whoever creates a card knows its description and may change it without reading it first.
  seenBy(call).set(created.id, created.description);
  sendData(call.response, created, 201);
}

async function change(call: Call<'PATCH /projects/:projectId/work-items/:cardId'>): Promise<void> {
  const fields = await sentFields(call);
  const { id, description } = await find(call);
  // A title that wasn't sent stays undefined, unlike one that was sent blank, which becomes an
  // empty text.
  const changes = { ...cardFields(fields), title: anyText(fields.title)?.trim() };
  const known = seenBy(call);
  // Holds only for runs, and only where there is a description to lose. If an agent read "A" and
  // the owner has since written "B", its save is refused; so is that of an agent that never read
  // the card, since nothing is known for it.
  if (call.run && changes.description !== undefined && description && known.get(id) !== description)
    throw new Refusal('This card says something else than you know of it. Read it again, then save.', 409);
  const changed = await updateWorkItem(call.upstream, id, changes);
  if (!changed) throw noRecord('work item', id);
  // Without this a run's second change would be refused because of its own first one.
  if (changes.description !== undefined) known.set(id, changed.description);
  sendData(call.response, changed);
}

/** Nobody could look any more at what agents still do for it. One that takes away its own card may finish. */
async function remove(call: Call<'DELETE /projects/:projectId/work-items/:cardId'>): Promise<void> {
  const { response, daemon, upstream, run } = call;
  const card = await find(call);
  // Undefined when no run is calling, and then no conversation is left out below.
  const own = run && getActiveRun(run.id)?.conversationId;
  // Read before the deletion: if the conversations can't be read this throws, and the card stays.
  const talks = (await talksAbout(upstream, card)).map(({ id }) => id).filter((id) => id !== own);
  await deleteWorkItem(daemon, card.id);
  // A run without a conversation gets the empty text, which isn't among the ids, so it goes on.
  const isAbout = ({ conversationId = '' }: { conversationId?: string }) => talks.includes(conversationId);
  // Not waited for: the card is gone already, and a failed stop doesn't change the answer.
  void stopRunsEverywhere(daemon, isAbout, talks).catch(() => {});
  sendData(response, { deleted: true, id: card.id });
}

function cardFields(fields: Fields) {
  for (const [name, isKnown, words] of WORDS) {
    // Only fields that were sent are checked, but one sent as null counts as sent. The casts below
    // rely on this loop.
    if (!(name in fields) || isKnown(fields[name])) continue;
    throw new Refusal(`Unknown ${name} "${fields[name]}". Use one of: ${words.join(', ')}.`);
  }
  return {
    status: fields.status as WorkItemStatus | undefined,
    priority: fields.priority as WorkItemPriority | undefined,
    labels: textsField(fields.labels),
    webAppId: clearableField(fields.webAppId),
    description: clearableField(fields.description),
    ownerHuman: clearableField(fields.ownerHuman),
    delegateAgentType: clearableField(fields.delegateAgentType),
    milestoneId: clearableField(fields.milestoneId),
  };
}

/** Where a card can only hold words of the board. */
const WORDS = [
  ['status', isStatus, WORK_ITEM_STATUSES],
  ['priority', isPriority, WORK_ITEM_PRIORITIES],
] as const;

async function attach(call: Call<'POST /projects/:projectId/work-items/:cardId/attachments'>): Promise<void> {
  const fields = await sentFields(call);
  const { id } = await find(call);
  // The caller names the file, never where it goes.
  const fileName = fileNameOf(anyText(fields.fileName)?.trim() ?? '');
  const data = anyText(fields.dataBase64);
  if (!fileName || !data) throw new Refusal('`fileName` and `dataBase64` are required.');
  // Decoding skips characters that aren't base64 instead of throwing, so a garbled text can come
  // out with no bytes and is caught below.
  const bytes = Buffer.from(data, 'base64');
  const sizeBytes = bytes.length;
  if (sizeBytes === 0) throw new Refusal('Uploaded file is empty.');
  // The limit of the route is on the encoded body; this one is on the file itself. Nine bytes come
  // as twelve characters, which fits into 1.5 times nine.
  if (sizeBytes > MOST_ATTACHED_BYTES) {
    throw new Refusal(`Attachment is too large (${sizeBytes} bytes, max ${MOST_ATTACHED_BYTES}).`);
  }
  const mimeType = anyText(fields.mimeType)?.trim() || 'application/octet-stream';
  const folder = attachmentsDir(call.daemon.dataFolder, id);
  // A random name keeps two uploads to one card from writing into the same draft.
  const draft = join(folder, `.${randomUUID()}`);
  // Tells the error message which half went wrong: writing the bytes, or all that follows.
  let step = 'save';
  try {
    // The card names only files that are there. The name holds the id that it gets there.
    await mkdir(folder, { recursive: true });
    await writeFile(draft, bytes);
    step = 'record';
    const row = await createAttachment(call.daemon, { workItemId: id, fileName, mimeType, sizeBytes });
    // The final path comes from the row, so the file can move there only once the row exists.
    await putInPlace(draft, row.storagePath);
    sendData(call.response, row, 201);
  } catch (error) {
    // `force` accepts that there may be no draft, and a failed removal mustn't hide the error that
    // led here.
    await rm(draft, { force: true }).catch(() => {});
    const reason = messageOf(error);
    sendError(call.response, 'internal', `Could not ${step} attachment: ${reason}`, 500);
  }
}
