import type {
  ApiAuth,
  ApiCallRequest,
  ApiCatalogService,
  ApiEnvironment,
  ApiField,
  ApiFormEntry,
  ApiOperation,
  EnvCredential,
  SavedRequest,
} from '@/common/apps/api-calls';
import { credentialValue } from '@/common/apps/credential-text.pure';
import { parseJson } from '@/common/daemon/json.pure';
import { quotedFor } from '@/common/text/shell-quoting.pure';
import { contentTypeOf, credentialPlaceholder } from './api-call.pure';

/** One operation of a service as a person has filled it in. */
export interface OperationInput {
  operation: ApiOperation;
  /** By the names of the fields; of a file its path. */
  values: Readonly<Record<string, string>>;
  /** By scheme, what was typed. Where nothing was, `envKeys` may know the credential. */
  typed: Readonly<Record<string, string>>;
  /** By scheme, the variable of the app that holds it. */
  envKeys: Readonly<Record<string, { envKey: string }>>;
  json: string;
}

const JSON_TYPE = 'application/json';
const FORM = 'multipart/form-data';
const URL_ENCODED = 'application/x-www-form-urlencoded';

interface BuiltRequest {
  path: string;
  headers: Record<string, string>;
  /** Left to the daemon, which knows their values. */
  envCredentials: EnvCredential[];
}

/**
 * Sent or copied, a request has the credentials that were typed; shared, something that anybody may see stands in their place.
 * So it does in every copy for those in the app's settings, which no page knows.
 */
type Purpose = 'send' | 'copy' | 'share';

function buildRequest(input: OperationInput, purpose: Purpose): BuiltRequest {
  const { operation, values, typed, envKeys } = input;
  const filled = (location: ApiField['location']) =>
    operation.parameters.flatMap((field) => {
      const value = values[field.name];
      return field.location === location && value ? [[field.name, value] as const] : [];
    });
  let path = operation.path;
  for (const { name, location } of operation.parameters) {
    if (location === 'path') path = path.replace(`{${name}}`, () => encodeURIComponent(values[name] ?? ''));
  }
  const query = new URLSearchParams();
  for (const [name, value] of filled('query')) query.set(name, value);
  const headers = new Map(filled('header'));
  const cookies = new Map(filled('cookie'));
  const envCredentials: EnvCredential[] = [];

  for (const auth of operation.auth) {
    const { scheme, kind, location, name } = auth;
    const isStored = typed[scheme] === undefined && envKeys[scheme] !== undefined;
    if (purpose === 'send' && isStored) {
      envCredentials.push(named(auth));
      continue;
    }
    const value =
      purpose === 'share' || isStored
        ? credentialPlaceholder(kind, name)
        : credentialValue(kind, typed[scheme] ?? '');
    if (!value) continue;
    if (location === 'query') query.set(name, value);
    else if (location === 'cookie') cookies.set(name, value);
    else {
      for (const other of headers.keys())
        if (other.toLowerCase() === name.toLowerCase()) headers.delete(other);
      headers.set(name, value);
    }
  }
  if (cookies.size > 0) headers.set('Cookie', [...cookies].map((pair) => pair.join('=')).join('; '));
  return {
    path: query.size > 0 ? `${path}?${query}` : path,
    headers: Object.fromEntries(headers),
    envCredentials,
  };
}

const bodyFields = ({ operation, values }: OperationInput) =>
  (operation.requestBody?.fields ?? []).map((field) => ({ ...field, value: values[field.name] ?? '' }));

/** What the daemon is asked to send. */
export function callFor(input: OperationInput): Omit<ApiCallRequest, 'projectId' | 'environment'> {
  const request = { method: input.operation.method, ...buildRequest(input, 'send') };
  const contentType = input.operation.requestBody?.contentType;
  const withBody = (type: string, body: string) => ({
    ...request,
    headers: { ...request.headers, 'Content-Type': type },
    ...(body && { body }),
  });
  switch (contentType) {
    case JSON_TYPE:
      return withBody(JSON_TYPE, input.json);
    case URL_ENCODED:
      return withBody(
        URL_ENCODED,
        `${new URLSearchParams(bodyFields(input).map(({ name, value }) => [name, value]))}`,
      );
    case FORM: {
      const form = bodyFields(input).map(
        ({ name, file, value }): ApiFormEntry => (file ? { name, filePath: value } : { name, value }),
      );
      return { ...request, form };
    }
    default:
      return request;
  }
}

