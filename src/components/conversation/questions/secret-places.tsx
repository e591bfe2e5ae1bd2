/*
 * Shows a checkbox for each place a secret can be used, and reports the whole new selection on
 * every change. The selection belongs to the parent; nothing is kept here.
 */
import type { SecretPlace } from './ask-questions.pure';

/**
 * The order here is also the order of the reported places: ticking the first while only "online"
 * is chosen gives `['here', 'online']`.
 */
const OFFERED = [
  { value: 'here', label: 'Use it on this computer' },
  { value: 'online', label: 'Use it in the published app' },
] as const satisfies readonly { value: SecretPlace; label: string }[];

/** Where an app gets a value. One that only works here fails for its users. */
export function SecretPlaces({
  value,
  onChange,
}: {
  value: readonly SecretPlace[];
  /**
   * Gets a new list and leaves `value` untouched. Unticking the last place reports an empty list.
   */
  onChange: (places: SecretPlace[]) => void;
}) {
  return (
    <div className="flex flex-wrap gap-x-5 gap-y-1.5">
      {OFFERED.map(({ value: place, label }) => (
        <label key={place} className="inline-flex items-center gap-2 text-muted-foreground text-sm">
          <input
            type="checkbox"
            checked={value.includes(place)}
            onChange={({ target }) =>
              onChange(
                OFFERED.flatMap((one) =>
                  (one.value === place ? target.checked : value.includes(one.value)) ? one.value : [],
                ),
              )
            }
            className="size-3.5 accent-(--bm-blue)"
          />
          {label}
        </label>
      ))}
    </div>
  );
}
