/*
 * Draws a square for a chat service: its logo on a faint tint if the provider is in the table,
 * otherwise a neutral speech bubble. The provider's key doubles as the file name of the logo, so a
 * new entry needs an SVG of that name.
 */
import { MessageCircle } from 'lucide-react';
import { cn } from '@/src/components/kit';

const CHANNELS: Readonly<Record<string, { label: string; colour: string }>> = {
  line: { label: 'LINE', colour: '#06C755' },
  telegram: { label: 'Telegram', colour: '#26A5E4' },
  discord: { label: 'Discord', colour: '#5865F2' },
  slack: { label: 'Slack', colour: '#4A154B' },
};

/** The mark of a chat service on a square tinted in its colour. */
export function ChannelMark({
  provider,
  size = 34,
  className,
}: {
  provider: string;
  size?: number;
  className?: string;
}) {
  // `hasOwn` keeps a provider called “constructor” from finding an inherited property.
  const channel = Object.hasOwn(CHANNELS, provider) ? CHANNELS[provider] : undefined;
  // The default size of 34 gives 17.68, rounded to 18 pixels.
  const inner = Math.round(0.52 * size);
  return (
    <span
      className={cn(
        'grid shrink-0 place-items-center rounded-lg',
        !channel && 'bg-(--bm-fill) text-faint',
        className,
      )}
      style={{ width: size, height: size, backgroundColor: channel && `${channel.colour}1A` }}
    >
      {channel ? (
        // biome-ignore lint/performance/noImgElement: small files of this page server
        <img src={`/brand/services/${provider}.svg`} alt={channel.label} width={inner} height={inner} />
      ) : (
        <MessageCircle aria-hidden="true" size={inner} />
      )}
    </span>
  );
}
