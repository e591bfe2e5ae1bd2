import { join, sep } from 'node:path';
import type { CapabilityCall } from '@/common/bridge/bridge-types';
import { type OperationRecord, operationRecord } from '@/common/bridge/operations.pure';
import type { AllowedDirectory, DesktopConfiguration } from '@/common/records/desktop-configuration';
import { isInside, resolveInsideSync } from '@/system/safe-path';
import { BridgeSecurity, placesMeantBy, realForm, resolvePath } from './bridge-security';

const MEBIBYTE = 1024 * 1024;

/**
 * The policy as it holds in one project. Blocked commands join those of the policy; folders and the largest file, once
 * chosen for the project, take the place of the policy's. Protected paths are protected everywhere.
 */
export function securityIn(security: BridgeSecurity, configuration: DesktopConfiguration): BridgeSecurity {
  const { terminal, filesystem } = configuration;
  if (!terminal && !filesystem) return security;
  const policy = security.getPolicy();
  const blocked = terminal?.commandAccessControl.blockedCommands.map(({ command }) => command) ?? [];
  return new BridgeSecurity({
    ...policy,
    blockedCommands: [...policy.blockedCommands, ...blocked],
    ...(filesystem && {
      allowedPaths: [],
      maxFileSizeBytes: filesystem.storage.maxFileSizeMb * MEBIBYTE,
    }),
  });
}

/** Whether the owner confirms every single move of mouse and keyboard. */
export const asksEachTime = ({ desktop }: DesktopConfiguration, capability: string): boolean =>
  capability === 'input-control' && desktop?.controls.confirmBeforeActions === true;

const OFF = (what: string) => `The owner of this computer doesn't let agents ${what} in this project.`;

/** Each switch of the desktop page, and what it takes away. */
const CONTROLS = [
  ['mouseControl', 'mouse', OFF('use the mouse')],
  ['keyboardControl', 'keyboard', OFF('type on the keyboard')],
  ['screenCapture', 'screen', OFF('see the screen')],
] as const;

/** Why the owner's settings of the project refuse a call, if they do. `paths` are the files it names. */
export function refusalByRules(
  configuration: DesktopConfiguration,
  call: CapabilityCall,
  paths: readonly string[],
  commandText: string | undefined,
  security: BridgeSecurity,
): string | undefined {
  const { desktop, filesystem, terminal } = configuration;
  const { uses = [] } = operationRecord(call.capability, call.method) ?? {};
  for (const [control, needed, reason] of CONTROLS) {
    if (desktop?.controls[control] === false && uses.includes(needed)) return reason;
  }
  if (filesystem) {
    const folders = withAllMeant(filesystem.allowedDirectories);
    for (const path of paths) {
      const refusal = folderRefusal(folders, path, call, security);
      if (refusal) return refusal;
    }
  }
  if (!terminal || commandText === undefined) return undefined;
  const { allowSudo, allowElevatedPrivileges } = terminal.safety;
  if (!allowSudo && SUDO.test(commandText)) return OFF('use sudo');
  return !allowElevatedPrivileges && ELEVATED.test(commandText)
    ? OFF('run anything as another user or as administrator')
    : undefined;
}

/** The policy takes an empty list for no list at all; an owner who asked for one means it. */
export const emptyListRefusal = (
  { terminal }: DesktopConfiguration,
  security: BridgeSecurity,
): string | undefined =>
  terminal?.commandAccessControl.mode === 'allowlist' && security.getPolicy().allowedCommands.length === 0
    ? 'The owner of this computer lets agents run only commands of a list, and that list is empty. Ask them to add this one.'
    : undefined;

/** As a word of its own, wherever it stands: in a script it may be a part of a string. */
const SUDO = /(?<![\w.-])sudo(?![\w.-])/;
const ELEVATED = /(?<![\w.-])(?:su|doas|pkexec|runas)(?=\s)|with administrator privileges|-verb\s+runas/i;

/** A place that has an entry of its own is what that one says. */
function withAllMeant(folders: readonly AllowedDirectory[]): AllowedDirectory[] {
  const listed = new Set(folders.map(({ path }) => writtenPlace(path)));
  return folders.flatMap((folder) => [
    folder,
    ...placesMeantBy(folder.path)
      .filter((path) => !listed.has(writtenPlace(path)))
      .map((path) => ({ ...folder, path })),
  ]);
}

const WRITES = new Set(['writeFile', 'createDirectory', 'deleteFile', 'moveFile', 'organizeFiles']);
/** With such a folder, or one around it, its name would be free for anything else. */
const TAKES_AWAY = new Set(['deleteFile', 'moveFile']);

function folderRefusal(
  folders: readonly AllowedDirectory[],
  named: string,
  { capability, method }: CapabilityCall,
  security: BridgeSecurity,
): string | undefined {
  const path = resolvePath(named);
  const { names } = operationRecord(capability, method) ?? {};
  const holding = folders.filter((folder) => holds(folder.path, path, security, names));
  if (holding.length === 0) {
    const allowed = folders.map((folder) => folder.path).join(', ') || 'none';
    return `The owner of this computer doesn't let agents into this folder: ${named}. Allowed in this project: ${allowed}.`;
  }
  if (capability !== 'filesystem' || !WRITES.has(method)) return undefined;
  // The nearest folder decides, so that a part of an open one can be kept as it is.
  const real = realForm(path) ?? path;
  const around = folders.filter((folder) => holding.includes(folder) || isInside(placeOf(folder), real));
  const depth = Math.max(...around.map((folder) => placeOf(folder).length));
  const kept = around.find((folder) => folder.permission === 'read_only' && placeOf(folder).length === depth);
  if (kept) return `The owner lets agents only read here: ${kept.path}`;
  const inside = folders.find((folder) => resolveInsideSync(path, resolvePath(folder.path)) !== undefined);
  return TAKES_AWAY.has(method) && inside
    ? `This folder is where agents may work, so it stays: ${inside.path}`
    : undefined;
}

const writtenPlace = (path: string) => resolvePath(path.replace(/[\\/]\*\*$/, ''));

/** Where an entry's folder lies: the same for each way to write it. */
function placeOf({ path }: AllowedDirectory): string {
  const folder = writtenPlace(path);
  return realForm(folder) ?? folder;
}

/** The folder and all below it, by where links lead. A `*` at the end is a pattern, as in the policy. */
function holds(
  folder: string,
  path: string,
  security: BridgeSecurity,
  names: OperationRecord['names'],
): boolean {
  if (!folder.endsWith('*')) return resolveInsideSync(resolvePath(folder), path) !== undefined;
  const pattern = new BridgeSecurity({ ...security.getPolicy(), allowedPaths: [folder] });
  return pattern.validateFilePath(path, names).valid;
}

/** The policy's folders, as the page first shows them. */
export const foldersOfPolicy = (allowedPaths: readonly string[], root: string): string[] =>
  allowedPaths.length === 0
    ? [root]
    : allowedPaths.map((pattern) =>
        pattern.endsWith(join(sep, '**')) ? pattern.slice(0, -join(sep, '**').length) : pattern,
      );
