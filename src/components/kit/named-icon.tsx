import { icons, type LucideIcon, type LucideProps } from 'lucide-react';

const ICONS = icons as Record<string, LucideIcon>;

/** Holds the whole icon set, hence a file that is only loaded where icons come as names. */
export default function NamedIcon({ names, ...rest }: LucideProps & { names: string[] }) {
  const Icon = names.map((name) => ICONS[name]).find(Boolean) ?? icons.Circle;
  return <Icon {...rest} />;
}
