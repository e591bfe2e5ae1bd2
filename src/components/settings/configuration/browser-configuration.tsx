'use client';

import { Wand2 } from 'lucide-react';
import type { BrowserConfig, DetectedBrowser } from '@/common/records/desktop-configuration';
import { checkFolders, readBrowsers, saveBrowserConfig } from '@/src/actions/desktop-configuration';
import { useKeptChanges } from '@/src/components/common/use-changes';
import { Button, Input, Select, Switch } from '@/src/components/kit';
import { SettingsGroup, SettingsRow } from '@/src/components/settings/settings-frame';
import { useDesktopRead } from '@/src/quarn-client/use-desktop-read';
import {
  type AreaProps,
  ConfigurationPage,
  keptAs,
  SettingsSaveBar,
  useSettingsSaving,
} from './configuration-page';

/**
 * Edits which browser agents work in, for the owner that `ConfigurationPage` supplies. Edits are
 * laid over the saved configuration and kept until a save succeeds. On save, `missingOf` first
 * asks the computer whether the named paths exist, and a missing one stops the save with a
 * message. Use mine fills the same fields from a browser found here, which is still only an edit
 * until it is saved.
 */
const KINDS = [
  { value: 'chromium', label: 'Chrome and its relatives' },
  { value: 'firefox', label: 'Firefox' },
  { value: 'webkit', label: 'Safari (WebKit)' },
];

/**
 * Key, label, hint and placeholder. The key is at once the field of the configuration and the id
 * that joins label and input.
 */
const PATHS = [
  ['executablePath', 'Program', 'Empty: your default browser, if agents can use it', ''],
  ['userDataDirectory', 'Data folder', 'Agents begin with a copy of what you are signed in to there', ''],
  ['browserProfileDirectory', 'Profile', 'A folder in the data folder', 'Default'],
] as const;

export function BrowserConfigurationPage() {
  return (
    <ConfigurationPage
      title="Browser"
      description="The browser that agents work in, unless they need another."
      area="browser"
    >
      {(props) => <BrowserForm {...props} />}
    </ConfigurationPage>
  );
}

/** The fields that a found browser fills: the first Chrome, or else the first of all. */
function defaultsFrom(browsers: readonly DetectedBrowser[]): Partial<BrowserConfig> | null {
  // With Firefox before Chrome in the list, Chrome is taken; without a Chrome the first entry is,
  // and an empty list gives null.
  const found = browsers.find(({ type }) => type === 'chrome') ?? browsers[0];
  if (!found) return null;
  // Two types count as WebKit, `firefox` stands for itself, and all others are taken as
  // `chromium`.
  const webkit = found.type === 'safari' || found.type === 'webkit';
  // An unknown data folder becomes an empty string and isn't left out, so it overwrites a folder
  // typed earlier, which belonged to another program. The profile isn't among these fields and
  // keeps its value.
  return {
    browserType: found.type === 'firefox' ? 'firefox' : webkit ? 'webkit' : 'chromium',
    executablePath: found.executablePath,
    userDataDirectory: found.userDataDirectory || '',
  };
}

/** Those of the people who use the browser with this data folder. */
function useProfiles(folder: string | undefined) {
  // The folder is part of the name, so each folder has a read of its own. Without one the name is
  // null, and the `!` below relies on no read being started then.
  const read = useDesktopRead(
    folder ? `browser profiles ${folder}` : null,
    (desktop) => desktop.listBrowserProfiles(folder!),
    { about: null },
  );
  // Empty while loading and after a failure. The profiles are only suggestions for the input, so a
  // name can be typed without them.
  return read.data?.profiles ?? [];
}

/** With one of them missing no page would open for an agent, and the owner would never hear of it. */
async function missingOf(browser: BrowserConfig): Promise<string | null> {
  // Answers with the message for the owner, or null if nothing is missing. Empty fields are no
  // fault, because each has a default to fall back on.
  const {
    browserType,
    executablePath: program,
    userDataDirectory: folder,
    browserProfileDirectory,
  } = browser;
  // Of another kind of browser agents use nothing.
  if (browserType !== 'chromium') return null;
  // Needs both parts: `/mine` and `Ada` give `/mine/Ada`. A profile without a data folder comes
  // out empty and isn't checked.
  const profile = folder && browserProfileDirectory && `${folder}/${browserProfileDirectory}`;
  // Drops empty and undefined entries, since `[]` adds nothing in `flatMap`, and leaves an array
  // of plain strings.
  const named = [program, folder, profile].flatMap((path) => path || []);
  // The first missing one is reported. Program, folder and profile are asked for in that order, so
  // with the answers in the same order a missing folder is named before the profile inside it.
  const missing = (await checkFolders(named)).find(({ exists }) => !exists)?.path;
  if (missing === undefined) return null;
  // The message is chosen by comparing the path in the answer with the fields, so it must come
  // back exactly as it was sent. What is neither program nor folder can only be the profile.
  if (missing === program)
    return `There is no program “${missing}” on this computer. Name another, or leave the field empty for your default browser.`;
  return missing === folder
    ? `There is no folder “${missing}” on this computer. Name another, or leave the field empty: then agents begin signed out.`
    : `There is no profile “${browserProfileDirectory}” in the data folder. Name another, or leave the field empty for the one you used last.`;
}

