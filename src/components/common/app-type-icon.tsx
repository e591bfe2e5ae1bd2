/*
 * Draws the icon that `appTypeMeta` names for an app's type and framework, in that entry's accent
 * colour.
 */
import {
  AppWindow,
  Bot,
  ChartColumn,
  Clock,
  Cpu,
  type LucideIcon,
  type LucideProps,
  Monitor,
  Server,
  Smartphone,
} from 'lucide-react';
import { appTypeMeta } from '@/common/apps/app-types.pure';

const ICONS: Record<string, LucideIcon> = {
  AppWindow,
  Bot,
  ChartColumn,
  Clock,
  Cpu,
  Monitor,
  Server,
  Smartphone,
};

/** The mark of a kind of app, in its colour. */
export function AppTypeIcon({
  type,
  framework,
  ...rest
}: Omit<LucideProps, 'ref' | 'type'> & { type?: string | null; framework?: string | null }) {
  const { icon, accent } = appTypeMeta(type, framework);
  // A name that `ICONS` doesn't hold falls back to `AppWindow`, so a new icon must be added there
  // too.
  const Icon = ICONS[icon] ?? AppWindow;
  return <Icon aria-hidden="true" size={16} strokeWidth={1.75} color={accent.accent} {...rest} />;
}
