'use client';

import {
  defaultKeymap,
  history,
  historyField,
  historyKeymap,
  indentWithTab,
  isolateHistory,
} from '@codemirror/commands';
import {
  bracketMatching,
  HighlightStyle,
  indentOnInput,
  indentUnit,
  syntaxHighlighting,
} from '@codemirror/language';
import { highlightSelectionMatches, searchKeymap } from '@codemirror/search';
import { Compartment, EditorState, type Extension, Facet } from '@codemirror/state';
import {
  drawSelection,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers,
  placeholder,
} from '@codemirror/view';
import { tags } from '@lezer/highlight';
import { useEffect, useId, useLayoutEffect, useRef } from 'react';
import { useKeptState } from '@/src/components/common/kept-state';
import { cn } from '@/src/components/kit';
import type { CodeEditorProps } from './code-editor-props';
import { loadLanguage } from './language-support';
import { editorLanguage } from './languages.pure';
import { importedPath, resolveImport } from './resolve-import.pure';

const languagePart = new Compartment();
const readOnlyPart = new Compartment();
const lineEndPart = new Compartment();
/** What can be undone. */
const PAST = { history: historyField };

export function Editor(props: CodeEditorProps) {
  const { value, filename, readOnly = false, height = '100%', className, reveal } = props;
  const language = props.language ?? editorLanguage(filename);
  const place = useRef<HTMLDivElement>(null);
  const wayOut = useId();
  const view = useRef<EditorView>(undefined);
  // The editor lives longer than the functions it was given.
  const latest = useRef(props);
  latest.current = props;
  const [kept] = useKeptState<{ state?: EditorState }>(props.keptAs, {});

  useLayoutEffect(() => {
    const editor = new EditorView({
      parent: place.current!,
      state: stateOf(latest.current.value, latest, wayOut, [], kept.state),
    });
    view.current = editor;
    return () => {
      kept.state = editor.state;
      editor.destroy();
    };
  }, [wayOut, kept]);

  // At once, because after the next letter the page's own echo of this one would count as a text from outside.
  useLayoutEffect(() => {
    const editor = view.current!;
    const { state } = editor;
    if (value === textOf(state)) return;
    // Without a name it may be another file's, which undoing must not bring back.
    const written =
      latest.current.keptAs === undefined || !leadsTo(state, value) ? null : overwrite(state, value);
    const next = written ?? stateOf(value, latest, wayOut, languagePart.get(state));
    const anchor = Math.min(state.selection.main.head, next.doc.length);
    editor.setState(next.update({ selection: { anchor } }).state);
  }, [value, wayOut]);

  useEffect(() => {
    view.current!.dispatch({ effects: readOnlyPart.reconfigure(EditorState.readOnly.of(readOnly)) });
  }, [readOnly]);

  useEffect(() => {
    let current = true;
    loadLanguage(language).then(
      (support) => {
        if (current) view.current?.dispatch({ effects: languagePart.reconfigure(support) });
      },
      // The text stands without its colours.
      (error) => console.error('Failed to load the colours of a language:', error),
    );
    return () => {
      current = false;
    };
  }, [language]);

  useEffect(() => {
    if (!reveal) return;
    const editor = view.current!;
    editor.focus();
    if (reveal.line === undefined) return;
    const { doc } = editor.state;
    const line = doc.line(Math.min(Math.max(1, reveal.line), doc.lines));
    const position = Math.min(line.from + Math.max(0, (reveal.column ?? 1) - 1), line.to);
    editor.dispatch({
      selection: { anchor: position },
      effects: EditorView.scrollIntoView(position, { y: 'center' }),
    });
  }, [reveal]);

  return (
    <div className={cn('flex min-h-0 flex-col overflow-hidden', className)} style={{ height }}>
      <div ref={place} className="peer min-h-0 flex-1" />
      {readOnly ? null : (
        <p
          id={wayOut}
          className="hidden shrink-0 bg-[#171717] px-4 py-1 text-[#a3a3a3] text-xs peer-has-[:focus]:block"
        >
          Esc, then Tab leaves the editor.
        </p>
      )}
    </div>
  );
}

