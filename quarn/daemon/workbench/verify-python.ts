import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, win32 } from 'node:path';
import type { CheckSpec } from '@/common/apps/verify-result';

/**
 * What a Python project can be checked with. A tool is only run where the project shows that it uses it: an unconfigured
 * type checker finds hundreds of errors in code that was never annotated, and a check that always fails is soon ignored.
 */

const PROJECT_MARKERS = ['pyproject.toml', 'requirements.txt', 'setup.py', 'setup.cfg', 'Pipfile'];

const hasAny = (folder: string, ...names: string[]) => names.some((name) => existsSync(join(folder, name)));

export const isPythonProject = (folder: string): boolean => hasAny(folder, ...PROJECT_MARKERS);

/**
 * What a command begins with to run among the project's own packages. A lock file says more than a `.venv`: the tools
 * that write one keep a `.venv` too.
 */
export function pythonRunner(folder: string, platform: string = process.platform): string {
  if (hasAny(folder, 'uv.lock')) return 'uv run ';
  if (hasAny(folder, 'poetry.lock')) return 'poetry run ';
  const [scripts, separator] = platform === 'win32' ? ['Scripts', win32.sep] : ['bin', '/'];
  const own = ['.venv', 'venv'].find((name) => existsSync(join(folder, name, scripts)));
  return own ? [own, scripts, ''].join(separator) : '';
}

/** Cheapest first: tests that fail because nothing can be imported say less than the linter. */
export function detectPythonChecks(folder: string): CheckSpec[] {
  if (!isPythonProject(folder)) return [];
  const project = readText(folder, 'pyproject.toml');
  const usesRuff = project.includes('[tool.ruff') || hasAny(folder, 'ruff.toml', '.ruff.toml');
  const usesMypy =
    project.includes('[tool.mypy') ||
    readText(folder, 'setup.cfg').includes('[mypy]') ||
    hasAny(folder, 'mypy.ini', '.mypy.ini');
  const run = pythonRunner(folder);
  return [
    ...(usesRuff ? [{ name: 'lint', command: `${run}ruff check .` }] : []),
    ...(usesMypy ? [{ name: 'typecheck', command: `${run}mypy .` }] : []),
    ...(project.includes('[tool.pytest') || hasTests(folder)
      ? [{ name: 'tests', command: `${run}pytest -q` }]
      : []),
  ];
}

const TEST_FILE = /^test_.+\.py$|_test\.py$/;

const hasTests = (folder: string) =>
  readdirSync(folder).some((name) => name === 'tests' || TEST_FILE.test(name));

function readText(folder: string, name: string): string {
  try {
    return readFileSync(join(folder, name), 'utf8');
  } catch {
    return '';
  }
}
