import { answerBy, type Desk } from '@/cli/command';
import { to } from '@/common/daemon/routes';
import { id, record, textOr } from '@/common/records/schema';
import { WRITTEN_DOCUMENT } from '@/common/steps/run-records';

const Titled = record({ id: id(), title: textOr('') });

const TOLD = {
  decision: { refType: 'agent_created_decision', words: 'Recorded a decision' },
  document: { refType: WRITTEN_DOCUMENT, words: 'Wrote a document' },
  revision: { refType: 'docs', words: 'Updated document' },
  workItem: { refType: 'agent_created_work_item', words: 'Filed a card' },
};

/** Shows the owner at once, among the steps of the run, what an agent has written down. Outside a run nobody is told. */
export async function tellWritten(
  { post, place }: Desk,
  what: keyof typeof TOLD,
  writing: Promise<unknown>,
): Promise<unknown> {
  const row = await writing;
  const { id: refId, title } = answerBy(Titled, row);
  const { refType, words } = TOLD[what];
  const step = { title: `${words}: ${title}`, refType, refId, output: { [what]: { id: refId, title } } };
  // The record stands, whether or not the run can show it.
  if (place.runId) await post(to('/runs/:runId/steps', { runId: place.runId }), step).catch(() => {});
  return row;
}
