'use client';

import { Check, Palette } from 'lucide-react';
import type { RouteShot } from '@/common/apps/walkthrough';
import { to } from '@/common/daemon/routes';
import type { DesignOption } from '@/common/design/design-records';
import {
  Button,
  EmptyState,
  Mono,
  PanelFailed,
  panelFailure,
  Spinner,
  StatusPill,
  useBusyWith,
  useFailure,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { PhotographedPage, PhotographsHeader } from './photographed-page';
import { usePhotographs } from './use-photographs';
import { LOOKS_AGAIN } from './written-files';

/** Variants of an app that its team has built, for the owner to choose from. */
export function DesignOptions({ appId }: { appId: string }) {
  const call = useQuarnAction();
  const { data, error, loading, reload } = useQuarnFetch(
    to('/apps/:appId/design-options', { appId }),
    LOOKS_AGAIN,
  );
  // Passes on how to ask for the pictures. The hook's answer holds the shots used in the cards and
  // an error for the header.
  const photographs = usePhotographs(() =>
    call({ path: to('/apps/:appId/design-options/capture', { appId }), method: 'POST' }),
  );
  // The id of the option whose choice is being saved, so that its card alone shows the loading
  // state.
  const [picking, during] = useBusyWith();
  const [refusal, setRefusal] = useFailure('Design options');
  const failure = panelFailure(error);
  // Failure and loading take over the panel only while there is nothing to show. If a later
  // refresh fails, the options already loaded stay in view.
  if (!data) {
    return failure ? (
      <PanelFailed failure={failure} onRetry={reload} />
    ) : loading ? (
      <Spinner label="Looking for design options…" />
    ) : null;
  }
  const { options, chosen, notes } = data;
  // With no options, notes that came along take the place of the general hint, as they may say
  // more about this app.
  if (options.length === 0) {
    return (
      <EmptyState icon={<Palette />} title="No design options yet">
        {notes.join(' ') ||
          'Ask your designer for two or three variants of a page. You choose between them here.'}
      </EmptyState>
    );
  }
  const pick = async (id: string) => {
    // The buttons of the other cards stay enabled during a save, so a second pick is stopped here.
    // Two saves at once could otherwise end in either order.
    if (picking) return;
    // An earlier refusal shouldn't stand above a new attempt.
    setRefusal(null);
    const choice = to('/apps/:appId/design-options/choice', { appId });
    const reply = await during(id, call({ path: choice, method: 'PUT', body: { id } }));
    // A refusal arrives as a reply with ok set to false, so it is checked here and not caught. The
    // fixed text steps in when the message is empty.
    if (!reply.ok) setRefusal(reply.error.message || 'Your choice couldn’t be saved. Try again.');
    // Reloads after a refusal as well. The highlighted card follows the stored choice and isn't
    // marked ahead of it, so a failed save leaves the earlier pick highlighted.
    reload();
  };
  // Pictures belong to options by position, not by id: the second shot goes on the second card.
  // Both lists must therefore keep the same order. A refusal of the choice is shown before an
  // error from the photographs, since there is room for one.
  return (
    <div className="space-y-3">
      <PhotographsHeader
        title="Which one feels right?"
        photographs={photographs}
        trouble={refusal ?? photographs.error}
        notes={notes}
      />
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(14rem,1fr))] gap-3">
        {options.map((option, i) => (
          <li key={option.id} className="grid">
            <DesignOptionCard
              option={option}
              shot={photographs.taken?.shots[i]}
              chosen={option.id === chosen}
              label={option.id === chosen ? 'Picked' : 'Pick this one'}
              busy={picking === option.id}
              onPick={() => pick(option.id)}
            />
          </li>
        ))}
      </ul>
    </div>
  );
}

function DesignOptionCard({
  option,
  shot,
  chosen,
  label,
  busy,
  onPick,
}: {
  option: DesignOption;
  /**
   * Undefined until pictures have been taken, or when there is none at this position.
   */
  shot?: RouteShot;
  /**
   * Highlights the card, adds the pill and disables the button, so the same option can't be picked
   * twice in a row.
   */
  chosen: boolean;
  label: string;
  /** A choice is being saved. */
  busy: boolean;
  onPick: () => void;
}) {
  const { name, route, note, source } = option;
  return (
    <PhotographedPage
      name={name}
      route={route}
      shot={shot}
      highlighted={chosen}
      corner={
        chosen ? (
          <StatusPill
            tone="accent"
            className="absolute top-2 right-2 bg-primary text-primary-foreground"
            icon={Check}
            label="Picked"
          />
        ) : null
      }
      action={
        <Button
          size="sm"
          variant="outline"
          className="w-full"
          disabled={chosen}
          onClick={onPick}
          loading={busy}
        >
          {label}
        </Button>
      }
    >
      {source ? <Mono className="truncate text-faint text-xs">{source}</Mono> : null}
      {note ? <p className="text-muted-foreground text-sm">{note}</p> : null}
    </PhotographedPage>
  );
}
