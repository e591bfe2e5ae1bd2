'use client';

import Link from 'next/link';
import { useEffect, useRef } from 'react';
import { toast } from 'sonner';
import type { ApprovalSurface, DeckConfig } from '@/common/channels/shell';
import { messageOf } from '@/common/text/error-message.pure';
import { updateUser } from '@/src/actions/account';
import { useReadAloud } from '@/src/components/common/terminal-view/use-read-aloud';
import { useUnsavedEdits } from '@/src/components/common/use-entered';
import { Button, Form, Input, SegmentedChoice, Switch, useBusy } from '@/src/components/kit';
import { buttonVariants } from '@/src/components/kit/button';
import { THEME_PREFERENCES, useThemePreference } from '@/src/components/kit/theme';
import { isFocusFree } from '@/src/components/kit/use-return-focus';
import { requestQuestionnaire } from '@/src/components/onboarding/first-run-questionnaire';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useDesktopRead } from '@/src/quarn-client/use-desktop-read';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { useBrimletUserStore } from '@/src/stores/user';
import { SettingsGroup, SettingsPage, SettingsRow } from './settings-frame';

/**
 * Puts together the general settings: account name, theme, and links to the pages about agents,
 * with further groups where the desktop app is available. Each group reads and saves its own
 * values, so a change in one doesn't pass through the page. Account keeps typed text apart from
 * the stored name until it is saved. Desktop shows a choice before it is stored, and relies on
 * `keep` to read the stored value again if saving fails.
 */
export function GeneralSettings() {
  const inApp = useQuarnAvailable();
  return (
    <SettingsPage title="General">
      <Account />
      <Appearance />
      {inApp ? <Accessibility /> : null}
      {inApp ? <Desktop /> : null}
      <SettingsGroup title="Agents">
        <SettingsRow label="Your agents" hint="The main agent, its backup and subagents, and their models">
          <Link href="/quarn/agents" className={buttonVariants({ size: 'sm', variant: 'outline' })}>
            Change agents
          </Link>
        </SettingsRow>
        <SettingsRow label="Agent tools" hint="What agents in the cloud may do on this computer">
          <Link href="/settings/agent-tools" className={buttonVariants({ size: 'sm', variant: 'outline' })}>
            Choose tools
          </Link>
        </SettingsRow>
        {inApp ? (
          <SettingsRow
            label="Agent activity"
            hint="What agents in the cloud did on this computer, and what they may do"
          >
            <Link href="/bridge?tab=activity" className={buttonVariants({ size: 'sm', variant: 'outline' })}>
              Open the log
            </Link>
          </SettingsRow>
        ) : null}
      </SettingsGroup>
    </SettingsPage>
  );
}

function Account() {
  const { full_name, email, updateUserStore } = useBrimletUserStore();
  // null means that nothing was typed, which differs from an emptied field, held as ''. The next
  // line depends on this: `??` lets '' through, so the field can be cleared while typing, and only
  // null falls back to the stored name.
  const [typed, setTyped] = useUnsavedEdits<string | null>('typed', 'account name', null);
  const name = typed ?? full_name ?? '';
  const field = useRef<HTMLInputElement>(null);
  // Compares trimmed text, so spaces alone never count as a change. With 'Studio' stored, 'Studio
  // ' gives false and 'Studio 2' gives true. A blank name gives false as well, which hides the
  // Save button.
  const changed = name.trim() !== '' && name.trim() !== (full_name ?? '');
  /** Nobody goes without a name: an emptied field shows again the one that holds. */
  const refill = () => {
    if (name.trim() === '') setTyped(null);
  };

  const [saving, save] = useBusy(async () => {
    // Enter can submit the form even when there is no Save button, so the check is made again
    // here. A blank field is refilled; other text without a real change is left as typed.
    if (!changed || saving) return refill();
    try {
      const user = await updateUser({ full_name: name.trim() });
      // The store gets the saved name before the typed text is dropped. The field then falls back
      // to the new name, and `changed` turns false, which removes the button.
      updateUserStore({ full_name: user.full_name });
      setTyped(null);
      toast.success('Name saved');
      // The button goes, as there is nothing left to save.
      if (isFocusFree()) field.current?.focus();
    } catch (error) {
      // The typed text is kept on failure, so the user can try again without entering it anew.
      toast.error(messageOf(error));
    }
  });

  // Typing back exactly what is stored sets `typed` to null, so no unsaved edit is left behind.
  // Leaving the field calls `refill`, which only acts on a blank one.
  return (
    <SettingsGroup title="Account">
      <SettingsRow label="Name" htmlFor="account-name">
        <Form className="contents" onSubmit={save}>
          {changed ? (
            <Button size="sm" type="submit" disabled={saving}>
              Save
            </Button>
          ) : null}
          <Input
            ref={field}
            id="account-name"
            className="w-60"
            maxLength={120}
            value={name}
            onChange={({ target }) => setTyped(target.value === full_name ? null : target.value)}
            onBlur={refill}
          />
        </Form>
      </SettingsRow>
      <SettingsRow label="Email">
        <span className="text-muted-foreground">{email}</span>
      </SettingsRow>
      <SettingsRow
        label="About your work"
        hint="What you told Brimlet about yourself and what you want to do"
      >
        <Link
          href="/home"
          onClick={requestQuestionnaire}
          className={buttonVariants({ size: 'sm', variant: 'outline' })}
        >
          Review answers
        </Link>
      </SettingsRow>
    </SettingsGroup>
  );
}

