import {
  type Block,
  type BlockNoteEditor,
  type BlockNoteEditorOptions,
  COLORS_DEFAULT,
  createExtension,
  type DefaultBlockSchema,
  type DefaultInlineContentSchema,
  type DefaultStyleSchema,
  isTableCellSelection,
  markdownToHTML,
} from '@blocknote/core';
import { SuggestionMenu } from '@blocknote/core/extensions';
import { Fragment, Slice } from 'prosemirror-model';
import { Plugin } from 'prosemirror-state';
import { toast } from 'sonner';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import { anyPattern } from '@/common/text/any-pattern.pure';
import { BLANKS } from '@/common/text/blanks.pure';
import { splitAtFences } from '@/common/text/fences.pure';
import { plainNumbers } from '@/common/text/list-numbers.pure';
import { CELL_PADDING } from '@/src/components/common/copied-text';
import { CODE_LINE, EMPTY_TAG, NO_WIDTH, plainWords } from '@/src/components/common/markdown-text.pure';
import { filesAlone, insertFiles, keepPastedPictures, picturesInText } from './document-files';

type Options = BlockNoteEditorOptions<DefaultBlockSchema, DefaultInlineContentSchema, DefaultStyleSchema>;
type TextProps = NonNullable<NonNullable<Options['_tiptapOptions']>['editorProps']>;
type TextInput = NonNullable<TextProps['handleTextInput']>;
type Place = Parameters<TextInput>[0]['state']['selection']['$from'];
type View = Parameters<TextInput>[0];
type TextPaste = NonNullable<TextProps['handlePaste']>;

/** Behind a space a mark ends nothing, and before one it begins nothing. */
const STANDS_ALONE = /\s[*_~]*$|(?:^|\s)[*_~]+\s[^*_~]*$/;

const ENDS_BLANKS = new RegExp(`(?:${BLANKS.source})$`, 'u');

/** The editor takes the marks of `5 * 3 * 2` and `__.__` for emphasis; such a one is typed here, before its rules see it. */
const typeLoneMark: TextInput = (view, from, to, text) => {
  const { $from } = view.state.selection;
  if (!/^[*_~]$/.test(text) || $from.parent.type.spec.code) return false;
  const typed = $from.parent.textBetween(0, $from.parentOffset, undefined, ' ');
  if (!STANDS_ALONE.test(typed) && !ENDS_BLANKS.test(typed + text)) return false;
  view.dispatch(view.state.tr.insertText(text, from, to));
  return true;
};

/**
 * The editor makes an item of every number with a dot, and counts on from the first: of "3. June" below "17. May" it would
 * leave no 3. Any number that it wouldn't give the line itself is typed here.
 */
const typeDate: TextInput = (view, from, to, text) => {
  const { $from } = view.state.selection;
  const typed = $from.parent.textBetween(0, $from.parentOffset, undefined, ' ');
  const [, number] = /^\s?(\d+)\.$/.exec(typed) ?? [];
  const isBlock = $from.node(-1).type.name === 'blockContainer' && !$from.parent.type.spec.code;
  if (text !== ' ' || !number || !isBlock || isListNumber(Number(number), $from)) return false;
  view.dispatch(view.state.tr.insertText(text, from, to));
  endFalseList(view);
  return true;
};

/** Whoever writes "8. May" below a first item, "1. May", began no list: both lines read as they were typed. */
function endFalseList(view: Parameters<TextInput>[0]): void {
  const { tr, schema, selection } = view.state;
  const { $from } = selection;
  const at = $from.index(-2);
  const isItem = (index: number) =>
    $from.node(-2).maybeChild(index)?.firstChild?.type.name === 'numberedListItem';
  const isSecond = isItem(at - 1) && isItem(at) && !isItem(at - 2) && !isItem(at + 1);
  if (!isSecond || $from.parentOffset < $from.parent.content.size) return;
  const above = $from.posAtIndex(at - 1, -2) + 1;
  const { attrs } = tr.doc.nodeAt(above)!;
  // Changed first and last, the line above makes this a step of its own for who takes it back.
  tr.insertText(`${attrs.start || 1}. `, above + 1);
  tr.setNodeMarkup(tr.mapping.map($from.before()), schema.nodes.paragraph, $from.parent.attrs);
  view.dispatch(tr.setNodeMarkup(above, schema.nodes.paragraph, attrs));
}

