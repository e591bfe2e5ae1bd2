import { isManagedAgent } from '@/common/agents/agent-ids.pure';
import type { AgentFix } from '@/common/agents/detection';
import { agentTool } from '@/common/agents/tools';
import { isRecord } from '@/common/daemon/json.pure';
import { anyText, numberIn, recordOf } from './adapter-shared.pure';
import type { RunErrorCode } from './adapter-types';

/** What a tool's own words mean for the owner: a cause in one sentence, and what to do about it. */
export interface HealthVerdict {
  code: RunErrorCode;
  summary: string;
  fix?: AgentFix;
}

/** These take the ids of detection. */
export function label(id: string): string {
  const tool = agentTool(id);
  return tool?.programName ?? tool?.name ?? id;
}
export const loginCommand = (id: string): string | undefined => agentTool(id)?.signInCmd;
export const installCommand = (id: string): string | undefined => agentTool(id)?.repairCmd;

export const reinstallFix = (id: string): AgentFix =>
  fix('Reinstall the CLI, then test again.', installCommand(id));

export const fix = (text: string, command?: string): AgentFix => ({
  label: text,
  ...(command && { command }),
});

/** What working tools print before anything goes wrong. */
const NOISE: readonly RegExp[] = [
  /^YOLO mode is enabled/i,
  /^Keychain initialization encountered an error/i,
  /^Using \w+Keychain fallback/i,
  /^Require stack:/i,
  /^\s*- \//,
  /^Loaded cached credentials/i,
  /^Reading additional input from stdin/i,
  /^\s*at /,
  /^\s*[}\]],?\s*$/,
  /^\(node:\d+\)/i,
  /^Warning:/i,
  /^npm warn/i,
  /^\s*$/,
  // Codex explains its approvals at every start, and ends a failure with a stack.
  /^- To (review|change|disable) /,
  /^(Stack backtrace:|\s*\d+: )/,
  // OpenCode's log, up to its errors.
  /^timestamp=\S+ level=(DEBUG|INFO|WARN)\b/,
];

const SAYS_WHY =
  /error|failed|denied|unauthorized|not supported|invalid|quota|expired|cannot|can't|unable|not inside|was not specified|refus/i;

/** The one line of a tool's output that is worth showing a person. */
export function meaningfulError(raw: string): string {
  const lines = raw.split(/\r?\n/).map((line) => line.trimEnd());
  const signals = lines.filter((line) => !NOISE.some((pattern) => pattern.test(line)));
  const line =
    signals.find((each) => SAYS_WHY.test(each)) ?? signals[0] ?? lines.find((each) => each.trim() !== '');
  return loggedError(line ?? '') ?? (line ?? '').trim();
}

/** The sentence inside a line of OpenCode's log. */
function loggedError(line: string): string | undefined {
  const [, quoted] = /^timestamp=\S+ level=ERROR .*? error(?:\.error)?="((?:[^"\\]|\\.)*)"/.exec(line) ?? [];
  return quoted?.replace(/\\(.)/g, '$1').replace(/^(?:AI_)?\w*Error: /, '');
}

/**
 * What the provider answered to a call that the tool will try again. Some tools go on trying for minutes,
 * some for ever, and say nothing meanwhile: this is where the reason stands. `output` is a value from the
 * standard output or a line of the error output.
 */
export function providerRefusalIn(output: unknown): string | undefined {
  if (typeof output === 'string') {
    // Small calls, for titles, fail on their own account.
    return output.includes('message="stream error"') && !output.includes(' small=true ')
      ? loggedError(output)
      : undefined;
  }
  if (!isRecord(output)) return undefined;
  if (output.type === 'system' && output.subtype === 'api_retry') {
    // Without a status nobody answered, and the rest of the line says "unknown".
    if (output.error_status === null) return 'Connection error';
    return `${numberIn(output.error_status) ?? ''} ${anyText(output.error) ?? ''}`.trim() || undefined;
  }
  // Codex, which waits for a network as long as it takes.
  if (output.type === 'error') return anyText(output.message);
  if (output.type === 'model.call_failure') {
    const { statusCode, errorMessage } = recordOf(output.data);
    const sentence = /"message"\s*:\s*"((?:[^"\\]|\\.)*)"/.exec(anyText(errorMessage) ?? '')?.[1];
    return `${numberIn(statusCode) ?? ''} ${sentence ?? anyText(errorMessage) ?? ''}`.trim() || undefined;
  }
  return undefined;
}