/** What comes out has the line ends that went in. */
const lineEnd = Facet.define<string, string>({ combine: ([given]) => given ?? '\n' });
const textOf = (state: EditorState) => state.doc.sliceString(0, state.doc.length, state.facet(lineEnd));

/** Where a file mixes its line ends, the returns stay in the text as they are. */
const isMixed = (text: string) => text.includes('\r') && /\r(?!\n)|(?<!\r)\n/.test(text);

/** A single line has no end to tell by: then they are as they were before. */
function lineEnds(text: string, before?: EditorState): Extension {
  if (isMixed(text)) return EditorState.lineSeparator.of('\n');
  if (before && !text.includes('\n')) return lineEnd.of(before.facet(lineEnd));
  return text.includes('\r') ? lineEnd.of('\r\n') : [];
}

/** Whether undoing can lead back from a text to what an editor showed before. */
function leadsTo(before: EditorState, text: string): boolean {
  // With returns in only one of them, the places that were kept would be wrong, or none at all.
  const hadReturns = before.facet(EditorState.lineSeparator) !== undefined;
  // And what was shown because a file couldn't be read never stood in it.
  return !before.readOnly && hadReturns === isMixed(text);
}

/** A hundred changes are kept, and a large file may be written anew every second. */
const MOST_REPLACED = 1_000_000;

/**
 * Somebody else wrote there, perhaps over what its owner had written: undoing brings that back. Nothing where that is too
 * much to keep.
 */
function overwrite(state: EditorState, text: string): EditorState | null {
  const before = state.doc.toString();
  const after = state.toText(text).toString();
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  const to = before.length - end;
  if (to - start > MOST_REPLACED) return null;
  return state.update({
    changes: { from: start, to, insert: after.slice(start, after.length - end) },
    effects: lineEndPart.reconfigure(lineEnds(text, state)),
    annotations: isolateHistory.of('full'),
  }).state;
}

function stateOf(
  text: string,
  latest: { current: CodeEditorProps },
  wayOut: string,
  language: Extension = [],
  before?: EditorState,
): EditorState {
  const config = {
    doc: text,
    extensions: [
      lineEndPart.of(lineEnds(text, before)),
      keymap.of([
        {
          key: 'Mod-s',
          run: ({ state }) => {
            latest.current.onSave?.(textOf(state));
            return latest.current.onSave !== undefined;
          },
        },
      ]),
      EditorView.domEventHandlers({
        mousedown: (event, pressed) => openImport(event, pressed, latest.current),
      }),
      EditorView.updateListener.of(({ docChanged, state }) => {
        if (docChanged) latest.current.onChange?.(textOf(state));
      }),
      // Asked for anew: a file may be renamed while it is open.
      EditorView.contentAttributes.of(() => ({
        'aria-label': latest.current.label ?? latest.current.filename ?? 'Code',
        'aria-describedby': wayOut,
      })),
      latest.current.placeholder ? placeholder(latest.current.placeholder) : [],
      languagePart.of(language),
      readOnlyPart.of(EditorState.readOnly.of(latest.current.readOnly ?? false)),
      BASICS,
    ],
  };
  const past =
    before && leadsTo(before, text)
      ? overwrite(EditorState.fromJSON(before.toJSON(PAST), config, PAST), text)
      : null;
  return past ?? EditorState.create(config);
}