/** A list begins with 1, or goes on from the one before it. */
function isListNumber(number: number, $from: Place): boolean {
  let last = 0;
  let isInList = false;
  for (const block of $from.node(-2).children.slice(0, $from.index(-2))) {
    const { type, attrs } = block.firstChild!;
    const isItem = type.name === 'numberedListItem';
    if (isItem) last = isInList ? last + 1 : attrs.start || 1;
    isInList = isItem;
  }
  const { type, attrs } = $from.parent;
  if (!isInList && type.name === 'numberedListItem') return number === (attrs.start || 1);
  return number === last + 1 || (number === 1 && !isInList);
}

/** The editor's own rule leaves the cursor behind the code that begins, and loses the words that stood there. */
const beginCode: TextInput = (view, _from, _to, text) => {
  const { tr, schema, selection } = view.state;
  const { $from, empty } = selection;
  const { parent, pos } = $from;
  const typed = parent.textBetween(0, $from.parentOffset, undefined, ' ');
  const [, language] = /^```(\S*)$/.exec(typed) ?? [];
  const isBlock = $from.node(-1).type.name === 'blockContainer' && !parent.type.spec.code;
  const isPlain = isBlock && parent.textContent.length === parent.content.size;
  if (text !== ' ' || language === undefined || !empty || !isPlain) return false;
  const start = $from.start();
  tr.removeMark(start, $from.end()).delete(start, pos);
  view.dispatch(tr.setNodeMarkup(start - 1, schema.nodes.codeBlock, { language: language || 'text' }));
  return true;
};

/**
 * Whole lines that are pasted in front of another one stay as they were, and so does that one. The editor would make the first
 * a line of its kind, and it one of the kind that stood behind them.
 */
const pasteInFront: TextPaste = (view, _event, slice) => {
  const { tr, selection } = view.state;
  const { $from, empty } = selection;
  const line = $from.parent;
  let first = slice.content.firstChild;
  while (first && !first.isTextblock) first = first.firstChild;
  const isInFront = empty && $from.parentOffset === 0 && line.content.size > 0;
  const isBlock = line.type.isInGroup('blockContent') && !line.type.spec.code;
  if (!isInFront || !isBlock || !first?.type.isInGroup('blockContent')) return false;
  const start = $from.before();
  const last = tr.replaceSelection(slice).doc.resolve(tr.mapping.map($from.pos));
  // Words alone go into the line.
  if (last.before() === start || tr.doc.nodeAt(start)?.textContent !== first.textContent) return false;
  tr.setNodeMarkup(start, first.type, first.attrs);
  if (last.parent.content.eq(line.content)) tr.setNodeMarkup(last.before(), line.type, line.attrs);
  view.dispatch(tr.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));
  return true;
};

/**
 * Tables, pictures and dividers that are pasted into a line with words stand below it, or above where one is in front of it.
 * The editor would hang them under that line, moved in as a part of it.
 */
const pasteBeside: TextPaste = (view, _event, slice) => {
  const { tr, selection } = view.state;
  const line = selection.$from.parent;
  let first = slice.content.firstChild;
  while (first && !first.type.isInGroup('blockContent')) first = first.firstChild;
  const isBlock = line.type.isInGroup('blockContent') && !line.type.spec.code;
  if (!first || first.isTextblock || !isBlock) return false;
  if (!selection.empty) tr.deleteSelection();
  const { $from } = tr.selection;
  if ($from.parent.content.size === 0) {
    // They take the place of an empty line.
    if (tr.docChanged) view.dispatch(tr);
    return false;
  }
  const place = $from.parentOffset === 0 ? $from.before(-1) : $from.after(-1);
  tr.replaceRange(place, place, slice);
  view.dispatch(tr.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));
  return true;
};

/**
 * The editor shows the colours that it has names for. Any other, as a dark page has them, would stay in the text unseen, and
 * come out in a letter that it is copied into.
 */
function dropHiddenColors(html: string): string {
  const pasted = document.createElement('template');
  pasted.innerHTML = html;
  const isHidden = (color?: string) => color !== undefined && !(color in COLORS_DEFAULT);
  for (const element of pasted.content.querySelectorAll<HTMLElement>('*')) {
    const { dataset } = element;
    if (isHidden(dataset.textColor)) delete dataset.textColor;
    if (isHidden(dataset.backgroundColor)) delete dataset.backgroundColor;
    if (dataset.styleType?.endsWith('Color') && isHidden(dataset.value))
      element.replaceWith(...element.childNodes);
  }
  return pasted.innerHTML;
}

/** The editor looks for the line that one writes in, and the whole text is in none. */
function writeOverAll({ state, dispatch }: View): false {
  if (state.selection.from === 0) dispatch(state.tr.deleteSelection());
  return false;
}

export const TEXT_RULES = {
  /** Whatever was pasted has been read by then, as a page or as markdown: only its bare addresses still become links. */
  enablePasteRules: ['link'],
  editorProps: {
    handleTextInput: ((...typed) =>
      beginCode(...typed) || typeLoneMark(...typed) || typeDate(...typed)) satisfies TextInput,
    handlePaste: ((...pasted) => pasteBeside(...pasted) || pasteInFront(...pasted)) satisfies TextPaste,
    transformPastedHTML: dropHiddenColors,
    /** The whole text is copied as its lines: as one part it would hang under the line that it is pasted into. */
    transformCopied: ((slice, { state: { doc, selection } }) =>
      selection.from === 0
        ? doc.slice(1, doc.content.size - 1)
        : slice) satisfies TextProps['transformCopied'],
    handleDOMEvents: {
      /** Files are put in by `dropFiles`. */
      drop: (_: unknown, event: DragEvent) => filesAlone(event.dataTransfer).length > 0,
      keypress: (view: View, { ctrlKey, altKey, metaKey }: KeyboardEvent) =>
        // With both a keyboard writes signs such as @.
        !metaKey && (!ctrlKey || altKey) && writeOverAll(view),
      compositionstart: writeOverAll,
      beforeinput: (view: View, { inputType }: InputEvent) =>
        inputType.startsWith('insert') && writeOverAll(view),
    },
  },
};

/** By itself the browser marks nothing in a text that begins with something to tick, and leaves out a picture there. */
export const MARKS_ALL = createExtension({
  key: 'marksAll',
  keyboardShortcuts: {
    'Mod-a': ({ editor }) => {
      const { commands } = editor._tiptapEditor;
      // From letter to letter, a text that begins with a table would come down to its first cell.
      if (editor.document[0]?.type === 'table') return commands.selectAll();
      return commands.setTextSelection({ from: 0, to: editor.prosemirrorState.doc.content.size });
    },
  },
});

const withIds = (lines: Fragment): Fragment =>
  Fragment.from(
    lines.content.map((node) => {
      if (node.isText || node.isTextblock) return node;
      const { type, attrs, marks, content } = node;
      const named = attrs.id === null ? { ...attrs, id: crypto.randomUUID() } : attrs;
      return type.create(named, withIds(content), marks);
    }),
  );

/**
 * To pasted lines without an id the editor gives one after the other, and keeps the whole text as it was before each: of thousands
 * the page would run out of memory.
 */
export const NAMES_PASTED = createExtension({
  key: 'namesPasted',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        transformPasted: ({ content, openStart, openEnd }) => new Slice(withIds(content), openStart, openEnd),
      },
    }),
  ],
});

/** What the editor leaves undone for a key that is about to be pressed in its text. */
export function prepareKey(
  editor: BlockNoteEditor,
  {
    target,
    key,
    shiftKey,
    ctrlKey,
    metaKey,
  }: Pick<KeyboardEvent, 'target' | 'key' | 'shiftKey' | 'ctrlKey' | 'metaKey'>,
): void {
  if (target !== editor.domElement || ctrlKey || metaKey) return;
  if (/^(Enter|Arrow)/.test(key)) closeEmptyMenu(editor);
  if (key === 'Enter') writeOverAll(editor.prosemirrorView);
  if (key === 'Tab' && !shiftKey) addRow(editor);
  else if (key.length === 1) writeBelowFile(editor);
}

/** In which nothing is found, as after `/tmp`: it would take the key, and the next words went on in the same line. */
function closeEmptyMenu(editor: BlockNoteEditor): void {
  const menu = editor.getExtension(SuggestionMenu);
  if (menu?.shown() && !editor.portalElement.querySelector('[role=option]')) menu.closeMenu();
}

/** In the last cell of a table Tab would move the whole table in. It leads on, into a new row. */
const addRow = (editor: BlockNoteEditor): void =>
  editor.transact((transaction) => {
    const { $to } = transaction.selection;
    if ($to.parent.type.name !== 'tableParagraph') return;
    const row = $to.node(-2);
    if ($to.indexAfter(-2) < row.childCount || $to.indexAfter(-3) < $to.node(-3).childCount) return;
    const cells = row.children.map(({ type, attrs }) => type.createAndFill({ ...attrs, rowspan: 1 })!);
    transaction.insert($to.after(-2), row.type.create(row.attrs, cells));
  });

/** A picture that was just put in is selected, and would swallow what one writes or pastes next. */
function writeBelowFile(editor: BlockNoteEditor): void {
  if ('node' in editor.prosemirrorState.selection) writeBelow(editor);
}

function writeBelow(editor: BlockNoteEditor): void {
  const { block, nextBlock } = editor.getTextCursorPosition();
  const isFree = nextBlock?.type === 'paragraph' && nextBlock.content.length === 0;
  const [line] = isFree ? [nextBlock] : editor.insertBlocks([{ type: 'paragraph' }], block, 'after');
  editor.setTextCursorPosition(line!);
}

/** Tab leads to the buttons for what is selected, or for a picture that is still to be chosen. */
export function goToButtons(editor: BlockNoteEditor): void {
  // Those for a selection that is gone are still fading.
  const shown = editor.prosemirrorState.selection.empty
    ? '.bn-panel'
    : ':is(.bn-panel, .bn-formatting-toolbar)';
  editor.portalElement.querySelector<HTMLElement>(`${shown} button:enabled`)?.focus();
}

const USES = ['keydown', 'pointerdown'] as const;

/** The editor's small windows lie beside the page. One that goes after it was used leaves the keyboard to the text. */
export function returnToText(editor: BlockNoteEditor): () => void {
  const windows = editor.portalElement;
  let at: EventTarget | null = null;
  const onUse = (event: Event) => {
    // Whoever is on the way past them uses none.
    at = 'key' in event && event.key === 'Tab' ? null : event.target;
  };
  const observer = new MutationObserver(() => {
    if (!(at instanceof Element) || at.isConnected) return;
    at = null;
    if (document.activeElement === document.body) editor.focus();
  });
  for (const use of USES) windows.addEventListener(use, onUse);
  observer.observe(windows, { childList: true, subtree: true });
  return () => {
    observer.disconnect();
    for (const use of USES) windows.removeEventListener(use, onUse);
  };
}

const FORMATTED = 'p, h1, h2, h3, h4, h5, h6, ul, ol, table, a[href], img, b, strong, i, em';
/** Richer than the page beside them. */
const OWN_FORMATS = ['vscode-editor-data', 'blocknote/html', 'text/markdown'];

/**
 * A page or a letter says itself what is a list or a link. The editor would go by the look of its words, and leave out
 * tables, pictures and links wherever two lines are numbered.
 */
export const pasteIntoDocument: NonNullable<Options['pasteHandler']> = ({
  event,
  editor,
  defaultPasteHandler,
}) => {
  writeOverAll(editor.prosemirrorView);
  const pasted = event.clipboardData;
  const files = filesAlone(pasted);
  if (files.length > 0) {
    insertFiles(editor, files, editor.getTextCursorPosition().block.id);
    return true;
  }
  const pictures = picturesInText(editor);
  writeBelowFile(editor);
  const { block } = editor.getTextCursorPosition();
  const nextBlock = editor.getNextBlock(editor.getSelection()?.blocks.at(-1) ?? block);
  const isTableHere = isInTable(editor);
  const page = new DOMParser().parseFromString(pasted?.getData('text/html') ?? '', 'text/html');
  const isCode = editor.transact(({ selection }) => selection.$from.parent.type.spec.code);
  if (isCode || !page.querySelector(FORMATTED) || OWN_FORMATS.some((type) => pasted?.types.includes(type)))
    // A text without marks keeps its lines: as markdown an address would be one.
    defaultPasteHandler({ plainTextAsMarkdown: false });
  else pastePage(editor, page, [...(pasted?.files ?? [])]);
  // In a cell one writes on there.
  if (!isTableHere) goBehindPasted(editor, block, nextBlock);
  if (!writeBehindSelection(editor) && !isTableHere && isInTable(editor)) writeBelow(editor);
  keepPastedPictures(editor, pictures);
  return true;
};

/** A table or picture that was pasted leaves the cursor in the line above or below it. */
function goBehindPasted(editor: BlockNoteEditor, above: Block, below: Block | undefined): void {
  const { block, nextBlock } = editor.getTextCursorPosition();
  const isAbove =
    block.id === above.id && nextBlock && nextBlock.id !== below?.id && !Array.isArray(nextBlock.content);
  if (!isAbove && block.id !== below?.id) return;
  const siblings = editor.getParentBlock(block)?.children ?? editor.document;
  const last = below ? editor.getPrevBlock(below) : siblings.at(-1);
  if (last) editor.setTextCursorPosition(last, 'end');
}

/** Word names pictures by their place on the disk, and letters by their own parts: neither can be read from here. */
function pastePage(editor: BlockNoteEditor, page: Document, files: readonly File[]): void {
  readablePage(page);
  const lost = page.querySelectorAll(`img:not(${PICTURE})`);
  for (const picture of lost) picture.remove();
  const isAlone = lost.length > 0 && !page.body.textContent?.trim() && !page.querySelector('img');
  if (isAlone && files.length > 0) {
    insertFiles(editor, files, editor.getTextCursorPosition().block.id);
    return;
  }
  // A cell takes words alone: pictures stand below its table.
  const pictures = isInTable(editor) ? [...page.querySelectorAll(PICTURE)] : [];
  const drawn = pictures.map(({ outerHTML }) => editor.tryParseHTMLToBlocks(outerHTML)[0]!);
  if (drawn.length > 0) editor.insertBlocks(drawn, editor.getTextCursorPosition().block, 'after');
  for (const picture of pictures) picture.remove();
  if (drawn.length === 0 || page.body.textContent?.trim()) editor.pasteHTML(page.body.innerHTML);
  if (lost.length > 0)
    toast.info('Not every picture came along.', {
      description: 'Copy what is missing by itself, or add it as a file.',
    });
}

/** Cells that were pasted into a table stay selected, as words that became a link do: what one types next would take their place. */
export function writeBehindSelection(editor: BlockNoteEditor): boolean {
  const { selection } = editor.prosemirrorState;
  const isCells = isTableCellSelection(selection);
  if (!isCells && (selection.empty || 'node' in selection)) return false;
  return editor._tiptapEditor.commands.setTextSelection(isCells ? selection.to - 1 : selection.to);
}

const isInTable = (editor: BlockNoteEditor) => editor.getTextCursorPosition().block.type === 'table';

/** Stands for a tag that breaks a line, also in a table, which ends with its line. */
const BREAK = '\u2028';

const CODE_OR_TAG = anyPattern('gimu', [
  CODE_LINE,
  /`[^`\n]*`/imu,
  /<!--[\s\S]*?-->/imu,
  /<(?:(?<end>\/?)(?<name>[a-z][a-z\d-]*)(?:\s[^<>]*)?\/?>|(?=[!?]))/imu,
]);

