'use client';

import type { CredentialStatus, Platform } from '@/common/apps/builds';
import { to } from '@/common/daemon/routes';
import { useEntered } from '@/src/components/common/use-entered';
import { Button, ErrorNote, Field, Form, PanelCaption, Select } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { KeyFilePicker, LabelledField } from './publish-rows';
import { useAppAction } from './use-mobile';

/**
 * Picks the platform's entry from the credentials of the app. The key is undefined both while they
 * are loading and when there is none; reload is handed out so that a caller can read them again
 * after a save.
 */
export function useStoreKey(appId: string, platform: Platform) {
  const { data, reload } = useQuarnFetch(to('/apps/:appId/mobile/credentials', { appId }));
  return { key: data?.credentials.find((entry) => entry.platform === platform), reload };
}

const TEAMS = [
  { value: 'INDIVIDUAL', label: 'An individual' },
  { value: 'COMPANY_OR_ORGANIZATION', label: 'A company or organization' },
  { value: 'IN_HOUSE', label: 'In-house (enterprise)' },
];

/**
 * What can be typed or picked in the form. Only the keys that were touched are kept as entered, so
 * the others go on following what the daemon knows.
 */
interface StoreKey {
  path: string;
  ascKeyId: string;
  ascIssuerId: string;
  appleTeamId: string;
  appleTeamType: string;
}

/** With what the store lets the owner in. Their key stays where it lies; only its place is noted. */
export function StoreKeyForm({
  appId,
  platform,
  known,
  onSaved,
}: {
  appId: string;
  platform: Platform;
  /**
   * Undefined until something is known for the platform; the fields then start empty.
   */
  known: CredentialStatus | undefined;
  onSaved: () => void;
}) {
  const { send, busy, error } = useAppAction();
  /** Whoever looks up the rest meanwhile finds it again. */
  const [entered, setEntered] = useEntered<Partial<StoreKey>>(`store key ${appId} ${platform}`, {});
  // What was entered lies over what is known: a known key ID "A" and an entered "B" give "B", and
  // a field that was emptied stays empty instead of falling back to "A". The known path counts
  // only while the file is there. If it was moved, path is null, and the button waits until the
  // key is chosen again.
  const { path, ...ids } = {
    path: known?.present ? known.path : null,
    ascKeyId: known?.ascKeyId ?? '',
    ascIssuerId: known?.ascIssuerId ?? '',
    appleTeamId: known?.appleTeamId ?? '',
    appleTeamType: known?.appleTeamType ?? '',
    ...entered,
  };
  const isApple = platform === 'ios';
  const save = async () => {
    // Sends all values, not just the changed ones. For Android the Apple fields go along too,
    // though the form doesn't show them.
    const answer = await send(
      'key',
      askDaemon({
        path: to('/apps/:appId/mobile/credentials', { appId }),
        method: 'PUT',
        body: { platform, path, ...ids },
      }),
    );
    // After a refusal the entries stay as they are and the error appears in the form, so nothing
    // has to be typed twice.
    if (!('data' in answer)) return;
    // Each edit makes a new object, so comparing by identity tells whether something was changed
    // while the save was under way. If so, the newer entries stay. If not, they are dropped, and
    // the form shows what is known.
    setEntered((now) => (now === entered ? {} : now));
    // Without a fresh look at the credentials, the emptied form would show the values from before
    // the save.
    onSaved();
  };
  // The name is limited to the keys of ids, which leaves out the path: that one comes from the
  // file picker and can be null.
  const field = (label: string, name: keyof typeof ids, hint: string) => (
    <LabelledField
      mono
      label={label}
      hint={hint}
      value={ids[name]}
      onChange={(text) => setEntered({ ...entered, [name]: text })}
    />
  );
  return (
    <Form className="space-y-3" onSubmit={save}>
      {known?.path && !known.present ? (
        <p className="text-sm text-warning">The key is no longer at {known.path}. Choose it again.</p>
      ) : null}
      <KeyFilePicker
        label={
          isApple
            ? 'Choose your App Store Connect key (.p8)'
            : 'Choose your Google service account key (.json)'
        }
        path={path}
        onPick={(picked) => setEntered((now) => ({ ...now, path: picked }))}
      />
      {isApple ? (
        <div className="grid gap-3 @lg:grid-cols-2">
          {field('Key ID', 'ascKeyId', 'On the page where you got the key.')}
          {field('Issuer ID', 'ascIssuerId', 'On the same page, above the keys.')}
          {field('Apple Team ID', 'appleTeamId', 'Ten letters and digits, under Membership details.')}
          <Field label="Your developer account belongs to">
            {(control) => (
              <Select
                {...control}
                value={ids.appleTeamType}
                onChange={(appleTeamType) => setEntered({ ...entered, appleTeamType })}
                options={TEAMS}
              />
            )}
          </Field>
        </div>
      ) : null}
      {error ? <ErrorNote reason={error} /> : null}
      <div className="flex items-center gap-3">
        <Button type="submit" size="sm" disabled={!path} loading={busy !== null}>
          Use this key
        </Button>
        <PanelCaption>It stays on this computer. Brimlet only notes where it lies.</PanelCaption>
      </div>
    </Form>
  );
}