/**
 * A call as the team wrote it down, which holds no credentials: they are those of the operation that it calls. What is JSON
 * goes out as JSON, also where nobody has said so: many services read nothing else.
 */
export function savedCallFor(
  { method, path, headers, body }: SavedRequest,
  service?: Pick<ApiCatalogService, 'operations' | 'credentials'>,
) {
  const isUntyped = body !== null && !contentTypeOf(headers) && parseJson(body) !== undefined;
  const operation = service?.operations.find((one) => one.method === method && leadsTo(one.path, path));
  return {
    method,
    path,
    headers: isUntyped ? { 'Content-Type': JSON_TYPE, ...headers } : headers,
    ...(body !== null && { body }),
    envCredentials: (operation?.auth ?? []).filter(({ scheme }) => service?.credentials[scheme]).map(named),
  };
}

/** Whether a path is one of those that a description with places for parameters means. */
function leadsTo(template: string, path: string): boolean {
  const parts = path.split(/[?#]/, 1)[0]!.split('/');
  const wanted = template.split('/');
  return parts.length === wanted.length && wanted.every((part, i) => part.includes('{') || part === parts[i]);
}

/** What the daemon needs to know to fill a credential in. */
const named = ({ scheme, kind, location, name, envKey }: ApiAuth): EnvCredential => ({
  scheme,
  kind,
  location,
  name,
  envKey,
});

/** The same request for a shell. */
export function curlFor(input: OperationInput, base: string, purpose: Exclude<Purpose, 'send'>): string {
  const quoted = quotedFor.posix;
  const { path, headers } = buildRequest(input, purpose);
  const fields = bodyFields(input).filter(({ value }) => value);
  const contentType = input.operation.requestBody?.contentType;
  return [
    `curl --request ${input.operation.method} ${quoted(base.replace(/\/+$/, '') + path)}`,
    ...Object.entries(headers).map(([name, value]) => `  --header ${quoted(`${name}: ${value}`)}`),
    ...(contentType === JSON_TYPE && input.json.trim()
      ? [`  --header 'Content-Type: ${JSON_TYPE}'`, `  --data-raw ${quoted(input.json)}`]
      : []),
    ...(contentType === FORM
      ? fields.map(({ name, file, value }) =>
          file
            ? `  --form ${quoted(`${name}=@${value}`)}`
            : // Some signs would make it send a file of that name.
              `  --form${/^[@<]|;/.test(value) ? '-string' : ''} ${quoted(`${name}=${value}`)}`,
        )
      : []),
    ...(contentType === URL_ENCODED
      ? fields.map(({ name, value }) => `  --data-urlencode ${quoted(`${name}=${value}`)}`)
      : []),
  ].join(' \\\n');
}

const PLACE_NAME = { preview: 'Preview', production: 'Live' };

/** Where the value of a credential comes from. */
export function credentialNote(
  { envKey: declared }: Pick<ApiAuth, 'envKey'>,
  { envKey, isStored, environment }: { envKey?: string; isStored: boolean; environment: ApiEnvironment },
): string {
  if (!envKey) {
    const missing = declared ? `${declared} was not found` : 'Not found';
    return `${missing} in the app's .env. Paste the key.`;
  }
  if (!isStored) return `Replaces ${envKey} from the app's .env.`;
  return environment === 'local'
    ? `Prefilled from ${envKey} in the app's .env.`
    : `Prefilled from ${envKey} in the local .env. Replace it if ${PLACE_NAME[environment]} uses a different key.`;
}
