import { isUnattended, requiresInteractiveApproval } from '@/quarn/daemon/server/approval-rules.pure';
import type { RouteRunContext } from '@/quarn/daemon/server/types';

const BROWSER = [
  'open',
  'getPageContent',
  'screenshot',
  'snapshot',
  'click',
  'fill',
  'type',
  'press',
  'scrollPage',
  'evalJs',
  'clickElement',
  'fillForm',
  'extractText',
  'scrapeTable',
  'listTabs',
  'switchTab',
  'closeTab',
  'groupTabs',
  'ungroupTabs',
  'launchBrowser',
  'closeBrowser',
  'download',
  'notify',
  'showAgentActivityBorder',
  'hideAgentActivityBorder',
];

/**
 * What agents on this computer may do with it. Whatever isn't named here is shut to them, also what is added later.
 * Shut for good are the browser's cookies, its debugging port, the owner's profiles, other programs behind it, and
 * every way to hand a page a file.
 */
const CURATED_TOOLS: ReadonlyMap<string, 'all' | ReadonlySet<string>> = new Map<
  string,
  'all' | ReadonlySet<string>
>([
  ['filesystem', 'all'],
  ['shell', 'all'],
  ['screen-capture', 'all'],
  ['input-control', 'all'],
  ['clipboard', 'all'],
  ['notifications', 'all'],
  ['context-discovery', 'all'],
  ['system-info', 'all'],
  ['network', 'all'],
  ['system', 'all'],
  ['window-context', 'all'],
  ['process-manager', 'all'],
  ['voice-agent', 'all'],
  ['browser', new Set(BROWSER)],
]);

export function isCurated(capability: string, method: string): boolean {
  const open = CURATED_TOOLS.get(capability);
  return open === 'all' || (open?.has(method) ?? false);
}

/** Whether the owner is asked before a call. For a run that nobody watches "auto" is no answer. */
export const mustPromptForApproval = (
  requiresApproval: boolean,
  run?: Pick<RouteRunContext, 'autonomy' | 'origin'>,
): boolean =>
  run && isUnattended(run) ? requiresApproval : requiresInteractiveApproval(requiresApproval, run?.autonomy);
