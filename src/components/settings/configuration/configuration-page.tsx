'use client';

import { type ReactNode, useEffect, useState } from 'react';
import type { ConfigurationView } from '@/common/channels/bridge';
import type { ConfigurationArea, ConfigurationOwner } from '@/common/records/desktop-configuration';
import { messageOf } from '@/common/text/error-message.pure';
import { readConfiguration } from '@/src/actions/desktop-configuration';
import { NoProject } from '@/src/components/common/no-project';
import { Button, EmptyState, ErrorNote, Spinner, useFailure } from '@/src/components/kit';
import { SettingsPage } from '@/src/components/settings/settings-frame';
import { useDesktopRead } from '@/src/quarn-client/use-desktop-read';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/**
 * How long the word of success stands after a save, in milliseconds. After these two seconds the
 * phase goes back to idle, and a change made since then shows as not saved yet.
 */
const SAVED_MS = 2000;

export interface AreaProps {
  owner: ConfigurationOwner;
  view: ConfigurationView;
  /** After a change: what holds now. */
  onView: (view: ConfigurationView) => void;
}

/** One of the pages on how agents may use this computer in the open project. */
export function ConfigurationPage({
  title,
  description,
  area,
  children,
}: {
  title: string;
  description: string;
  area: ConfigurationArea;
  children: (props: AreaProps) => ReactNode;
}) {
  // The hooks stand above the early returns, because React needs the same hooks in the same order
  // on each render. That is why the configuration is asked for here even while the project may
  // still be missing: useConfiguration then passes null instead of a key.
  const available = useQuarnAvailable();
  const userId = useBrimletUserStore(({ id }) => id);
  const { id: projectId, name } = useProjectStore();
  const read = useConfiguration({ userId, projectId });
  const view = read.data;

  // This comes before the question of the project. Outside the desktop app, choosing one would not
  // help.
  if (!available) {
    return (
      <EmptyState title="Only in the desktop app">This page is about the computer you work on.</EmptyState>
    );
  }
  if (!projectId) {
    return <NoProject>These settings hold for one project. Choose it first.</NoProject>;
  }
  // A view that is there wins over an error, so the form stays on screen with its fields when a
  // later read fails. The key made of user and project mounts the form anew when either changes,
  // so its phase, its error and its timer do not carry over to the next project. What a save
  // answers comes back through onView and takes the place of the read data.
  return (
    <SettingsPage title={title} description={`${description} This holds for ${name || 'this project'}.`}>
      {view ? (
        <div className="space-y-8" key={`${userId} ${projectId}`}>
          {view.saved.includes(area) ? null : (
            <p className="rounded-lg bg-muted px-4 py-3 text-muted-foreground">
              Nothing is saved for this project yet. What stands here holds once you save it.
            </p>
          )}
          {children({ owner: { userId, projectId }, view, onView: (now) => read.change(() => now) })}
          <p className="text-muted-foreground text-xs">
            This binds agents in the cloud, and the tools that Brimlet gives to the coding agents on this
            computer. What a coding agent brings along, such as its own terminal, follows its own settings.
          </p>
        </div>
      ) : read.error ? (
        <ErrorNote reason="Failed to load configuration" onRetry={read.reload} />
      ) : (
        <Spinner label="Loading..." />
      )}
    </SettingsPage>
  );
}

/** What holds for agents in one project of this owner. */
export const useConfiguration = ({ userId, projectId }: ConfigurationOwner) =>
  useDesktopRead(
    userId && projectId ? `configuration/${userId}/${projectId}` : null,
    () => readConfiguration({ userId, projectId }),
    { about: { kind: 'configuration' } },
  );

/** What was changed and not saved waits under this name. */
export const keptAs = (area: ConfigurationArea, { userId, projectId }: ConfigurationOwner) =>
  `configuration ${area} ${userId} ${projectId}`;

/** Saves a page's record, and tells how that went. */
export function useSettingsSaving(area: string) {
  // A save goes from idle to saving to saved, and the timer below leads back to idle. After a
  // refusal or a failure it goes straight from saving to idle, so the bar can say again that
  // something is not saved.
  const [phase, setPhase] = useState<'idle' | 'saving' | 'saved'>('idle');
  const [error, setError] = useFailure('Configuration');
  // The cleanup runs as soon as the phase changes or the form goes away. Without it, a second save
  // begun one second after the first would be set to idle by the old timer while it is still
  // running.
  useEffect(() => {
    if (phase !== 'saved') return;
    const timer = setTimeout(() => setPhase('idle'), SAVED_MS);
    return () => clearTimeout(timer);
  }, [phase]);
  /** The work may answer why it saved nothing. */
  const save = async (work: () => Promise<unknown>) => {
    setPhase('saving');
    setError(null);
    try {
      const answer = await work();
      // A text is the reason why nothing was saved, and any other answer counts as success. So
      // work must not return a string for another purpose.
      const refusal = typeof answer === 'string' ? answer : null;
      setError(refusal);
      setPhase(refusal ? 'idle' : 'saved');
    } catch (failure) {
      // Whatever work throws ends here. The promise of save does not reject for it, and the forms
      // can hand save to a button without catching anything themselves.
      console.error(`Failed to save ${area} config:`, failure);
      setError(`Failed to save configuration. ${messageOf(failure)}`);
      setPhase('idle');
    }
  };
  return { phase, error, setError, save };
}

export function SettingsSaveBar({
  saving: { phase, error },
  changed,
  onSave,
}: {
  saving: Pick<ReturnType<typeof useSettingsSaving>, 'phase' | 'error'>;
  changed: boolean;
  onSave: () => void;
}) {
  // The button is locked during a save, but not when nothing was changed: with nothing stored yet,
  // pressing it is how the values on the page come to hold. The note on unsaved changes waits for
  // idle, so it does not stand beside the word of success.
  return (
    <div className="flex items-center gap-3">
      <Button disabled={phase === 'saving'} onClick={onSave}>
        {phase === 'saving' ? 'Saving...' : 'Save'}
      </Button>
      {phase === 'saved' ? (
        <span role="status" className="text-success">
          Configuration saved
        </span>
      ) : changed && phase === 'idle' ? (
        <span className="shrink-0 text-muted-foreground">Not saved yet</span>
      ) : null}
      {error ? <ErrorNote reason={error} /> : null}
    </div>
  );
}

/** What an emptied or impossible number field stands for. */
export const typedNumberOr = (text: string, standard: number): number => {
  // An empty text becomes 0 and letters become NaN, so both give the standard, as do negative
  // numbers and infinity. With a standard of 120, "" gives 120, "-5" gives 120 and "90" gives 90.
  // Fractions pass as they are.
  const number = Number(text);
  return Number.isFinite(number) && number > 0 ? number : standard;
};
