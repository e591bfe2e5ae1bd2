'use client';

import { Plug } from 'lucide-react';
import { useState } from 'react';
import { cn } from '@/src/components/kit';
import type { StepConnection } from './step-connection.pure';

const at = (file: string) => `/brand/services/${file}`;

/** The logos that ship with the app. */
const LOGOS: Readonly<Record<string, string>> = {
  googledrive: at('google_drive.svg'),
  google_drive: at('google_drive.svg'),
  googlesheets: at('google_sheets.svg'),
  google_sheets: at('google_sheets.svg'),
  google_sheet: at('google_sheets.svg'),
  googleslides: at('google_slides.png'),
  google_slides: at('google_slides.png'),
  googledocs: at('google_docs.png'),
  google_docs: at('google_docs.png'),
  elevenlabs: at('elevenlabs.png'),
};

export const toolkitIconUrl = (slug: string): string | undefined => {
  const key = slug.trim().toLowerCase();
  return Object.hasOwn(LOGOS, key) ? LOGOS[key] : undefined;
};

/** The logo of a connected app, a plug where there is none. */
export function ConnectionMark({
  connection: { slug, name },
  size = 14,
  running = false,
  className,
}: {
  connection: Pick<StepConnection, 'slug' | 'name'>;
  size?: number;
  running?: boolean;
  className?: string;
}) {
  const [failed, setFailed] = useState(false);
  const logo = failed ? undefined : toolkitIconUrl(slug);
  return (
    <span
      title={name}
      className={cn('relative inline-grid shrink-0 place-items-center', className)}
      style={{ width: size, height: size }}
    >
      {logo ? (
        // biome-ignore lint/performance/noImgElement: small files of this page server
        <img
          src={logo}
          alt={name}
          onError={() => setFailed(true)}
          className="size-full rounded-[18%] object-contain"
        />
      ) : (
        <Plug aria-hidden="true" size={size} />
      )}
      {running ? (
        <span className="-right-0.5 -bottom-0.5 absolute size-1.5 animate-brimlet-blink rounded-full bg-primary" />
      ) : null}
    </span>
  );
}

/** The app with what was done there. */
export function ConnectionChip({ connection }: { connection: StepConnection }) {
  const { name, action, via } = connection;
  return (
    <span className="inline-flex h-6 min-w-0 max-w-full items-center gap-1.5 rounded-full border bg-surface px-2 text-xs">
      <ConnectionMark connection={connection} size={12} />
      <span className="truncate">{name}</span>
      {action ? <span className="truncate text-muted-foreground">· {action}</span> : null}
      {via === 'mcp' ? <span className="font-medium text-2xs text-faint">MCP</span> : null}
    </span>
  );
}
