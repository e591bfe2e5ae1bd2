import { spawn } from 'node:child_process';
import { ensurePackages } from './tools/packages.mjs';
import { main, root } from './tools/run.mjs';

/** Longer than the app needs to end its agents and servers. */
const LEAVE_MS = 20_000;

/** `npm start`, and `npm run dev` with pages that follow every change to their sources. */
await main(async () => {
  let leave = () => process.exit(130);
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => leave());
  // npm dies of a signal without a word to what it runs.
  const { ppid } = process;
  if (process.env.npm_lifecycle_event) setInterval(() => process.ppid !== ppid && leave(), 500).unref();
  // A terminal that belongs to an Electron app may have it; Electron would run Brimlet as a plain script.
  delete process.env.ELECTRON_RUN_AS_NODE;
  const development = process.argv.includes('--development');
  await ensurePackages();

  const { buildProcess } = await import('./tools/process-build.mjs');
  const { buildPages } = await import('./tools/page-build.mjs');
  const { findElectron, hasDisplay } = await import('./tools/electron.mjs');
  const { ensureBrowser } = await import('./tools/browser.mjs');
  const { ensureLocalCloud, localCloudAddress } = await import('./tools/cloud.mjs');
  const { openLifeline } = await import('./tools/lifeline.mjs');
  const { claimFolder, lockForApp } = await import('./tools/one-at-a-time.mjs');

  const env = { ...process.env, NODE_ENV: development ? 'development' : 'production' };
  // Whatever cloud the terminal names: the one on this computer.
  if (process.argv.includes('--local')) {
    env.BRIMLET_ENV = 'local';
    env.BRIMLET_CORE_API_SERVICE_BASE_URL = '';
  }
  // From the sources the app talks to the cloud on this computer unless it is told otherwise.
  env.BRIMLET_ENV ||= 'local';
  const electron = await findElectron();
  if (!electron) env.DESKTOP_BROWSER = await ensureBrowser();
  await buildProcess();
  if (!development) env.BRIMLET_PAGES = await buildPages();

  if (!hasDisplay()) {
    console.log(
      'This computer has no display: Brimlet runs, but its windows can’t be seen. Start it from a desktop session to see them; Ctrl+C ends it.',
    );
  }
  const address = localCloudAddress(env);
  if (address) {
    const { BRIMLET_CLOUD_WORKFLOW_PORT: workflows } = env;
    if (workflows) env.BRIMLET_WORKFLOW_SERVICE_BASE_URL ||= `http://localhost:${workflows}`;
    // Accounts are there, too. What a terminal names is for the app of another project.
    delete env.SUPABASE_URL;
    await ensureLocalCloud(address, env);
  }
  // Electron gets none: its own helpers would inherit it.
  const lock = claimFolder() && !electron && (await lockForApp());
  const lifeline = await openLifeline();
  env.BRIMLET_LIFELINE = lifeline.address;
  // Under Wayland no app can place its small windows or keep them on top.
  const onX11 = process.platform === 'linux' && env.DISPLAY ? ['--ozone-platform=x11'] : [];
  const [program, args] = electron
    ? [electron, [...onX11, '.']]
    : [process.execPath, ['dist/main/in-browser.js']];
  // Out of reach of the terminal, which sends Ctrl+C to whatever runs in it and can say goodbye twice: a second signal
  // ends the app in the middle.
  const detached = process.platform !== 'win32';
  const stdio = ['inherit', 'inherit', 'inherit', ...(lock ? [lock.fd] : [])];
  const app = spawn(program, args, { cwd: root, env, stdio, detached });

  leave = () => {
    lifeline.cut();
    setTimeout(() => app.kill('SIGKILL'), LEAVE_MS).unref();
  };
  process.exitCode = await new Promise((done) => {
    app.once('error', () => done(1));
    app.once('exit', (code) => done(code ?? 1));
  });
  lifeline.cut();
});
