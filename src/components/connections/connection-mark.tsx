'use client';

import { Plug } from 'lucide-react';
import { useState } from 'react';
import { cn } from '@/src/components/kit';
import type { StepConnection } from './step-connection.pure';

/** Logos that ship with the app as `<slug>.svg`. */
const DRAWN =
  'airtable asana bitbucket calendly clickup cloudflare coinmarketcap digital_ocean discord dropbox excel ' +
  'facebook github gitlab gmail google_calendar google_classroom google_cloud_vision google_drive ' +
  'google_maps google_meet google_sheets googleads googlebigquery hubspot instagram jira lemon_squeezy ' +
  'linear linkedin mailchimp metaads microsoft_teams miro notion one_drive openai openrouter outlook ' +
  'perplexityai pexels posthog prisma reddit replicate resend salesforce semrush sentry shopify slack ' +
  'square stripe supabase survey_monkey telegram tiktok trello twitter vercel whatsapp youtube zendesk';

/** The others, and further spellings. */
const FILES = new Map([
  ...DRAWN.split(' ').map((slug) => [slug, `${slug}.svg`] as const),
  ['cloudflare_api_key', 'cloudflare.svg'],
  ['cloudflare_browser_rendering', 'cloudflare.svg'],
  ['discordbot', 'discord.svg'],
  ['elevenlabs', 'elevenlabs.png'],
  ['google_docs', 'google_docs.png'],
  ['google_sheet', 'google_sheets.svg'],
  ['google_slides', 'google_slides.png'],
  ['googlecalendar', 'google_calendar.svg'],
  ['googleclassroom', 'google_classroom.svg'],
  ['googledocs', 'google_docs.png'],
  ['googledrive', 'google_drive.svg'],
  ['googlemeet', 'google_meet.svg'],
  ['googlesheets', 'google_sheets.svg'],
  ['googleslides', 'google_slides.png'],
  ['onedrive', 'one_drive.svg'],
  ['slackbot', 'slack.svg'],
]);

/**
 * The keys are in lower case, so the slug is trimmed and lowered before the lookup: " GoogleSheets
 * " becomes "googlesheets" and gives /brand/services/google_sheets.svg. An unknown slug gives
 * undefined, which lets the caller choose what to show instead.
 */
export const toolkitIconUrl = (slug: string): string | undefined => {
  const file = FILES.get(slug.trim().toLowerCase());
  return file && `/brand/services/${file}`;
};

/** The logo of a connected app, a plug where there is none. */
export function ConnectionMark({
  connection: { slug, name },
  size = 14,
  running = false,
  className,
}: {
  /**
   * Just these two are needed, so a caller without a whole step can use the mark too.
   */
  connection: Pick<StepConnection, 'slug' | 'name'>;
  /**
   * Width and height in pixels, for the logo and the plug alike.
   */
  size?: number;
  running?: boolean;
  className?: string;
}) {
  // There is a single source here, so one flag is enough: when the file can't be loaded, the plug
  // takes its place.
  const [failed, setFailed] = useState(false);
  const logo = failed ? undefined : toolkitIconUrl(slug);
  // The outer box has a fixed size, so the text beside it doesn't move when a logo gives way to
  // the plug. The running dot is positioned against this box and takes no room of its own.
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
  // The action and the MCP label appear only where the step has them. Name and action are cut off
  // when space is short, while the mark keeps its size.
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

/** The square icon of an app that can be connected. Its name stands beside it. */
export function ToolkitIcon({
  toolkit: { slug, logo_url },
  className,
}: {
  /**
   * Either may be absent or null; with neither, the plug is shown.
   */
  toolkit: { slug?: string | null; logo_url?: string | null };
  className?: string;
}) {
  // The file that ships with the app comes before the address from the record, and empty entries
  // are dropped. The order matters, as the first one that hasn't failed is shown.
  const candidates = [slug && toolkitIconUrl(slug), logo_url?.trim()].filter((url) => !!url);
  // Failures are kept by address and not as one flag, so each source gets its own try. For
  // "notion" with a logo_url, a failing notion.svg moves on to the logo_url, and if that fails
  // too, to the plug. An address that arrives later hasn't failed yet and is tried as well.
  const [failed, setFailed] = useState<readonly (string | null | undefined)[]>([]);
  const logo = candidates.find((url) => !failed.includes(url));
  // The logo may come from another host, so it is requested without a referrer, and lazily because
  // lists of apps can be long.
  return (
    <span
      aria-hidden="true"
      className={cn('grid size-9 shrink-0 place-items-center rounded-lg border bg-raised p-2', className)}
    >
      {logo ? (
        // biome-ignore lint/performance/noImgElement: small files, shown as they are
        <img
          src={logo}
          alt=""
          loading="lazy"
          referrerPolicy="no-referrer"
          onError={() => setFailed([...failed, logo])}
          className="size-full object-contain"
        />
      ) : (
        <Plug className="size-full text-faint" />
      )}
    </span>
  );
}
