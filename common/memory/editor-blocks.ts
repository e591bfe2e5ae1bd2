/** The block editor's document format, as far as documents written as markdown need it. */
export interface TextRun {
  type: 'text';
  text: string;
  styles: { bold?: true; italic?: true; code?: true };
}

interface TableContent {
  type: 'tableContent';
  columnWidths: (number | null)[];
  headerRows: number;
  rows: { cells: TextRun[][] }[];
}

/** The editor refuses a block with a property that its type doesn't declare. */
export interface EditorBlock {
  type: 'paragraph' | 'heading' | 'bulletListItem' | 'numberedListItem' | 'quote' | 'codeBlock' | 'table';
  props: Record<string, string | number>;
  content: TextRun[] | TableContent;
  children: EditorBlock[];
}
