'use client';

import { to } from '@/common/daemon/routes';
import { InfraUsage } from '@/common/records/infra-usage';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { timeAgo } from '@/common/text/relative-time.pure';
import { NoProject } from '@/src/components/common/no-project';
import { EmptyState, PanelFailed, panelFailure, Skeleton } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { SettingsGroup, SettingsPage, SettingsRow } from './settings-frame';

/**
 * Shows how much of each cloud resource the chosen project takes up. The project's id builds the
 * address of the read, the reply is read as InfraUsage, and each item becomes a row with its
 * amount and the time of measurement. This table gives known keys a label and a hint; other keys
 * are still shown, under their own name.
 */
const LABEL: Record<string, [label: string, hint: string]> = {
  storage: ['File storage', 'Files that your apps keep'],
  database: ['Database', 'Rows and indexes of all apps'],
  deploys: ['Deploys', 'Versions put online this month'],
  bandwidth: ['Traffic', 'What visitors of your apps loaded this month'],
};

/** What the project's apps take up in the cloud. */
export function InfraUsagePage() {
  const { id, name } = useProjectStore();
  // With no project, `id &&` passes on the empty id instead of an address. The hook still has to
  // be called before the return for a missing project, to keep React's order of hooks.
  const { data, error, loading, reload } = useQuarnFetch(
    id && to('/projects/:projectId/infra-usage', { projectId: id }),
    { reads: InfraUsage },
  );
  // A failure is shown only while there is no data, so figures that are already there are not
  // joined by an error panel.
  const failure = data ? null : panelFailure(error);
  if (!id) return <NoProject>Choose one above to see what it uses.</NoProject>;
  return (
    <SettingsPage title="Cloud usage" description={`What ${name} takes up in the cloud.`}>
      {failure ? <PanelFailed failure={failure} onRetry={reload} /> : null}
      {loading ? <Skeleton className="h-40 w-full rounded-lg" /> : null}
      {data?.items.length ? (
        <SettingsGroup>
          {data.items.map(({ key, value, unit, at, live }) => {
            const [label, hint] = LABEL[key] ?? [key, ''];
            // Bytes are formatted as a file size, and other amounts as a number with at most two
            // decimals, a missing one as 0. A value of exactly 1 loses the unit's final s: 1 with
            // 'deploys' reads '1 deploy', while 0 and 2 keep 'deploys'.
            return (
              <SettingsRow key={key} label={label} hint={hint}>
                <span className="text-right">
                  <span className="block font-medium tabular-nums">
                    {unit === 'bytes'
                      ? formatFileSize(value)
                      : `${(value ?? 0).toLocaleString(undefined, { maximumFractionDigits: 2 })} ${value === 1 ? unit.replace(/s$/, '') : unit}`}
                  </span>
                  <span className="text-faint text-xs">{live ? 'measured now' : timeAgo(at)}</span>
                </span>
              </SettingsRow>
            );
          })}
        </SettingsGroup>
      ) : null}
      {data && data.items.length === 0 ? <EmptyState title="Nothing is in the cloud yet" /> : null}
    </SettingsPage>
  );
}
