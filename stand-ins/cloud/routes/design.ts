/*
 * Stores a project's design canvas with its pictures and shows it on a shared page, writes design
 * tokens, passes prompts and media on, and keeps creative workspaces. A canvas is published in
 * steps: the client asks which pictures are missing, sends those, and then puts the manifest,
 * which is refused if it names a picture that isn't stored. The shared page is opened by the id of
 * the canvas row and finds its project from there. Pictures are filed under the digest of their
 * bytes, and that digest links all these steps.
 */
import { createHash } from 'node:crypto';
import { readAnnotationsFrom } from '@/common/design/annotations.pure';
import {
  AnyRow,
  anyRecord,
  anything,
  listIn,
  numeric,
  oneOf,
  text,
  textOr,
  texts,
} from '@/common/records/schema';
import { VideoWorkspace } from '@/common/records/video-workspace';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest } from '@/stand-ins/cloud/failure';
import { type Body, fieldsOf, initially, readNew, required } from '@/stand-ins/cloud/fields';
import { type MediaKind, type Understanding, understand } from '@/stand-ins/cloud/media';
import { canvasPage } from '@/stand-ins/cloud/pages/canvas';
import { frame } from '@/stand-ins/cloud/pages/frame';
import { drawPicture, quota } from '@/stand-ins/cloud/pictures';
import { created, page } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import { decodeFile, fileUrl } from './storage';

/** Published design canvases, design tokens, pictures and creative workspaces. */

const DIGEST = /^[0-9a-f]{64}$/;

/** Not among the files of the project, which its owner sees and clears out. */
const picturePath = (project: string, sha256: string) => `canvas/${project}/${sha256}`;

/**
 * Serves as the test for whether a picture is stored and as the source of the file that the shared
 * page links to.
 */
const pictureOf = (call: CloudCall, project: string, sha256: string) =>
  call.cloud.files.find(picturePath(project, sha256));

function missing(call: CloudCall) {
  // One request may ask about 120 digests, as many as a manifest may have pages.
  const { sha256 } = readNew({ sha256: required(texts(), { max: 120 }) }, call.body);
  return { missing: sha256.filter((digest) => !pictureOf(call, call.project, digest)) };
}

async function storePicture(call: CloudCall) {
  const fields = readNew(
    {
      sha256: required(text()),
      content_type: required(oneOf('image/png', 'image/jpeg', 'image/webp')),
      data_base64: required(text()),
    },
    call.body,
  );
  const bytes = decodeFile(fields.data_base64);
  // The digest is taken from the decoded bytes and not from the base64 text, and the path below
  // uses this computed value. Sending the same picture again therefore leads to the same path.
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  // Without this check a picture damaged on its way would be stored under a digest that the
  // manifest doesn't name.
  if (sha256 !== fields.sha256) throw badRequest('The picture is not the one that its digest names.');
  const path = picturePath(call.project, sha256);
  await call.cloud.files.save({ owner: call.project, path, contentType: fields.content_type }, bytes);
  return { stored: true, sha256 };
}

/**
 * The shape each page of a manifest must have. It is used only for checking: the manifest is
 * stored as it was sent, so the defaults here don't end up in it.
 */
const BOARD = {
  id: required(text()),
  title: textOr(''),
  file: textOr(''),
  kind: initially(oneOf('page', 'picture'), 'page'),
  x: required(numeric()),
  y: required(numeric()),
  width: required(numeric()),
  height: required(numeric()),
};

/** The manifest within its limits, naming only pictures that are here. */
function checkManifest(call: CloudCall, manifest: Body): void {
  const { pages, annotations } = readNew(
    { pages: required(listIn(AnyRow), { max: 120 }), annotations: initially(anyRecord(), {}) },
    manifest,
  );
  // Limits how much may be drawn on a canvas: 400 links, 200 notes and 300 lines of ink.
  const { ink } = readNew(
    {
      links: { ...listIn(anything()), max: 400 },
      notes: { ...listIn(anything()), max: 200 },
      ink: { ...listIn(AnyRow), max: 300 },
    },
    annotations,
  );
  // Both ends are allowed, so 4 and 4000 numbers pass while 3 and 4001 are refused.
  for (const { points } of ink)
    if (!Array.isArray(points) || points.length < 4 || points.length > 4000)
      throw badRequest('A line of ink holds between 4 and 4000 numbers.');
  for (const board of pages) {
    readNew(BOARD, board);
    const { shot } = board;
    // A page may come without a shot, but null is not the same as leaving it out and is refused.
    // The digest's form is tested first, so only 64 hex digits ever become part of a path here.
    if (shot !== undefined && !(DIGEST.test(String(shot)) && pictureOf(call, call.project, String(shot))))
      throw badRequest(`The picture of "${board.title}" was not sent.`);
  }
}