/** The provider answers again, if only with thoughts that nobody is shown. */
export const isAnswering = (output: unknown): boolean =>
  isRecord(output) &&
  (String(output.type).startsWith('item.') ||
    (output.type === 'assistant' && output.is_api_error_message !== true));

type Rule = readonly [when: (text: string) => boolean, verdict: (id: string, name: string) => HealthVerdict];

const says = (pattern: RegExp) => (text: string) => pattern.test(text);
const REFUSED = /\bpermission\b|\bapproval\b/i;
const SIGN_IN = /log(ged)? ?in|sign(ed)? ?in|\bauth/i;
const WHAT_WAS_REFUSED = /\bbrimlet\b|\bshell\b|\bbash\b|\bcommand\b|\btool call\b/i;

/** The first rule that matches decides; the order settles what two of them would recognise. */
const RULES: readonly Rule[] = [
  [
    (text) =>
      WHAT_WAS_REFUSED.test(text) &&
      (REFUSED.test(text) || (/\b(denied|rejected)\b/i.test(text) && !SIGN_IN.test(text))),
    (id, name) => {
      const rules = agentTool(id)?.permissionRules;
      return {
        code: 'needs_permission',
        summary: `${name} didn't have permission to run a command.`,
        fix: fix(
          rules
            ? `Look at ${rules}: a rule there refuses it. Whatever that file allows, publishing, deleting and payments still need your approval in Brimlet.`
            : `Allow it in the permission settings of ${name}, then test again.`,
        ),
      };
    },
  ],
  [
    says(
      /IneligibleTier|no longer supported|not (available|included|eligible|entitled)\b.{0,30}\b(plan|tier|subscription|account)|(active|valid) subscription|(plan|subscription) (is |has |was )?(required|expired|ended)|requires? an? .{0,20}(plan|subscription)/i,
    ),
    (_id, name) => ({
      code: 'not_entitled',
      summary: `Your account's plan doesn't include ${name} any more.`,
      fix: fix(
        `You are signed in, but the plan doesn't allow it. Change the plan with the maker of ${name}, or choose another agent.`,
      ),
    }),
  ],
  [
    // Waiting doesn't help against this limit.
    says(
      /\bcontext (window|length|limit)|maximum context|(prompt|input|conversation|request) (is |was |as )?too (long|large)/i,
    ),
    (_id, name) => ({
      code: 'too_long',
      summary: `There is more to read here than ${name} can take in at once.`,
      fix: fix('Ask for it in a new conversation, or in smaller pieces.'),
    }),
  ],
  [
    says(
      /rate[ _-]?limit|\b429\b|too many requests|quota|\b(usage|spend(ing)?|session|hourly|daily|weekly|monthly|credit) limit|limit (was |has been )?(reached|exceeded)|hit your .{0,20}(limit|cap)\b|out of (\w+ )?(credits|usage)\b|insufficient.{0,12}(credits|balance|funds)|credit balance|\b402\b|payment required/i,
    ),
    (_id, name) => ({
      code: 'rate_limited',
      summary: `${name} hit its rate limit.`,
      fix: fix(
        "This usually means your account has reached its usage limit for now — often the lowest-tier plan under heavy use. Wait a bit and try again, or check your plan's usage/upgrade it.",
      ),
    }),
  ],
  [
    says(/resource[ _]exhausted|(at|no|out of|insufficient) capacity|high demand/i),
    (_id, name) => ({
      code: 'no_capacity',
      summary: `The provider has no capacity for the model ${name} was to use.`,
      fix: fix('Choose a different model for this agent; waiting rarely helps.'),
    }),
  ],
  [
    says(/(unknown|unexpected|unrecogni[sz]ed|invalid) (or unexpected )?(option|argument|flag)s?\b/i),
    (id, name) => ({
      code: 'outdated',
      summary: `The installed version of ${name} is too old for Brimlet and needs updating.`,
      fix: fix(`Update ${name}, then test again.`, installCommand(id)),
    }),
  ],
  [
    says(
      /\b401\b|unauthori[sz]ed|not (logged|signed)[ -]?in|(invalid|incorrect|missing|expired|no).{0,20}(api[ _-]?key|credentials?|token)\b|api[ _-]?key.{0,30}(invalid|incorrect|missing|expired|required|not (set|found|valid))|authenticat(ion|e)[ _](is )?(failed|error|required|token)|(requires?|no) authentication|(please|must|need to).{0,20}(log|sign)[ -]?in|\b(session|sign-?in|token|credentials)\b.{0,40}\bexpired/i,
    ),
    (id, name) => ({ code: 'not_signed_in', summary: `${name} isn't signed in.`, fix: signInFix(id, name) }),
  ],
  [
    says(
      /cannot find (module|package)|module_not_found|native binary|exec format error|error while loading shared|dyld|spawn .*(ENOENT|EACCES)/i,
    ),
    (id, name) => ({
      code: 'broken_install',
      summary: `${name} is installed but wouldn't start.`,
      fix: reinstallFix(id),
    }),
  ],
  [
    says(/\b(500|502|503|504|529)\b|overloaded|service unavailable|internal server error|bad gateway/i),
    (_id, name) => ({
      code: 'upstream_error',
      summary: `The servers behind ${name} are failing right now; nothing is wrong with your setup.`,
      fix: fix('Try again in a few minutes, or choose another agent meanwhile.'),
    }),
  ],
  [
    says(
      // By now nothing else is known, and whatever speaks of the way there has lost it.
      /ECONNREFUSED|ECONNRESET|ENOTFOUND|ETIMEDOUT|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|EPIPE|fetch failed|(can(not|'t)|unable to|could(n't| not)|failed to) reach|\b(dis)?connect(s|ed|ing|ion)?\b|error sending request|(request|response|operation)\b.{0,30}\btime(d )?out|socket|\bnetwork\b|certificate|\b(dns|tls|ssl|proxy)\b/i,
    ),
    (_id, name) => ({
      code: 'network_error',
      summary: `${name} couldn't reach its servers.`,
      fix: fix(
        'Check the internet connection of this computer, and a proxy or firewall if there is one, then test again.',
      ),
    }),
  ],
];

function signInFix(id: string, name: string): AgentFix {
  // Its key is lent by Brimlet: there is nothing the owner could sign in to.
  if (isManagedAgent(id))
    return fix('This is for Brimlet to put right. Choose another model, or try again later.');
  return fix(
    `Sign in to ${name} in a terminal, then test again.`,
    loginCommand(id) ?? agentTool(id)?.loginCmd,
  );
}

/** It ended well and said nothing that Brimlet could read. */
export const noAnswer = (id: string): HealthVerdict => ({
  code: 'no_answer',
  summary: `${label(id)} ran but didn't answer.`,
  fix: fix(
    "Its output didn't match what Brimlet knows how to read — this usually means the CLI updated its format. Updating Brimlet normally fixes it.",
  ),
});

/** Names the cause behind a failed turn's own words. `id` is an id of detection. */
export function classify(id: string, text: string): HealthVerdict {
  const name = label(id);
  const rule = RULES.find(([when]) => when(text));
  return rule ? rule[1](id, name) : { code: 'failed', summary: `${name} ran into a problem.` };
}
