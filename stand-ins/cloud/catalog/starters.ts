/** The files that a new app's repository starts with. */
type Files = Record<string, string>;

/**
 * Indented by two spaces and ended with a line break, as is usual for files kept in a repository.
 */
const json = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;
/**
 * Makes a name that npm accepts out of what a person typed. "My Shop!" becomes `my-shop-` and then
 * `my-shop`; removing one dash at each end is enough because runs were already joined into one. A
 * name without Latin letters or digits ends up empty and falls back to `app`.
 */
const packageName = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || 'app';

/**
 * The typed name goes into the sources through `JSON.stringify`, which yields a quoted literal. A
 * quote or a line break in it would otherwise end the string early, and in the page a brace or `<`
 * would be read as JSX. `package.json` with its `build` script is also what the checks of the
 * `web` type look at.
 */
const web = (name: string): Files => ({
  'package.json': json({
    name: packageName(name),
    version: '0.1.0',
    private: true,
    scripts: {
      dev: 'next dev',
      typecheck: 'next typegen && tsc --noEmit',
      build: 'next build',
      start: 'next start',
    },
    dependencies: { next: '^16.0.0', react: '^19.0.0', 'react-dom': '^19.0.0' },
    devDependencies: { '@types/node': '^20.0.0', '@types/react': '^19.0.0', typescript: '^5.9.0' },
  }),
  'tsconfig.json': json({
    compilerOptions: {
      target: 'ES2022',
      lib: ['dom', 'dom.iterable', 'esnext'],
      module: 'esnext',
      moduleResolution: 'bundler',
      jsx: 'react-jsx',
      strict: true,
      skipLibCheck: true,
      noEmit: true,
      isolatedModules: true,
      resolveJsonModule: true,
      esModuleInterop: true,
      incremental: true,
      allowJs: true,
      plugins: [{ name: 'next' }],
      paths: { '@/*': ['./*'] },
    },
    include: ['next-env.d.ts', '**/*.ts', '**/*.tsx', '.next/types/**/*.ts', '.next/dev/types/**/*.ts'],
    exclude: ['node_modules'],
  }),
  'app/layout.tsx': `import type { ReactNode } from 'react';
import './globals.css';

export const metadata = { title: ${JSON.stringify(name)} };

export default function Layout({ children }: { children: ReactNode }) {
  return (
    <html lang="en">
      <body>{children}</body>
    </html>
  );
}
`,
  'app/page.tsx': `export default function Page() {
  return (
    <main>
      <h1>{${JSON.stringify(name)}}</h1>
      <p>This app is ready to be built.</p>
    </main>
  );
}
`,
  'app/globals.css': `body { margin: 0; font-family: system-ui, sans-serif; }
main { min-height: 100vh; display: grid; place-content: center; text-align: center; }
`,
  '.gitignore': 'node_modules\n.next\nnext-env.d.ts\n*.tsbuildinfo\n.env*.local\n',
});

/**
 * `app.json` carries the name twice: as typed for people to see, and as a slug that has passed
 * `packageName`. The file must stay, since the checks of the `mobile` type ask for it along with
 * `package.json`.
 */
const mobile = (name: string): Files => ({
  'package.json': json({
    name: packageName(name),
    version: '0.1.0',
    private: true,
    main: 'node_modules/expo/AppEntry.js',
    scripts: { start: 'expo start', ios: 'expo start --ios', android: 'expo start --android' },
    dependencies: { expo: '^54.0.0', 'expo-status-bar': '^3.0.0', react: '19.1.0', 'react-native': '0.81.4' },
  }),
  'app.json': json({ expo: { name, slug: packageName(name), version: '0.1.0', orientation: 'portrait' } }),
  'eas.json': json({ cli: { version: '>= 16.0.0' }, build: {} }),
  'App.js': `import { StatusBar } from 'expo-status-bar';
import { StyleSheet, Text, View } from 'react-native';

export default function App() {
  return (
    <View style={styles.screen}>
      <Text style={styles.title}>{${JSON.stringify(name)}}</Text>
      <StatusBar style="auto" />
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1, alignItems: 'center', justifyContent: 'center', backgroundColor: '#fff' },
  title: { fontSize: 24, fontWeight: '600' },
});
`,
  '.gitignore': 'node_modules\n.expo\n',
});

/** What a service shows to whoever runs it before it can do anything. */
const ready = (name: string) => `${name}\n\nThis app is ready to be built.`;

/**
 * `/health` is what the checks of `api-hono` look for, both as a route and as an answer with
 * status 200, so a fresh app already meets them. `type: 'module'` is needed because `src/index.js`
 * uses `import` and runs in Node without a build. An unset or empty `PORT` falls back to 3000.
 */
const hono = (name: string): Files => ({
  'package.json': json({
    name: packageName(name),
    version: '0.1.0',
    private: true,
    type: 'module',
    scripts: { dev: 'node --watch src/index.js', start: 'node src/index.js' },
    dependencies: { '@hono/node-server': '^1.19.0', hono: '^4.9.0' },
  }),
  'src/index.js': `import { serve } from '@hono/node-server';
import { Hono } from 'hono';

const app = new Hono();

app.get('/', (c) => c.text(${JSON.stringify(ready(name))}));

app.get('/health', (c) => c.json({ status: 'ok' }));

app.get('/openapi.json', (c) =>
  c.json({
    openapi: '3.1.0',
    info: { title: ${JSON.stringify(name)}, version: '0.1.0' },
    paths: { '/health': { get: { summary: 'Whether the service is up', responses: { 200: { description: 'It is' } } } } },
  }),
);

serve({ fetch: app.fetch, port: Number(process.env.PORT || 3000) });
`,
  '.gitignore': 'node_modules\n.env*.local\n',
});

/**
 * A JSON string also serves as a Python literal here: quotes and line breaks are escaped the same
 * way in both, so the blank line from `ready` arrives as `\n\n`. As with Hono, `/health` and
 * `requirements.txt` satisfy the checks of the stack, `api-python`.
 */
const python = (name: string): Files => ({
  'requirements.txt': 'fastapi>=0.115\nuvicorn>=0.30\n',
  // Where the daemon looks for what it runs.
  'api/index.py': `from fastapi import FastAPI
from fastapi.responses import PlainTextResponse

app = FastAPI(title=${JSON.stringify(name)})


@app.get("/", include_in_schema=False, response_class=PlainTextResponse)
def home():
    return ${JSON.stringify(ready(name))}


@app.get("/health")
def health():
    return {"status": "ok"}
`,
  '.gitignore': '__pycache__\n.venv\n.env*.local\n',
});

/**
 * Keyed by the id of an app type. The four entries match the types marked `creatable` in
 * `APP_TYPES`; a type made creatable without a starter would begin with just a README.
 */
const STARTERS: Record<string, (name: string) => Files> = {
  web,
  mobile,
  'api-hono': hono,
  'api-python': python,
};

/**
 * A stack without a starter is no error: spreading undefined adds nothing, which leaves the
 * README. That file comes last, so it would replace a README of the starter's own.
 */
export const starterFiles = (stack: string, name: string): Files => ({
  ...STARTERS[stack]?.(name),
  'README.md': `# ${name}\n`,
});
