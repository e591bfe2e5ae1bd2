/*
 * Serves a project's files by key, which is the stored path without the leading `projects/<id>/`.
 * Handlers put this root in front before they look a file up and take it off before they answer.
 * Contents are saved and removed through `call.cloud.files`, while listing and renaming work on
 * the `file` rows. The bucket and the backend switches are rows made on first use.
 */
import { flag, oneOf, text, textOr } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, conflict, notFound } from '@/stand-ins/cloud/failure';
import { readNew, required } from '@/stand-ins/cloud/fields';
import { safeName, safePrefix } from '@/stand-ins/cloud/file-store';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { StoredFile } from '@/stand-ins/cloud/rows';
import { decodeFile, fileUrl } from './storage';

/** The storage panel: files of a project, by keys that read like paths. */

const root = (call: CloudCall) => `projects/${call.project}/`;
/**
 * Cuts by length without looking, so the path has to begin with the root: `projects/p1/img/a.png`
 * becomes `img/a.png` for the project `p1`.
 */
const keyOf = (call: CloudCall, { path }: StoredFile) => path.slice(root(call).length);

/**
 * Files of the project that lie outside the root are left out, as `keyOf` would cut their paths in
 * the wrong place.
 */
const files = (call: CloudCall): StoredFile[] =>
  call.store
    .list('file', { under: call.project, order: 'path asc' })
    .filter(({ path }) => path.startsWith(root(call)));

const totals = (all: readonly StoredFile[]) => ({
  totalFiles: all.length,
  totalSize: all.reduce((sum, { size }) => sum + size, 0),
});

const view = (call: CloudCall, file: StoredFile) => ({
  key: keyOf(call, file),
  url: fileUrl(call, file),
  size: file.size,
  lastModified: file.updated_at,
});

/** All files by their keys, or with `latest` so many that were changed last. */
function hierarchy(call: CloudCall) {
  const latest = call.askedNumber('latest', 0);
  // The root is part of the query here because the store applies the limit. Filtering afterwards,
  // as `files` does, could leave fewer files than were asked for.
  const where = { path: { like: root(call) } };
  const shown = latest
    ? call.store.list('file', { under: call.project, where, order: 'updated_at desc', limit: latest })
    : files(call);
  return { files: shown.map((file) => view(call, file)) };
}

async function upload(call: CloudCall) {
  const { filename, folder, data_base64 } = readNew(
    { filename: required(text()), folder: textOr(''), data_base64: textOr('') },
    call.body,
  );
  // An empty folder is dropped before joining, so a file at the top gets the key `a.png` and not
  // `/a.png`.
  const key = [safePrefix(folder), safeName(filename)].filter(Boolean).join('/');
  // Makes sure the project has its bucket before a file is saved, so a project with uploads also
  // shows one in the list of buckets.
  provision(call);
  const place = { owner: call.project, path: root(call) + key };
  const file = await call.cloud.files.save(place, decodeFile(data_base64));
  return created({ url: fileUrl(call, file), key });
}

function object(call: CloudCall, key: unknown): StoredFile {
  // A key that is missing or not a string ends in the same not-found answer as one without a file.
  const file = typeof key === 'string' ? call.cloud.files.find(root(call) + key) : undefined;
  if (!file) throw notFound('file');
  return file;
}

function rename(call: CloudCall) {
  const fields = readNew({ old_key: required(text()), new_key: required(text()) }, call.body);
  const file = object(call, fields.old_key);
  // The new key is cleaned as a whole, since it may hold folders: a rename can also move a file.
  // If nothing is left of it, the request is refused.
  const key = safePrefix(fields.new_key);
  if (!key) throw badRequest('The file needs a name.');
  const path = root(call) + key;
  // A key that stays the same meets its own file here and is a conflict as well.
  if (call.cloud.files.find(path)) throw conflict('There is already a file with this name.');
  // The path and the name are changed together, because `file_name` repeats the last part of the
  // key. `split` gives at least one part, so `at(-1)` is there.
  return view(call, call.store.change('file', file.id, { path, file_name: key.split('/').at(-1)! }));
}

