'use client';

import { to } from '@/common/daemon/routes';
import { Deal, Pipeline, PipelineStage } from '@/common/records/commerce';
import { useBusinessConfig } from '@/src/components/business/use-business-config';
import { formatMoney } from '@/src/components/records/money.pure';
import { type BusinessRecordKind, RecordTab } from '@/src/components/records/record-tab';
import { statusColumn } from '@/src/components/records/status-badge';
import { useRecords } from '@/src/components/records/use-records';
import { currencyOf } from './commerce-records';
import { DealEditor } from './deal-editor';

/**
 * The description is built from the stages that are passed in, because a deal holds just the id of
 * its stage and the column has to show a name. SalesTab calls this again with whatever stages it
 * has at that moment.
 */
const dealsIn = (stages: readonly PipelineStage[]): BusinessRecordKind<Deal> => ({
  reads: Deal,
  path: 'sales/deals',
  title: 'Deals',
  columns: [
    { key: 'title', label: 'Deal', render: ({ title }) => <span className="font-medium">{title}</span> },
    {
      key: 'amount',
      label: 'Value',
      render: ({ amount, currency }) => formatMoney(amount, currencyOf(currency)),
    },
    {
      key: 'stage_id',
      label: 'Stage',
      // Three cases: no stage_id gives “Unassigned”, a known id gives the name of its stage, and
      // an id that is not in the list gives a dash. The last happens for a deal in another
      // pipeline than the one SalesTab has chosen.
      render: ({ stage_id }) =>
        stage_id ? (stages.find(({ id }) => id === stage_id)?.name ?? '—') : 'Unassigned',
    },
    statusColumn(),
  ],
  addLabel: 'Add deal',
  emptyText: 'No deals yet.',
  verbs: {
    width: 130,
    // Winning and losing are offered while a deal is open; with any other status the row gets an
    // empty list.
    of: ({ status }) =>
      status === 'open'
        ? [
            { verb: 'win', label: 'Win', variant: 'primary' },
            { verb: 'lose', label: 'Lose', variant: 'danger' },
          ]
        : [],
  },
});

/** What is being sold to whom, and how far each sale has come in the project's own pipeline. */
export function SalesTab({ projectId }: { projectId: string }) {
  const { data: config } = useBusinessConfig(projectId);
  const { all: pipelines } = useRecords(
    projectId && to('/projects/:projectId/sales/pipelines', { projectId }),
    Pipeline,
  );
  // The default pipeline wins, then the first one in the list, and with no pipelines at all this
  // is null. That null goes on to the stages' path below and to the editor, so both have to cope
  // with it.
  const pipelineId = (pipelines.find(({ is_default }) => is_default) ?? pipelines[0])?.id ?? null;
  // This read depends on the one above: its path needs a pipeline's id, so null is passed in place
  // of a path until one is known.
  const { all: stages } = useRecords(
    pipelineId && to('/projects/:projectId/sales/pipelines/:pipelineId/stages', { projectId, pipelineId }),
    PipelineStage,
  );
  return (
    <RecordTab
      projectId={projectId}
      kind={dealsIn(stages)}
      editor={(deal, events) => (
        <DealEditor
          projectId={projectId}
          deal={deal}
          stages={stages}
          pipelineId={pipelineId}
          defaultCurrency={config?.currency}
          {...events}
        />
      )}
    />
  );
}
