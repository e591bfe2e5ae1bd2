/*
 * Type-checks the shell's entry point with the module electron mapped to this runtime's own index,
 * and fails with the compiler's lines about members that are missing there.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { root, run } from '@/scripts/tools/run.mjs';

/** The shell is written against Electron's own types, which know more than this runtime offers. */
test('every member of the runtime that the shell uses is there', async () => {
  const folder = join(root, 'node_modules/.cache/desktop-offers');
  mkdirSync(folder, { recursive: true });
  const paths = { '@/*': [`${root}/*`], electron: [`${root}/stand-ins/desktop/index.ts`] };
  const config = {
    extends: `${root}/tsconfig.json`,
    compilerOptions: { paths, incremental: false, typeRoots: [`${root}/node_modules/@types`] },
    include: [`${root}/main/index.ts`],
  };
  writeFileSync(join(folder, 'tsconfig.json'), JSON.stringify(config));
  const { output } = await run('npx', ['tsc', '--noEmit', '--pretty', 'false', '-p', folder], {
    quiet: true,
  });
  // TypeScript reports an unknown property as 2339, or as 2551 when it can suggest a similar name.
  // Other errors don't count here, nor do lines that name the type 'Process'.
  const missing = output
    .split('\n')
    .filter((line: string) => /TS(2339|2551)/.test(line) && !line.includes("'Process'"));
  expect(missing).toEqual([]);
});
