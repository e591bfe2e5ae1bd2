/*
 * Serves an app's environment variables and its managed keys. For variables, a handler works out
 * the app with `meantApp` and the environment with `askedEnvironment`, then reads or changes rows
 * stored under that app's id. A row holds one key with a value for each environment that has one,
 * so what a request sees depends on the environment it names. `clear` makes that choice for the
 * listing, the single lookup and the masked view of a managed key.
 */
import { wrongEnvKey } from '@/common/apps/env-lines.pure';
import { AppVariable } from '@/common/records/app-variable';
import {
  AnyRow,
  anything,
  flag,
  flagOrNull,
  listOf,
  maybe,
  oneOf,
  text,
  textOr,
} from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, notFound } from '@/stand-ins/cloud/failure';
import { fieldsOf, only, readNew, required } from '@/stand-ins/cloud/fields';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import {
  type AppRow,
  ENVIRONMENTS,
  type VariableEnvironment,
  type VariableRow,
} from '@/stand-ins/cloud/rows';
import { findVariable, MANAGED_KEYS, mask, rotateKey, setVariable } from '@/stand-ins/cloud/variables';
import { appOf } from './apps';

/** Environment variables of apps, in the clear for those who run them: the desktop masks what it shows. */

/** The app that is meant; a request that names none means the project's primary one. */
function meantApp(call: CloudCall): AppRow {
  if (call.params.app) return appOf(call);
  // The query goes before the body. An empty name counts as none and leads on to the primary app.
  const named = call.asked('webAppId') ?? readNew({ web_app_id: text() }, call.body).web_app_id;
  if (named) return call.needBelow('app', call.project, named);
  const primary = call.store.first('app', { under: call.project, where: { is_primary: true } });
  if (!primary) throw notFound('app');
  return primary;
}

const ENVIRONMENT = { environment: oneOf(...ENVIRONMENTS) };

function askedEnvironment(call: CloudCall): VariableEnvironment | undefined {
  // A query value is wrapped as if it were a body, so both ways in pass the same check against
  // `ENVIRONMENTS`. A null becomes undefined, which the callers take as no environment named.
  const environment = call.asked('environment');
  return readNew(ENVIRONMENT, environment ? { environment } : call.body).environment ?? undefined;
}

/**
 * A named environment gets its own value or undefined, with no fallback. Without one, production
 * goes before development and development before preview: `{ development: 'a', preview: 'b' }`
 * gives 'a'.
 */
const clear = ({ values }: VariableRow, environment?: VariableEnvironment) =>
  environment ? values[environment] : (values.production ?? values.development ?? values.preview);

/**
 * Preview counts as an override only if it differs from what the others would give: production 'a'
 * with preview 'a' is false, preview 'b' alone is true.
 */
const hasPreviewOverride = ({ values }: VariableRow) =>
  values.preview !== undefined && values.preview !== (values.production ?? values.development);

function view(variable: VariableRow, environment?: VariableEnvironment) {
  const { key, values, is_secret, description } = variable;
  const value = clear(variable, environment) ?? '';
  return {
    key,
    value,
    ...(values.preview !== undefined && { previewValue: values.preview }),
    valuesByTarget: values,
    hasPreviewOverride: hasPreviewOverride(variable),
    isSecret: is_secret,
    description,
    masked: mask(value),
    previewMasked: values.preview === undefined ? null : mask(values.preview),
  };
}

/**
 * Rows without a value in the asked environment are left out. The test is against undefined, so a
 * variable set to an empty text stays in the list.
 */
function all(call: CloudCall) {
  const environment = askedEnvironment(call);
  return call.store
    .list('variable', { under: meantApp(call).id, order: 'key asc' })
    .filter((variable) => clear(variable, environment) !== undefined)
    .map((variable) => view(variable, environment));
}

function one(call: CloudCall) {
  const key = call.param('key');
  const variable = findVariable(call.store, meantApp(call).id, key);
  // An unknown key is answered with a null value here, whereas `remove` answers it with a failure.
  if (!variable) return { key, value: null, hasPreviewOverride: false };
  const { preview } = variable.values;
  return {
    key,
    value: clear(variable, askedEnvironment(call)) ?? null,
    ...(preview !== undefined && { previewValue: preview }),
    hasPreviewOverride: hasPreviewOverride(variable),
  };
}

