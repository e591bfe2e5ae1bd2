'use client';

import { Check, Clock, ExternalLink, Globe, RotateCw, Star, Trash2, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { type DnsRecord, Domain } from '@/common/records/domain';
import { listOf } from '@/common/records/schema';
import { readTime } from '@/common/text/relative-time.pure';
import { useIsAsked } from '@/src/components/approvals/approval-center';
import { withoutSent } from '@/src/components/common/drafts';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  Button,
  Chip,
  CopyButton,
  cn,
  ErrorNote,
  Form,
  Input,
  Mono,
  PanelCaption,
  Spinner,
  StatusPill,
  useBusyWith,
} from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { domainIn, hasWrongRecords, isGivenOut, isLiveDomain, writtenDomain } from './domains.pure';
import { NoticeLine, refusalNotice, useNotice, WAITING } from './notice-line';
import { PublishAddress } from './publish-address';

/** The names of an app: the one Brimlet gives it, and those its owner bought. */
export function DomainsPanel({ projectId, appId }: { projectId: string; appId: string }) {
  // One address serves both the reading of the list and the POST that adds to it. Actions on a
  // single domain build their own paths in `VERBS`.
  const path = to('/projects/:projectId/web-apps/:appId/domains', { projectId, appId });
  const call = useQuarnAction();
  const { data, error, loading, reload } = useQuarnFetch(path, { reads: listOf(Domain) });
  const [typed, setTyped] = useState('');
  // `running` names the one request under way, such as "add" or "check:cakes.example.com", and is
  // null when there is none. Buttons compare it with their own key to show the spinner, so the
  // keys must be spelled alike wherever they are made.
  const [running, during] = useBusyWith();
  const [notice, setNotice] = useNotice('Domains');
  // Matters only while something runs: the waiting notice then takes the place of `notice`, which
  // `act` has emptied by that time.
  const isAsked = useIsAsked(projectId, 'domain.');

  // The common course of adding, checking, removing and choosing the main domain. It takes a
  // promise, so the request is already on its way when this is called: a check that should prevent
  // it has to come before the call. It answers whether the request succeeded, which `add` needs in
  // order to clear the field.
  const act = async (key: string, request: Promise<ApiFetchResult>, done: string) => {
    // Without this the outcome of an earlier action would still stand there while the next one
    // runs.
    setNotice(null);
    const reply = await during(key, request);
    if (reply.ok) {
      setNotice({ tone: 'success', text: done });
      // Nothing is changed in the list by hand. Reading it again is what brings in a new card,
      // moves the main mark or lets a removed domain go.
      reload();
    } else {
      // The text asks for a repeat because nothing here sends the request a second time once it is
      // approved.
      const awaiting = 'Approval requested — approve it in the conversation, then repeat the action.';
      setNotice(refusalNotice(reply, awaiting, 'Domain action failed.'));
    }
    return reply.ok;
  };
  const add = async () => {
    const domain = domainIn(typed);
    if (!domain || running) return;
    // Has to come before `call`, which would already send the name. The comparison includes the
    // dot before the parent: where "vercel.app" is on the list, "cakes.vercel.app" is turned away
    // and "notvercel.app" is not.
    if (isGivenOut(domain)) {
      const text = 'Use Publish for Brimlet addresses. Add only a domain you own here.';
      return setNotice({ tone: 'error', text });
    }
    const done = `${domain} added. Configure the DNS records shown below.`;
    // The field is touched only after success, so a refused name stays there to be corrected.
    // `typed` is still the text of the moment of sending, even if the owner typed on during the
    // wait.
    if (await act('add', call({ path, method: 'POST', body: { domain } }), done))
      setTyped(withoutSent(typed));
  };
  // The key joins verb and stored name, just as `isRunning` in `DomainCard` does; change both
  // together. The route gets the stored name, while the message shows the written one. The answer
  // of `act` is dropped, as there is no field to clear.
  const onAction = (verb: DomainVerb, { domain }: Domain) => {
    const { send, done } = VERBS[verb];
    void act(`${verb}:${domain}`, send({ projectId, appId, domain }), done(writtenDomain({ domain })));
  };

  return (
    <div className="space-y-5">
      <PublishAddress projectId={projectId} appId={appId} />
      <section>
        <h3 className="flex items-center gap-1.5 font-medium">
          <Globe aria-hidden="true" className="size-4 text-muted-foreground" />
          Your own domain
        </h3>
        <Form className="mt-2 flex max-w-md gap-2" onSubmit={add}>
          <Input
            aria-label="Domain"
            placeholder="cakes.example.com"
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
          <Button
            type="submit"
            size="sm"
            variant="outline"
            disabled={!typed.trim() || running !== null}
            loading={running === 'add'}
          >
            Add
          </Button>
        </Form>
        <NoticeLine notice={running && isAsked ? WAITING : notice} />
        {data?.length ? (
          <ul className="mt-3 space-y-2">
            {data.map((domain) => (
              <DomainCard key={domain.id} domain={domain} running={running} onAction={onAction} />
            ))}
          </ul>
        ) : loading ? (
          <Spinner className="mt-3" label="Reading your domains…" />
        ) : error ? (
          <ErrorNote
            className="mt-3"
            reason={error.message || 'Your domains couldn’t be read.'}
            onRetry={reload}
          />
        ) : (
          <PanelCaption className="mt-2">
            Add a domain you own, and customers find the live app there.
          </PanelCaption>
        )}
      </section>
    </div>
  );
}

