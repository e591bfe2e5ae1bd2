import { to } from '@/cli/client';
import type { Desk } from '@/cli/command';

const TOLD = {
  decision: { refType: 'agent_created_decision', words: 'Recorded a decision' },
  document: { refType: 'agent_created_document', words: 'Wrote a document' },
  workItem: { refType: 'agent_created_work_item', words: 'Filed a card' },
};

/** Shows the owner at once, among the steps of the run, what an agent has written down. Outside a run nobody is told. */
export async function tellCreated<Row extends { id: string; title: string }>(
  { post, place }: Desk,
  what: keyof typeof TOLD,
  creating: Promise<Row>,
): Promise<Row> {
  const row = await creating;
  const { id, title } = row;
  const { refType, words } = TOLD[what];
  const step = { title: `${words}: ${title}`, refType, refId: id, output: { [what]: { id, title } } };
  // The record stands, whether or not the run can show it.
  if (place.runId) await post(to('runs', place.runId, 'steps'), step).catch(() => {});
  return row;
}
