'use client';

import { Download, Eye, EyeOff, KeyRound, Plus, ShieldCheck, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { type AppVariable, AppVariableValue } from '@/common/records/app-variable';
import { plural } from '@/common/text/title-case.pure';
import { useIsAsked } from '@/src/components/approvals/approval-center';
import { useUnsavedEdits } from '@/src/components/common/use-entered';
import {
  Button,
  Card,
  Chip,
  CopyButton,
  cn,
  ErrorNote,
  Form,
  IconButton,
  Input,
  Mono,
  PanelCaption,
  Spinner,
  Switch,
  useBusyWith,
  ValueInput,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { type EnvVariable, envEntries, revealedVariable } from './app-env.pure';
import { NoticeLine, refusalNotice, useNotice, WAITING } from './notice-line';

const HIDDEN = '••••••••';
const NEW: EnvVariable = {
  key: '',
  value: '',
  previewValue: '',
  hasPreviewOverride: false,
  isSecret: true,
  description: '',
};

/** The keys and settings with which a published app runs. A value shows only once its owner has allowed it. */
export function AppEnvPanel({ projectId, webAppId }: { projectId: string; webAppId: string }) {
  const names = { projectId, appId: webAppId };
  const path = to('/projects/:projectId/web-apps/:appId/envs', names);
  const pathOf = (key: string) => to('/projects/:projectId/web-apps/:appId/envs/:key', { ...names, key });
  const call = useQuarnAction();
  const { data, error, loading, reload } = useQuarnFetch(path);
  const local = useQuarnFetch('/app-env', { query: { webAppId } });
  /** In the clear, only while somebody looks at them. */
  const [revealed, setRevealed] = useState<Record<string, EnvVariable>>({});
  const [edits, setEdits] = useUnsavedEdits<Record<string, EnvVariable>>('keys', `variables ${webAppId}`, {});
  const [entered, setEntered] = useUnsavedEdits<EnvVariable | null>('keys', `new variable ${webAppId}`, null);
  const [isAdding, setAdding] = useState(false);
  const added = entered ?? (isAdding ? NEW : null);
  const [busy, during] = useBusyWith();
  const [notice, setNotice] = useNotice('Environment variables');
  const isAsked = useIsAsked(projectId, 'env.');

  /** One request at a time; what came of it is said in the head, which is in view wherever one is in the list. */
  const ask = async <T,>(key: string, request: Promise<ApiFetchResult<T>>) => {
    setNotice(null);
    const reply = await during(key, request);
    if (!reply.ok) {
      const awaiting = 'It wasn’t approved, so nothing has changed.';
      setNotice(refusalNotice(reply, awaiting, 'That didn’t work. Try again.'));
    }
    return reply;
  };
  const hide = (key: string) => {
    const without = ({ [key]: _, ...others }: Record<string, EnvVariable>) => others;
    setRevealed(without);
    setEdits(without);
  };
  const reveal = async (summary: AppVariable) => {
    const { key } = summary;
    if (edits[key] ?? revealed[key]) return hide(key);
    const reply = await ask(key, call({ path: pathOf(key), reads: AppVariableValue }));
    if (reply.ok) {
      const variable = revealedVariable(summary, reply.data);
      setRevealed((known) => ({ ...known, [key]: variable }));
    }
  };
  const write = async (variables: EnvVariable[], done: string): Promise<boolean> => {
    const body = { envs: variables.flatMap(envEntries), is_redeploy_latest_version: true };
    const reply = await ask('', call({ path, method: 'POST', body }));
    if (!reply.ok) return false;
    setNotice({ tone: 'success', text: `${done} What is online starts again with it.` });
    reload();
    return true;
  };
  const changed = Object.values(edits);
  const save = async () => {
    if (!(await write(changed, `Saved ${plural(changed.length, 'variable')}.`))) return;
    // What was written meanwhile waits for the next time.
    setEdits((known) =>
      Object.fromEntries(Object.entries(known).filter(([, one]) => !changed.includes(one))),
    );
    setRevealed({});
  };
  const openForm = (open: boolean) => {
    setNotice(null);
    setAdding(open);
    setEntered(null);
  };
  const enter = (next: EnvVariable) => {
    setNotice(null);
    setAdding(true);
    setEntered(next.key || next.value || !next.isSecret ? next : null);
  };
  const add = async () => {
    const key = added?.key.trim();
    if (!added || !key || !added.value || busy !== null) return;
    if (data?.some((known) => known.key === key)) {
      return setNotice({ tone: 'error', text: `${key} is there already. Reveal its value to change it.` });
    }
    if (!(await write([{ ...added, key }], `Added ${key}.`))) return;
    setAdding(false);
    setEntered((now) => (now === added ? null : now));
  };
  /** The daemon copies them by itself, so that none has to be shown for it. */
  const takeOver = async () => {
    const request = call({ path: '/app-env/pull', method: 'POST', body: { webAppId, projectId } });
    const reply = await ask('here', request);
    if (!reply.ok) return;
    const { pulled, unread, restarted } = reply.data;
    const missing = unread > 0 ? ` (${unread} couldn’t be read)` : '';
    const text = `Synced ${plural(pulled, 'variable')} to this computer${missing}`;
    setNotice({ tone: 'success', text: restarted ? `${text}, and started your app again.` : `${text}.` });
    local.reload();
  };
  const remove = async (key: string) => {
    const reply = await ask(key, call({ path: pathOf(key), method: 'DELETE' }));
    if (!reply.ok) return;
    hide(key);
    setNotice({ tone: 'success', text: `${key} was deleted.` });
    reload();
  };

  return (
    <Card className="overflow-clip px-4 pb-4">
      {/* In view also for who changes the last of many variables, which don't show in the padding of what scrolls, either. */}
      <header className="sticky top-0 z-10 flex min-h-8 flex-wrap items-center justify-end gap-2 bg-surface pt-4 pb-1 before:absolute before:inset-x-0 before:bottom-full before:h-6 before:bg-surface after:pointer-events-none after:absolute after:inset-x-0 after:top-full after:h-3 after:bg-linear-to-b after:from-surface">
        <h3 className="mr-auto flex items-center gap-2 font-medium">
          <KeyRound aria-hidden="true" className="size-4 text-muted-foreground" />
          Online
        </h3>
        {changed.length > 0 ? (
          <Button size="sm" disabled={busy !== null} onClick={save} loading={busy === ''}>
            Save {plural(changed.length, 'change')}
          </Button>
        ) : null}
        {data?.length && local.data ? (
          <Button
            size="sm"
            variant="ghost"
            disabled={busy !== null}
            title="Runs your app here with these values, also in place of those set on this computer"
            onClick={takeOver}
            loading={busy === 'here'}
            icon={<Download aria-hidden="true" />}
          >
            Use here
          </Button>
        ) : null}
        <Button size="sm" variant="outline" disabled={added !== null} onClick={() => openForm(true)}>
          <Plus aria-hidden="true" />
          Add variable
        </Button>
        <NoticeLine notice={busy && isAsked ? WAITING : notice} className="mt-0 w-full" />
      </header>
      {added ? (
        <Form className="mt-3 flex flex-wrap gap-2 rounded-md border p-3" onSubmit={add}>
          <Input
            aria-label="Name"
            placeholder="NAME"
            autoFocus
            spellCheck={false}
            className="w-2/5 font-mono"
            value={added.key}
            onChange={(event) => enter({ ...added, key: event.target.value })}
          />
          <ValueInput
            aria-label="Value"
            placeholder="Value"
            masked={added.isSecret}
            className="w-auto min-w-0 flex-1 font-mono"
            value={added.value ?? ''}
            onChange={(event) => enter({ ...added, value: event.target.value })}
          />
          <div className="flex w-full items-center justify-end gap-2">
            <span className="mr-auto">
              <SecretSwitch checked={added.isSecret} onChange={(isSecret) => enter({ ...added, isSecret })} />
            </span>
            <Button size="sm" variant="ghost" onClick={() => openForm(false)}>
              Cancel
            </Button>
            <Button type="submit" size="sm" disabled={!added.key.trim() || !added.value || busy !== null}>
              Add
            </Button>
          </div>
        </Form>
      ) : null}
      {data?.length ? (
        // What gets the focus stops below the head.
        <ul className="mt-1 divide-y [&_:is(button,input,textarea)]:scroll-mt-24">
          {data.map((summary) => (
            <EnvVariableCard
              key={summary.key}
              summary={summary}
              revealed={edits[summary.key] ?? revealed[summary.key]}
              modified={summary.key in edits}
              busy={busy === summary.key}
              onReveal={() => reveal(summary)}
              onRemove={() => remove(summary.key)}
              onEdit={(variable) => setEdits((known) => ({ ...known, [variable.key]: variable }))}
            />
          ))}
        </ul>
      ) : loading ? (
        <Spinner className="mt-3" label="Reading the variables…" />
      ) : error ? (
        <ErrorNote
          className="mt-3"
          reason={error.message || 'The variables couldn’t be read.'}
          onRetry={reload}
        />
      ) : (
        <PanelCaption className="mt-2">No variables yet. Published apps read what you add here.</PanelCaption>
      )}
    </Card>
  );
}

function SecretSwitch({ checked, onChange }: { checked: boolean; onChange: (checked: boolean) => void }) {
  const id = useId();
  return (
    <span className="inline-flex items-center gap-2">
      <Switch id={id} checked={checked} onCheckedChange={onChange} />
      <label htmlFor={id} className="text-muted-foreground text-sm">
        Secret
      </label>
    </span>
  );
}

function EnvVariableCard({
  summary,
  revealed,
  modified,
  busy,
  onReveal,
  onRemove,
  onEdit,
}: {
  summary: AppVariable;
  /** As it stands, with what was changed here. */
  revealed?: EnvVariable;
  modified: boolean;
  busy: boolean;
  onReveal: () => void;
  onRemove: () => void;
  onEdit: (variable: EnvVariable) => void;
}) {
  const overrideId = useId();
  const { key, description, masked, previewMasked } = summary;
  const { isSecret, hasPreviewOverride } = revealed ?? summary;
  const Icon = isSecret ? ShieldCheck : KeyRound;
  const Reveal = revealed ? EyeOff : Eye;
  const toggle = revealed ? 'Hide value' : 'Reveal value';
  const field = (label: string, name: 'value' | 'previewValue', hidden: string) =>
    revealed ? (
      <div className="flex items-center gap-1">
        <ValueInput
          aria-label={`${label} value of ${key}`}
          className="font-mono"
          placeholder="No value"
          value={revealed[name] ?? ''}
          onChange={(event) => onEdit({ ...revealed, [name]: event.target.value })}
        />
        <CopyButton iconOnly text={revealed[name] ?? ''} />
      </div>
    ) : (
      <Mono className="text-muted-foreground">{hidden || HIDDEN}</Mono>
    );

  return (
    <li className="py-2.5">
      <div className="flex items-center gap-2">
        <Icon aria-hidden="true" className="size-4 shrink-0 text-faint" />
        <Mono className="min-w-0 truncate" title={key}>
          {key}
        </Mono>
        <Chip className="shrink-0">{isSecret ? 'Secret' : 'Plain'}</Chip>
        {modified ? (
          <Chip tone="attention" className="shrink-0">
            Modified
          </Chip>
        ) : null}
        <span className="flex-1" />
        <IconButton size="xs" title={toggle} label={`${toggle} of ${key}`} onClick={onReveal} loading={busy}>
          <Reveal aria-hidden="true" />
        </IconButton>
        <IconButton
          size="xs"
          disabled={busy}
          title="Delete variable"
          label={`Delete ${key}`}
          onClick={onRemove}
        >
          <Trash2 aria-hidden="true" />
        </IconButton>
      </div>
      <div className={cn('mt-1 pl-6', (revealed || hasPreviewOverride) && 'mt-2 space-y-2')}>
        <div>
          {hasPreviewOverride ? <p className="mb-1 text-faint text-xs">Production</p> : null}
          {field('Production', 'value', masked)}
        </div>
        {hasPreviewOverride ? (
          <div>
            <p className="mb-1 text-faint text-xs">Preview & development</p>
            {field('Preview', 'previewValue', previewMasked)}
          </div>
        ) : null}
        {revealed ? (
          <>
            <Input
              aria-label={`Description of ${key}`}
              placeholder="Description"
              value={revealed.description}
              onChange={(event) => onEdit({ ...revealed, description: event.target.value })}
            />
            <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
              <span className="inline-flex items-center gap-2">
                <Switch
                  id={overrideId}
                  checked={hasPreviewOverride}
                  onCheckedChange={(on) =>
                    onEdit({
                      ...revealed,
                      hasPreviewOverride: on,
                      value: on ? revealed.value : (revealed.value ?? revealed.previewValue),
                      previewValue: (on && revealed.previewValue) || revealed.value,
                    })
                  }
                />
                <label htmlFor={overrideId} className="text-muted-foreground text-sm">
                  <span className="block text-foreground">Preview override</span>
                  Use another value in preview and development.
                </label>
              </span>
              <SecretSwitch checked={isSecret} onChange={(next) => onEdit({ ...revealed, isSecret: next })} />
            </div>
          </>
        ) : (
          <p className="text-faint text-xs">{description || 'No description'}</p>
        )}
      </div>
    </li>
  );
}