/**
 * These words are the keys of `VERBS` and also the first half of the key that tells which button
 * is busy.
 */
type DomainVerb = 'primary' | 'check' | 'remove';

/**
 * The fields are named like the placeholders of the routes below, so the object can be handed to
 * `to` as it is. `domain` is the stored form, not the one shown to people.
 */
interface DomainNames {
  projectId: string;
  appId: string;
  domain: string;
}

/**
 * Being a `Record` over `DomainVerb`, this fails to compile when a new verb has no entry. `send`
 * starts its request at once. The table stands below the panel that uses it, which works because
 * it is read only on a click, long after the module has been evaluated.
 */
const VERBS: Record<
  DomainVerb,
  { send: (names: DomainNames) => Promise<ApiFetchResult>; done: (name: string) => string }
> = {
  primary: {
    send: (names) =>
      askDaemon({
        path: to('/projects/:projectId/web-apps/:appId/domains/:domain/primary', names),
        method: 'POST',
      }),
    done: (name) => `${name} is now the main domain.`,
  },
  check: {
    send: (names) =>
      askDaemon({
        path: to('/projects/:projectId/web-apps/:appId/domains/:domain/check', names),
        method: 'POST',
      }),
    // Says only that the check went through, not how it turned out. The result appears in the
    // badge and the diagnosis after the list has been read again.
    done: (name) => `${name} was checked.`,
  },
  remove: {
    send: (names) =>
      askDaemon({
        path: to('/projects/:projectId/web-apps/:appId/domains/:domain', names),
        method: 'DELETE',
      }),
    done: (name) => `${name} was removed.`,
  },
};

function DomainStatusBadge({ domain }: { domain: Domain }) {
  // The order decides. A live domain stays "Live" even if its diagnosis still names wrong records.
  // One that isn't live needs attention when its status is "misconfigured" or its diagnosis has
  // the code "wrong_records" or "conflicts". Whatever remains is "Setting up", also when there is
  // no diagnosis yet.
  const [tone, Icon, label] = isLiveDomain(domain)
    ? (['success', Check, 'Live'] as const)
    : domain.status === 'misconfigured' || hasWrongRecords(domain)
      ? (['danger', TriangleAlert, 'Needs attention'] as const)
      : (['warning', Clock, 'Setting up'] as const);
  return <StatusPill tone={tone} icon={Icon} label={label} />;
}

