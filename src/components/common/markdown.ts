import rehypeHighlight from 'rehype-highlight';
import rehypeRaw from 'rehype-raw';
import rehypeSanitize, { defaultSchema } from 'rehype-sanitize';
import rehypeStringify from 'rehype-stringify';
import remarkBreaks from 'remark-breaks';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import remarkRehype from 'remark-rehype';
import { unified } from 'unified';
import { EMPTY_TAG, NO_WIDTH, OWN_NAMES, tidyMarkdown } from './markdown-text.pure';

const HIGHLIGHTS = (
  'addition attr attribute built_in bullet char code comment deletion doctag emphasis formula keyword link ' +
  'literal meta name number operator params property punctuation quote regexp section selector-attr ' +
  'selector-class selector-id selector-pseudo selector-tag string strong subst symbol tag template-tag ' +
  'template-variable title type variable'
)
  .split(' ')
  .map((name) => `hljs-${name}`);

const WRITTEN_NUMBERS = 'written-numbers';

/** What the sanitizer lets through by default, and the classes that colour code and place numbers. */
const SCHEMA = {
  ...defaultSchema,
  clobberPrefix: OWN_NAMES,
  attributes: {
    ...defaultSchema.attributes,
    code: [
      ...(defaultSchema.attributes?.code ?? []).filter((rule) => !Array.isArray(rule)),
      ['className', 'hljs', /^language-/, /^hljs-/] as [string, ...(string | RegExp)[]],
    ],
    div: [...(defaultSchema.attributes?.div ?? []), ['className', WRITTEN_NUMBERS] as [string, string]],
    span: [...(defaultSchema.attributes?.span ?? []), ['className', ...HIGHLIGHTS] as [string, ...string[]]],
  },
};

interface Node {
  type: string;
  value?: string;
  ordered?: boolean;
  position?: { start: { offset?: number } };
  data?: object;
  tagName?: string;
  properties?: Record<string, unknown>;
  children?: Node[];
}

const reader = unified().use(remarkParse).use(remarkGfm).use(remarkBreaks).freeze();

/** Whether what looks like a tag has its other end beside it, or needs none. */
function isTag(children: Node[], at: number): boolean {
  const [, end, name] = /^\s*<(\/?)([a-z][\w:-]*)/i.exec(children[at]?.value ?? '') ?? [];
  if (!name || EMPTY_TAG.test(name)) return true;
  const other = new RegExp(`<${end ? '' : '/'}${name}(?![\\w:-])`, 'i');
  const others = end ? children.slice(0, at) : children.slice(at);
  return others.some(({ type, value }) => type === 'html' && other.test(value ?? ''));
}

/**
 * "List<String>", "write to <name>", "a <script> tag": what looks like a tag and has no other end is a word. Read as a tag it
 * would be missing, with all that stands behind it.
 */
function keepWords() {
  const visit = (node: Node) => {
    const { type, children } = node;
    if (children)
      node.children = children.flatMap((child, at) => {
        if (child.type !== 'html' || isTag(children, at)) return visit(child);
        if (type !== 'root') return { type: 'text', value: child.value };
        const words = reader.parse(`\\${child.value?.trimStart()}`);
        return visit(reader.runSync(words) as Node).children ?? [];
      });
    return node;
  };
  return (root: Node) => void visit(root);
}

/**
 * The page counts the items of a list from 1, or on from the list before it. Other numbers are written before the words:
 * "17. May" above "3. June" is no 17 and 18, and whoever copies them wants the days, too.
 */
