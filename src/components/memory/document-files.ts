import { type Block, type BlockNoteEditor, getNodeById, type PartialBlock } from '@blocknote/core';
import { FilePanelExtension, FormattingToolbarExtension } from '@blocknote/core/extensions';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { unsavedHolder } from '@/src/quarn-client/unsaved';

/** Whoever sends one of these along means that, and no file. */
const TEXTS = ['vscode-editor-data', 'blocknote/html', 'text/markdown', 'text/html', 'text/plain'];

/** The files that were dropped or pasted, if they are all there is. Read at once: a moment later the browser has forgotten them. */
export const filesAlone = (data: DataTransfer | null): File[] =>
  data && !TEXTS.some((type) => data.types.includes(type)) ? [...data.files] : [];

const kindOf = ({ type }: File) =>
  (['image', 'video', 'audio'] as const).find((kind) => type.startsWith(`${kind}/`));

/** Puts files into a document, in their order, and keeps each where all who read it find it. */
export function insertFiles(
  editor: BlockNoteEditor,
  files: readonly File[],
  beside: string,
  placement: 'before' | 'after' = 'after',
): void {
  const blocks = files.map((file) => ({ type: kindOf(file) ?? 'file', props: { name: file.name } }) as const);
  const place = editor.getBlock(beside);
  const isEmpty = Array.isArray(place?.content) && place.content.length === 0;
  const ids = editor.transact(() => {
    if (!isEmpty) return editor.insertBlocks(blocks, beside, placement).map(({ id }) => id);
    const { id } = editor.updateBlock(beside, blocks[0]!);
    const rest = blocks.length > 1 ? editor.insertBlocks(blocks.slice(1), id, 'after') : [];
    return [id, ...rest.map((block) => block.id)];
  });
  for (const [at, file] of files.entries()) void upload(editor, file, ids[at]!);
}

async function upload(editor: BlockNoteEditor, file: File | Promise<File>, id: string): Promise<void> {
  try {
    const kept = await editor.uploadFile?.(await file, id);
    const change = typeof kept === 'string' ? { props: { url: kept } } : kept;
    if (change && editor.getBlock(id)) changeQuietly(editor, id, change);
  } catch {
    if (editor.getBlock(id)) editor.removeBlocks([id]);
  }
}

/** Whoever takes back what they put in takes it back whole, and not only its arrival. */
const changeQuietly = (editor: BlockNoteEditor, id: string, change: PartialBlock): void =>
  editor.transact((transaction) => {
    transaction.setMeta('addToHistory', false);
    editor.updateBlock(id, change);
  });

/** Pictures that are a part of the text, by their blocks. */
export function picturesInText(editor: BlockNoteEditor): Map<string, string> {
  const found = new Map<string, string>();
  editor.forEachBlock(({ id, type, props }) => {
    if (type === 'image' && props.url.startsWith('data:')) found.set(id, props.url);
    return true;
  });
  return found;
}

/**
 * Others would read those that were pasted letter by letter. What stood there `before` stays as it is: a file that can't be
 * kept now would take it out of the document.
 */
export function keepPastedPictures(editor: BlockNoteEditor, before: ReadonlyMap<string, string>): void {
  for (const [id, url] of picturesInText(editor)) {
    if (before.has(id)) continue;
    changeQuietly(editor, id, { props: { url: '' } });
    void upload(editor, fileOf(url), id);
  }
}

async function fileOf(dataUrl: string): Promise<File> {
  const reply = await fetch(dataUrl);
  const blob = await reply.blob();
  const [, ending] = blob.type.split(/[/+]/);
  return new File([blob], `picture.${ending}`, { type: blob.type });
}

