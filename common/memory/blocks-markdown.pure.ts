import { isRecord } from '@/common/daemon/json.pure';

/**
 * The editor's blocks as markdown, for whoever reads a document without the editor. It takes whatever the editor stores:
 * unknown blocks and runs still give their text.
 */
export function blocksToMarkdown(blocks: unknown): string {
  const parts: string[] = [];
  let before: string | undefined;
  let number = 0;
  for (const block of Array.isArray(blocks) ? blocks.filter(isRecord) : []) {
    const type = String(block.type);
    const props = isRecord(block.props) ? block.props : {};
    if (type !== 'numberedListItem') number = 0;
    else number = number ? number + 1 : Number(props.start) || 1;
    const own = blockText(type, props, block.content, number);
    const inner = blocksToMarkdown(block.children);
    const isItem = type.endsWith('ListItem');
    // As far in as the words of the item begin, or it would be a list of its own.
    const indent = ' '.repeat(number ? `${number}. `.length : 2);
    const text = [own, isItem ? inner.replace(/^(?=.)/gm, indent) : inner].filter(Boolean);
    if (text.length === 0) continue;
    if (before !== undefined) parts.push(isItem && before === type ? '\n' : '\n\n');
    parts.push(text.join(isItem ? '\n' : '\n\n'));
    before = type;
  }
  return parts.join('');
}

function blockText(type: string, props: Record<string, unknown>, content: unknown, number: number): string {
  const text = inlineText(content);
  switch (type) {
    case 'heading':
      return `${'#'.repeat(Number(props.level) || 1)} ${text}`;
    case 'bulletListItem':
    case 'toggleListItem':
      return `- ${text}`;
    case 'numberedListItem':
      return `${number}. ${text}`;
    case 'checkListItem':
      return `- [${props.checked ? 'x' : ' '}] ${text}`;
    case 'quote':
      return text.replace(/^/gm, '> ');
    case 'codeBlock':
      return codeText(props.language === 'text' ? '' : String(props.language ?? ''), plainText(content));
    case 'table':
      return tableText(isRecord(content) ? content.rows : undefined);
    case 'divider':
      return '---';
    default:
      if (!props.url) return text;
      return `${type === 'image' ? '!' : ''}[${props.caption || props.name || type}](${props.url})`;
  }
}

function codeText(language: string, code: string): string {
  let fence = '```';
  // Code that has one itself would end there.
  while (code.includes(fence)) fence += '`';
  return [fence + language, code, fence].join('\n');
}

/** As in browsers, whatever a page that somebody pasted says. */
const WIDEST = 1_000;

function tableText(rows: unknown): string {
  const written = Array.isArray(rows) ? rows.filter(isRecord) : [];
  const lines: string[][] = written.map(() => []);
  for (const [at, { cells }] of written.entries()) {
    const line = lines[at]!;
    for (const cell of Array.isArray(cells) ? cells : []) {
      let column = 0;
      while (line[column] !== undefined) column++;
      // Markdown has no wide or high cells: the rest of such a one is empty.
      const { colspan = 1, rowspan = 1 } = isRecord(cell) && isRecord(cell.props) ? cell.props : {};
      const width = Math.min(Number(colspan), WIDEST);
      for (const covered of lines.slice(at, at + Number(rowspan)))
        for (let right = 0; right < width; right++) covered[column + right] = '';
      // A cell is its runs, or a record around them.
      line[column] = cellText(isRecord(cell) ? cell.content : cell);
    }
  }
  const [header = []] = lines;
  lines.splice(
    1,
    0,
    header.map(() => '---'),
  );
  return lines.map((cells) => `| ${cells.join(' | ')} |`).join('\n');
}

/** Neither a bar nor a line break may end the cell. */
const cellText = (content: unknown) =>
  inlineText(content)
    .replaceAll('|', '\\|')
    .replace(/\s*\n\s*/g, ' ');

const MARKS = [
  ['code', '`'],
  ['strike', '~~'],
  // Underscores, so that a name like `my_own_word`, once taken for emphasis, reads the same again.
  ['italic', '_'],
  ['bold', '**'],
] as const;

function inlineText(content: unknown): string {
  if (typeof content === 'string') return content;
  return (Array.isArray(content) ? content.filter(isRecord) : [])
    .map((run) => {
      if (run.type === 'link') return `[${inlineText(run.content)}](${run.href})`;
      const styles = isRecord(run.styles) ? run.styles : {};
      const text = String(run.text ?? '');
      // A mark stands close to its words: the editor often takes the space behind them along.
      const words = styles.code ? text : text.trim();
      const [before, behind] = [
        text.slice(0, text.indexOf(words)),
        text.slice(text.indexOf(words) + words.length),
      ];
      return before + marked(words, styles) + behind;
    })
    .join('');
}

const marked = (text: string, styles: Record<string, unknown>) =>
  text && MARKS.reduce((inner, [style, mark]) => (styles[style] ? mark + inner + mark : inner), text);

const plainText = (content: unknown) =>
  (Array.isArray(content) ? content.filter(isRecord) : []).map(({ text }) => text ?? '').join('');