/**
 * While a data folder is set, the switch for staying signed in shows off and is disabled, but
 * `persistSession` itself isn't touched, so the old choice is back once the folder is emptied. The
 * hint for the kind and the suggested profiles follow the unsaved edits too, not the saved view.
 */
function BrowserForm({ owner, view, onView }: AreaProps) {
  const {
    shown: browser,
    set: change,
    forget,
    edits,
  } = useKeptChanges<BrowserConfig>(keptAs('browser', owner), view.browser);
  const profiles = useProfiles(browser.userDataDirectory);
  const saving = useSettingsSaving('browser');

  // A string returned from the callback is shown as the reason why nothing was saved; undefined
  // means that it went well.
  const save = () =>
    saving.save(async () => {
      // The three paths are taken out so that they can be put back only when filled. Spreading an
      // empty string adds nothing, so an emptied field is absent from the payload and isn't sent
      // as `''`.
      const { executablePath, userDataDirectory, browserProfileDirectory, ...payload } = browser;
      // Must come before the save, as a path that isn't there would otherwise be stored.
      const missing = await missingOf(browser);
      if (missing) return missing;
      // The answer becomes the view before the edits are dropped. If the save throws, neither
      // happens, and the form still holds what was typed.
      onView(
        await saveBrowserConfig({
          ...owner,
          payload: {
            ...payload,
            ...(executablePath && { executablePath }),
            ...(userDataDirectory && { userDataDirectory }),
            ...(browserProfileDirectory && { browserProfileDirectory }),
          },
        }),
      );
      forget();
      return undefined;
    });
  // Changes the form alone; the owner still has to save. The old message is cleared only after the
  // browsers have been read, and an empty result then puts its own message there.
  const fill = async () => {
    try {
      const defaults = defaultsFrom((await readBrowsers()).browsers);
      // What was refused before may stand there no longer.
      saving.setError(null);
      if (defaults) change(defaults);
      else saving.setError('No browser was found that agents can use. Install Chrome, Edge or Brave.');
    } catch (error) {
      console.error('Failed to load defaults:', error);
    }
  };

  return (
    <>
      <SettingsGroup>
        <SettingsRow label="Your own browser" hint="Fills in its program and data folder">
          <Button size="sm" variant="outline" onClick={fill}>
            <Wand2 aria-hidden="true" />
            Use mine
          </Button>
        </SettingsRow>
        <SettingsRow
          label="Kind"
          htmlFor="kind"
          hint={
            browser.browserType === 'chromium'
              ? undefined
              : 'Agents can’t use this one. They take Chrome or a relative of it that is installed here'
          }
        >
          <Select
            id="kind"
            className="w-64"
            value={browser.browserType}
            onChange={(kind) => change({ browserType: kind as BrowserConfig['browserType'] })}
            options={KINDS}
          />
        </SettingsRow>
        {PATHS.map(([key, label, hint, placeholder]) => (
          <SettingsRow key={key} label={label} hint={hint} htmlFor={key}>
            <Input
              id={key}
              className="w-72 font-mono text-xs"
              placeholder={placeholder}
              value={browser[key] ?? ''}
              onChange={({ target }) => change({ [key]: target.value })}
              list={key === 'browserProfileDirectory' ? 'profiles' : undefined}
            />
          </SettingsRow>
        ))}
        <datalist id="profiles">
          {profiles.map(({ directory, name, email }) => (
            <option key={directory} value={directory}>
              {[name, email].filter(Boolean).join(', ')}
            </option>
          ))}
        </datalist>
        <SettingsRow
          label="Work out of sight"
          hint="No window opens while an agent browses"
          htmlFor="headless"
        >
          <Switch
            id="headless"
            checked={browser.headlessMode}
            onCheckedChange={(headlessMode) => change({ headlessMode })}
          />
        </SettingsRow>
        <SettingsRow
          label="Stay signed in"
          hint={
            browser.userDataDirectory
              ? 'Not with a data folder: it is copied afresh each time'
              : 'Sign-ins and cookies of agents last until the next time'
          }
          htmlFor="persist"
        >
          <Switch
            id="persist"
            checked={browser.persistSession && !browser.userDataDirectory}
            disabled={Boolean(browser.userDataDirectory)}
            onCheckedChange={(persistSession) => change({ persistSession })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsSaveBar saving={saving} changed={edits !== null} onSave={save} />
      <p className="text-muted-foreground text-xs">
        A browser that is open now stays as it is until agents close it.
      </p>
    </>
  );
}