const NAME = /^[A-Za-z_][A-Za-z0-9_]*$/;

const VARIABLE = {
  ...only(fieldsOf(AppVariable, { key: { required: true } }), 'key', 'description'),
  is_secret: flagOrNull(),
  value: textOr(''),
  target: maybe(listOf(anything())),
};
const TARGET = { target: required(oneOf(...ENVIRONMENTS)) };

function write(call: CloudCall) {
  const app = meantApp(call);
  const environment = askedEnvironment(call);
  const { envs } = readNew({ envs: maybe(listOf(AnyRow)) }, call.body);
  // Without `envs` the body itself is the one entry. An empty list is still a list, so it sets
  // nothing.
  for (const entry of envs ?? [call.body]) {
    const { target, ...sent } = readNew(VARIABLE, entry);
    if (!NAME.test(sent.key)) throw badRequest(wrongEnvKey(sent.key));
    const named = target?.map((each) => readNew(TARGET, { target: each }).target);
    // An entry's own targets win over the environment of the request. With neither, undefined
    // leaves the choice to `setVariable`.
    const targets = named ?? (environment ? [environment] : undefined);
    setVariable(call.store, app.id, sent.key, sent.value, {
      targets,
      isSecret: sent.is_secret ?? undefined,
      description: sent.description,
    });
  }
  // Asked once after the loop, so a batch of ten variables leads to one redeploy that comes after
  // all of them are set.
  const { redeploy } = readNew({ redeploy: { ...flag(), from: 'is_redeploy_latest_version' } }, call.body);
  if (redeploy) call.cloud.deployer.redeploy(app, 'env');
  return all(call);
}

function remove(call: CloudCall) {
  const key = call.param('key');
  const environment = askedEnvironment(call);
  const variable = findVariable(call.store, meantApp(call).id, key);
  if (!variable) throw notFound('variable');
  // The fallback to production only gives the pattern a key to take out: without a named
  // environment the whole row goes, whatever `others` holds.
  const { [environment ?? 'production']: _, ...others } = variable.values;
  // Deleting preview from `{ production: 'a', preview: 'b' }` keeps the row with production.
  // Deleting the last value removes the row, so none stays behind empty.
  if (environment && Object.keys(others).length > 0)
    call.store.change('variable', variable.id, { values: others });
  else call.store.remove(variable.id);
  return { deleted: true, id: key };
}

/**
 * The key must be in `MANAGED_KEYS`, or reading its label throws. `keys` walks that table and
 * `rotate` checks it first. The value leaves here only masked.
 */
function keyView(variable: VariableRow) {
  const { key, values, created_at, rotated_at } = variable;
  return {
    key,
    label: MANAGED_KEYS[key]!.label,
    masked: mask(clear(variable) ?? ''),
    environments: Object.keys(values),
    createdAt: created_at,
    rotatedAt: rotated_at,
  };
}

function keys(call: CloudCall) {
  const { id } = appOf(call);
  // Managed keys that the app has no row for are skipped; the rest come in the order of the table.
  return Object.keys(MANAGED_KEYS).flatMap((key) => {
    const variable = findVariable(call.store, id, key);
    return variable ? [keyView(variable)] : [];
  });
}

function rotate(call: CloudCall) {
  const key = call.param('key');
  if (!MANAGED_KEYS[key]) throw notFound('managed key');
  const environment = askedEnvironment(call);
  return keyView(rotateKey(call.store, appOf(call).id, key, environment && [environment]));
}

export const cloudVariableRoutes: CloudRoutes = {
  'GET /projects/:project/env': all,
  'GET /projects/:project/env/:key': one,
  'POST /projects/:project/env': write,
  'DELETE /projects/:project/env/:key': remove,
  'GET /projects/:project/web-apps/:app/envs': all,
  'POST /projects/:project/web-apps/:app/envs': write,
  'GET /apps/:app/keys': keys,
  'POST /apps/:app/keys/:key/rotate': rotate,
};