/**
 * The editor leaves out the tags of a markdown text, and with some the words between or behind them. Breaks part lines, and
 * what has no other end is a word, as in "Dear <name>": with a letter behind its bracket that no tag has, it is read as one.
 */
function withoutTags(text: string): string {
  const tags = new Set(text.toLowerCase().match(/<\/?[a-z][a-z\d-]*/g));
  return text.replace(CODE_OR_TAG, (whole, ...found) => {
    const { end, name = '' } = found.at(-1);
    const tag = name.toLowerCase();
    if (tag === 'br') return BREAK;
    if (tag === 'hr') return '\n\n---\n\n';
    if (whole.startsWith('<!--') || tags.has(`<${end ? '' : '/'}${tag}`)) return '';
    return !whole.startsWith('<') || EMPTY_TAG.test(tag) ? whole : whole.replace('<', `<${NO_WIDTH}`);
  });
}

/**
 * Names, an address or a poem with a single mark in it are markdown to the editor, which would join their lines. Two
 * spaces at its end keep a line, as a backslash there does; code has its own.
 */
export function keepPastedLines(editor: BlockNoteEditor): void {
  editor.pasteMarkdown = (markdown) => {
    const lines = splitAtFences(plainNumbers(markdown.replaceAll('\r\n', '\n'))).map(({ code, text }) =>
      code ? text : plainWords(withoutTags(text)).replace(/(?<!\\)\n/g, '  \n'),
    );
    const html = markdownToHTML(lines.join('\n')).replaceAll(NO_WIDTH, '').replaceAll(BREAK, '<br>');
    // Else the next line would begin with a space.
    editor.pasteHTML(html.replaceAll('<br>\n', '<br>'));
  };
}

