/*
 * Takes in files and serves them again. Form and JSON uploads meet in `keep`, which stores the
 * bytes at once. A large file goes in two steps instead: `presign` fixes the owner and path under
 * a secret, and `receive` later streams the body to that place. `fileUrl` builds the public
 * addresses, and `serve` answers them, in whole or in part.
 */
import type { ServerResponse } from 'node:http';
import { MOST_UPLOADED_BYTES } from '@/common/files/upload-limit';
import { numeric, text, textOr } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, Failure, notFound, unauthorized } from '@/stand-ins/cloud/failure';
import { initially, readNew, required } from '@/stand-ins/cloud/fields';
import { safeName, safePrefix } from '@/stand-ins/cloud/file-store';
import { CloudReply } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { StoredFile } from '@/stand-ins/cloud/rows';

/** Uploads of every kind, and the addresses that stored files are read from. */

/** With what a form says around the file. */
const UPLOAD_LIMIT = MOST_UPLOADED_BYTES + 64 * 1024;
/**
 * 1 GiB, that is 1,073,741,824 bytes. It is checked in `receive` against the declared length.
 */
const PRESIGNED_LIMIT = 1024 * 1024 * 1024;

/**
 * Segments are encoded one by one so that the slashes between them survive: `a/b c.png` becomes
 * `a/b%20c.png`.
 */
export const fileUrl = (call: CloudCall, { path }: Pick<StoredFile, 'path'>) =>
  `${call.cloud.url}/files/${path.split('/').map(encodeURIComponent).join('/')}`;

function organizationOf(call: CloudCall, named: unknown): string {
  // The name may come from a form, where a field can be null or a file, hence the check of its
  // type. Anything but a non-empty text falls back to the user's active organization.
  const id = typeof named === 'string' && named ? named : call.user.active_organization_id;
  if (!id) throw badRequest('Name the organization that the file belongs to.');
  return call.need('organization', id).id;
}

/** A file of its own address, so that two uploads of one name never meet. */
async function keep(
  call: CloudCall,
  upload: { organization: unknown; prefix: unknown; name: string; type?: string; bytes: Buffer },
) {
  const owner = organizationOf(call, upload.organization);
  const prefix = safePrefix(typeof upload.prefix === 'string' ? upload.prefix : '');
  // The random part gives each upload its own folder while the file keeps its name, as in
  // `owner/prefix/<uuid>/logo.png`. An empty prefix is filtered out, or the path would contain a
  // double slash.
  const path = [owner, prefix, crypto.randomUUID(), safeName(upload.name)].filter(Boolean).join('/');
  const file = await call.cloud.files.save({ owner, path, contentType: upload.type }, upload.bytes);
  return { url: fileUrl(call, file), filename: file.file_name, size: file.size };
}

/**
 * Takes the name of the form part and returns the handler, so the two form routes differ only in
 * that name.
 */
const fromForm = (part: string) => async (call: CloudCall) => {
  const form = await call.form('The upload is not a form with a file.');
  const file = form.get(part);
  // This refuses a missing part and also one that was sent as plain text.
  if (!(file instanceof File)) throw badRequest(`The form has no file named "${part}".`);
  return keep(call, {
    organization: form.get('organization_id'),
    prefix: form.get('prefix'),
    name: file.name,
    type: file.type,
    bytes: Buffer.from(await file.arrayBuffer()),
  });
};

/** Base64 text, possibly as a data address. */
export const decodeFile = (value: string) => Buffer.from(value.replace(/^data:[^,]*,/, ''), 'base64');

function fromJson(call: CloudCall) {
  const fields = readNew(
    {
      file: required(text()),
      file_name: textOr('upload'),
      file_type: text(),
      prefix: text(),
      organization_id: text(),
    },
    call.body,
  );
  // The type comes from `file_type` alone: `decodeFile` cuts off everything up to the first comma
  // of a data address, including the type stated there.
  return keep(call, {
    organization: fields.organization_id,
    prefix: fields.prefix,
    name: fields.file_name,
    type: fields.file_type ?? undefined,
    bytes: decodeFile(fields.file),
  });
}

/**
 * What `presign` stores with the secret and `receive` gets back, so that the request with the
 * bytes cannot choose its own path or type.
 */
interface Upload {
  path: string;
  contentType: string | null;
}

