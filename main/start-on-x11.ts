import { spawn } from 'node:child_process';

const ON_X11 = '--ozone-platform=x11';

/**
 * Under Wayland no app may place its windows or keep them on top, so the small ones would stand anywhere. Brimlet runs
 * on X11 there, which has to be said before it starts. Menu entries say it; an AppImage that is opened by a double-click
 * has none and starts itself anew.
 */
export function startAnewOnX11({ env, execPath, argv } = process): void {
  const { APPIMAGE: program, APPDIR: mounted, DISPLAY: x11, WAYLAND_DISPLAY: wayland } = env;
  // What other AppImages left in a terminal doesn't count.
  const isOurs = program && mounted && execPath.startsWith(mounted);
  const args = argv.slice(1);
  if (!isOurs || !x11 || !wayland || args.some((arg) => arg.startsWith('--ozone-platform'))) return;
  spawn(program, [...args, ON_X11], { detached: true, stdio: 'inherit' }).unref();
  process.exit(0);
}