/** For what is copied or cut: its text, once the editor has put it there in its other forms. */
export function copiesText(editor: BlockNoteEditor) {
  let code: string | undefined;
  const before = () => {
    const { doc, selection } = editor.prosemirrorState;
    const { $from, $to } = selection;
    const isCode = $from.parent.type.spec.code && $from.sameParent($to);
    code = isCode ? doc.textBetween($from.pos, $to.pos, undefined, '\n') : undefined;
  };
  const after = ({ clipboardData }: Pick<ClipboardEvent, 'clipboardData'>) => {
    if (!clipboardData?.types.includes('blocknote/html')) return;
    const html = clipboardData.getData('text/html');
    // The editor's own text has signs for spaces, and of code neither its lines nor how far they are moved in.
    clipboardData.setData('text/plain', code ?? blocksToMarkdown(editor.tryParseHTMLToBlocks(html)));
    clipboardData.setData('text/html', asInLetters(html));
  };
  return { onCopyCapture: before, onCutCapture: before, onCopy: after, onCut: after };
}

/**
 * Letters have a style of their own. In it the columns of a table would touch, and paragraphs part its rows and the items of
 * a list, and what is to be ticked from its box.
 */
function asInLetters(html: string): string {
  const copied = document.createElement('template');
  copied.innerHTML = html;
  for (const table of copied.content.querySelectorAll('table'))
    table.setAttribute('cellpadding', CELL_PADDING);
  for (const words of copied.content.querySelectorAll(':is(td, th, li) > p:first-of-type'))
    words.replaceWith(...words.childNodes);
  return copied.innerHTML;
}