/** Sends a file that is put into a document to where all who read it find it. */
export async function keepFile(
  editor: BlockNoteEditor,
  file: File,
  id: string | undefined,
  upload: (file: File) => Promise<string>,
): Promise<string | PartialBlock> {
  writeOnMeanwhile(editor, id);
  const sent = upload(file);
  const tellUnsaved = unsavedHolder('typed', () => sent);
  tellUnsaved(true);
  try {
    const url = await sent;
    const isPicture = id !== undefined && editor.getBlock(id)?.type === 'image';
    return isPicture && !(await canBeDrawn(file)) ? { type: 'file', props: { name: file.name, url } } : url;
  } catch (error) {
    refuseFile(editor, file, id, error);
    throw error;
  } finally {
    tellUnsaved(false);
  }
}

/** Scanners and telephones write pictures that no browser shows: such a one is a file to open. */
const canBeDrawn = (file: File) =>
  new Promise<boolean>((done) => {
    const picture = new Image();
    const end = (drawn: boolean) => {
      URL.revokeObjectURL(picture.src);
      done(drawn);
    };
    picture.onload = () => end(true);
    picture.onerror = () => end(false);
    picture.src = URL.createObjectURL(file);
  });

/** The window in which a file was chosen would stay until it has arrived, and swallow what one types. */
function writeOnMeanwhile(editor: BlockNoteEditor, id: string | undefined): void {
  const panel = editor.getExtension(FilePanelExtension);
  if (id && panel?.store.state === id) editor.setTextCursorPosition(id);
  panel?.closeMenu();
  closeToolbar(editor);
  editor.focus();
}

/** And with it its own window, in which one chooses another file. */
const closeToolbar = (editor: BlockNoteEditor): void =>
  editor.getExtension(FormattingToolbarExtension)?.store.setState(false);

const addressOf = ({ props }: Block) => ('url' in props ? props.url : undefined);

/** That window would stay over the picture whose address was entered there. */
export const closeWhenReplaced = (editor: BlockNoteEditor) =>
  editor.onChange((_, { getChanges }) => {
    if (!editor.portalElement.querySelector('.bn-panel')) return;
    const isReplaced = getChanges().some(
      ({ type, block, prevBlock }) => type === 'update' && addressOf(block) !== addressOf(prevBlock),
    );
    if (isReplaced) closeToolbar(editor);
  });

/** Says why a file can't be kept, and lets its place take another. */
function refuseFile(editor: BlockNoteEditor, file: File, id: string | undefined, error: unknown): void {
  toast.error(`${file.name} couldn’t be added.`, { description: messageOf(error) });
  if (id) drawAgain(editor, id);
}

/** The editor takes a block's button away while its file is on the way, and never brings it back by itself. */
function drawAgain(editor: BlockNoteEditor, id: string): void {
  // It draws again only what has changed.
  const rename = (change: (name: string) => string) =>
    editor.transact((transaction) => {
      const place = getNodeById(id, transaction.doc);
      if (!place) return;
      const name = change(place.node.firstChild!.attrs.name);
      transaction.setNodeAttribute(place.posBeforeNode + 1, 'name', name).setMeta('addToHistory', false);
    });
  rename((name) => `${name} `);
  rename((name) => name.slice(0, -1));
}

/** Beside the line that they were dropped on, or at the end. */
export function dropFiles(editor: BlockNoteEditor, event: DragEvent): void {
  const files = filesAlone(event.dataTransfer);
  // For what falls beside its lines, the editor sends a second event of its own.
  if (files.length === 0 || 'synthetic' in event) return;
  event.preventDefault();
  const { left = 0, width = 0 } = editor.domElement?.firstElementChild?.getBoundingClientRect() ?? {};
  const line = document
    .elementFromPoint(left + width / 2, event.clientY)
    ?.closest('.bn-block-outer[data-id]');
  const { top = 0, height = 0 } = line?.getBoundingClientRect() ?? {};
  const beside = line?.getAttribute('data-id') ?? editor.document.at(-1)!.id;
  insertFiles(editor, files, beside, line && event.clientY < top + height / 2 ? 'before' : 'after');
}
