import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';

// Tests run alike in every terminal, whatever that is set up to build.
Object.assign(process.env, { NODE_ENV: 'test' });
delete process.env.SUPABASE_URL;

const alias = { '@': fileURLToPath(new URL('.', import.meta.url)).replace(/\/$/, '') };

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
          setupFiles: 'test/patience.ts',
          testTimeout: 30_000,
          hookTimeout: 30_000,
        },
      },
      {
        resolve: { alias },
        test: {
          name: 'e2e',
          environment: 'node',
          include: ['test/e2e/**/*.test.ts'],
          globalSetup: 'scripts/tools/app-build.mjs',
          expect: { poll: { timeout: 30_000 } },
          testTimeout: 120_000,
          hookTimeout: 120_000,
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
