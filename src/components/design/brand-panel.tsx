'use client';

import { Palette } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import type { DesignSyncResult } from '@/common/design/design-records';
import { BrandFiles } from '@/common/records/brand-file';
import { plural } from '@/common/text/title-case.pure';
import { BrandLogo } from '@/src/components/business/brand-logo';
import { BusinessSettingsForm } from '@/src/components/business/business-settings-form';
import { Button, Card, EmptyState, ErrorNote, Spinner, useTry } from '@/src/components/kit';
import { textForm } from '@/src/components/records/cell-format.pure';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { BrandColourImport } from './brand-import';
import { DesignNotice } from './notice';
import { useBrand } from './use-brand';

/** The brand as all apps of the project follow it, and the way into their code. */
export function BrandPanel({ projectId }: { projectId: string }) {
  const call = useQuarnAction();
  const { settings, brand, error, loading, reload } = useBrand(projectId);
  // Its data serves the empty state, which uses the reason to tell a project without business
  // details from one that merely has no brand.
  const files = useQuarnFetch(to('/projects/:projectId/design/files', { projectId }), { reads: BrandFiles });
  const [editing, setEditing] = useState(false);
  // What the last application came to. It is null before the first one, during a new one and after
  // any change to the brand, and no notice is shown then.
  const [result, setResult] = useState<DesignSyncResult | null>(null);

  const [applying, apply, failure] = useTry('Brand', async () => {
    // Takes away the notice of the previous run first, so that a failure does not appear beside an
    // older success.
    setResult(null);
    const answer = await call({
      path: to('/projects/:projectId/design/sync', { projectId }),
      method: 'POST',
    });
    // The message is returned instead of being put into state here, and the card shows it through
    // `failure`. `result` is still null at this point.
    if (!answer.ok) return answer.error.message || 'The brand couldn’t be applied. Try again.';
    setResult(answer.data);
  });
  // Shared by the form and the colour import, since both write the business settings. The settings
  // feed the swatches and the files feed the empty state, so both are loaded again; the last
  // result is dropped because it spoke of the brand before the change.
  const changed = () => {
    reload();
    files.reload();
    setResult(null);
  };

  // The early returns stand below all hooks, since React needs the same hooks to be called in the
  // same order on each render.
  if (loading || files.loading) return <Spinner className="p-1" />;
  // An error replaces the panel just when there are no settings to show. With settings at hand the
  // panel stays usable even though a later load failed.
  if (error && !settings) return <ErrorNote reason={error.message} onRetry={reload} />;
  // A logo address made of spaces counts as none. If there is no brand either, the empty state
  // appears instead of a card without content.
  const logo = textForm(settings?.logo_url).trim();
  return (
    <div className="flex flex-col gap-6">
      {brand || logo ? (
        <Card className="flex flex-col gap-4 p-4">
          <div className="flex items-start justify-between gap-4">
            <div>
              <h2 className="font-medium text-base">Your brand</h2>
              <p className="text-pretty text-muted-foreground">
                Applying it writes it into the design folder of each app that there is, and your team works by
                it.
              </p>
            </div>
            <div className="flex shrink-0 gap-2">
              <Button size="sm" variant="ghost" onClick={() => setEditing(true)}>
                Edit
              </Button>
              <Button size="sm" onClick={apply} loading={applying}>
                Apply to my apps
              </Button>
            </div>
          </div>
          <ul className="flex flex-wrap gap-3">
            {logo ? (
              <li>
                <BrandLogo url={logo} />
                <p className="mt-1.5 font-medium text-xs">Logo</p>
              </li>
            ) : null}
            {brand?.colors.map(({ role, value }) => (
              <li key={role} className="w-28">
                <div className="h-16 rounded-md border" style={{ background: value }} />
                <p className="mt-1.5 font-medium text-xs capitalize">{role}</p>
                <p className="font-mono text-2xs text-muted-foreground">{value}</p>
              </li>
            ))}
          </ul>
          {result ? <BrandApplyNotice result={result} /> : null}
          {failure ? <DesignNotice kind="error">{failure}</DesignNotice> : null}
        </Card>
      ) : (
        <BrandEmptyState reason={files.data?.reason} onEdit={() => setEditing(true)} />
      )}
      <section className="flex flex-col gap-2" aria-label="Colours from a design file">
        <h2 className="font-medium text-base">From a design file</h2>
        <BrandColourImport projectId={projectId} onImported={changed} />
      </section>
      {editing ? (
        <BusinessSettingsForm
          projectId={projectId}
          existing={settings}
          onClose={() => setEditing(false)}
          onSaved={changed}
        />
      ) : null}
    </div>
  );
}

/** What writing the brand into the apps came to. */
function BrandApplyNotice({ result: { skipped, detail, folders } }: { result: DesignSyncResult }) {
  // This case is tested first because it brings its own explanation in `detail`. Any other reason
  // for skipping falls through to the next branch and is told as a missing brand.
  if (skipped === 'no-folders') return <DesignNotice kind="warn">{detail}</DesignNotice>;
  if (skipped) {
    return (
      <DesignNotice kind="warn">
        No brand to apply yet — set your colours in Brand & contact first.
      </DesignNotice>
    );
  }
  // The refused paths of all folders are joined into one list. Refusals don't replace the first
  // notice: a run that wrote some files and was refused others shows both.
  const refused = folders.flatMap((folder) => folder.refused);
  // A run in which no folder lists a written file is still a success and reads "Already up to
  // date".
  return (
    <>
      <DesignNotice kind="ok">
        {folders.some(({ written }) => written.length > 0)
          ? `Applied to ${plural(folders.length, 'folder')}.`
          : 'Already up to date — nothing changed.'}
      </DesignNotice>
      {refused.length > 0 ? (
        <DesignNotice kind="error">Refused to write outside design/: {refused.join(', ')}</DesignNotice>
      ) : null}
    </>
  );
}

/**
 * Shown when there is neither a brand nor a logo. `reason` may be missing, and then just the
 * general invitation is shown. The button opens the same form as "Edit" does on the card, and
 * saving there reloads the panel, which can then show the brand in place of this.
 */
function BrandEmptyState({ reason, onEdit }: { reason?: string; onEdit: () => void }) {
  return (
    <Card className="p-8">
      <EmptyState
        icon={<Palette />}
        title="No brand set yet"
        action={
          <Button size="sm" onClick={onEdit}>
            Set up your brand
          </Button>
        }
      >
        {reason === 'no-settings' ? 'This project has no business details yet. ' : null}
        Add a logo and your colours, and everything Brimlet builds will follow them.
      </EmptyState>
    </Card>
  );
}