/** An address that takes one large file without a bearer. Files of one prefix stand beside each other. */
function presign(call: CloudCall) {
  const fields = readNew(
    {
      filename: required(text()),
      content_type: text(),
      prefix: textOr(''),
      organization_id: text(),
      expires_in: initially(numeric(), 3600),
    },
    call.body,
  );
  const owner = organizationOf(call, fields.organization_id);
  // Unlike in `keep`, there is no random part, so the address can be foretold from prefix and
  // name, and the same name under the same prefix leads to the same path.
  const path = [owner, safePrefix(fields.prefix), safeName(fields.filename)].filter(Boolean).join('/');
  const upload: Upload = { path, contentType: fields.content_type };
  // The lifetime is sent in seconds and stored in milliseconds: the default 3600 becomes
  // 3,600,000, one hour.
  const secret = call.store.issue('upload', owner, upload, fields.expires_in * 1000);
  return { uploadUrl: `${call.cloud.url}/uploads/${secret}`, publicUrl: fileUrl(call, { path }) };
}

async function receive(call: CloudCall) {
  const upload = call.store.recognise<Upload>('upload', call.param('secret'));
  if (!upload) throw unauthorized('This upload address has expired. Ask for a new one.');
  // A missing header turns into NaN and is refused with 411. Both checks come before the body is
  // streamed, so a file declared too large is turned away without being stored.
  const length = Number(call.headers['content-length']);
  if (!Number.isFinite(length)) throw new Failure(411, 'length_required', 'The upload must say its length.');
  if (length > PRESIGNED_LIMIT) throw new Failure(413, 'too_large', 'This file is larger than 1 GB.');
  const { path, contentType } = upload.body;
  const file = { owner: upload.owner, path, contentType: contentType ?? undefined };
  return { url: fileUrl(call, await call.cloud.files.save(file, call.request)) };
}

/** The first byte and the last of the part that is asked for. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | null | 'unfit' {
  // With a size of 1000, `bytes=0-99` gives 0 to 99, `bytes=-200` gives the last 200 bytes, 800 to
  // 999, and `bytes=900-5000` is cut to 900 to 999. Headers of another form, such as several
  // ranges at once, give null, and the whole file is sent.
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (from === undefined || (!from && !to)) return null;
  const start = from ? Number(from) : Math.max(size - Number(to), 0);
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  // A start beyond the end is unfit, as with `bytes=1000-` for 1000 bytes. So is `bytes=0-` for an
  // empty file, whose last byte would be -1.
  return start > end ? 'unfit' : { start, end };
}

function serve(call: CloudCall): CloudReply {
  const file = call.cloud.files.find(call.param('rest'));
  if (!file) throw notFound('file');
  const { size, content_type } = file;
  const range = rangeOf(call.headers.range, size);
  // The true size goes along so that the client can ask again for a part that exists.
  if (range === 'unfit') return new CloudReply(416, '', { 'content-range': `bytes */${size}` });
  // Both ends are inclusive, so the length is end - start + 1. For an empty file the end is -1 and
  // the length comes to 0.
  const { start, end } = range ?? { start: 0, end: size - 1 };
  const headers: Record<string, string> = {
    'content-type': content_type,
    'content-length': String(Math.max(end - start + 1, 0)),
    'accept-ranges': 'bytes',
    'x-content-type-options': 'nosniff',
    // A stored page must not act as a page of this server.
    ...(/html|svg|xml/.test(content_type) && { 'content-security-policy': 'sandbox allow-scripts' }),
    ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
  };
  // An empty file has no byte range to read, so the response is just ended. `pipe` does not close
  // its target when the source fails; without the error handler the client would be left waiting.
  const write = (response: ServerResponse) => {
    if (size === 0) response.end();
    else
      call.cloud.files
        .read(file, { start, end })
        .on('error', () => response.destroy())
        .pipe(response);
  };
  return new CloudReply(range ? 206 : 200, write, headers);
}

export const cloudStorageRoutes: CloudRoutes = {
  'POST /storage/upload-image': { takes: 'bytes', limit: UPLOAD_LIMIT, answer: fromForm('image') },
  'POST /storage/upload': { takes: 'bytes', limit: UPLOAD_LIMIT, answer: fromForm('file') },
  'POST /storage/upload-file': { limit: UPLOAD_LIMIT, answer: fromJson },
  'POST /storage/presigned-upload': presign,
  'PUT /uploads/:secret': { open: true, takes: 'stream', answer: receive },
  'GET /files/*': { open: true, answer: serve },
};
