/*
 * Draws the heading and the cards for pages of an app that are photographed on request. The header
 * works on the result of `usePhotographs`: its button starts a capture and shows when one is
 * running. Each card gets a single `RouteShot`, or none, and derives both its picture and its
 * caption from it. The components hold no state, so whatever renders them has to match shots to
 * routes.
 */
import { Camera, ImageOff } from 'lucide-react';
import type { ReactNode } from 'react';
import type { RouteShot } from '@/common/apps/walkthrough';
import { Button, Card, cn, ErrorNote } from '@/src/components/kit';
import type { usePhotographs } from './use-photographs';

/** Stands above pages that are photographed when somebody asks for it. */
export function PhotographsHeader({
  title,
  photographs: { taken, busy, capture, error },
  trouble = error,
  notes,
}: {
  title: string;
  photographs: ReturnType<typeof usePhotographs>;
  /**
   * Left out, it falls back to the capture's own error. Null is not replaced by that default, so
   * passing null shows no error at all.
   */
  trouble?: string | null;
  /**
   * Each text also serves as its React key, so no two notes may be the same.
   */
  notes: readonly string[];
}) {
  return (
    <>
      <header className="flex items-center gap-3">
        <h3 className="min-w-0 flex-1 truncate font-medium text-base">{title}</h3>
        <Button
          variant="outline"
          size="sm"
          onClick={capture}
          loading={busy}
          icon={<Camera aria-hidden="true" />}
        >
          {taken ? 'Capture again' : 'Capture'}
        </Button>
      </header>
      {trouble ? <ErrorNote reason={trouble} /> : null}
      {notes.map((note) => (
        <p key={note} className="text-sm text-warning">
          {note}
        </p>
      ))}
    </>
  );
}

/** A page of an app as it looked when it was photographed, with what is said about it. */
export function PhotographedPage({
  name,
  route,
  shot,
  highlighted,
  corner,
  action,
  children,
}: {
  name: string;
  route: string;
  /**
   * Undefined means no photograph yet; otherwise it holds either a `dataUri` or an `error`.
   */
  shot: RouteShot | undefined;
  highlighted?: boolean;
  /** Lies over the picture. */
  corner?: ReactNode;
  /**
   * Pushed to the bottom edge, so actions line up across cards of equal height.
   */
  action?: ReactNode;
  children?: ReactNode;
}) {
  const picture = shot && 'dataUri' in shot ? shot.dataUri : null;
  // The order counts, since `in` would throw on undefined. For `/cart` the caption reads "/cart ·
  // not photographed yet" without a shot, "Could not photograph /cart — timeout" for a shot whose
  // error is "timeout", and plain "/cart" for a picture.
  const state = !shot
    ? `${route} · not photographed yet`
    : 'error' in shot
      ? `Could not photograph ${route} — ${shot.error}`
      : route;
  return (
    <Card
      className={cn('flex flex-col overflow-hidden', highlighted && 'border-primary ring-1 ring-primary')}
    >
      <div className="relative aspect-16/10 border-b bg-sunken">
        {picture ? (
          // biome-ignore lint/performance/noImgElement: its picture came with the answer
          <img src={picture} alt={`${name} — ${route}`} className="size-full object-cover object-top" />
        ) : (
          <ImageOff aria-hidden="true" className="absolute inset-0 m-auto size-6 text-faint/60" />
        )}
        {corner}
      </div>
      <div className="flex flex-1 flex-col gap-1 p-3">
        <p className="font-medium text-sm">{name}</p>
        {children}
        <p className="truncate text-faint text-xs" title={state}>
          {state}
        </p>
        {action ? <div className="mt-auto pt-2">{action}</div> : null}
      </div>
    </Card>
  );
}