function DomainCard({
  domain,
  running,
  onAction,
}: {
  domain: Domain;
  /** What is being done to which domain. */
  running: string | null;
  /**
   * Gets the whole record, as the panel takes the name from it for the route, the key and the
   * message.
   */
  onAction: (verb: DomainVerb, domain: Domain) => void;
}) {
  const { domain: name, diagnosis, is_primary: isMain, last_checked_at: checked } = domain;
  // Splits the card in two. A live domain can be opened and, unless it is the main one already,
  // made the main one. Any other can be checked, and shows below what its DNS still needs.
  const live = isLiveDomain(domain);
  // With no diagnosis, or one without steps, this is empty, and a single table lists the required
  // and the verification records instead. Steps are keyed by their title, so two of one domain
  // must not share it.
  const steps = diagnosis?.next_steps ?? [];
  // With `running` at "check:cakes.example.com" only the check button of that card spins.
  const isRunning = (verb: DomainVerb) => running === `${verb}:${name}`;
  // Any running request disables these buttons on every card, since the panel keeps track of one
  // at a time. "Open" doesn't take these props: it sends nothing and may be used meanwhile.
  const action = { size: 'xs', variant: 'ghost', disabled: running !== null } as const;
  return (
    <li className="rounded-lg border bg-surface p-3">
      <div className="flex flex-wrap items-center gap-2">
        <Mono className="truncate">{writtenDomain(domain)}</Mono>
        <DomainStatusBadge domain={domain} />
        {isMain ? <Chip>Main domain</Chip> : null}
        <span className="ml-auto flex gap-1">
          {live && !isMain ? (
            <Button
              {...action}
              onClick={() => onAction('primary', domain)}
              loading={isRunning('primary')}
              icon={<Star aria-hidden="true" />}
            >
              Set as main
            </Button>
          ) : null}
          {live ? (
            <Button size="xs" variant="ghost" onClick={() => openExternalUrl(`https://${name}`)}>
              <ExternalLink aria-hidden="true" />
              Open
            </Button>
          ) : (
            <Button
              {...action}
              onClick={() => onAction('check', domain)}
              loading={isRunning('check')}
              icon={<RotateCw aria-hidden="true" />}
            >
              Check now
            </Button>
          )}
          <Button
            {...action}
            onClick={() => onAction('remove', domain)}
            loading={isRunning('remove')}
            icon={<Trash2 aria-hidden="true" />}
          >
            Remove
          </Button>
        </span>
      </div>
      {live ? null : (
        <div className="mt-3 space-y-3">
          {diagnosis ? (
            <div
              className={cn(
                'rounded-md px-3 py-2 text-sm',
                hasWrongRecords(domain) ? 'bg-(--bm-danger-dot)/8' : 'bg-(--bm-warning-dot)/10',
              )}
            >
              <p className="font-medium">{diagnosis.title || 'DNS setup in progress'}</p>
              <p className="text-muted-foreground">{diagnosis.message}</p>
              {diagnosis.action ? <p className="mt-1">{diagnosis.action}</p> : null}
            </div>
          ) : null}
          {steps.map(({ title, detail, records, intent }, i) => (
            <div key={title}>
              <p className="font-medium">
                {i + 1}. {title}
              </p>
              {detail ? <p className="text-muted-foreground">{detail}</p> : null}
              <DnsRecordsTable records={records} intent={intent} />
            </div>
          ))}
          {steps.length === 0 ? (
            <DnsRecordsTable records={[...domain.required_records, ...domain.verification]} />
          ) : null}
          {checked ? (
            <PanelCaption>Last checked {new Date(readTime(checked)).toLocaleString()}</PanelCaption>
          ) : null}
        </div>
      )}
    </li>
  );
}

function DnsRecordsTable({ records, intent }: { records: readonly DnsRecord[]; intent?: string | null }) {
  // A step may consist of words alone; this spares it a table with nothing but headings.
  if (records.length === 0) return null;
  // Only "remove" turns the table into one of records to delete, with tinted rows and a bin in
  // place of the copy button. Null, a missing intent or any other word shows values to copy. Rows
  // are keyed by type, name and value together, because one name can carry several records of the
  // same type.
  const goes = intent === 'remove';
  return (
    <table className="mt-1.5 w-full table-fixed text-left text-xs">
      <thead className="text-faint">
        <tr>
          <th className="w-20 py-1 font-normal">Type</th>
          <th className="w-1/3 py-1 font-normal">Name</th>
          <th className="py-1 font-normal">{goes ? 'Remove value' : 'Value'}</th>
          <th className="w-8" />
        </tr>
      </thead>
      <tbody className="font-mono">
        {records.map(({ type, name, value }) => (
          <tr key={`${type} ${name} ${value}`} className={cn('border-t', goes && 'bg-(--bm-danger-dot)/8')}>
            <td className="truncate py-1">{type}</td>
            <td title={name} className="truncate py-1">
              {name}
            </td>
            <td title={value} className="truncate py-1">
              {value}
            </td>
            <td>
              {goes ? (
                <Trash2 aria-hidden="true" className="size-3.5 text-danger" />
              ) : (
                <CopyButton iconOnly text={value} label="Copy value" />
              )}
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
