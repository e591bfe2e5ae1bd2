import {
  Activity,
  ChartColumn,
  ChartLine,
  ClipboardList,
  FlaskConical,
  Globe,
  type LucideIcon,
  Monitor,
  Network,
  Palette,
  Rocket,
  Server,
  Shield,
  Smartphone,
  Workflow,
} from 'lucide-react';
import { roleMeta } from '@/common/tasks/roles.pure';

const ROLE_ICONS: Record<string, LucideIcon> = {
  Activity,
  ChartColumn,
  ChartLine,
  ClipboardList,
  FlaskConical,
  Globe,
  Monitor,
  Network,
  Palette,
  Rocket,
  Server,
  Shield,
  Smartphone,
  Workflow,
};

export function RoleIcon({ role, size = 15 }: { role?: string | null; size?: number }) {
  // Whoever has no role that is known here counts as the manager, as by name.
  const Icon = ROLE_ICONS[(roleMeta(role) ?? roleMeta('pm'))?.icon ?? ''];
  return Icon ? <Icon aria-hidden="true" size={size} strokeWidth={1.75} className="shrink-0" /> : null;
}
