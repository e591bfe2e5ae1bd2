/** Folders that hold nothing of their owner's: tools have put there what they installed, keep for themselves or built. */
export const MADE_FOLDERS: ReadonlySet<string> = new Set([
  'node_modules',
  'venv',
  '.venv',
  '__pycache__',
  '.git',
  '.cache',
  '.turbo',
  '.expo',
  '.vercel',
  '.next',
  '.nuxt',
  '.svelte-kit',
  '.output',
  'dist',
  'build',
]);

/** The same in the code of an app. Elsewhere people have folders of their own by these names, too. */
export const MADE_IN_APPS: ReadonlySet<string> = new Set([...MADE_FOLDERS, 'out', 'coverage']);

/** Folders that are shown but only looked into when somebody opens them. */
export const HEAVY_DIRS: ReadonlySet<string> = new Set([...MADE_FOLDERS, 'coverage', 'env', '.DS_Store']);
