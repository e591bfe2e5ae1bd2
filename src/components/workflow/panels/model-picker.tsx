'use client';

import { Check } from 'lucide-react';
import { cn } from '@/src/components/kit';
import { CHAT_MODELS, IMAGE_MODELS } from './models';

/**
 * Keeps no choice of its own. A click only calls `onSelect`, and the mark moves once the parent
 * passes a new `selected`.
 */
export function ModelPicker({
  selected,
  type,
  onSelect,
}: {
  /**
   * Accepts any stored value. One that equals no id, or is missing, leaves every button unpressed,
   * and no model is put in its place.
   */
  selected: unknown;
  /**
   * Picks the list of models that is offered.
   */
  type: 'chat' | 'image';
  /**
   * Also called when the chosen model is clicked again.
   */
  onSelect: (id: string) => void;
}) {
  return (
    <div className="space-y-1.5">
      {(type === 'chat' ? CHAT_MODELS : IMAGE_MODELS).map(({ id, name, description, imageUrl }) => {
        // A strict comparison with the full id, prefix included, so a shortened id or a display
        // name doesn't match.
        const chosen = id === selected;
        return (
          <button
            key={id}
            type="button"
            aria-pressed={chosen}
            onClick={() => onSelect(id)}
            className={cn(
              'bm-focus flex w-full items-start gap-3 rounded-md border p-2.5 text-left transition-colors',
              chosen ? 'border-primary/40 bg-primary-soft' : 'bg-surface hover:border-input hover:bg-raised',
            )}
          >
            {/* biome-ignore lint/performance/noImgElement: small files of this page server */}
            <img src={imageUrl} alt={name} width={32} height={32} className="size-8 rounded-sm" />
            <span className="min-w-0 flex-1">
              <span className="flex items-center gap-1.5 font-medium text-sm">
                <span className="truncate">{name}</span>
                {chosen ? <Check aria-hidden="true" className="size-3.5 shrink-0 text-link" /> : null}
              </span>
              <span className="line-clamp-2 text-muted-foreground text-xs">{description}</span>
            </span>
          </button>
        );
      })}
    </div>
  );
}
