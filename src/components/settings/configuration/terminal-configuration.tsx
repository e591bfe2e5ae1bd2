'use client';

import { Plus, X } from 'lucide-react';
import {
  addBlockedCommand,
  checkShell,
  removeBlockedCommand,
  saveTerminalConfig,
} from '@/src/actions/desktop-configuration';
import { withoutSent } from '@/src/components/common/drafts';
import { useKeptChanges } from '@/src/components/common/use-changes';
import { useUnsavedEdits } from '@/src/components/common/use-entered';
import { Button, Form, IconButton, Input, Mono, OptionalNumberInput, Switch } from '@/src/components/kit';
import { SettingsGroup, SettingsRow } from '@/src/components/settings/settings-frame';
import { useSecurityPolicy } from '@/src/quarn-client/use-desktop-read';
import {
  type AreaProps,
  ConfigurationPage,
  keptAs,
  SettingsSaveBar,
  typedNumberOr,
  useSettingsSaving,
} from './configuration-page';

/**
 * The page takes care of a missing app, a missing project and the loading, so the form below
 * starts with a view in hand.
 */
export function TerminalConfigurationPage() {
  return (
    <ConfigurationPage
      title="Terminal"
      description="How agents run commands on this computer, and which they may not."
      area="terminal"
    >
      {(props) => <TerminalForm {...props} />}
    </ConfigurationPage>
  );
}

/**
 * Two kinds of change meet in this form. Shell, safety and access are collected and wait for Save,
 * while blocking a command or allowing it again is sent at once.
 */
