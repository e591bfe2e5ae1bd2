/*
 * Turns raw records into the few words a card shows for an app without a page. analysisSummary
 * does so for the latest run of an analysis, serviceSummary for an API's entry in the catalog, and
 * both return the same AppSummary, so the display needn't know which it has. All of it is computed
 * from the arguments, with no reads and no state. A failed read is passed in as a flag, which
 * keeps "can't be read" apart from "nothing there yet".
 */
import type { ApiCatalogService } from '@/common/apps/api-calls';
import { statusBadge } from '@/common/apps/app-types.pure';
import type { AnalysisRunRecord } from '@/common/records/analysis';
import { plural, titleCase } from '@/common/text/title-case.pure';
import type { Status } from '@/src/components/kit';

/** What an app without a page tells of itself where others show how they look. */
export interface AppSummary {
  /**
   * The label is what people read, while the status chooses how the kit draws it.
   */
  state: { label: string; status: Status };
  description: string;
  /** What it can do or gives back. */
  chips: string[];
  /**
   * Empty when the read failed, so that no count or "not yet" is claimed for something unknown.
   */
  facts: string;
  /** Leads to more. */
  action: string;
}

/**
 * The named states are tried first, and ready matters only for a status that none of them matches,
 * a missing one included. For a service ready means that it has operations, and for an analysis it
 * is true.
 */
function appStatusWord(status: string | null | undefined, ready: boolean): AppSummary['state'] {
  if (status === 'live' || status === 'running') return { label: 'Live', status: 'success' };
  // Deployed, though not for customers yet, or where nobody opens it.
  if (status === 'previewed' || status === 'published')
    return { label: statusBadge(status).label, status: 'success' };
  if (status === 'building') return { label: 'Updating', status: 'waiting' };
  if (status === 'error') return { label: 'Needs attention', status: 'failed' };
  return ready ? { label: 'Ready to inspect', status: 'working' } : { label: 'Needs setup', status: 'idle' };
}

/**
 * The first text with more than blanks, trimmed, or undefined if there is none. With null, "  "
 * and " Sales " it gives "Sales", so blank descriptions don't hide the ones after them.
 */
const firstWords = (...texts: (string | null | undefined)[]) => texts.find((text) => text?.trim())?.trim();

const UNREAD: AppSummary['state'] = { label: 'Can’t be read now', status: 'idle' };

export function analysisSummary(latest: AnalysisRunRecord | undefined, failed = false): AppSummary {
  // Translates the state of a run into the words appStatusWord knows. A run in another state gives
  // undefined and reads "Ready to inspect". Without a run the result isn't used.
  const status = { completed: 'live', failed: 'error', running: 'running' }[latest?.status ?? 'running'];
  return {
    state: latest ? appStatusWord(status, true) : failed ? UNREAD : { label: 'Not run yet', status: 'idle' },
    description:
      firstWords(latest?.workflow.description) ??
      'Runs repeatable calculations over files and business data.',
    chips: latest ? [latest.workflowName] : [],
    facts: latest ? plural(latest.artifacts.length, 'output') : failed ? '' : 'No results yet',
    action: 'View results',
  };
}

/** Tags that every generated description has, whatever the service does. */
const GENERIC_TAGS = new Set(['api', 'default', 'general', 'health', 'misc', 'other', 'v1']);

/**
 * Compares without regard to case or outer blanks and keeps the first spelling and the order:
 * "Orders", " orders " and "Refunds" become "Orders" and "Refunds". Chips use their text as React
 * key, so repeats must not get through.
 */
const distinct = (words: readonly string[]) => {
  const seen = new Map<string, string>();
  for (const word of words.map((one) => one.trim())) {
    if (word && !seen.has(word.toLowerCase())) seen.set(word.toLowerCase(), word);
  }
  return [...seen.values()];
};
const useful = (tags: readonly string[]) =>
  distinct(tags).filter((tag) => !GENERIC_TAGS.has(tag.toLowerCase()));

/** avgOrderValue and total_revenue as people write them. */
const fieldWords = (name: string) =>
  titleCase(name.replace(/([a-z\d])([A-Z])/g, '$1 $2').replace(/[_-]+/g, ' '));

export function serviceSummary(
  service: ApiCatalogService | undefined,
  { status, failed }: { status: string | undefined; failed: boolean },
): AppSummary {
  const operations = service?.operations ?? [];
  // Either sign is enough. A service that counts as an analysis shows the names of its output
  // fields as chips, and others begin with their tags.
  const analyses = service?.framework === 'fastapi' || service?.appType === 'api-python';
  const outputs = analyses
    ? distinct(operations.flatMap(({ outputFields }) => outputFields.map(fieldWords)))
    : [];
  // The first list with something in it wins, and they are never mixed: output fields, the
  // service's tags, the tags of its operations, then their summaries. If all are empty this is
  // undefined, which also decides the description below.
  const chips = [
    outputs,
    useful((service?.tags ?? []).map(({ name }) => name)),
    useful(operations.flatMap(({ tags }) => tags)),
    distinct(operations.map(({ summary }) => summary)),
  ].find((words) => words.length > 0);
  // Shown only when there are no chips. A note of the service explains that better than the stock
  // sentence, but a failed read goes before both.
  const none = failed
    ? 'The service details could not be read.'
    : (firstWords(service?.note) ?? 'Capabilities will appear when its contract is ready.');
  const purpose = analyses
    ? 'Turns business data into reusable calculations and results.'
    : 'Provides shared business capabilities to the other apps in this project.';
  // The service's own description comes first, then the first operation that has one, and at last
  // the stock purpose.
  const told = firstWords(service?.description, ...operations.map(({ description }) => description));
  return {
    state: failed ? UNREAD : appStatusWord(status, operations.length > 0),
    description: chips ? (told ?? purpose) : none,
    chips: chips ?? [],
    facts: failed
      ? ''
      : operations.length > 0
        ? plural(operations.length, 'capability', 'capabilities')
        : 'No contract yet',
    action: 'API details',
  };
}
