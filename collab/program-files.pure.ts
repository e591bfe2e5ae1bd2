import { extensionOf } from '@/common/files/extensions.pure';

/** What each system starts when it is asked to open it, by file ending. */
const PROGRAMS: Readonly<Partial<Record<NodeJS.Platform, ReadonlySet<string>>>> = {
  darwin: new Set(
    'app command tool terminal workflow action pkg mpkg jar prefpane saver fileloc inetloc'.split(' '),
  ),
  win32: new Set(
    (
      'exe com bat cmd pif scr msi msp msix msixbundle appx appxbundle appinstaller application appref-ms ' +
      'cpl msc hta jar js jse vbs vbe wsf wsh ps1 py pyw pyz reg lnk url scf inf chm settingcontent-ms'
    ).split(' '),
  ),
  linux: new Set('desktop appimage run jar'.split(' ')),
};

/** Whether opening a file would start it instead of showing it. `executable`: its mode says that it may run. */
export function startsWhenOpened(path: string, executable: boolean, platform = process.platform): boolean {
  const ending = extensionOf(path);
  return PROGRAMS[platform]?.has(ending) || (ending === '' && executable && platform !== 'win32');
}
