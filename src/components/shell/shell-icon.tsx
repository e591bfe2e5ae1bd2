/*
 * Turns a short name into a Lucide icon, drawn at one common size and stroke.
 */
import {
  Brain,
  Briefcase,
  Clapperboard,
  FolderCode,
  Hammer,
  House,
  KanbanSquare,
  Layers,
  Library,
  type LucideIcon,
  type LucideProps,
  MessageSquareText,
  Plug,
  Radar,
  Settings,
  SwatchBook,
  Users,
  Workflow,
} from 'lucide-react';

const ICONS: Record<string, LucideIcon> = {
  work: MessageSquareText,
  build: Hammer,
  business: Briefcase,
  settings: Settings,
  projects: Layers,
  collab: FolderCode,
  automations: Workflow,
  connections: Plug,
  library: Library,
  home: House,
  board: KanbanSquare,
  console: Radar,
  design: SwatchBook,
  memory: Brain,
  videos: Clapperboard,
  team: Users,
};

export function ShellIcon({ name, ...rest }: Omit<LucideProps, 'ref'> & { name: string }) {
  // A name that isn't in the table gets the icon of `projects` instead of breaking the render.
  const Icon = ICONS[name] ?? Layers;
  // `rest` comes last, so a caller can override the size, the stroke and even `aria-hidden`.
  return <Icon aria-hidden="true" size={16} strokeWidth={1.75} {...rest} />;
}