async function remove(call: CloudCall) {
  const file = object(call, call.asked('key'));
  await call.cloud.files.remove(file);
  // The key is worked out from the row read earlier, so it is still at hand after the removal.
  return { deleted: true, id: keyOf(call, file) };
}

function provision(call: CloudCall) {
  const known = call.store.first('bucket', { under: call.project });
  // The bucket is named after the project's id. A second call finds the row and returns the same
  // name.
  const { bucket } = known ?? call.store.insert('bucket', call.project, { bucket: call.project });
  return { bucket };
}

/** Neither functions nor storage of a dedicated backend exist here, so their lists are truly empty. */
function backend(call: CloudCall) {
  // A project that never switched anything has no row, and both capabilities read as disabled.
  const known = call.store.first('dedicated_backend', { under: call.project });
  return {
    dedicated: false,
    neonBackendFunctionsEnabled: known?.functions === true,
    neonBackendStorageEnabled: known?.storage === true,
  };
}

function toggle(call: CloudCall) {
  const { capability, enabled } = readNew(
    {
      capability: required(oneOf('functions', 'storage')),
      enabled: required(flag()),
    },
    call.body,
  );
  const known = call.store.first('dedicated_backend', { under: call.project });
  // The capability is itself the name of the column, so switching one leaves the other as it was.
  if (known) call.store.change('dedicated_backend', known.id, { [capability]: enabled });
  else call.store.insert('dedicated_backend', call.project, { [capability]: enabled });
  // Reads the row again, so the answer shows both switches after the change.
  return backend(call);
}

/**
 * Gives back a handler that throws, so the error arises with a request and not while the route
 * table is being built.
 */
const nothing = (what: string) => () => {
  throw notFound(what);
};
const none = () => [];

const PROJECT = '/projects/:project';

export const cloudProjectStorageRoutes: CloudRoutes = {
  [`GET ${PROJECT}/storage`]: (call) =>
    call.store.list('bucket', { under: call.project }).map(({ bucket }) => ({ bucket })),
  [`POST ${PROJECT}/storage`]: provision,
  [`GET ${PROJECT}/storage/hierarchy`]: hierarchy,
  [`GET ${PROJECT}/storage/stats`]: (call) => totals(files(call)),
  [`POST ${PROJECT}/storage/upload`]: { limit: 16 * 1024 * 1024, answer: upload },
  [`PATCH ${PROJECT}/storage/object`]: rename,
  [`DELETE ${PROJECT}/storage/object`]: remove,
  // The folder is the key without its last part: `img/icons/a.png` lies in `img/icons`. A file at
  // the top would give an empty string, which becomes null.
  [`GET ${PROJECT}/media`]: (call) =>
    files(call).map((file) => ({
      id: file.id,
      file_name: file.file_name,
      mime_type: file.content_type,
      folder: keyOf(call, file).split('/').slice(0, -1).join('/') || null,
      file_size_bytes: file.size,
      url: fileUrl(call, file),
    })),
  [`GET ${PROJECT}/neon-backend/status`]: backend,
  [`PATCH ${PROJECT}/neon-backend/toggle`]: toggle,
  [`GET ${PROJECT}/neon-functions`]: none,
  [`DELETE ${PROJECT}/neon-functions/:function`]: nothing('function'),
  [`GET ${PROJECT}/neon-storage/buckets`]: none,
  [`GET ${PROJECT}/neon-storage/buckets/:bucket/objects`]: nothing('bucket'),
  [`DELETE ${PROJECT}/neon-storage/buckets/:bucket`]: nothing('bucket'),
  [`DELETE ${PROJECT}/neon-storage/buckets/:bucket/objects`]: nothing('bucket'),
};
