/*
 * Builds the page in memory and serves it over HTTP. `serveThreadPage` runs PostCSS and esbuild
 * side by side and puts their results into one map by file name. Each request is looked up there
 * first and then in the `public` folder. The caller has to call `close`, because an open server
 * keeps the process running.
 */
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import tailwind from '@tailwindcss/postcss';
import { build } from 'esbuild';
import postcss from 'postcss';
import { root } from '@/scripts/tools/run.mjs';

const TYPES: Record<string, string> = {
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.html': 'text/html',
};

/** Builds a page that shows a thread and nothing else, and serves it on a free port of this computer. */
export async function serveThreadPage(
  entry = 'scripts/bench/thread-page/page.tsx',
): Promise<{ url: string; close: () => void }> {
  const theme = join(root, 'src/components/kit/theme.css');
  // With `write: false` nothing reaches the disk; `outdir` only gives the outputs their paths.
  const [styles, bundle] = await Promise.all([
    postcss([tailwind({ base: root })]).process(readFileSync(theme, 'utf8'), { from: theme }),
    build({
      absWorkingDir: root,
      entryPoints: { page: entry },
      outdir: 'dist/thread-page',
      bundle: true,
      splitting: true,
      loader: { '.woff2': 'file', '.woff': 'file' },
      assetNames: '[name]',
      format: 'esm',
      jsx: 'automatic',
      minify: true,
      write: false,
      // What the app's build writes into its pages.
      define: { 'process.env': '{}', 'process.env.NODE_ENV': '"production"' },
      logLevel: 'error',
    }),
  ]);
  // Only the last part of a path is kept, after either kind of slash, since the page asks for
  // plain names such as `/page.js`.
  const files = new Map(
    bundle.outputFiles.map(({ path, contents }) => [
      path.split(/[\\/]/).pop()!,
      contents as string | Uint8Array,
    ]),
  );
  files.set('theme.css', styles.css);
  files.set(
    'index.html',
    '<!doctype html><html lang="en"><link rel="stylesheet" href="/theme.css"><link rel="stylesheet" href="/page.css">' +
      '<body><div id="page"></div><script type="module" src="/page.js"></script>',
  );
  const server = createServer((request, response) => {
    // The made-up host only lets `URL` read a bare path. The query falls away, so
    // `/?messages=5000` also gives `index.html`.
    const name = new URL(request.url ?? '/', 'http://x').pathname.slice(1) || 'index.html';
    const body = files.get(name) ?? publicFile(name);
    response.writeHead(body === undefined ? 404 : 200, {
      'content-type': TYPES[extname(name)] ?? 'text/plain',
    });
    response.end(body);
  });
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, close: () => server.close() };
}

function publicFile(name: string): Buffer | undefined {
  const path = join(root, 'public', name);
  return existsSync(path) ? readFileSync(path) : undefined;
}
