import type {
  ApiAuth,
  ApiField,
  ApiMethod,
  ApiOperation,
  ApiOverview,
  ApiRequestBody,
} from '@/common/apps/api-calls';
import { firstText, isRecord, recordOf } from '@/common/daemon/json.pure';

/**
 * What a service says of itself in its OpenAPI document, as far as pages show it. The document is somebody else's: what
 * isn't understood is left out, and every list has an end.
 */

const MOST = {
  schemes: 10,
  tags: 40,
  operationTags: 5,
  fields: 60,
  options: 30,
  members: 30,
  depth: 4,
  responses: 20,
  outputFields: 40,
};
/** Of one example. Schemas that hold one another many times over would fill the memory within a few levels. */
const MAX_EXAMPLE_VALUES = 1_000;
const METHODS: readonly Lowercase<ApiMethod>[] = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options'];
const FILE_FORMATS: readonly unknown[] = ['binary', 'base64'];

type Json = Record<string, unknown>;

const textOr = <T>(otherwise: T, ...values: unknown[]) => firstText(...values) ?? otherwise;
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export function overviewFromOpenApi(document: unknown): ApiOverview {
  const { info, tags } = recordOf(document);
  const { title, description } = recordOf(info);
  return {
    title: textOr(null, title),
    description: textOr(null, description),
    tags: listOf(tags)
      .flatMap((tag) => {
        const { name, description: about } = recordOf(tag);
        const known = firstText(name);
        return known ? [{ name: known, description: textOr(null, about) }] : [];
      })
      .slice(0, MOST.tags),
  };
}

export function operationsFromOpenApi(document: unknown): ApiOperation[] {
  const root = recordOf(document);
  return Object.entries(recordOf(root.paths)).flatMap(([path, item]) =>
    path.startsWith('/') && isRecord(item)
      ? METHODS.flatMap((method) => {
          const operation = item[method];
          return isRecord(operation) ? [operationFrom(root, path, method, item, operation)] : [];
        })
      : [],
  );
}

function operationFrom(root: Json, path: string, key: string, item: Json, operation: Json): ApiOperation {
  const method = key.toUpperCase();
  const content = recordOf(resolveRef(root, operation.requestBody)?.content);
  return {
    id: textOr(`${key}:${path}`, operation.operationId),
    method,
    path,
    summary: textOr(`${method} ${path}`, operation.summary, operation.operationId),
    description: textOr(null, operation.description),
    tags: listOf(operation.tags)
      .flatMap((tag) => firstText(tag) ?? [])
      .slice(0, MOST.operationTags),
    acceptsFile: Object.hasOwn(content, 'multipart/form-data'),
    parameters: [...parametersFrom(root, item.parameters), ...parametersFrom(root, operation.parameters)],
    requestBody: requestBodyFrom(root, operation.requestBody),
    responses: responsesFrom(root, operation.responses),
    outputFields: outputFieldsFrom(root, operation.responses),
    auth: authFrom(root, operation.security),
  };
}

/** What a value stands for: itself, or the part of the document that it refers to. Nothing for what leads nowhere. */
function resolveRef(root: Json, value: unknown): Json | null {
  const seen = new Set<string>();
  let current = value;
  while (isRecord(current)) {
    const ref = firstText(current.$ref);
    if (!ref) return current;
    if (!ref.startsWith('#/') || seen.has(ref)) return null;
    seen.add(ref);
    current = ref
      .slice(2)
      .split('/')
      .map((part) => part.replaceAll('~1', '/').replaceAll('~0', '~'))
      .reduce<unknown>((at, part) => (isRecord(at) && Object.hasOwn(at, part) ? at[part] : undefined), root);
  }
  return null;
}

/** What a value can be instead of another. "Nothing" is how services write what may be left out. */
const choicesIn = (root: Json, { anyOf, oneOf }: Json): unknown[] =>
  [...listOf(anyOf), ...listOf(oneOf)].filter((choice) => resolveRef(root, choice)?.type !== 'null');

/** A schema with all that it is made of. Of several to choose from, the first counts. */
function schemaIn(root: Json, value: unknown, passed = new Set<Json>()): Json | null {
  const own = resolveRef(root, value);
  if (!own || passed.has(own)) return own;
  passed.add(own);
  const parts = [...listOf(own.allOf), choicesIn(root, own)[0]]
    .map((part) => schemaIn(root, part, passed))
    .filter((part) => part !== null);
  if (parts.length === 0) return own;
  const all = [...parts, own];
  const properties = Object.assign({}, ...all.map((part) => recordOf(part.properties)));
  const isJoined = all.filter((part) => part.properties).length > 1;
  return {
    // An example of one part lacks what the others add.
    ...Object.assign(
      {},
      ...parts,
      isJoined && { example: undefined, examples: undefined, default: undefined },
      own,
    ),
    ...(Object.keys(properties).length > 0 && { properties }),
    required: all.flatMap(({ required }) => listOf(required)),
  };
}

