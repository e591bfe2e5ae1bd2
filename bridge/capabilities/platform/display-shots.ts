import { readFile } from 'node:fs/promises';
import { orderDisplays } from '@/bridge/capabilities/display-order.pure';
import { cliOutput, withTempFile } from './cli-runner';
import { displayFacts, pointerArea } from './desktop-services';
import type { Area } from './desktop-types';
import { rawToPng } from './image-tools';
import { powershell, REAL_PIXELS } from './powershell';
import { x11Picture } from './x11-windows';

/** A PNG of what an area of the desktop shows. */
export async function captureArea(area: Area): Promise<Buffer> {
  if (process.platform === 'linux') return rawToPng(await x11Picture(area));
  const place = [area.x, area.y, area.width, area.height].map(Math.round);
  if (!place.every(Number.isSafeInteger))
    throw new Error('An area needs the numbers x, y, width and height.');
  if (!displaysInOrder().some((display) => overlap(display.area, area))) {
    throw new Error('That area lies outside the screen. A minimized window has to be restored first.');
  }
  return withTempFile('.png', async (path) => {
    if (process.platform === 'darwin') {
      await cliOutput('screencapture', { args: ['-x', `-R${place.join(',')}`, path], timeout: 10_000 });
    } else {
      await powershell(copyFromScreen(place), { timeout: 15_000, env: { BRIMLET_PICTURE: path } });
    }
    return readFile(path);
  });
}

const overlap = (a: Area, b: Area) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

/** One window of macOS alone, also where others cover it. */
export const captureMacWindow = (id: number): Promise<Buffer> =>
  withTempFile('.png', async (path) => {
    await cliOutput('screencapture', { args: ['-l', String(id), '-x', '-o', path], timeout: 5_000 });
    const png = await readFile(path).catch(() => undefined);
    if (!png || png.length <= 100) throw new Error(`screencapture failed for window ${id}`);
    return png;
  });

/** In real pixels, which Windows hides from programs that don't ask for them. */
const copyFromScreen = ([x, y, width, height]: number[]) => `$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Drawing
$user = Add-Type -PassThru -Name Dpi -Namespace Brimlet -MemberDefinition @'
[DllImport("user32.dll")] public static extern bool SetProcessDPIAware();
[DllImport("user32.dll")] public static extern IntPtr SetThreadDpiAwarenessContext(IntPtr how);
'@
[void]$user::SetProcessDPIAware()
[void]$user::SetThreadDpiAwarenessContext([IntPtr](${REAL_PIXELS}))
$bitmap = New-Object Drawing.Bitmap ${width}, ${height}
[Drawing.Graphics]::FromImage($bitmap).CopyFromScreen(${x}, ${y}, 0, 0, $bitmap.Size)
$bitmap.Save($env:BRIMLET_PICTURE, [Drawing.Imaging.ImageFormat]::Png)`;

export type DisplayFacts = ReturnType<typeof displayFacts>['displays'][number];

/** The displays in the order that people count them in: the primary one, then the others from left to right. */
export function displaysInOrder(): (DisplayFacts & { isPrimary: boolean; area: Area })[] {
  const { displays, primaryId } = displayFacts();
  return orderDisplays(displays, primaryId).map((display) => ({
    ...display,
    isPrimary: display.id === primaryId,
    area: pointerArea(display),
  }));
}

/** A display by its id or, where none has that, by its place in the order; the primary one when nothing is said. */
export function findDisplay(id: number | undefined) {
  const displays = displaysInOrder();
  const index = id === undefined ? 0 : displays.findIndex((display) => display.id === id);
  const display = displays[index] ?? displays[id ?? 0];
  if (!display) throw new Error(`There is no display ${id}. listDisplays tells which there are.`);
  return { display, index: displays.indexOf(display) };
}
