import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';

// Tests run alike in every terminal, whatever that is set up to build, and in whatever language.
Object.assign(process.env, { NODE_ENV: 'test', LC_ALL: 'C.UTF-8', LANGUAGE: 'en' });
delete process.env.SUPABASE_URL;

const alias = { '@': fileURLToPath(new URL('.', import.meta.url)).replace(/\/$/, '') };

/** What takes this long would never end. No test is that slow, on however busy a computer. */
const ENDLESS = { testTimeout: 300_000, hookTimeout: 300_000 };

export default defineConfig({
  resolve: { alias },
  test: {
    globalSetup: 'test/temporary-files.ts',
    projects: [
      {
        resolve: { alias },
        test: {
          name: 'unit',
          // Component tests name their own environment in a comment on the first line.
          environment: 'node',
          include: [
            '{common,system,desktop,main,quarn,bridge,collab,workspace,workflow,src,cli,stand-ins,scripts}/**/*.test.{ts,tsx}',
          ],
          setupFiles: 'test/setup.ts',
          ...ENDLESS,
        },
      },
      {
        resolve: { alias },
        test: {
          name: 'e2e',
          environment: 'node',
          include: ['test/e2e/**/*.test.ts'],
          globalSetup: 'scripts/tools/app-build.mjs',
          setupFiles: 'test/setup.ts',
          ...ENDLESS,
          maxWorkers: 2,
        },
      },
      {
        resolve: { alias },
        test: {
          name: 'press',
          environment: 'node',
          include: ['test/press/**/*.test.ts'],
          globalSetup: 'scripts/tools/app-build.mjs',
          maxWorkers: 1,
        },
      },
    ],
  },
});
