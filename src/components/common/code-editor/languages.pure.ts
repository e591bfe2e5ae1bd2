/**
 * Tells a file's language by its name alone. The table is written by language and turned round
 * once, on load, into a map from ending to language; an ending listed twice would go to the later
 * one.
 */
const LANGUAGE_OF_ENDING: ReadonlyMap<string, string> = new Map(
  Object.entries({
    typescript: 'ts tsx',
    javascript: 'js jsx',
    json: 'json',
    markdown: 'md',
    python: 'py',
    yaml: 'yml yaml',
    html: 'html',
    css: 'css',
    scss: 'scss',
    less: 'less',
    shell: 'sh bash zsh',
    ini: 'env toml ini',
    xml: 'xml svg',
    sql: 'sql',
    r: 'r',
    rust: 'rs',
    go: 'go',
    ruby: 'rb',
    java: 'java',
    kotlin: 'kt',
    swift: 'swift',
    c: 'c h',
    cpp: 'cpp hpp',
    lua: 'lua',
    dockerfile: 'dockerfile',
    graphql: 'graphql gql',
    php: 'php',
  }).flatMap(([language, endings]) => endings.split(' ').map((ending) => [ending, language] as const)),
);

/** What a file is written in, by its name. */
export function editorLanguage(filename: string | undefined): string {
  const name = filename?.toLowerCase() ?? '';
  if (name === 'dockerfile' || name === 'makefile') return name;
  // Before the endings, or `.env.local` would be looked up as `local`.
  if (name.startsWith('.env')) return 'ini';
  const dot = name.lastIndexOf('.');
  // Without a dot there is no ending: `readme` is plain text.
  return (dot >= 0 && LANGUAGE_OF_ENDING.get(name.slice(dot + 1))) || 'plaintext';
}
