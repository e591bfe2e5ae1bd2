/*
 * Draws a card that points to a place in the app, with a button when that place can be reached
 * from here. The surface name gives the icon and label: 'app' is handled apart and needs an app
 * id, other names go through the table. The open handler is worked out before drawing, and whether
 * there is one decides both the button and the tone.
 */
import {
  AppWindow,
  Bot,
  Cloud,
  Compass,
  Files,
  FolderKanban,
  type LucideIcon,
  Palette,
  SquareTerminal,
  Users,
} from 'lucide-react';
import { AGENT_CLOUD_NAME } from '@/common/agents/agent-catalogue';
import { PROJECT_TABS } from '@/src/components/conversation/thread/project-tabs.pure';
import type { Openers } from '@/src/components/files/openers';
import { Button } from '@/src/components/kit';
import { CardFrame } from './card-frame';
import type { CardProps } from './result-cards';

/**
 * An entry here gives an icon and label, but a button also needs the same key in PROJECT_TABS.
 * 'agent-cloud' has none there, so it stays a plain pointer.
 */
const SURFACES: Readonly<Record<string, [icon: LucideIcon, label: string]>> = {
  design: [Palette, 'Design'],
  cloud: [Cloud, 'Cloud'],
  'agent-cloud': [Bot, AGENT_CLOUD_NAME],
  console: [SquareTerminal, 'Console'],
  files: [Files, 'Files'],
  team: [Users, 'AI Team'],
  work: [FolderKanban, 'Project'],
};

/** Points to a part of the project's view. */
export function SurfaceCard({
  card,
  onOpenApp,
  onOpenProjectTab,
  ...look
}: CardProps & Pick<Openers, 'onOpenApp' | 'onOpenProjectTab'>) {
  const surface = card.surface ?? '';
  const focus = { focus: true };
  // The hasOwn test keeps inherited names such as 'constructor' from counting as entries. An
  // unknown or missing surface gets the compass and a null label.
  const [Icon, label] =
    surface === 'app'
      ? ([AppWindow, 'the app'] as const)
      : (Object.hasOwn(SURFACES, surface) && SURFACES[surface]) || ([Compass, null] as const);
  // Ends in a function or in something falsy, with each condition able to stop it. An unknown
  // surface stops at its null label, and a known one stops when the caller gave no handler.
  const open =
    surface === 'app'
      ? card.appId && onOpenApp && (() => onOpenApp(card.appId!, card.title, undefined, focus))
      : label &&
        PROJECT_TABS.has(surface) &&
        onOpenProjectTab &&
        (() => onOpenProjectTab(surface, label, focus));
  return (
    <CardFrame
      icon={<Icon />}
      tone={open ? 'primary' : 'plain'}
      title={card.title}
      text={card.summary}
      {...look}
    >
      {open ? (
        <Button variant="outline" size="xs" className="mt-2" onClick={open}>
          Open {label}
        </Button>
      ) : null}
    </CardFrame>
  );
}