function writeNumbers() {
  return (root: Node, file: object) => {
    const text = String(file);
    const numberOf = ({ position }: Node) =>
      /^\d+./.exec(text.slice(position!.start.offset).slice(0, 10))?.[0] ?? '';
    /** Answers with which number a list behind the node would go on. */
    const visit = (node: Node, next: number): number => {
      const { ordered, children = [] } = node;
      children.reduce((after, child) => visit(child, after), 1);
      if (!ordered) return next;
      const written = children.map(numberOf);
      const numbers = written.map((number) => Number.parseInt(number, 10));
      const countsFrom = (first: number) => numbers.every((number, at) => number === first + at);
      if (!countsFrom(1) && !countsFrom(next) && numbers.some((number) => number !== 1)) {
        const data = { hName: 'div', hProperties: { className: [WRITTEN_NUMBERS] } };
        Object.assign(node, { ordered: false, start: null, data });
        for (const [at, item] of children.entries()) {
          item.data = { hName: 'div' };
          if (item.children?.[0]?.type !== 'paragraph')
            item.children = [{ type: 'paragraph', children: [] }, ...(item.children ?? [])];
          item.children[0]!.children!.unshift({ type: 'text', value: `${written[at]} ` });
        }
        // What goes on from days are days, too.
        return 1;
      }
      return numbers[0]! + numbers.length;
    };
    visit(root, 1);
  };
}

/** Files are named by their place on this computer, too, which isn't an address of the web. */
function linkFiles() {
  const visit = ({ properties, children }: Node) => {
    const { href } = properties ?? {};
    if (typeof href === 'string')
      properties!.href = href
        .replace(/^file:\/\/(?:localhost)?(?=\/)/i, '')
        .replace(/^[a-z]:(?=\/|%5C)/i, '/$&');
    children?.forEach(visit);
  };
  return visit;
}

/**
 * Showing a picture asks somebody for it: the page server, whatever the address does there, or a stranger, who
 * learns from the address what an agent was made to write into it. So a picture becomes a link, to be followed by
 * a person; the view decides what a link to a file means, and draws those that lie beside a text.
 */
function linkPictures() {
  const visit = (node: Node) => {
    const { src, alt, width = '' } = node.properties ?? {};
    if (node.tagName === 'source') node.properties = {};
    if (node.tagName === 'img') {
      node.tagName = 'a';
      node.properties = src ? { href: src, dataPicture: width } : {};
      node.children = [{ type: 'text', value: String(alt || src || '') } as Node];
    }
    node.children?.forEach(visit);
  };
  return visit;
}

/** Colours code, also where its language has to be guessed. A guess is never told as the language of the block. */
function colourCode() {
  const highlight = rehypeHighlight({ detect: true });
  const isLanguage = (name: string) => name.startsWith('language-');
  const blocks = (node: Node): Node[] => [
    ...(node.tagName === 'code' ? [node] : []),
    ...(node.children ?? []).flatMap(blocks),
  ];
  const classes = (block: Node) => block.properties?.className as string[] | undefined;
  return (...run: Parameters<typeof highlight>) => {
    const unnamed = blocks(run[0]).filter((block) => !classes(block)?.some(isLanguage));
    highlight(...run);
    for (const block of unnamed) {
      const guessed = classes(block)?.findIndex(isLanguage) ?? -1;
      if (guessed >= 0) classes(block)!.splice(guessed, 1);
    }
  };
}

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;
const WITH_MARKS = ['ul', 'ol', 'div', 'blockquote', 'table'];

/** A list of Arabic or Hebrew has its dots on the right, and a table there its first column. */
function turnLists() {
  const textOf = ({ value = '', children = [] }: Node): string => value + children.map(textOf).join('');
  return ({ children = [] }: Node) => {
    for (const block of children) {
      if (WITH_MARKS.includes(block.tagName ?? '') && RIGHT_TO_LEFT.test(textOf(block)))
        block.properties = { ...block.properties, dir: 'auto' };
    }
  };
}

const pipeline = unified()
  .use(remarkParse)
  .use(remarkGfm)
  .use(remarkBreaks)
  .use(writeNumbers)
  .use(keepWords)
  .use(remarkRehype, { allowDangerousHtml: true, clobberPrefix: '' })
  .use(rehypeRaw)
  .use(linkFiles)
  .use(colourCode)
  .use(rehypeSanitize, SCHEMA)
  .use(linkPictures)
  .use(turnLists)
  .use(rehypeStringify)
  .freeze();

/** Turns what people and agents write into safe HTML with coloured code. */
export async function processMarkdown(text: string | null | undefined): Promise<string> {
  if (!text) return '';
  const html = String(await pipeline.process(tidyMarkdown(text)));
  // Where the spaces of a line are kept, its end would be there twice.
  return html.replaceAll(NO_WIDTH, '').replaceAll('<br>\n', '<br>');
}
