'use client';

import { Upload } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import type { FigImportResult } from '@/common/design/design-records';
import { BusinessSettings } from '@/common/records/business';
import { plural } from '@/common/text/title-case.pure';
import { Button, Card, Mono, Select, useBusy, useFailure } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { type Assignment, assign, COLOUR_ROLES, roleOf, suggested } from './brand-import.pure';
import { DesignNotice } from './notice';

/** A select has no empty value. */
const NO_ROLE = '-';
/**
 * The dash entry stands for "no role" and is turned back into an empty string before it reaches
 * `assign`. Role names double as values; just the label gets a capital, as in `accent` and
 * "Accent".
 */
const OPTIONS = [
  { value: NO_ROLE, label: '—' },
  ...COLOUR_ROLES.map((role) => ({ value: role, label: role[0]!.toUpperCase() + role.slice(1) })),
];

/** Takes the brand's colours from a design file of this computer. Nothing changes until they are saved. */
export function BrandColourImport({ projectId, onImported }: { projectId: string; onImported: () => void }) {
  const call = useQuarnAction();
  const [saved, setSaved] = useState(false);
  const [error, setError] = useFailure('Brand import');
  const [result, setResult] = useState<FigImportResult | null>(null);
  // Maps a role to a hex value, not the other way round, so each select finds its own value
  // through `roleOf`. While it is empty, saving is disabled.
  const [roles, setRoles] = useState<Assignment>({});

  // Everything from the previous file is cleared before the call. If the new file can't be read,
  // the error then stands alone, without old colours that could still be saved.
  const [reading, read] = useBusy(async (filePath: string) => {
    setError(null);
    setResult(null);
    setRoles({});
    setSaved(false);
    const path = to('/projects/:projectId/design/import', { projectId });
    const answer = await call({ path, method: 'POST', body: { filePath } });
    if (!answer.ok) return setError(answer.error.message || "Couldn't read that design file.");
    setResult(answer.data);
    // Fills in the roles suggested by the file as a starting point. They are local state until the
    // save button is pressed, and each can be changed or removed before that.
    setRoles(suggested(answer.data.colors));
  });
  const choose = async () => {
    const desktop = desktopApi();
    if (!desktop) return setError('File picking is only available in the desktop app.');
    // A dialog that fails is treated like one closed without a choice: nothing is read. As the
    // clearing happens inside `read`, the colours and roles of an earlier file stay as they were.
    const picked = await desktop.selectFile().catch(() => null);
    if (picked?.path) await read(picked.path);
  };

  const [saving, save] = useBusy(async () => {
    setError(null);
    const path = to('/projects/:projectId/business-settings', { projectId });
    // All colours are replaced at once: without those it has, the brand would lose them.
    const known = await call({ path, reads: BusinessSettings });
    // The chosen roles come last and win over the saved ones, and roles not chosen here keep their
    // colour. Saved primary `#1` and text `#2` with a chosen primary `#3` give primary `#3` and
    // text `#2`.
    const body = { brand_colors: { ...known.data?.brand_colors, ...roles } };
    // A failed read becomes the answer itself, so nothing is written and its message is shown
    // below. Writing without the known colours would leave just the newly chosen ones.
    const answer = known.ok ? await call({ path, method: 'PUT', body }) : known;
    if (!answer.ok) return setError(answer.error.message || "Couldn't save those colours.");
    setSaved(true);
    // Called after a successful write and not before, because the parent loads the settings afresh
    // in response.
    onImported();
  });

  // Before a file is read `result` is null, and the defaults let the lists below render as empty.
  // `detail` is shown just when no colours came, as the explanation for that.
  const { colors = [], fonts = [], detail } = result ?? {};
  return (
    <Card className="flex flex-col gap-4 p-4">
      <div className="flex items-center justify-between gap-4">
        <p className="text-pretty text-muted-foreground">
          Open a <Mono>.fig</Mono> file to pull its colours in. Nothing is changed until you choose which
          colour is which.
        </p>
        <Button
          size="sm"
          variant="outline"
          onClick={choose}
          loading={reading}
          icon={<Upload aria-hidden="true" />}
        >
          {reading ? 'Reading…' : 'Choose a design file'}
        </Button>
      </div>
      {error ? <DesignNotice kind="error">{error}</DesignNotice> : null}
      {detail && colors.length === 0 ? <DesignNotice kind="warn">{detail}</DesignNotice> : null}
      {colors.length > 0 ? (
        <>
          <div>
            <h3 className="font-medium text-base">{plural(colors.length, 'colour')} found</h3>
            <p className="text-muted-foreground text-xs">
              Most-used first — the colour on forty buttons is usually the brand one. Assign the ones you
              want; anything you leave alone is ignored.
            </p>
          </div>
          <ul className="flex flex-wrap gap-3">
            {colors.map(({ hex, name, uses }) => (
              <li key={hex} className="w-32">
                <div className="h-14 rounded-md border" style={{ background: hex }} />
                <p className="my-1 truncate text-xs" title={uses ? `${name} — used on ${uses} layers` : name}>
                  {name}
                </p>
                <Select
                  aria-label={`What ${name} is for`}
                  value={roleOf(roles, hex) || NO_ROLE}
                  options={OPTIONS}
                  onChange={(role) => {
                    // Choosing a role that another colour holds takes it from that colour, whose
                    // select falls back to the dash. The dash itself becomes an empty string,
                    // which removes this colour from the assignment.
                    setRoles(assign(roles, hex, role === NO_ROLE ? '' : role));
                    // The choice now differs from what was stored, so the notice that it is saved
                    // has to go.
                    setSaved(false);
                  }}
                />
              </li>
            ))}
          </ul>
        </>
      ) : null}
      {fonts.length > 0 ? (
        <p className="text-muted-foreground text-xs">
          Fonts in this file: {fonts.join(', ')}. Set them in Brand & contact — they are not imported
          automatically.
        </p>
      ) : null}
      {colors.length > 0 ? (
        <Button
          size="sm"
          className="self-start"
          disabled={Object.keys(roles).length === 0}
          onClick={save}
          loading={saving}
        >
          {saving ? 'Saving…' : 'Save to my brand'}
        </Button>
      ) : null}
      {saved ? <DesignNotice kind="ok">Saved. Apply it to your apps from the Brand tab.</DesignNotice> : null}
    </Card>
  );
}