const SIGNS = '0123456789+-=()ni';
const RAISED = [...'⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿⁱ'];
const LOWERED = [...'₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₙᵢ'];

const EMOJI = /^[^\p{L}\p{N}\s]*[\p{Extended_Pictographic}\p{Regional_Indicator}][^\p{L}\p{N}\s]*$/u;

/** A page in forms that the editor has, so that no numbers, lines or items run together. */
export function readablePage(page: Document): string {
  // A note of that page or a file beside it would be looked for in Brimlet.
  for (const link of page.querySelectorAll<HTMLAnchorElement>('a[href]'))
    if (link.origin === location.origin) link.replaceWith(...link.childNodes);
  for (const raised of page.querySelectorAll('sup, [style*="vertical-align:super"]'))
    writeInSigns(raised, RAISED);
  for (const lowered of page.querySelectorAll('sub, [style*="vertical-align:sub"]'))
    writeInSigns(lowered, LOWERED);
  readWordLists(page);
  readBoxes(page);
  // Letters and chats draw them, and a picture parts a sentence.
  for (const emoji of page.querySelectorAll('img')) if (EMOJI.test(emoji.alt)) emoji.replaceWith(emoji.alt);
  // They only count who reads a letter.
  for (const pixel of page.querySelectorAll('img:is([width="1"], [height="1"])')) pixel.remove();
  readTables(page);
  standApart(page, 'blockquote:not(:is(td, th) *)', `ul, ol, table, pre, ${PICTURE}`);
  standApart(page, 'p, h1, h2, h3, h4, h5, h6', PICTURE);
  joinLines(page);
  return page.body.innerHTML;
}

