import { answerBy, type CommandInput, type Desk } from '@/cli/command';
import type { Address } from '@/common/daemon/routes';
import { record, texts } from '@/common/records/schema';

const Labelled = record({ labels: texts() });

/** For records that are there: somebody else may be labelling them, too. */
export const LABEL_CHANGES = {
  '--label <word>...': 'a label to add',
  '--drop-label <word>...': 'a label to take away',
};

/** All labels of the record at `path` with the changes that were asked for; nothing when there are none. */
type Labelled = Address<
  | '/projects/:projectId/documents/:documentId'
  | '/projects/:projectId/architecture-decisions/:decisionId'
  | '/projects/:projectId/work-items/:cardId'
>;

export async function changedLabels(
  input: CommandInput,
  desk: Desk,
  path: Labelled,
): Promise<string[] | undefined> {
  if (!input.has('label') && !input.has('drop-label')) return undefined;
  const { labels } = answerBy(Labelled, await desk.get(path, { for: 'labels' }));
  const dropped = input.all('drop-label');
  return [...new Set([...labels, ...input.all('label')])].filter((label) => !dropped.includes(label));
}
