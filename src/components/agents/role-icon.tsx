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
  UserRound,
  Workflow,
} from 'lucide-react';
import { roleIdFor, roleMeta } from '@/common/tasks/roles.pure';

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
  // Whoever the owner added has no sign of their own; what names no role is the manager's.
  const Icon = ROLE_ICONS[roleMeta(roleIdFor(role || 'pm'))?.icon ?? ''] ?? UserRound;
  return <Icon aria-hidden="true" size={size} strokeWidth={1.75} className="shrink-0" />;
}
