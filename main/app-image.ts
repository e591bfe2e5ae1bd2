import { spawn } from 'node:child_process';
import { isInside } from '@/system/safe-path';

const ON_X11 = '--ozone-platform=x11';

/** Set by the script that an AppImage starts with, each to a list that begins in its own folder. */
const LISTS = ['PATH', 'LD_LIBRARY_PATH', 'XDG_DATA_DIRS', 'GSETTINGS_SCHEMA_DIR'];

type Start = Pick<NodeJS.Process, 'execPath' | 'argv'> & { env: NodeJS.Dict<string> };

/** Where this program lies while it runs from an AppImage. What others of them left in a terminal doesn't count. */
function ownFolder({ env, execPath }: Start): string | undefined {
  const { APPIMAGE: program, APPDIR: folder } = env;
  return program && folder && isInside(folder, execPath) ? folder : undefined;
}

/** What starts the app again. The folder that it runs from is gone once it has ended. */
export function appImage(start: Start = process): string | undefined {
  return ownFolder(start) && start.env.APPIMAGE;
}

/**
 * Takes back what is meant for Brimlet alone. Programs of agents would load its libraries, find the app where they call
 * the command of that name, and in some shells take a wrong name for their own.
 */
export function keepAppImageToItself(start: Start = process): void {
  const folder = ownFolder(start);
  if (!folder) return;
  const { env } = start;
  delete env.ARGV0;
  for (const name of LISTS) {
    const others = (env[name] ?? '').split(':').filter((path) => path && !isInside(folder, path));
    if (others.length > 0) env[name] = others.join(':');
    else delete env[name];
  }
}

/**
 * Under Wayland no app may place its windows or keep them on top, so the small ones would stand anywhere. Brimlet runs
 * on X11 there, which has to be said before it starts. Menu entries say it; an AppImage that is opened by a double-click
 * has none and starts itself anew.
 */
export function startAnewOnX11(start: Start = process): void {
  const { APPIMAGE: program, DISPLAY: x11, WAYLAND_DISPLAY: wayland } = start.env;
  const args = start.argv.slice(1);
  const isSaid = args.some((arg) => arg.startsWith('--ozone-platform'));
  if (!program || !ownFolder(start) || !x11 || !wayland || isSaid) return;
  spawn(program, [...args, ON_X11], { detached: true, stdio: 'inherit' }).unref();
  process.exit(0);
}
