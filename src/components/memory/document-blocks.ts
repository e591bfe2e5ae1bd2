import { BlockNoteEditor, BlockNoteSchema, defaultBlockSpecs, type PartialBlock } from '@blocknote/core';
import type { SuggestionMenuOptions } from '@blocknote/core/extensions';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import type { DocumentRow } from '@/common/records/project-memory';
import { type Block, commonBlocks, type DocumentText } from './document-text.pure';

const { image } = defaultBlockSpecs;
const { render, toExternalHTML } = image.implementation;
type Picture = Parameters<typeof render>[0];

/** A picture without a name would be read out by that of the editor. */
const named = (picture: Picture): Picture => {
  const { name, caption } = picture.props;
  return { ...picture, props: { ...picture.props, name: name || caption || 'Picture' } };
};

const namedImage: typeof image = {
  ...image,
  implementation: {
    ...image.implementation,
    render(picture, editor) {
      return render.call(this, named(picture), editor);
    },
    toExternalHTML(picture, editor, context) {
      return toExternalHTML?.call(this, named(picture), editor, context);
    },
  },
};

export const DOCUMENT_SCHEMA = BlockNoteSchema.create({
  blockSpecs: { ...defaultBlockSpecs, image: namedImage },
});

const known = (blocks: readonly Block[]): Block[] =>
  blocks.length > 0 ? BlockNoteEditor.create({ initialContent: blocks as PartialBlock[] }).document : [];

/** Blocks with every property the editor gives them, so that equal ones look equal whoever wrote them. */
function readBlocks(json: string): Block[] {
  const blocks = JSON.parse(json) as Block[];
  try {
    return known(blocks);
  } catch {
    // A block of a kind that this editor doesn't have stands there as its words.
    return blocks.flatMap((block) => {
      try {
        return known([block]);
      } catch {
        return known([{ type: 'paragraph', content: blocksToMarkdown([block]) }]);
      }
    });
  }
}

export const textOfRow = ({ title, docKind, labels, contentJson }: DocumentRow): DocumentText => ({
  title,
  kind: docKind,
  labels,
  blocks: readBlocks(contentJson),
});

/**
 * Puts into the editor what others wrote, and leaves alone what stays: somebody may be writing there. Whoever takes back
 * what they did takes back nothing of it.
 */
export const showBlocks = (editor: BlockNoteEditor, next: readonly Block[]): void =>
  editor.transact((transaction) => {
    transaction.setMeta('addToHistory', false);
    replaceChanged(editor, next);
  });

function replaceChanged(editor: BlockNoteEditor, next: readonly Block[]): void {
  const now = editor.document;
  const staying = new Map(commonBlocks(next, now));
  const fresh = (block: Block) => ({ ...block, id: undefined }) as PartialBlock;
  if (staying.size === 0) {
    editor.replaceBlocks(now, next.map(fresh));
    return;
  }
  const gone = now.filter((_, at) => ![...staying.values()].includes(at));
  let added: PartialBlock[] = [];
  let last = now[0]!;
  next.forEach((block, at) => {
    const place = staying.get(at);
    if (place === undefined) {
      added.push(fresh(block));
      return;
    }
    last = now[place]!;
    if (added.length > 0) editor.insertBlocks(added, last, 'before');
    added = [];
  });
  if (added.length > 0) editor.insertBlocks(added, last, 'after');
  if (gone.length > 0) editor.removeBlocks(gone);
}

/** The editor numbers its lists with a change that reaches them: this one reaches all, and changes nothing. */
export const numberLists = (editor: BlockNoteEditor): void =>
  editor.transact((transaction) => {
    transaction.setNodeMarkup(0).setMeta('addToHistory', false);
  });

type OpensMenu = NonNullable<SuggestionMenuOptions['shouldOpen']>;

/** Inside a word the sign belongs to the text: Enter after `8:30`, `3/4` or `km/h` ends the line and chooses nothing. */
export const opensEmojiMenu: OpensMenu = ({ selection: { $from } }) =>
  !/\S$/.test($from.parent.textBetween(0, $from.parentOffset, undefined, ' '));

/** What is typed behind the colon of `:smile`, `:t-shirt` or `:+1`, from its first sign on. `:)` and `:D` are themselves meant. */
export const isEmojiName = (typed: string): boolean => /^(.?$|[\p{L}\p{N}][\p{L}\p{N}-]|[+-]\d)/u.test(typed);

/** A cell holds text alone. */
export const opensBlockMenu: OpensMenu = (transaction) =>
  !transaction.selection.$from.parent.type.isInGroup('tableContent') && opensEmojiMenu(transaction);
