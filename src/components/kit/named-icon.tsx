import * as everything from 'lucide-react';
import { icons, type LucideIcon, type LucideProps } from 'lucide-react';

const ICONS = icons as Record<string, LucideIcon>;
const EXPORTS = everything as Record<string, { displayName?: string }>;

/** Stored names outlive the ones of the set, which still exports an icon that it renamed under both. */
const iconOf = (name: string) => ICONS[name] ?? ICONS[EXPORTS[name]?.displayName ?? ''];

/** Holds the whole icon set, hence a file that is only loaded where icons come as names. */
export default function NamedIcon({ names, ...rest }: LucideProps & { names: string[] }) {
  const Icon = names.map(iconOf).find(Boolean) ?? icons.Circle;
  return <Icon {...rest} />;
}
