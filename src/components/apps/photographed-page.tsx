import { ImageOff } from 'lucide-react';
import type { ReactNode } from 'react';
import type { RouteShot } from '@/common/apps/walkthrough';
import { Card, cn } from '@/src/components/kit';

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
  shot: RouteShot | undefined;
  highlighted?: boolean;
  /** Lies over the picture. */
  corner?: ReactNode;
  action?: ReactNode;
  children?: ReactNode;
}) {
  const picture = shot && 'dataUri' in shot ? shot.dataUri : null;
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
