import type { SecurityPolicy } from './bridge-types';

/** The `capability.method` keys that always need the user's approval. */
export const APPROVAL_KEYS: readonly string[] = [
  'shell.runCommand',
  'shell.runPython',
  'shell.runNode',
  'filesystem.writeFile',
  'filesystem.deleteFile',
  'filesystem.moveFile',
  'filesystem.readFile',
  'filesystem.listDirectory',
  'browser.getPageContent',
  'browser.fillForm',
  'browser.clickElement',
  'browser.evalJs',
  'browser.download',
  'input-control.mouseClick',
  'input-control.mouseDrag',
  'input-control.mouseScroll',
  'input-control.keyboardType',
  'input-control.keyboardPress',
  'input-control.keyboardHold',
  'window-context.focusWindow',
  'window-context.moveWindow',
  'window-context.resizeWindow',
  'window-context.minimizeWindow',
  'window-context.restoreWindow',
  'notifications.showNotification',
  'notifications.showAlert',
  'notifications.showInputDialog',
  'process-manager.killProcess',
  'process-manager.openUrl',
  'process-manager.openPath',
];

/** The policy of a fresh installation. Patterns are absolute and in the platform's own separator. */
export function defaultSecurityPolicy(home: string, separator: string): SecurityPolicy {
  const underHome = (...parts: string[]) => [home, ...parts].join(separator);
  return {
    allowedPaths: ['Documents', 'Desktop', 'Downloads', 'Brimlet'].map((folder) => underHome(folder, '**')),
    blockedPaths: [
      underHome('.ssh', '**'),
      underHome('.env*'),
      underHome('.gnupg', '**'),
      underHome('.aws', '**'),
    ],
    allowedCommands: [],
    blockedCommands: ['rm -rf /', 'mkfs', 'dd if=', 'shutdown', 'reboot'],
    maxFileSizeBytes: 50 * 1024 * 1024,
    rateLimitPerMinute: 60,
    requireApprovalFor: [...APPROVAL_KEYS],
  };
}

/**
 * Lays a saved policy over the defaults. What refuses or asks is joined, so that a saved copy can add
 * to it but never take a default away, and new defaults reach existing installations.
 */
export function mergeSecurityPolicy(
  defaults: SecurityPolicy,
  saved: Partial<SecurityPolicy> | null | undefined,
): SecurityPolicy {
  if (!saved) return defaults;
  const joined = (key: 'requireApprovalFor' | 'blockedPaths' | 'blockedCommands') => [
    ...new Set([...defaults[key], ...(Array.isArray(saved[key]) ? saved[key] : [])]),
  ];
  return {
    ...defaults,
    ...saved,
    requireApprovalFor: joined('requireApprovalFor'),
    blockedPaths: joined('blockedPaths'),
    blockedCommands: joined('blockedCommands'),
  };
}
