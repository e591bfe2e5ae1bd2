import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join, relative } from 'node:path';
import { ensureBrowser } from './tools/browser.mjs';
import { ensurePackages } from './tools/packages.mjs';
import { main, root, run } from './tools/run.mjs';

/**
 * `npm test`: everything that says whether the project is sound. All steps run, also after a failure;
 * what failed stands once more at the end, where nobody has to look for it among thousands of lines.
 * The last line counts the tests, where a broken check or build counts as a failed one.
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
      broken.push(`${name}\n${error.message}`);
      console.error(`\n${name} failed.\n${error.message}`);
    }
  };
  const check = async () => {
    const { code, output } = await run('npm', ['run', '--silent', 'check'], { quiet: true });
    if (code !== 0) throw new Error(output);
  };
  console.log('Checking format, imports and types, and building the app.');
  await Promise.all([step('The check', check), step('The build', buildApp)]);

  let passed = 0;
  for (const project of ['unit', 'e2e']) {
    const result = await runTests(project);
    passed += result.passed;
    broken.push(...result.failures);
  }
  for (const failure of broken) console.error(`\nFailed: ${failure}`);
  if (broken.length > 0) process.exitCode = 1;
  console.log(`\n${passed} passed, ${broken.length} failed`);
});

/** How many tests of `project` passed, and the name and reason of each that did not. */
async function runTests(project) {
  const report = join(root, `dist/tests-${project}.json`);
  mkdirSync(join(root, 'dist'), { recursive: true });
  rmSync(report, { force: true });
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  const vitest = ['node_modules/vitest/vitest.mjs', 'run', '--project', project, ...reporters];
  const { code } = await run(process.execPath, vitest);
  try {
    const { numPassedTests, testResults } = JSON.parse(readFileSync(report, 'utf8'));
    const failures = testResults.flatMap(failuresOf);
    // Something went wrong outside all tests, such as an error that nobody caught.
    if (failures.length === 0 && code !== 0) failures.push(`${project}, outside its tests`);
    return { passed: numPassedTests, failures };
  } catch {
    return { passed: 0, failures: [`${project}, before its end`] };
  }
}

function failuresOf({ name, status, message, assertionResults }) {
  const file = relative(root, name);
  const failed = assertionResults.filter((test) => test.status === 'failed');
  // A file that can't be loaded, or that fails before or after its tests, has no test to name.
  if (status === 'failed' && failed.length === 0) return [`${file}\n${message}`];
  return failed.map((test) => `${file} > ${test.fullName}\n${test.failureMessages.join('\n')}`);
}