/** `10<sup>6</sup>` isn't 106. Words, as in 1st, read well on the line. */
function writeInSigns(element: Element, signs: readonly string[]): void {
  const texts = element.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    const written = [...text.data.replaceAll('−', '-')].map((sign) => signs[SIGNS.indexOf(sign)]);
    if (written.every(Boolean)) text.data = written.join('');
  }
}

/** What a letter brings along in its own parts has no address here. */
const PICTURE = 'img:is([src^="http"], [src^="data:"])';

/**
 * Letters are laid out with tables in tables, or of one cell. In those that hold data a cell takes words alone: pictures
 * stand above.
 */
function readTables(page: Document): void {
  for (const table of page.querySelectorAll('table')) {
    // The editor would make a row of it, and leave the real heads plain.
    if (table.caption) {
      const title = page.createElement('p');
      title.append(...table.caption.childNodes);
      table.before(title);
      table.deleteCaption();
    }
    const cells = [...table.rows].flatMap((row) => [...row.cells]);
    if (cells.length > 1 && !table.querySelector('table')) {
      table.before(...table.querySelectorAll(PICTURE));
      continue;
    }
    const parts = cells.map((cell) => {
      const part = page.createElement('div');
      part.append(...cell.childNodes);
      return part;
    });
    table.replaceWith(...parts);
  }
}

