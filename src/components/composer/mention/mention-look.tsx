/*
 * Turns the type, label, value and icon of a mention into a colour and a picture, for the chip in
 * a text and for the rows of the popup alike. Both `mentionAccent` and `mentionPicture` ask first
 * whether an app is meant, since an app is drawn by its own kind, and fall back to the table of
 * types through `lookOf`. In between, the picture may come from a connection's mark, from image
 * data carried in the value, or from the file name.
 */
import {
  AppWindow,
  Bot,
  Cable,
  Database,
  FileText,
  FolderOpen,
  Globe,
  LayoutGrid,
  type LucideIcon,
  Paperclip,
  SquareTerminal,
  UserCog,
  Workflow,
  Zap,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { APP_TYPE_META } from '@/common/apps/app-kinds';
import { resolveAppTypeKey } from '@/common/apps/app-types.pure';
import {
  mentionIcon as iconInValue,
  type MentionType,
  parseQuarnAppMentionValue,
  type QuarnAppMention,
} from '@/common/mentions/mention-tokens.pure';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { ConnectionMark, toolkitIconUrl } from '@/src/components/connections/connection-mark';
import { getFileIcon } from '@/src/components/files/file-icons';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';

/**
 * One hue for both themes; `light-dark` picks by the colour scheme in force. The dark one is
 * lighter and has four fifths of the chroma: `hue(215, 0.1)` gives 0.1 on light and about 0.08 on
 * dark.
 */
const hue = (angle: number, chroma = 0.14) =>
  `light-dark(oklch(0.52 ${chroma} ${angle}), oklch(0.77 ${chroma * 0.8} ${angle}))`;

const BLUE = hue(255);
const CYAN = hue(215, 0.1);
const EMERALD = hue(162, 0.12);

const LOOKS: Readonly<Record<MentionType, [icon: LucideIcon, colour: string]>> = {
  agent: [UserCog, hue(295)],
  cloud_agent: [Bot, hue(150)],
  file: [FileText, BLUE],
  uploaded_file: [Paperclip, EMERALD],
  folder: [FolderOpen, BLUE],
  application: [AppWindow, BLUE],
  browser_tab: [Globe, EMERALD],
  skill: [Zap, hue(90, 0.11)],
  executable: [SquareTerminal, hue(50)],
  connection: [Cable, CYAN],
  connection_data: [Database, CYAN],
  workflow: [Workflow, hue(75, 0.12)],
  quarn_app: [LayoutGrid, 'var(--bm-blue-text)'],
};

export interface MentionFace {
  type: string;
  label: string;
  value: string;
  /** Where the value doesn't carry it any more. */
  icon?: string;
}

/**
 * A mention's type is any string here, so one that isn't in the table gets the look of a file.
 * `hasOwn` also keeps inherited names such as "constructor" from passing as an entry.
 */
const lookOf = (type: string) =>
  Object.hasOwn(LOOKS, type) ? LOOKS[type as MentionType] : ([FileText, BLUE] as const);

const mentionedApp = ({ type, value }: MentionFace) =>
  type === 'quarn_app' || type === 'app' ? parseQuarnAppMentionValue(value) : undefined;

function appTypeOf(mention: MentionFace) {
  const app = mentionedApp(mention);
  return app ? resolveAppTypeKey(app.appType, app.appFramework) : null;
}

/** The app's own record says best what it is; many mentions say nothing of it. */
function MentionedApp({ app, size }: { app: QuarnAppMention; size: number }) {
  const { apps } = useProjectApps(null);
  // Until the apps are loaded, or where this one isn't among them, the empty object lets both
  // defaults from the mention stand.
  const { type = app.appType, framework = app.appFramework } = apps.find(({ id }) => id === app.appId) ?? {};
  return <AppTypeIcon type={type} framework={framework} size={size} className="shrink-0" />;
}

/** The colour of what a mention points at. */
export function mentionAccent(mention: MentionFace): string {
  const app = appTypeOf(mention);
  return app ? APP_TYPE_META[app].accent.accent : lookOf(mention.type)[1];
}

/** Its own picture where it brings one, else the mark of its type. */
export function mentionPicture(mention: MentionFace, size = 14): ReactNode {
  const app = mentionedApp(mention);
  // Drawn as a component because it calls a hook, while `mentionPicture` is a plain function that
  // its callers run in loops and conditions.
  if (app) return <MentionedApp app={app} size={size} />;
  const toolkit = /^connection(?:_data)?$/.test(mention.type) ? mention.value.split('|')[0] : undefined;
  if (toolkit && toolkitIconUrl(toolkit)) {
    return <ConnectionMark connection={{ slug: toolkit, name: mention.label }} size={size} />;
  }
  const picture = pictureOf(mention);
  if (picture) {
    return (
      // biome-ignore lint/performance/noImgElement: data of this computer
      <img src={picture} alt="" width={size} height={size} className="shrink-0 rounded-[22%]" />
    );
  }
  if (mention.type === 'file' || mention.type === 'uploaded_file') {
    return getFileIcon(mention.label, false, false, size);
  }
  if (mention.type === 'folder') return getFileIcon(mention.label, true, false, size);
  const [Icon, colour] = lookOf(mention.type);
  return <Icon aria-hidden="true" size={size} color={colour} className="shrink-0" />;
}

/** PNG data that came with an application; addresses are left alone, drawing a message asks no other computer. */
function pictureOf({ value, icon = iconInValue(value) }: MentionFace): string | undefined {
  // The pattern turns away addresses, as ":" and "." aren't Base64 letters, and the length turns
  // away short words, which would pass the pattern.
  return icon && /^[a-z\d+/]+=*$/i.test(icon) && icon.length > 64
    ? `data:image/png;base64,${icon}`
    : undefined;
}