function openImport(event: MouseEvent, view: EditorView, props: CodeEditorProps): boolean {
  const { onOpenFile, currentFileRelativePath, allRelativePaths } = props;
  if (!(event.metaKey || event.ctrlKey) || !onOpenFile) return false;
  if (!currentFileRelativePath || !allRelativePaths) return false;
  const position = view.posAtCoords({ x: event.clientX, y: event.clientY });
  if (position === null) return false;
  const line = view.state.doc.lineAt(position).text;
  if (!importedPath(line, currentFileRelativePath)) return false;
  event.preventDefault();
  const open = (all: readonly string[]) => {
    const file = resolveImport(line, currentFileRelativePath, all);
    if (file) onOpenFile(file);
  };
  // Where the folder can't be read, there is nothing to open either.
  allRelativePaths().then(open, () => {});
  return true;
}

const GROUND = '#0a0a0a';

const BASICS = [
  lineNumbers(),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  highlightSelectionMatches(),
  drawSelection(),
  history(),
  bracketMatching(),
  indentOnInput(),
  indentUnit.of('  '),
  EditorState.tabSize.of(2),
  EditorView.lineWrapping,
  keymap.of([...defaultKeymap, ...historyKeymap, ...searchKeymap, indentWithTab]),
  EditorView.theme(
    {
      '&': { height: '100%', backgroundColor: GROUND, color: '#d4d4d4', fontSize: '13px' },
      '&.cm-focused': { outline: 'none' },
      '.cm-scroller': {
        fontFamily: 'var(--bm-font-mono)',
        fontFeatureSettings: '"calt" 0',
        lineHeight: '1.5',
      },
      '.cm-content': { padding: '12px 0', caretColor: '#e5e5e5' },
      '.cm-cursor': { borderLeftColor: '#e5e5e5' },
      '.cm-gutters': { backgroundColor: GROUND, color: '#737373', border: 'none' },
      '.cm-lineNumbers .cm-gutterElement': { padding: '0 12px 0 16px' },
      '.cm-activeLineGutter': { backgroundColor: '#171717', color: '#d4d4d4' },
      // Let through, so that a selection behind it is seen.
      '.cm-activeLine': { backgroundColor: '#ffffff0e' },
      '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
        backgroundColor: '#264f78',
      },
      '.cm-selectionMatch': { backgroundColor: '#ffffff1f' },
      '.cm-panels': { backgroundColor: '#171717', color: '#d4d4d4', colorScheme: 'dark' },
      // What one searches and replaces with, in the size of all other controls.
      '.cm-panel.cm-search': { padding: '6px 28px 6px 12px' },
      '.cm-panel.cm-search label': { fontSize: '12px' },
      '.cm-panel.cm-search input[type=checkbox]': { verticalAlign: 'middle' },
      '.cm-textfield, .cm-button': { fontSize: '12px', borderRadius: '4px', borderColor: '#404040' },
      '.cm-button, .cm-button:active': { backgroundImage: 'none', backgroundColor: '#262626' },
    },
    { dark: true },
  ),
  syntaxHighlighting(
    HighlightStyle.define([
      { tag: [tags.comment, tags.meta], color: '#6a9955' },
      { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], color: '#569cd6' },
      { tag: [tags.controlKeyword, tags.moduleKeyword], color: '#c586c0' },
      { tag: [tags.string, tags.special(tags.string)], color: '#ce9178' },
      { tag: [tags.number, tags.bool, tags.null, tags.atom], color: '#b5cea8' },
      { tag: tags.regexp, color: '#d16969' },
      { tag: [tags.typeName, tags.className, tags.namespace], color: '#4ec9b0' },
      { tag: [tags.function(tags.variableName), tags.function(tags.propertyName)], color: '#dcdcaa' },
      { tag: [tags.variableName, tags.propertyName, tags.attributeName], color: '#9cdcfe' },
      { tag: [tags.tagName, tags.heading], color: '#569cd6' },
      { tag: tags.heading, fontWeight: '600' },
      { tag: tags.strong, fontWeight: '600' },
      { tag: tags.emphasis, fontStyle: 'italic' },
      { tag: [tags.link, tags.url], color: '#9cdcfe', textDecoration: 'underline' },
    ]),
  ),
];
