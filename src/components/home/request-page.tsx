'use client';

import { useRouter } from 'next/navigation';
import { useCallback, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { stripMentions } from '@/common/mentions/mention-tokens.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { type CreateAppStep, CreateAppSteps } from '@/src/components/apps/create-app-steps';
import { useRecentWork } from '@/src/components/common/recent-work';
import { Button, ErrorNote, PageSkeleton, Spinner, useIsHere } from '@/src/components/kit';
import { useBrimletUserStore } from '@/src/stores/user';
import { returnRequest, takeRequest } from './returned-request';
import { draftAutomation, type MadeApp, startSoftware } from './start-request';
import {
  consumeWorkIntent,
  homeDraft,
  markWorkIntentHandled,
  type WorkIntent,
  wasWorkIntentHandled,
} from './work-intent';

/** Carries out the request that the home screen sent here. Without one the page leads on to `otherwise`. */
export function RequestPage({
  destination,
  otherwise,
}: {
  /**
   * Work for the computer has no page of this kind: `submitHomePrompt` starts it directly and
   * leads to its task.
   */
  destination: 'quarn' | 'automation';
  otherwise: string;
}) {
  const router = useRouter();
  // Consuming hands a request out once, so it is read in the initializer and kept as state. Read
  // at each render, it would be gone after a moment and the page would lead away in the middle of
  // the work.
  const [intent] = useState(() => consumeWorkIntent(destination));
  useEffect(() => {
    if (!intent) router.replace(otherwise);
  }, [intent, otherwise, router]);
  return intent ? <Request intent={intent} /> : <PageSkeleton />;
}

/**
 * Starts the request when it appears, shows how far it is, and then leads to the result. On
 * failure it stays, with the reason and a way to try again or to go back to the text.
 */
function Request({ intent }: { intent: WorkIntent }) {
  const router = useRouter();
  const place = useBrimletUserStore(({ id }) => homeDraft(id));
  const [error, setError] = useState<string | null>(null);
  const { reloadApps } = useRecentWork();
  const [step, setStep] = useState<CreateAppStep>('infra');
  // Outlives a failed try. `startSoftware` writes the app's id into it, so a retry skips making
  // the app and goes on with the one that is there. Nothing on screen depends on it, hence a ref.
  const made = useRef<MadeApp>({});
  const isHere = useIsHere();
  const { destination, prompt, createApp } = intent;

  const start = useCallback(async () => {
    // Marked before any work begins, so that an effect that runs again finds the request handled
    // and doesn't start it twice.
    markWorkIntentHandled(intent);
    setError(null);
    // Whatever ends this, also a page that is loaded anew, the text stands in the field it was written in.
    const giveBack = () => returnRequest(place, intent, made.current.appId !== undefined);
    // A page that is being unloaded may never reach the `catch` below, so the text is given back
    // at that moment too.
    window.addEventListener('pagehide', giveBack);
    try {
      const href = await (destination === 'quarn'
        ? startSoftware(intent, made.current, (next) => {
            setStep(next);
            // The app is there from here on.
            if (next === 'code') reloadApps();
          })
        : draftAutomation(intent));
      // Whoever has gone elsewhere isn't pulled away, but gets a message with a link. `replace`
      // keeps this page out of the history, so Back doesn't lead to a finished request.
      if (isHere()) return router.replace(href);
      toast.success('Your request has started.', {
        action: { label: 'Open', onClick: () => router.push(href) },
      });
    } catch (failure) {
      // The fallback covers an empty reason: `startSoftware` can throw an error without a message.
      const reason = messageOf(failure) || 'Your request couldn’t be started. Try again.';
      giveBack();
      setError(reason);
      if (!isHere()) toast.error(reason, { description: 'What you wrote is back on the home screen.' });
    } finally {
      // Left in place, the listener would return the text once more when the page is closed later,
      // even after a success.
      window.removeEventListener('pagehide', giveBack);
    }
  }, [destination, intent, isHere, place, reloadApps, router]);

  // `start` gets a new identity when something it depends on changes, which runs this effect
  // again. The check keeps that from sending the request a second time.
  useEffect(() => {
    if (!wasWorkIntentHandled(intent)) void start();
  }, [intent, start]);

  const retry = () => {
    // The failure put the text back on the home screen. It is taken out first, or it would stay
    // there after a success and stand there twice after another failure. Calling `start` directly
    // passes by the handled check, which would refuse it.
    takeRequest(place, intent);
    void start();
  };
  // A prompt made of nothing but mentions would be blank once they are stripped, so it is then
  // shown as it is. The steps stay in view after a failure, to show where it stopped.
  return (
    <div className="mx-auto w-full max-w-xl px-8 pt-[18vh]">
      <h1 className="font-semibold text-xl">
        {error
          ? 'This couldn’t be started'
          : createApp
            ? `Setting up ${createApp.name}`
            : 'Starting your request'}
      </h1>
      <p className="mt-3 line-clamp-4 whitespace-pre-wrap break-words border-l-2 pl-3 text-base text-muted-foreground">
        {stripMentions(prompt) || prompt}
      </p>
      <div className="mt-5">
        {createApp ? <CreateAppSteps withRequest at={step} failed={error !== null} /> : null}
        {error ? (
          <>
            <ErrorNote className={createApp ? 'mt-4' : undefined} reason={error} />
            <div className="mt-4 flex gap-2">
              <Button size="sm" onClick={retry}>
                Try again
              </Button>
              <Button size="sm" variant="ghost" onClick={() => router.replace('/home')}>
                Change the text
              </Button>
            </div>
          </>
        ) : createApp ? (
          <p className="mt-3 text-muted-foreground">You can go on elsewhere meanwhile.</p>
        ) : (
          <Spinner label="One moment…" />
        )}
      </div>
    </div>
  );
}