function TerminalForm({ owner, view, onView }: AreaProps) {
  const { terminal } = view;
  // The two numbers are held as text so their fields can be emptied, and the access mode is
  // reduced to one yes or no for its switch. The blocked commands are left out, because they don't
  // wait for Save.
  const { shown, set, forget, edits } = useKeptChanges(keptAs('terminal', owner), {
    shell: {
      ...terminal.shell,
      commandTimeoutSeconds: String(terminal.shell.commandTimeoutSeconds),
      maxConcurrentCommands: String(terminal.shell.maxConcurrentCommands),
    },
    safety: terminal.safety,
    allowlist: terminal.commandAccessControl.mode === 'allowlist',
  });
  const { shell, safety, allowlist } = shown;
  // Here set replaces the whole group, so the fields that didn't change are carried over from what
  // is shown. The same goes for the safety group.
  const setShell = (fields: Partial<typeof shell>) => set({ shell: { ...shell, ...fields } });
  const setSafety = (fields: Partial<typeof safety>) => set({ safety: { ...safety, ...fields } });
  // Read from the view and not from the changes, so the list shows what is stored.
  const blocked = terminal.commandAccessControl.blockedCommands;
  const [typed, setTyped] = useUnsavedEdits('typed', `${keptAs('terminal', owner)} command`, '');
  const command = typed.trim();
  // Spaces around the command don't count, but otherwise the text must be the same to be a
  // duplicate. With "git push" blocked, "git push " is nothing new, while "git push origin" is.
  const isToBlock = command !== '' && !blocked.some((entry) => entry.command === command);
  // With any entry in the policy of this computer, nothing else runs in any project.
  const allowedCount = useSecurityPolicy().data?.allowedCommands.length ?? 0;
  // Its error line is shared: blocking and allowing a command report their failures there as well.
  const saving = useSettingsSaving('terminal');

  // Shared by the Block button and Save. An empty or already blocked command ends it without a
  // request, so save can call it without asking first. Errors go on to the caller.
  const block = async () => {
    if (!isToBlock) return;
    onView(await addBlockedCommand({ ...owner, command }));
    // Takes the text as typed, with its spaces, while the action got the trimmed command. It comes
    // after the answer, so a failure leaves the command in the field.
    setTyped(withoutSent(typed));
  };
  const save = () =>
    saving.save(async () => {
      // The fields after the spread replace their raw versions, so their order matters. An empty
      // time limit is saved as 120 and an empty number of commands as 3, the same values that the
      // placeholders show. The switch becomes a mode again, and the blocked commands go along as
      // they are stored.
      const payload = {
        shell: {
          ...shell,
          defaultShell: shell.defaultShell.trim(),
          workingDirectory: shell.workingDirectory.trim(),
          commandTimeoutSeconds: typedNumberOr(shell.commandTimeoutSeconds, 120),
          maxConcurrentCommands: typedNumberOr(shell.maxConcurrentCommands, 3),
        },
        commandAccessControl: {
          mode: allowlist ? ('allowlist' as const) : ('blocklist' as const),
          blockedCommands: blocked,
        },
        safety,
      };
      // The check gets the trimmed values that would be saved, so it speaks about the same shell
      // and folder as the save does.
      const missing = await checkShell(payload.shell);
      // An answer here is the reason for refusing and is shown in the save bar. Nothing is sent
      // and the changes stay.
      if (missing) return missing;
      onView(await saveTerminalConfig({ ...owner, payload }));
      // First the saved changes are dropped, then the command still in the field is blocked. It
      // can't go earlier: the payload carries the list from before, without this command.
      forget();
      // Whoever saves the page means what stands in its fields, too.
      await block();
      // No text means no refusal, so the save is reported as done.
      return undefined;
    });

  // Works without saving the rest of the page. It clears an older error first, so a message that
  // stands afterwards belongs to this attempt.
  const add = async () => {
    saving.setError(null);
    try {
      await block();
    } catch (error) {
      console.error('Failed to add blocked command:', error);
      saving.setError('Failed to add blocked command. Save your config first.');
    }
  };
  // Takes effect without Save and goes by the id of the entry, not its text. The row leaves the
  // list when the answer arrives as the new view.
  const remove = async (commandId: string) => {
    saving.setError(null);
    try {
      onView(await removeBlockedCommand({ ...owner, commandId }));
    } catch (error) {
      // It still holds, so it stays in the list.
      console.error('Failed to remove blocked command:', error);
      saving.setError('Failed to remove blocked command. Try again.');
    }
  };

  // This is called as a function and not used as a component. A component defined inside the form
  // would be a new type on each render, and React would mount the input again and lose the focus
  // while typing. The key is both the field in shell and the id that the label of the row points
  // to.
  const text = (key: 'defaultShell' | 'workingDirectory', placeholder: string) => (
    <Input
      id={key}
      className="w-64 font-mono text-xs"
      placeholder={placeholder}
      value={shell[key]}
      onChange={({ target }) => setShell({ [key]: target.value })}
    />
  );
  // An empty text or 0 becomes undefined, so the placeholder shows instead of a number. Clearing
  // the field stores an empty text, and the standard takes its place when the page is saved.
  const number = (key: 'commandTimeoutSeconds' | 'maxConcurrentCommands', placeholder: string) => (
    <OptionalNumberInput
      id={key}
      min={1}
      step={1}
      className="w-24"
      placeholder={placeholder}
      value={Number(shell[key]) || undefined}
      onChange={(next) => setShell({ [key]: String(next ?? '') })}
    />
  );

  // Entries in the bridge's list turn the switch on and lock it, but leave the project's own
  // choice alone: with two entries there and allowlist off, the switch shows on and Save still
  // sends blocklist. Until the policy has arrived the count is 0. The save bar takes a command
  // that can still be blocked as a change, since Save sends it too.
  return (
    <>
      <SettingsGroup title="Blocked commands">
        <Form onSubmit={add} className="flex items-center gap-2 px-4 py-3">
          <Input
            aria-label="Command to block"
            className="font-mono text-xs"
            placeholder="git push"
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
          <Button type="submit" size="sm" variant="outline" disabled={!command}>
            <Plus aria-hidden="true" />
            Block
          </Button>
        </Form>
        {blocked.length > 0 ? (
          <ul aria-label="Blocked commands" className="divide-y">
            {blocked.map((entry) => (
              <li key={entry.id} className="flex items-center gap-3 py-1.5 pr-2 pl-4">
                <Mono className="min-w-0 flex-1 truncate">{entry.command}</Mono>
                <IconButton
                  size="md"
                  label={`Allow ${entry.command} again`}
                  onClick={() => void remove(entry.id)}
                >
                  <X aria-hidden="true" className="size-4" />
                </IconButton>
              </li>
            ))}
          </ul>
        ) : null}
        <p className="px-4 py-2.5 text-muted-foreground text-xs">
          A command that contains one of these is refused at once, also inside a script. What the bridge
          blocks is blocked here too.
        </p>
      </SettingsGroup>
      <SettingsGroup title="Access">
        <SettingsRow
          label="Only listed commands"
          htmlFor="allowlist"
          hint={
            allowedCount > 0
              ? `The bridge’s list of allowed commands has ${allowedCount === 1 ? 'one entry' : `${allowedCount} entries`}, and holds in every project`
              : 'Refuses all that isn’t on the bridge’s list of allowed commands. That list is empty now'
          }
        >
          <Switch
            id="allowlist"
            checked={allowlist || allowedCount > 0}
            disabled={allowedCount > 0}
            onCheckedChange={(on) => set({ allowlist: on })}
          />
        </SettingsRow>
        <SettingsRow label="Allow sudo" hint="Commands with the rights of the administrator" htmlFor="sudo">
          <Switch
            id="sudo"
            checked={safety.allowSudo}
            onCheckedChange={(allowSudo) => setSafety({ allowSudo })}
          />
        </SettingsRow>
        <SettingsRow
          label="Allow other ways to more rights"
          hint="Such as su, doas, pkexec, runas, and the system’s own question for a password"
          htmlFor="elevated"
        >
          <Switch
            id="elevated"
            checked={safety.allowElevatedPrivileges}
            onCheckedChange={(allowElevatedPrivileges) => setSafety({ allowElevatedPrivileges })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="Shell">
        <SettingsRow label="Shell" hint="On macOS and Linux" htmlFor="defaultShell">
          {text('defaultShell', 'The one you log in with')}
        </SettingsRow>
        <SettingsRow label="Folder" hint="Where a command runs that names none" htmlFor="workingDirectory">
          {text('workingDirectory', '~')}
        </SettingsRow>
        <SettingsRow
          label="Time limit in seconds"
          hint="For commands that ask for no time of their own"
          htmlFor="commandTimeoutSeconds"
        >
          {number('commandTimeoutSeconds', '120')}
        </SettingsRow>
        <SettingsRow label="Commands at once" htmlFor="maxConcurrentCommands">
          {number('maxConcurrentCommands', '3')}
        </SettingsRow>
        <SettingsRow
          label="Pass on environment variables"
          hint="Off, a command gets only what every program needs, and what your shell sets itself"
          htmlFor="inherit"
        >
          <Switch
            id="inherit"
            checked={shell.inheritSystemEnvironment}
            onCheckedChange={(inheritSystemEnvironment) => setShell({ inheritSystemEnvironment })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsSaveBar saving={saving} changed={edits !== null || isToBlock} onSave={save} />
    </>
  );
}
