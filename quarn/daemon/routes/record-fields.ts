import { anyText } from '@/common/daemon/json.pure';
import { Refusal } from '@/quarn/daemon/server/respond';

/** What the routes of a project's records take from a request. What has the wrong type counts as not sent. */
type Fields = Record<string, unknown>;

/** Null clears the field. */
export const clearableField = (value: unknown) => (value === null ? null : anyText(value));
export const textsField = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : undefined;

/** What a record says it is about. */
export const aboutFields = (fields: Fields) => ({
  labels: textsField(fields.labels),
  webAppId: clearableField(fields.webAppId),
  infraRefs: textsField(fields.infraRefs),
});

export function listFilters(query: URLSearchParams) {
  const word = (name: string) => query.get(name) ?? undefined;
  return {
    q: word('q'),
    label: word('label'),
    webAppId: word('webAppId'),
    infra: word('infra'),
    limit: wholeNumber(query.get('limit')),
    offset: wholeNumber(query.get('offset')),
  };
}

function wholeNumber(text: string | null): number | undefined {
  const number = Number.parseInt(text ?? '', 10);
  return Number.isNaN(number) ? undefined : number;
}

/** For a record that isn't there, and for one of another project, which must not show through this one's path. */
export const noRecord = (what: string, id: string) => new Refusal(`No ${what} with id "${id}".`, 404);
