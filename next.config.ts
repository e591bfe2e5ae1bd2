import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { NextConfig } from 'next';
import { version } from './package.json';
import { releaseSettings } from './scripts/tools/release-settings.mjs';

/** A second page server beside a running one (a test, another window size) builds into its own folder. */
const ownFolder = process.env.BRIMLET_PAGES_DIST;

/** Next.js adds the types of its folder to a tsconfig: to one of its own, not to everybody's. */
function ownTsconfig(): string {
  const folder = path.resolve('node_modules/.cache/page-servers');
  mkdirSync(folder, { recursive: true });
  const file = path.join(folder, 'tsconfig.json');
  writeFileSync(file, JSON.stringify({ extends: '../../../tsconfig.json' }));
  return path.relative('.', file);
}

/** Every address that the pages are for, so that they lead to no other. */
function routes(): string {
  const files = readdirSync('src/app', { recursive: true, encoding: 'utf8' });
  const pages = files
    .map((file) => /^(.*?)[/\\]?page\.tsx$/.exec(file)?.[1])
    .filter((page) => page !== undefined);
  return pages.map((page) => `/${page.replaceAll(path.sep, '/')}`).join(' ');
}

const config: NextConfig = {
  output: 'standalone',
  distDir: ownFolder || '.next',
  env: {
    ...releaseSettings(),
    NEXT_PUBLIC_BRIMLET_VERSION: version,
    ...(process.env.NODE_ENV === 'production' ? { NEXT_PUBLIC_BRIMLET_PAGES: routes() } : {}),
  },
  // Pages for those who build the app end in `.dev.tsx`.
  pageExtensions: ['tsx', 'ts', ...(process.env.NODE_ENV === 'development' ? ['dev.tsx'] : [])],
  reactStrictMode: true,
  poweredByHeader: false,
  // The server runs inside the app, where its picture library would meet the system's own.
  images: { unoptimized: true },
  outputFileTracingExcludes: { '*': ['node_modules/sharp/**', 'node_modules/@img/**'] },
  devIndicators: false,
  agentRules: false,
  typescript: {
    // `npm run check` has the types; the build needn't look again.
    ignoreBuildErrors: true,
    ...(ownFolder ? { tsconfigPath: ownTsconfig() } : {}),
  },
  experimental: {
    // An installed app must not change: macOS would call it damaged.
    isrFlushToDisk: false,
    agentUpgrade: false,
    // All of them at once would keep the app busy while its first window waits.
    preloadEntriesOnStart: false,
    // What the page server draws holds no data, only where the components stand: a window asks for it once.
    staleTimes: { static: 86_400, dynamic: 86_400 },
    // One token holds both its light and its dark value, and a dark island inside a light page takes one
    // attribute. That needs the browser's own `light-dark()`, which every window has.
    useLightningcss: true,
    lightningCssFeatures: { exclude: ['light-dark'] },
  },
};

export default config;
