import { anyText } from '@/common/daemon/json.pure';
import { createLabel, deleteLabel, listLabels } from '@/quarn/daemon/memory/work-items-store';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { noRecord } from './record-fields';

/** The words that a project's cards and documents are labelled with. */
export const labelRoutes = routes({
  'GET /projects/:projectId/labels': async ({ response, upstream, projectId }) =>
    sendData(response, await listLabels(upstream, projectId)),
  'POST /projects/:projectId/labels': create,
  async 'DELETE /projects/:projectId/labels/:labelId'({ response, upstream, projectId, labelId: id }) {
    const isOwn = (await listLabels(upstream, projectId)).some((label) => label.id === id);
    if (!isOwn || !(await deleteLabel(upstream, id))) throw noRecord('label', id);
    sendData(response, { deleted: true, id });
  },
});

async function create(call: Call<'POST /projects/:projectId/labels'>): Promise<void> {
  const fields = await sentFields(call);
  const word = anyText(fields.name)?.trim();
  if (!word) throw new Refusal('`name` is required.');
  // A word that is known gives the label it has, so nothing says that one was created.
  const color = anyText(fields.color)?.trim() || undefined;
  sendData(call.response, await createLabel(call.upstream, call.projectId, word, color));
}