/** Documents of the web draw the box of an item to tick, and say only to screen readers what it is. */
function readBoxes(page: Document): void {
  for (const item of page.querySelectorAll('li[role=checkbox]')) {
    const box = page.createElement('input');
    box.type = 'checkbox';
    box.toggleAttribute('checked', item.getAttribute('aria-checked') === 'true');
    if (item.firstElementChild?.matches('img')) item.firstElementChild.remove();
    item.prepend(box);
  }
}

/** Quotations and paragraphs take words alone, too: what else is in them stands between these, or it would be lost. */
function standApart(page: Document, holders: string, others: string): void {
  for (const holder of page.querySelectorAll(holders)) {
    const parts = holder.querySelectorAll(others);
    for (const part of parts) {
      // One in another has gone with it.
      if (!holder.contains(part)) continue;
      const above = page.createRange();
      above.setStartBefore(holder);
      above.setEndBefore(part);
      const words = above.extractContents();
      if (words.textContent?.trim()) holder.before(words);
      holder.before(part);
    }
    if (parts.length > 0 && !holder.textContent?.trim()) holder.remove();
  }
}

const LINE = ':is(td, th, blockquote) :is(p, div, li, h1, h2, h3, h4, h5, h6, blockquote)';

/** A cell holds one paragraph, and so does a quotation: breaks keep its lines apart. */
function joinLines(page: Document): void {
  const goesOn = (node: Node | null) => node && node.nodeName !== 'BR';
  for (const list of page.querySelectorAll(':is(td, th) :is(ul, ol)')) list.replaceWith(...list.childNodes);
  for (const line of page.querySelectorAll(LINE)) {
    for (const side of [line.previousSibling, line.nextSibling])
      if (side?.nodeName === '#text' && !side.textContent?.trim()) side.remove();
    const isEmpty = !line.textContent?.trim() && !line.querySelector('br, img');
    if (!isEmpty && goesOn(line.previousSibling)) line.before(page.createElement('br'));
    if (!isEmpty && goesOn(line.nextSibling) && goesOn(line.lastChild)) line.after(page.createElement('br'));
    line.replaceWith(...line.childNodes);
  }
}

/** Word writes the items of a list as paragraphs that begin with a sign or number, and say in their style how deep they are. */
function readWordLists(page: Document): void {
  const made = new Set<Element | null>();
  for (const line of page.querySelectorAll('p[style*="mso-list:l"]')) {
    const sign = line.querySelector('[style*="mso-list:Ignore"]');
    const words = sign?.textContent?.trim() ?? '';
    sign?.remove();
    const item = page.createElement('li');
    item.append(...line.childNodes);
    const newList = () => {
      const list = page.createElement(/[\p{L}\p{N}][.)]$/u.test(words) ? 'ol' : 'ul');
      if (Number.parseInt(words, 10) > 1) list.setAttribute('start', String(Number.parseInt(words, 10)));
      return list;
    };
    const level = Number(/level(\d)/.exec(line.getAttribute('style') ?? '')?.[1] ?? 1);
    let list = line.previousElementSibling;
    if (!list || !made.has(list) || (level === 1 && list.localName !== newList().localName)) {
      list = newList();
      made.add(list);
      line.before(list);
    } else
      for (let depth = 1; depth < level; depth++) {
        const outer: Element = list.lastElementChild!;
        if (!outer.lastElementChild?.matches('ul, ol')) outer.append(newList());
        list = outer.lastElementChild!;
      }
    list.append(item);
    line.remove();
  }
}