/**
 * A project has one canvas at most, because publish() changes the row that is there instead of
 * adding another.
 */
const canvas = (call: CloudCall) => call.store.first('design_canvas', { under: call.project });

function publish(call: CloudCall) {
  const fields = readNew({ manifest: required(anyRecord()), device_label: textOr('') }, call.body);
  // The check comes before the store is touched, so a refused manifest leaves the published one as
  // it was.
  checkManifest(call, fields.manifest);
  const known = canvas(call);
  // Changing the row keeps its id, and with it the link that was already handed out.
  const row = known
    ? call.store.change('design_canvas', known.id, fields)
    : call.store.insert('design_canvas', call.project, fields);
  return { shareId: row.id, url: shareUrl(call, row.id) };
}

const shareUrl = (call: CloudCall, id: string) => `${call.cloud.url}/share/${id}`;

function published(call: CloudCall) {
  const row = canvas(call);
  // A project without a canvas gets an empty answer with no pages, not a 404.
  if (!row) return { publishedAt: null, pages: [] };
  const shared = { shareId: row.id, url: shareUrl(call, row.id), deviceLabel: row.device_label };
  return { ...shared, ...(row.manifest as object) };
}

const GONE = '<h1>This board isn’t shared any more</h1><p>Whoever sent you the link can share it again.</p>';

/**
 * Builds the page behind a shared link. The route is open and its path names no project, so
 * everything is reached from the canvas row.
 */
function share(call: CloudCall) {
  const row = call.store.get('design_canvas', call.param('share'));
  if (!row) return page(frame('Not shared', GONE), 404);
  // The project is the parent under which publish() inserted the row.
  const project = call.store.get('project', call.store.place(row.id)!.parent)!;
  const { pages, annotations } = row.manifest as { pages: Body[]; annotations?: unknown };
  // Only the fields listed here reach the page; whatever else the manifest holds about a board
  // stays behind. The conversions are needed because the manifest was stored as it came, so a
  // title may be absent.
  const boards = pages.map(({ id, title, shot, x, y, width, height }) => {
    // The picture is looked up in the project that owns the canvas. A board without a shot, or
    // whose file isn't found, is shown with null as its picture.
    const picture = shot ? pictureOf(call, project.id, String(shot)) : undefined;
    return {
      id: String(id),
      title: String(title ?? ''),
      picture: picture ? fileUrl(call, picture) : null,
      x: Number(x),
      y: Number(y),
      width: Number(width),
      height: Number(height),
    };
  });
  return page(canvasPage(project.name, boards, readAnnotationsFrom(annotations)));
}

/** The brand as design tokens, made from the business settings. */
function designFiles(call: CloudCall) {
  const settings = call.store.first('business_settings', { under: call.project });
  if (!settings) return { files: [], reason: 'no-settings' };
  // Only colors written with six hex digits are kept: "#C08040" stays, while "red" and "#abc" are
  // dropped. Both files are made from this list and so name the same colors.
  const colors = Object.entries((settings.brand_colors ?? {}) as Record<string, string>).filter(([, value]) =>
    /^#[0-9a-f]{6}$/i.test(value),
  );
  const font = { body: { $value: 'system-ui, sans-serif', $type: 'fontFamily' } };
  // Each of these is left out of the brand when empty, so the tokens hold no blank entries.
  const { business_name: name, brand_description: style, brand_voice: voice } = settings;
  const tokens = {
    color: Object.fromEntries(colors.map(([role, $value]) => [role, { $value, $type: 'color' }])),
    font,
    brand: { ...(name ? { name } : {}), ...(style ? { style } : {}), ...(voice ? { voice } : {}) },
  };
  // Characters that don't fit a CSS name become hyphens: the role "main color" gives
  // --bm-color-main-color. The JSON file keeps the role as it was written.
  const css = [
    ...colors.map(([role, value]) => `  --bm-color-${role.replace(/[^\w-]/g, '-')}: ${value};`),
    `  --bm-font-body: ${font.body.$value};`,
  ];
  return {
    files: [
      { path: 'design/tokens.json', contents: `${JSON.stringify(tokens, null, 2)}\n` },
      { path: 'design/tokens.css', contents: `:root {\n${css.join('\n')}\n}\n` },
    ],
  };
}

