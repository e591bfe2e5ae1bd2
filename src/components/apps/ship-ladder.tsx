/*
 * Draws three rungs, this computer, the test site and the live site, and marks those that lack
 * newer work. `ShipLadder` turns one `ShipStatus` into words and flags for each rung, and
 * `ShipLadderRow` picks the mark, the colours and the trailing label from them. No state is held
 * here: what shows follows from the props alone. A null status shows a spinner, and the state
 * `unknown` shows nothing at all.
 */
import { ArrowDown, ArrowUpRight, Check, Minus } from 'lucide-react';
import type { ShipStatus } from '@/common/apps/ship-status';
import { plural } from '@/common/text/title-case.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { cn, Spinner } from '@/src/components/kit';

interface Rung {
  label: string;
  detail: string;
  /**
   * It outranks `empty` in the choice of the mark: a live rung that was never published and is
   * behind gets the arrow, not the dash.
   */
  behind: boolean;
  /** There is nothing yet that could be behind. */
  empty?: boolean;
  /**
   * Shown only while `behind` is true. An empty string counts as none.
   */
  behindLabel?: string;
  /** Where it can be seen. */
  address?: string | null;
}

/**
 * Null and 0 both give an empty string, so a rung that is behind by an unknown number shows no
 * count instead of a zero.
 */
const changes = (count: number | null) => (count ? plural(count, 'change') : '');

/** Where an app's work stands: here, on the test site, live. It stays silent about what it can't tell. */
export function ShipLadder({
  ship,
  addresses = {},
}: {
  ship: ShipStatus | null;
  addresses?: { preview?: string | null; production?: string | null };
}) {
  if (!ship) return <Spinner label="Checking what’s published…" />;
  const { state, local, preview, production, localAhead, previewAhead } = ship;
  if (state === 'unknown') return null;
  // A missing preview counts as behind whatever `state` says. The rung then reads "Nothing
  // published yet" and is labelled "Not published", since there is nothing to count changes from.
  const testBehind = state === 'not_previewed' || !preview;
  // Work that the test site lacks hides whether the live site has what is there.
  const versions = [preview?.version, production?.version].map((version) => version && String(version));
  // The versions are compared only if both are known. With 7 on the test site and 5 live, the live
  // rung is behind. With no production version the comparison drops out, and only the state
  // `not_published` can set it. Turning both into text beforehand makes the number 7 and the text
  // "7" equal.
  const liveBehind = state === 'not_published' || (versions.every(Boolean) && versions[0] !== versions[1]);
  return (
    <div>
      <ol className="divide-y">
        <ShipLadderRow
          label="This computer"
          detail={
            local.dirty ? 'Has changes that aren’t committed yet' : `On ${local.branch || 'your branch'}`
          }
          behind={false}
        />
        <ShipLadderRow
          label="Test site"
          detail={
            !preview
              ? 'Nothing published yet'
              : testBehind
                ? 'Doesn’t have your latest work'
                : 'Matches this computer'
          }
          behind={testBehind}
          behindLabel={preview ? changes(localAhead) : 'Not published'}
          address={addresses.preview}
        />
        <ShipLadderRow
          label="Live"
          detail={
            !production ? 'Not live yet' : liveBehind ? 'Older than the test site' : 'Matches the test site'
          }
          behind={liveBehind}
          empty={!production}
          behindLabel={changes(previewAhead)}
          address={addresses.production}
        />
      </ol>
      {testBehind ? (
        <p className="mt-2 text-faint text-xs">
          Publishing to the test site commits your folder for you — nothing to do by hand first.
        </p>
      ) : null}
    </div>
  );
}

/**
 * A `behindLabel` is dropped unless the rung is behind, so the caller can pass one without
 * checking first. The address doesn't depend on that and shows on any rung that has one.
 */
function ShipLadderRow({ label, detail, behind, empty, behindLabel, address }: Rung) {
  const Mark = behind ? ArrowDown : empty ? Minus : Check;
  return (
    <li className="flex min-h-12 flex-wrap items-center justify-end gap-x-3 py-1.5">
      <span
        className={cn(
          'grid size-5 shrink-0 place-items-center rounded-full',
          'bg-(--bm-success-dot)/14 text-success',
          empty && 'bg-muted text-faint',
          behind && 'bg-(--bm-warning-dot)/16 text-warning',
        )}
      >
        <Mark aria-hidden="true" className="size-3" />
      </span>
      {/* A long address goes below the words. */}
      <span className="min-w-0 flex-1 basis-36">
        <span className="block font-medium">{label}</span>
        <span className="block text-muted-foreground text-xs">{detail}</span>
      </span>
      {behind && behindLabel ? <span className="shrink-0 text-warning text-xs">{behindLabel}</span> : null}
      {address ? <AddressLink url={address} /> : null}
    </li>
  );
}

/** An address by its host; it opens in the browser. */
export function AddressLink({ url }: { url: string }) {
  // `URL.parse` gives null for text that isn't a URL, where the constructor would throw. Then, or
  // when the host is empty, the whole text is shown. The title keeps the full address.
  return (
    <button
      type="button"
      title={url}
      onClick={() => openExternalUrl(url)}
      className="bm-focus inline-flex min-w-0 max-w-60 shrink-0 items-center gap-0.5 rounded-sm text-link hover:underline"
    >
      <span className="truncate">{URL.parse(url)?.host || url}</span>
      <ArrowUpRight aria-hidden="true" className="size-3.5 shrink-0" />
    </button>
  );
}
