import { count, listOf, readAs, record, shaped, textOr, texts, withDefault } from '@/common/records/schema';
import type { SecurityPolicy } from './bridge-types';
import { APPROVAL_KEYS } from './operations.pure';

/**
 * The policy of a fresh installation. Patterns are absolute and in the platform's own separator. `own` are the folders in which
 * people keep their files.
 */
export function defaultSecurityPolicy(
  home: string,
  separator: string,
  own = ['Documents', 'Desktop', 'Downloads'].map((folder) => [home, folder].join(separator)),
): SecurityPolicy {
  const underHome = (...parts: string[]) => [home, ...parts].join(separator);
  return {
    allowedPaths: [...own, underHome('Brimlet')].map((folder) => [folder, '**'].join(separator)),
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
export function mergeSecurityPolicy(defaults: SecurityPolicy, saved: unknown): SecurityPolicy {
  // An empty list of what is allowed allows everything: one that held something must not become empty.
  const AllowedPaths = shaped(listOf(textOr('')), (paths) =>
    paths.length === 0 || paths.some(Boolean) ? paths.filter(Boolean) : defaults.allowedPaths,
  );
  const Saved = record({
    allowedPaths: withDefault(AllowedPaths, defaults.allowedPaths),
    blockedPaths: texts(),
    allowedCommands: withDefault(listOf(textOr('(unreadable)')), defaults.allowedCommands),
    blockedCommands: texts(),
    maxFileSizeBytes: count(defaults.maxFileSizeBytes),
    rateLimitPerMinute: count(defaults.rateLimitPerMinute),
    requireApprovalFor: texts(),
  });
  const own = readAs(Saved, saved);
  if (!own) return defaults;
  const joined = (key: 'requireApprovalFor' | 'blockedPaths' | 'blockedCommands') => [
    ...new Set([...defaults[key], ...own[key]]),
  ];
  return {
    ...own,
    requireApprovalFor: joined('requireApprovalFor'),
    blockedPaths: joined('blockedPaths'),
    blockedCommands: joined('blockedCommands'),
  };
}
