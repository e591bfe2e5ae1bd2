'use client';

import { Eye, EyeOff, KeyRound, Plus, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { isEnvKey, wrongEnvKey } from '@/common/apps/env-lines.pure';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { isSecretSetting, withoutEdges } from '@/src/components/apps/app-env.pure';
import { LOOKS_AGAIN } from '@/src/components/apps/written-files';
import { useUnsavedEdits } from '@/src/components/common/use-entered';
import {
  Button,
  Card,
  ConfirmDialog,
  cn,
  ErrorNote,
  Form,
  IconButton,
  Input,
  Mono,
  PanelCaption,
  RefreshButton,
  Spinner,
  useBusy,
  ValueInput,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** The settings with which an app runs on this computer. They stay here: published apps have their own. */
export function LocalEnvPanel({ webAppId }: { webAppId: string }) {
  // Used for saving and deleting. Neither changes the list itself: it is read again after each
  // success.
  const call = useQuarnAction();
  const { data, error, loading, refreshing, reload } = useQuarnFetch(webAppId && '/app-env', {
    query: { webAppId },
    ...LOOKS_AGAIN,
  });
  // The name of the variable about to be deleted, or null while no dialog is open.
  const [removing, setRemoving] = useState<string | null>(null);

  /** Why it failed, or null. */
  const told = async (
    asked: Promise<ApiFetchResult<{ restarted: boolean }>>,
    done: string,
  ): Promise<string | null> => {
    // The list is read again only after a success, since a failure is taken to have changed
    // nothing. The returned reason lets each caller show it in its own place: NewVariable in a
    // toast, while a delete hands it to the dialog.
    const reply = await asked;
    if (!reply.ok) return reply.error.message || 'The setting couldn’t be saved. Try again.';
    toast.success(reply.data.restarted ? `${done} The app was started again.` : done);
    reload();
    return null;
  };
  // The endpoint takes a list, and this sends a list of one.
  const save = (key: string, value: string) =>
    told(
      call({ path: '/app-env', method: 'POST', body: { webAppId, vars: [{ key, value }] } }),
      `${key} was saved.`,
    );
  // The key goes in the query here, not in a body as when saving.
  const remove = (key: string) =>
    told(call({ path: '/app-env', method: 'DELETE', query: { webAppId, key } }), `${key} was deleted.`);

  // Data is checked first, so settings that were read stay on screen during a refresh. A missing
  // folder is told before other errors and without a retry, because opening the app is what brings
  // the code here.
  return (
    <Card className="p-4">
      <header className="flex items-center gap-2">
        <h3 className="mr-auto flex items-center gap-2 font-medium">
          <KeyRound aria-hidden="true" className="size-4 text-muted-foreground" />
          On this computer
        </h3>
        <RefreshButton refreshing={refreshing} onClick={reload} />
      </header>
      {data ? (
        <>
          <ul className="mt-1 divide-y">
            {data.vars.map(({ key, value, file }) => (
              <Variable key={key} name={key} value={value} file={file} onRemove={() => setRemoving(key)} />
            ))}
          </ul>
          <NewVariable webAppId={webAppId} onSave={save} />
          <PanelCaption className="mt-2">
            Kept in {data.file} in the app’s folder. That file is never published.
          </PanelCaption>
        </>
      ) : loading ? (
        <Spinner className="mt-3" label="Reading the settings…" />
      ) : error?.code === 'folder_unavailable' ? (
        <PanelCaption className="mt-3">
          The code of this app isn’t on this computer yet. Open the app to bring it here.
        </PanelCaption>
      ) : error ? (
        <ErrorNote className="mt-3" reason={error.message} onRetry={reload} />
      ) : null}
      {removing ? (
        <ConfirmDialog
          title={`Delete ${removing}?`}
          description="The app runs without it on this computer from then on."
          action="Delete"
          onConfirm={() => remove(removing)}
          onClose={() => setRemoving(null)}
        />
      ) : null}
    </Card>
  );
}

/**
 * One row of the list. It holds nothing but whether its value is shown: deleting is left to the
 * panel, which asks first.
 */
function Variable({
  name,
  value,
  file,
  onRemove,
}: {
  name: string;
  value: string;
  /**
   * Shown only in the tooltip of the name.
   */
  file: string;
  onRemove: () => void;
}) {
  // Judged once, when the row first appears. Rows are keyed by name, so a new value under the same
  // name keeps what was last chosen here.
  const [shown, setShown] = useState(!isSecretSetting(name, value));
  const Icon = shown ? EyeOff : Eye;
  // The hidden form has a fixed number of dots, so it doesn't give away the length of the value,
  // and it can't be selected, so nobody copies dots by mistake.
  return (
    <li className="flex items-start gap-2 py-2.5">
      <div className="min-w-0 flex-1">
        <Mono className="block truncate" title={`${name} — ${file}`}>
          {name}
        </Mono>
        <Mono
          className={cn(
            'mt-1 block text-muted-foreground',
            shown ? 'whitespace-pre-wrap break-all' : 'select-none',
          )}
        >
          {shown ? value : '••••••••'}
        </Mono>
      </div>
      <IconButton size="xs" label={`${shown ? 'Hide' : 'Show'} ${name}`} onClick={() => setShown(!shown)}>
        <Icon aria-hidden="true" />
      </IconButton>
      <IconButton size="xs" label={`Delete ${name}`} onClick={onRemove}>
        <Trash2 aria-hidden="true" />
      </IconButton>
    </li>
  );
}

/**
 * Kept just as typed. Trimming happens on the way to saving, so that a refused entry comes back
 * unchanged.
 */
interface Entered {
  key: string;
  value: string;
}

/**
 * The entries are a list whose first one is in the fields, with refused ones waiting behind it.
 * The list is kept under a name containing webAppId, so what is entered for one app doesn't turn
 * up at another.
 */
function NewVariable({
  webAppId,
  onSave,
}: {
  webAppId: string;
  /**
   * Resolves to the reason of a failure, or to null once the setting is saved.
   */
  onSave: (key: string, value: string) => Promise<string | null>;
}) {
  const nameField = useRef<HTMLInputElement>(null);
  /** What is in the fields, and behind it what was refused while that was being entered. */
  const [all, setAll] = useUnsavedEdits<Entered[]>('keys', `local variables ${webAppId}`, []);
  // With an empty list the fields are blank, and there is no need to store a blank entry.
  const [{ key, value } = { key: '', value: '' }, ...refused] = all;
  // Emptying both fields removes the entry instead of keeping a blank one, and the next refused
  // one moves up. With [A, B], clearing A leaves [B], and B is in the fields.
  const enter = (next: Entered) => setAll(next.key || next.value ? [next, ...refused] : refused);
  /** The app takes its time to start again. The next one can be entered meanwhile, so this one makes way at once. */
  const [saving, add] = useBusy(async () => {
    // The button is disabled without a name, but the form can be submitted by other means, so this
    // is checked again.
    const name = key.trim();
    if (!name) return;
    // Focus returns to the name either way: to correct it, or to enter the next variable.
    nameField.current?.focus();
    // A wrong name is refused before anything is cleared, so it stays in the fields to be
    // corrected.
    if (!isEnvKey(name)) return void toast.error(wrongEnvKey(name));
    // Has to come before the wait. Clearing afterwards would wipe what was entered in the
    // meantime.
    setAll(refused);
    const failure = await onSave(name, withoutEdges(value));
    if (!failure) return;
    toast.error(failure);
    // Needs the updater form, since `all` dates from before the wait. The failed entry goes to the
    // end: if C is being typed when A fails, the list becomes [C, A] and C isn't disturbed. If
    // nothing is being typed, A is back in the fields at once.
    setAll((now) => [...now, { key, value }]);
  });
  // The button shows the saving only while no new name is typed. From the first letter on it is an
  // ordinary button again. The value is masked by the same rule as in the list, which looks at
  // name and value together, so masking can change while typing.
  return (
    <Form className="mt-2 flex items-start gap-2" onSubmit={add}>
      <Input
        ref={nameField}
        aria-label="Name"
        placeholder="NAME"
        className="w-2/5 font-mono"
        spellCheck={false}
        value={key}
        onChange={(event) => enter({ key: event.target.value, value })}
      />
      <ValueInput
        aria-label="Value"
        placeholder="Value"
        masked={isSecretSetting(key, value)}
        className="flex-1 font-mono"
        value={value}
        onChange={(event) => enter({ key, value: event.target.value })}
      />
      <Button
        type="submit"
        size="sm"
        variant="outline"
        disabled={!key.trim()}
        loading={saving && !key.trim()}
        icon={<Plus aria-hidden="true" />}
      >
        Add
      </Button>
    </Form>
  );
}