function schemaType(schema: Json | null): string {
  const type = firstText(schema?.type, ...listOf(schema?.type).filter((one) => one !== 'null'));
  if (type || !schema) return type ?? 'string';
  return schema.properties ? 'object' : schema.items ? 'array' : 'string';
}

function scalar(value: unknown): string | null {
  if (value === null || value === undefined) return null;
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/** What is given as a value beside a schema, be it one or several by name. */
const valueBeside = (root: Json, { example, examples }: Json): unknown =>
  example ?? resolveRef(root, Object.values(recordOf(examples))[0])?.value;

/** What a schema itself gives as a value, the likeliest first. */
const valuesIn = ({ example, examples, default: usual, const: only, enum: allowed }: Json): unknown[] =>
  [example, ...listOf(examples), usual, only, ...listOf(allowed)].filter((value) => value !== undefined);

/** What can be sent of an object. The rest is decided by the service. */
const membersIn = (root: Json, schema: Json | null): [name: string, member: unknown][] =>
  Object.entries(recordOf(schema?.properties)).filter(
    ([, member]) => resolveRef(root, member)?.readOnly !== true,
  );

function exampleForSchema(
  root: Json,
  value: unknown,
  budget = { left: MAX_EXAMPLE_VALUES },
  depth = 0,
): unknown {
  const schema = budget.left-- <= 0 || depth > MOST.depth ? null : schemaIn(root, value);
  if (!schema) return null;
  const [given] = valuesIn(schema);
  if (given !== undefined) return given;
  switch (schemaType(schema)) {
    case 'object':
      return Object.fromEntries(
        membersIn(root, schema)
          .slice(0, MOST.members)
          .flatMap(([name, member]) =>
            budget.left > 0 ? [[name, exampleForSchema(root, member, budget, depth + 1)]] : [],
          ),
      );
    case 'array': {
      const item = exampleForSchema(root, schema.items, budget, depth + 1);
      return item === null ? [] : [item];
    }
    case 'integer':
    case 'number':
      return 0;
    case 'boolean':
      return false;
    default:
      return '';
  }
}

/** Older descriptions say it by the format. A text whose content has a schema of its own is written, not chosen. */
const isFile = ({ format, contentMediaType, contentEncoding, contentSchema }: Json): boolean =>
  FILE_FORMATS.includes(format) || Boolean(contentMediaType && !contentEncoding && !contentSchema);

function fieldFrom(
  root: Json,
  name: string,
  location: ApiField['location'],
  item: unknown,
  requiredUnlessSaid: boolean,
): ApiField {
  const source = schemaIn(root, item) ?? {};
  const schema = schemaIn(root, source.schema) ?? source;
  // What can be of several kinds is typed in: a list, or a file, would offer only one of them.
  const isOpen = choicesIn(root, schema).length > 1;
  const allowed = isOpen ? [] : listOf(schema.enum);
  return {
    name,
    location,
    // On a schema, `required` is the list of its own members.
    required:
      source.required === undefined || source.required === null || Array.isArray(source.required)
        ? requiredUnlessSaid
        : Boolean(source.required),
    description: textOr(null, source.description, schema.description),
    type: schemaType(isOpen ? resolveRef(root, source.schema ?? item) : schema),
    format: textOr(null, schema.format),
    example: scalar(
      [valueBeside(root, source), ...valuesIn(schema)].find((value) => value !== undefined && value !== null),
    ),
    options: allowed.flatMap((value) => scalar(value) ?? []).slice(0, MOST.options),
    file: !isOpen && [schema, schemaIn(root, schema.items) ?? {}].some(isFile),
  };
}

const PARAMETER_PLACES: readonly unknown[] = ['path', 'query', 'header', 'cookie'];

const parametersFrom = (root: Json, value: unknown): ApiField[] =>
  listOf(value)
    .slice(0, MOST.fields)
    .flatMap((entry) => {
      const parameter = resolveRef(root, entry);
      if (!parameter || !PARAMETER_PLACES.includes(parameter.in)) return [];
      const location = parameter.in as ApiField['location'];
      return [fieldFrom(root, textOr('value', parameter.name), location, parameter, location === 'path')];
    });

const JSON_TYPE = 'application/json';
const BODY_TYPES = [JSON_TYPE, 'multipart/form-data', 'application/x-www-form-urlencoded'];

function requestBodyFrom(root: Json, value: unknown): ApiRequestBody | null {
  const body = resolveRef(root, value);
  const content = recordOf(body?.content);
  const contentType = BODY_TYPES.find((type) => Object.hasOwn(content, type)) ?? Object.keys(content)[0];
  if (!body || !contentType) return null;
  const media = recordOf(content[contentType]);
  const schema = schemaIn(root, media.schema);
  const required = listOf(schema?.required);
  const example =
    contentType === JSON_TYPE ? (valueBeside(root, media) ?? exampleForSchema(root, schema)) : null;
  return {
    required: Boolean(body.required),
    description: textOr(null, body.description),
    contentType,
    fields: membersIn(root, schema)
      .slice(0, MOST.fields)
      .map(([name, member]) => fieldFrom(root, name, 'body', member, required.includes(name))),
    example: example === null ? null : JSON.stringify(example, null, 2),
  };
}

const responsesFrom = (root: Json, value: unknown): ApiOperation['responses'] =>
  Object.entries(recordOf(value))
    .slice(0, MOST.responses)
    .map(([status, response]) => ({
      status,
      description: textOr('Response', resolveRef(root, response)?.description),
    }));

function outputFieldsFrom(root: Json, value: unknown): string[] {
  for (const [status, response] of Object.entries(recordOf(value))) {
    if (!/^2\d\d$/.test(status)) continue;
    for (const media of Object.values(recordOf(resolveRef(root, response)?.content))) {
      const properties = schemaIn(root, recordOf(media).schema)?.properties;
      if (isRecord(properties)) return Object.keys(properties).slice(0, MOST.outputFields);
    }
  }
  return [];
}

// Credentials

/** In the app's settings, these names have always meant its own key. */
export const AUTH_ENV_KEYS = ['API_TOKEN', 'API_KEY', 'SERVICE_TOKEN'] as const;

function authFromScheme(root: Json, scheme: string, value: unknown): Omit<ApiAuth, 'required'> | undefined {
  const definition = resolveRef(root, value);
  if (!definition) return undefined;
  const lower = (field: unknown) => textOr('', field).toLowerCase();
  const about = {
    scheme,
    description: textOr(null, definition.description),
    envKey: textOr(null, definition['x-brimlet-env']),
  };
  const inHeader = (kind: ApiAuth['kind']) =>
    ({ ...about, kind, location: 'header', name: 'Authorization' }) as const;
  switch (lower(definition.type)) {
    case 'apikey': {
      const location = lower(definition.in);
      const name = firstText(definition.name);
      if (!name || (location !== 'header' && location !== 'query' && location !== 'cookie')) return undefined;
      return { ...about, kind: 'apiKey', location, name };
    }
    case 'http': {
      const way = lower(definition.scheme);
      return inHeader(way === 'bearer' || way === 'basic' ? way : 'other');
    }
    case 'oauth2':
      return inHeader('oauth2');
    case 'openidconnect':
      return inHeader('openIdConnect');
    default:
      return undefined;
  }
}

/** Any one of the alternatives is enough, so only what all of them name is needed. */
function authFrom(root: Json, ofOperation: unknown): ApiAuth[] {
  const security = Array.isArray(ofOperation) ? ofOperation : listOf(root.security);
  const alternatives = security.filter(isRecord).map((one) => Object.keys(one));
  const schemes = recordOf(recordOf(root.components).securitySchemes);
  return [...new Set(alternatives.flat())]
    .flatMap((name) => {
      const auth = Object.hasOwn(schemes, name) && authFromScheme(root, name, schemes[name]);
      return auth ? [{ ...auth, required: alternatives.every((one) => one.includes(name)) }] : [];
    })
    .slice(0, MOST.schemes);
}

const snakeCase = (name: string) =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .replace(/[^A-Za-z\d]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .toUpperCase();

/**
 * Which of an app's variables holds a credential. A wrong value that looks right costs its owner more than an empty field, so
 * what is ambiguous gives nothing.
 */
export function envKeyForAuth(
  { kind, name, scheme, envKey }: Pick<ApiAuth, 'kind' | 'name' | 'scheme' | 'envKey'>,
  defined: readonly string[],
  bearerNames: readonly string[] = [],
): string | null {
  if (envKey) return defined.includes(envKey) ? envKey : null;
  const own = snakeCase(name);
  const likely = [...(kind === 'apiKey' ? [own, own.replace(/^X_/, '')] : bearerNames), snakeCase(scheme)];
  const exact = likely.find((key) => key && defined.includes(key));
  if (exact || kind !== 'apiKey') return exact ?? null;
  const parts = own.split('_').filter((part) => part && part !== 'X');
  if (parts.length === 0) return null;
  const similar = defined.filter((key) => {
    const words = key.toUpperCase().split('_');
    return parts.every((part) => words.includes(part));
  });
  return similar.length === 1 ? similar[0]! : null;
}
