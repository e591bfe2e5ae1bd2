/*
 * Renders a labelled on/off switch without state of its own, raised by z-10 above the click area
 * that RoleRow stretches.
 */
import { Switch } from '@/src/components/kit';

/** Whether a role is on the team. */
export function RoleSwitch({
  label,
  enabled,
  onChange,
}: {
  label: string;
  enabled: boolean;
  onChange: (enabled: boolean) => void;
}) {
  return (
    <Switch
      checked={enabled}
      onCheckedChange={onChange}
      aria-label={`${enabled ? 'Remove' : 'Add'} ${label}`}
      className="relative z-10"
    />
  );
}