/**
 * The chosen theme, its setter and the hint all come from the same hook, so this group holds no
 * state. The icons are hidden from screen readers because each option already has a label.
 */
function Appearance() {
  const { preference, setPreference, hint } = useThemePreference();
  return (
    <SettingsGroup title="Appearance">
      <SettingsRow label="Theme" hint={hint}>
        <SegmentedChoice
          label="Theme"
          value={preference}
          onChange={setPreference}
          options={THEME_PREFERENCES.map(({ id, label, icon: Icon }) => ({
            value: id,
            label,
            icon: <Icon aria-hidden="true" />,
          }))}
        />
      </SettingsRow>
    </SettingsGroup>
  );
}

/**
 * The switch is controlled by the hook's value and passes the new one straight to its setter.
 * `htmlFor` and the switch's id have to match for the row's label to belong to it.
 */
function Accessibility() {
  const [readsAloud, choose] = useReadAloud();
  return (
    <SettingsGroup title="Accessibility">
      <SettingsRow
        label="Read terminals aloud"
        hint="Gives a screen reader what terminals print. On by itself where your system reports one."
        htmlFor="read-terminals"
      >
        <Switch id="read-terminals" checked={readsAloud} onCheckedChange={choose} />
      </SettingsRow>
    </SettingsGroup>
  );
}

/**
 * The values are what the desktop is sent, and the labels are only for display. Typing them as
 * ApprovalSurface lets the chosen value go to `changeSurface` without a conversion.
 */
const SURFACES: { value: ApprovalSurface; label: string }[] = [
  { value: 'hud', label: 'Floating window' },
  { value: 'in-app', label: 'In the app' },
];

/** A choice shows at once. One that can't be kept gives way to what holds. */
async function keep(saving: Promise<unknown> | undefined, readAgain: () => void): Promise<void> {
  // `saving` is undefined where there is no desktop API. Awaiting that succeeds at once, so
  // neither a message nor a new read follows.
  try {
    await saving;
  } catch (error) {
    toast.error(`This couldn’t be saved. ${messageOf(error)}`);
    // The page already shows the value that could not be saved. Reading again puts the stored one
    // in its place.
    readAgain();
  }
}

/** Settings that the desktop keeps, not the pages. */
function Desktop() {
  const {
    data: surface,
    change: showSurface,
    reload: readSurface,
  } = useDesktopRead<ApprovalSurface>('approval surface', (desktop) => desktop.getApprovalSurface(), {
    about: null,
  });
  const {
    data: deck,
    change: showDeck,
    reload: readDeck,
  } = useDesktopRead<DeckConfig>('deck settings', (desktop) => desktop.deckGetConfig(), { about: null });
  // What the subscription returns is handed to React as the effect's cleanup. `readSurface` is the
  // listener, so a change made elsewhere is read afresh rather than taken from the event.
  useEffect(() => desktopApi()?.onApprovalSurfaceChanged(readSurface), [readSurface]);

  const changeSurface = async (next: ApprovalSurface) => {
    // Changes only what is shown; the line below does the saving. Done the other way round, the
    // control would stay on the old choice until the desktop had answered.
    showSurface(() => next);
    await keep(desktopApi()?.setApprovalSurface(next), readSurface);
  };
  // Takes only the fields that change. For `{ enabled: false }`, the shown settings are merged
  // with it and keep their other fields, while the desktop is sent just that one field.
  const changeDeck = async (change: Partial<DeckConfig>) => {
    showDeck((known) => ({ ...known, ...change }));
    await keep(desktopApi()?.deckSetConfig(change), readDeck);
  };

  // Each row waits for its own read. Until a value is there the row is left out, so no control
  // shows a setting that is merely assumed.
  return (
    <SettingsGroup title="Questions and news from your team">
      {surface ? (
        <SettingsRow label="Approvals" hint="Where you are asked before something can’t be taken back">
          <SegmentedChoice label="Approvals" value={surface} onChange={changeSurface} options={SURFACES} />
        </SettingsRow>
      ) : null}
      {deck ? (
        <SettingsRow
          label="Quick Panel"
          hint="A floating window that tells you when your team needs you"
          htmlFor="deck-enabled"
        >
          <Switch
            id="deck-enabled"
            checked={deck.enabled}
            onCheckedChange={(enabled) => void changeDeck({ enabled })}
          />
        </SettingsRow>
      ) : null}
    </SettingsGroup>
  );
}
