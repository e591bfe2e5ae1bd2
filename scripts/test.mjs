import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { ensureBrowser } from './tools/browser.mjs';
import { ensurePackages } from './tools/packages.mjs';
import { main, root, run } from './tools/run.mjs';

/**
 * `npm test`: everything that says whether the project is sound. All steps run, also after a failure;
 * the last line counts the tests, where a broken check or build counts as a failed one.
 */
await main(async () => {
  await ensurePackages();
  await ensureBrowser();
  const { default: buildApp } = await import('./tools/app-build.mjs');

  const broken = [];
  const step = async (name, work) => {
    try {
      await work();
    } catch (error) {
      broken.push(name);
      console.error(`\n${name} failed.\n${error.message}`);
    }
  };
  const check = async () => {
    const { code, output } = await run('npm', ['run', '--silent', 'check'], { quiet: true });
    if (code !== 0) throw new Error(output);
  };
  console.log('Checking format, imports and types, and building the app.');
  await Promise.all([step('The check', check), step('The build', buildApp)]);

  const total = { passed: 0, failed: broken.length };
  for (const project of ['unit', 'e2e']) {
    const { passed, failed } = await runTests(project);
    total.passed += passed;
    total.failed += failed;
  }
  if (total.failed > 0) process.exitCode = 1;
  console.log(`\n${total.passed} passed, ${total.failed} failed`);
});

async function runTests(project) {
  const report = join(root, `dist/tests-${project}.json`);
  mkdirSync(join(root, 'dist'), { recursive: true });
  rmSync(report, { force: true });
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  const vitest = ['node_modules/vitest/vitest.mjs', 'run', '--project', project, ...reporters];
  const { code } = await run(process.execPath, vitest);
  try {
    const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(report, 'utf8'));
    // A file that can't even be loaded has no tests to count.
    const unloaded = testResults.filter(
      ({ status, assertionResults }) => status === 'failed' && assertionResults.length === 0,
    ).length;
    const failed = numFailedTests + unloaded;
    // Something went wrong outside all tests, such as an error that nobody caught.
    return { passed: numPassedTests, failed: failed === 0 && code !== 0 ? 1 : failed };
  } catch {
    return { passed: 0, failed: 1 };
  }
}
