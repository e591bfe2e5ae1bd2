/*
 * Picks the mark of a palette row by its icon name: `app` is drawn from the app's type, names in
 * the table get a Lucide icon, and the others are passed on to `ShellIcon`.
 */
import {
  Bot,
  CircleAlert,
  CircleCheck,
  CircleMinus,
  Hash,
  type LucideIcon,
  MessagesSquare,
  SlidersHorizontal,
  SquarePen,
} from 'lucide-react';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { ShellIcon } from './shell-icon';

const ICONS: Record<string, LucideIcon> = {
  task: CircleCheck,
  failed: CircleAlert,
  stopped: CircleMinus,
  conversation: MessagesSquare,
  channel: Hash,
  new: SquarePen,
  agents: Bot,
  tools: SlidersHorizontal,
};

export function PaletteIcon({ name, appType }: { name: string; appType?: string | null }) {
  if (name === 'app') return <AppTypeIcon type={appType} />;
  const Icon = ICONS[name];
  return Icon ? <Icon aria-hidden="true" size={16} strokeWidth={1.75} /> : <ShellIcon name={name} />;
}
