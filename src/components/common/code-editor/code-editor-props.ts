export interface CodeEditorProps {
  value: string;
  /** Wins over what the file's name says. */
  language?: string;
  filename?: string;
  /** Where another text is shown in between, undoing goes on under this name; see `KeepsState`. */
  keptAs?: string;
  onChange?: (text: string) => void;
  readOnly?: boolean;
  /** Names it for people who listen to the page; else the file's name does. */
  label?: string;
  /** Shown while it is empty. */
  placeholder?: string;
  height?: string | number;
  className?: string;
  /** Called with the file whose import was pressed with Ctrl or Cmd held; needs the next two. */
  onOpenFile?: (relativePath: string) => void;
  currentFileRelativePath?: string;
  /** The files that there are. It is asked once an import was pressed. */
  allRelativePaths?: () => Promise<readonly string[]>;
  /** Called on Ctrl or Cmd + S. */
  onSave?: (text: string) => void;
  /** Where to put the cursor, or without a line just the keyboard; a new object goes there again. */
  reveal?: { line?: number; column?: number };
}