/**
 * One prompt gives one picture, still wrapped in a list, and the list of texts is always empty.
 */
async function generate(call: CloudCall) {
  const { prompt } = readNew({ prompt: required(text()) }, call.body);
  return { images: [await drawPicture(call.cloud, call.project, prompt)], texts: [] };
}

/**
 * Makes a handler for one kind of media, so the three routes for images, video and audio share the
 * same code. Here it is only checked that the source is an object and the query a text.
 */
const look = (kind: MediaKind) => (call: CloudCall) => {
  const asked = readNew({ source: required(anyRecord()), query: required(text()) }, call.body);
  return understand(call.cloud, call.project, kind, asked as unknown as Understanding);
};

/**
 * The kind comes after the spread and so replaces any field of that name from VideoWorkspace. It
 * accepts a single value.
 */
const WORKSPACE = {
  ...fieldsOf(VideoWorkspace, { local_path: { required: true }, onThisComputer: 'ours' }),
  kind: required(oneOf('video-editings')),
};

/**
 * Opens the workspace of this device, making it on the first call. There is one per project, kind
 * and device, so a second device gets its own.
 */
function openWorkspace(call: CloudCall) {
  const project_id = call.project;
  const { id: device_id } = call.device;
  const fields = readNew(WORKSPACE, call.body);
  const { kind, local_path } = fields;
  const known = call.store.first('creative_workspace', { under: project_id, where: { kind, device_id } });
  // Opening again changes only the local path. The name and the number stay, even if another name
  // was sent.
  if (known) return call.store.change('creative_workspace', known.id, { local_path });
  // The count runs per project and kind and moves on only when a workspace is made, also when that
  // one brings its own name.
  const ordinal = call.store.next(`workspace:${project_id}:${kind}`);
  // An empty name is treated like none, so the third workspace without a name is called "Video
  // editing 3".
  const name = fields.name || `Video editing ${ordinal}`;
  return created(
    call.store.insert('creative_workspace', project_id, {
      project_id,
      kind,
      local_path,
      name,
      ordinal,
      device_id,
    }),
  );
}

const PROJECT = '/projects/:project';
const CANVAS = `/v1${PROJECT}/design-canvas`;

/**
 * An entry is either the handler itself or an object that holds it as `answer`, next to settings
 * such as `limit` or `open`.
 */
export const cloudDesignRoutes: CloudRoutes = {
  [`POST ${CANVAS}/diff`]: missing,
  [`POST ${CANVAS}/files`]: { limit: 16 * 1024 * 1024, answer: storePicture },
  [`PUT ${CANVAS}`]: publish,
  [`GET ${CANVAS}`]: published,
  // Removing a canvas that isn't there is no error; the answer then says that nothing was removed.
  [`DELETE ${CANVAS}`]: (call) => {
    const known = canvas(call);
    if (known) call.store.remove(known.id);
    return { removed: Boolean(known) };
  },
  'GET /share/:share': { open: true, answer: share },
  [`GET ${PROJECT}/design/files`]: designFiles,
  [`POST ${PROJECT}/images/generate`]: generate,
  [`GET ${PROJECT}/images/usage`]: (call) => quota(call.cloud, call.project, 'picture'),
  [`POST ${PROJECT}/images/understand`]: { limit: 100 * 1024 * 1024, answer: look('images') },
  [`POST ${PROJECT}/video/understand`]: { limit: 100 * 1024 * 1024, answer: look('video') },
  [`POST ${PROJECT}/audio/understand`]: { limit: 100 * 1024 * 1024, answer: look('audio') },
  // Looking at media is counted apart from drawing pictures, under a kind of its own.
  [`GET ${PROJECT}/media-understanding/usage`]: (call) => quota(call.cloud, call.project, 'understanding'),
  'GET /creative/workspaces': (call) => ({
    workspaces: call.store.list('creative_workspace', {
      under: call.project,
      where: { kind: call.asked('kind') },
    }),
  }),
  'POST /creative/workspaces': openWorkspace,
};
