import { spawn } from 'node:child_process';
import { ensurePackages } from './tools/packages.mjs';
import { main, root } from './tools/run.mjs';

/** `npm start`, and `npm run dev` with pages that follow every change to their sources. */
await main(async () => {
  const development = process.argv.includes('--development');
  await ensurePackages();

  const { buildProcess } = await import('./tools/process-build.mjs');
  const { buildPages } = await import('./tools/page-build.mjs');
  const { findElectron, hasDisplay } = await import('./tools/electron.mjs');
  const { ensureBrowser } = await import('./tools/browser.mjs');
  const { localCloudAddress, startLocalCloud } = await import('./tools/cloud.mjs');

  const env = { ...process.env, NODE_ENV: development ? 'development' : 'production' };
  // Whatever cloud the terminal names: the one on this computer.
  if (process.argv.includes('--local')) {
    env.BRIMLET_ENV = 'local';
    env.BRIMLET_CORE_API_SERVICE_BASE_URL = '';
  }
  // From the sources the app talks to the cloud on this computer unless it is told otherwise.
  env.BRIMLET_ENV ||= 'local';
  const electron = findElectron();
  if (!electron) env.DESKTOP_BROWSER = await ensureBrowser();
  await buildProcess();
  if (!development) env.BRIMLET_PAGES = await buildPages();

  if (!hasDisplay()) {
    console.log(
      'This computer has no display: Brimlet runs, but its windows can’t be seen. Start it from a desktop session to see them; Ctrl+C ends it.',
    );
  }
  const address = localCloudAddress(env);
  const cloud = address && (await startLocalCloud(address, env));
  const [program, args] = electron ? [electron, ['.']] : [process.execPath, ['dist/main/in-browser.js']];
  const app = spawn(program, args, { cwd: root, env, stdio: 'inherit' });

  // Ctrl+C reaches all three by itself; a signal to this one alone is handed on.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => app.kill('SIGTERM'));
  // npm dies of a signal without a word to what it runs.
  const { ppid } = process;
  const orphaned = () => process.ppid !== ppid && app.kill('SIGTERM');
  if (process.env.npm_lifecycle_event) setInterval(orphaned, 500).unref();
  process.exitCode = await new Promise((done) => {
    app.once('error', () => done(1));
    app.once('exit', (code) => done(code ?? 1));
  });
  cloud?.kill('SIGTERM');
});
