/*
 * Runs JavaScript or Python in a child process and returns its result. The code and its data go to
 * the child as JSON on stdin, where a small wrapper runs them and prints a NUL character followed
 * by the result as JSON. runCode settles its promise when the child closes, or earlier when time
 * runs out or the start fails.
 */
import { spawn } from 'node:child_process';
import { appEnvironment, endTree, installedPython } from './builder';

/** Runs the code that a person wrote into a workflow, in a program of its own. */

const JAVASCRIPT = `
let sent = '';
process.stdin.on('data', (piece) => { sent += piece; }).on('end', async () => {
  const { code, input, nodes } = JSON.parse(sent);
  const AsyncFunction = (async () => {}).constructor;
  const result = await new AsyncFunction('input', 'nodes', code)(input, nodes);
  process.stdout.write('\\u0000' + JSON.stringify(result ?? null));
});`;

/**
 * Python code hands over its result by assigning to result; default=str turns values that JSON
 * lacks, such as dates, into text.
 */
const PYTHON = `
import json, sys
sent = json.load(sys.stdin)
scope = {'input': sent['input'], 'nodes': sent['nodes'], 'result': None}
exec(sent['code'], scope)
sys.stdout.write('\\0' + json.dumps(scope['result'], default=str))`;

const LONGEST = 10 * 1024 * 1024;

export function runCode(
  language: 'javascript' | 'python',
  sent: { code: string; input: unknown; nodes: Record<string, unknown> },
  timeoutMs: number,
): Promise<unknown> {
  const [command, args] =
    language === 'python' ? [installedPython(), ['-c', PYTHON]] : [process.execPath, ['-e', JAVASCRIPT]];
  return new Promise((done, fail) => {
    const child = spawn(command, args, {
      env: appEnvironment({ ELECTRON_RUN_AS_NODE: '1', PYTHONIOENCODING: 'utf-8' }),
      stdio: 'pipe',
      detached: process.platform !== 'win32',
    });
    let output = '';
    let errors = '';
    const timer = setTimeout(() => {
      // Failing comes first, so that the close event finds the promise settled and this message
      // stands.
      fail(new Error(`The code ran longer than ${timeoutMs} ms.`));
      endTree(child.pid);
    }, timeoutMs);
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      if (output.length > LONGEST) endTree(child.pid);
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      // Only the tail is kept, since a traceback names its error at the end.
      errors = (errors + text).slice(-4000);
    });
    // A child that exits before reading everything breaks the pipe; without a listener that error
    // would be thrown in this process.
    child.stdin.on('error', () => {});
    child.once('error', (error: NodeJS.ErrnoException) => {
      clearTimeout(timer);
      fail(
        error.code === 'ENOENT' ? new Error('This step needs Python, which isn’t installed here.') : error,
      );
    });
    child.once('close', (code) => {
      clearTimeout(timer);
      // What the code itself printed stands before the result.
      const result = output.split('\0').at(-1);
      // JSON escapes NUL, so the last piece is the whole result. Code that exits early with 0
      // prints no NUL and counts as failed.
      if (code === 0 && output.includes('\0')) done(JSON.parse(result!));
      else
        fail(
          new Error(
            errors
              .trim()
              .split('\n')
              .findLast((line) => /\w*(Error|Exception)/.test(line)) ?? 'The code failed.',
          ),
        );
    });
    child.stdin.end(JSON.stringify(sent));
  });
}
