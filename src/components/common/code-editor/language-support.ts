/*
 * Turns the name of a language into the CodeMirror extension that colours it. `loadLanguage` looks
 * the name up in `LOADERS`, whose entry imports its package only when it is called, and wraps the
 * older stream modes with `stream`. A name without an entry gives an empty extension, but a failed
 * import rejects, which the caller has to handle. The keys must match the names that
 * `editorLanguage` gives.
 */
import { LanguageSupport, StreamLanguage, type StreamParser } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { PROSE } from './prose';

/**
 * The legacy modes are bare tokenizers that read line by line; this makes them the same kind of
 * extension as the newer packages give.
 */
const stream = (parser: StreamParser<unknown>) => new LanguageSupport(StreamLanguage.define(parser));

/** Each language is a file of its own, fetched when the first such file is opened. */
const LOADERS: Readonly<Record<string, () => Promise<Extension>>> = {
  // `editorLanguage` gives `ts` and `tsx` the same name, so JSX is on for both.
  typescript: async () =>
    (await import('@codemirror/lang-javascript')).javascript({ typescript: true, jsx: true }),
  javascript: async () => (await import('@codemirror/lang-javascript')).javascript({ jsx: true }),
  json: async () => (await import('@codemirror/lang-json')).json(),
  markdown: async () => [(await import('@codemirror/lang-markdown')).markdown(), PROSE],
  // Also what `editorLanguage` answers for an ending it doesn't know, so such files run as prose
  // does. `makefile` and `graphql` have no entry here and get neither colours nor that.
  plaintext: async () => PROSE,
  python: async () => (await import('@codemirror/lang-python')).python(),
  yaml: async () => (await import('@codemirror/lang-yaml')).yaml(),
  html: async () => (await import('@codemirror/lang-html')).html(),
  // Its markup; what stands between the marks of the language stays plain.
  php: async () => (await import('@codemirror/lang-html')).html(),
  css: async () => (await import('@codemirror/lang-css')).css(),
  scss: async () => stream((await import('@codemirror/legacy-modes/mode/css')).sCSS),
  less: async () => stream((await import('@codemirror/legacy-modes/mode/css')).less),
  sql: async () => (await import('@codemirror/lang-sql')).sql(),
  shell: async () => stream((await import('@codemirror/legacy-modes/mode/shell')).shell),
  ini: async () => stream((await import('@codemirror/legacy-modes/mode/toml')).toml),
  xml: async () => stream((await import('@codemirror/legacy-modes/mode/xml')).xml),
  r: async () => stream((await import('@codemirror/legacy-modes/mode/r')).r),
  rust: async () => stream((await import('@codemirror/legacy-modes/mode/rust')).rust),
  go: async () => stream((await import('@codemirror/legacy-modes/mode/go')).go),
  ruby: async () => stream((await import('@codemirror/legacy-modes/mode/ruby')).ruby),
  swift: async () => stream((await import('@codemirror/legacy-modes/mode/swift')).swift),
  lua: async () => stream((await import('@codemirror/legacy-modes/mode/lua')).lua),
  dockerfile: async () => stream((await import('@codemirror/legacy-modes/mode/dockerfile')).dockerFile),
  // This and the next three share one module, so once one of them was opened, the others need no
  // further fetch.
  java: async () => stream((await import('@codemirror/legacy-modes/mode/clike')).java),
  kotlin: async () => stream((await import('@codemirror/legacy-modes/mode/clike')).kotlin),
  c: async () => stream((await import('@codemirror/legacy-modes/mode/clike')).c),
  cpp: async () => stream((await import('@codemirror/legacy-modes/mode/clike')).cpp),
};

/** Nothing for a language without colours of its own. */
export const loadLanguage = async (language: string): Promise<Extension> =>
  (await LOADERS[language]?.()) ?? [];
