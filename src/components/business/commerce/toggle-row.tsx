import { cn } from '@/src/components/kit';
import { Switch } from '@/src/components/kit/fields';

/** Something that is on or off, with its name beside the switch. */
export function ToggleRow({
  label,
  hint,
  on,
  onChange,
  bare = false,
}: {
  label: string;
  hint?: string;
  on: boolean;
  onChange: (on: boolean) => void;
  /** Without a frame, among other fields. */
  bare?: boolean;
}) {
  return (
    <div className={cn('flex items-center gap-3', !bare && 'rounded-md border bg-surface px-3 py-2')}>
      <span className="min-w-0 flex-1">
        <span className="block">{label}</span>
        {hint ? <span className="block text-faint text-xs">{hint}</span> : null}
      </span>
      <Switch aria-label={label} checked={on} onCheckedChange={onChange} />
    </div>
  );
}
