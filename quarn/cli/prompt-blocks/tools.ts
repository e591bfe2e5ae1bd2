/*
 * Describes what a turn can draw on beyond the agent's own tools: connected apps, skills,
 * references, business records, payments and the computer itself. The functions turn lists and
 * sentences from the role and the options into text; the constants are fixed. `buildPrompt` checks
 * for empty lists and texts before it calls a function, so the functions don't test for them.
 */
import type { RoleReference } from '@/common/agents/agent-config';
import { onceBuilt } from '@/common/workspace/coming-commands';
import { bullets } from './bullets';

/** What an agent can use besides its own tools. */

export const connectedAppsBlock = (slugs: readonly string[]) =>
  onceBuilt(
    'connection',
    `Connected app integrations you may use (toolkit slugs): ${slugs.join(', ')}. \`brimlet connection tools <toolkit>\` lists what a toolkit can do, \`brimlet connection search <query>\` finds an action across toolkits, and \`brimlet connection run <toolSlug> --body '{...}'\` runs one. For a toolkit that isn't connected yet, run \`brimlet connection connect <toolkit>\`, ask the owner to follow the link it gives, and try again afterwards.`,
  );

/**
 * Entries come from the caller's index or, when that has no named skill, from the bare names in
 * the role's `skills`. In the second case `name` is the one field that is filled.
 */
export interface SkillIndexEntry {
  /**
   * `buildPrompt` drops entries whose name is blank before they get here; the line for a skill
   * starts with this name.
   */
  name: string;
  /** The `SKILL.md`. Absent while the skill isn't on this computer. */
  path?: string;
  description?: string;
}

/**
 * The path and the description bring their own separators, so a missing one leaves no empty
 * brackets or dangling dash: `forms`, `forms [/p/SKILL.md]` or `forms [/p/SKILL.md] — Checks
 * input`.
 */
export const skillsBlock = (index: readonly SkillIndexEntry[]) =>
  `Skills you can use. Each is a guide in a \`SKILL.md\`, under \`.claude/skills/<name>/\` in the project folder or in \`~/.claude/skills\`. Read one when its description fits the work at hand, never all of them:
${bullets(
  index.map(
    ({ name, path, description }) =>
      `${name}${path ? ` [${path}]` : ''}${description ? ` — ${description}` : ''}`,
  ),
)}`;

/**
 * Goes in under the same condition as `skillsBlock`, directly after it, because a skill's guide
 * may tell the agent to set up services that the project already gets from Brimlet.
 */
export const SKILL_BOUNDARY = `Skills are advice about code; they don't decide how this project is run. Its database, sign-in, file storage, deploys, version history, app connections and approvals come from Brimlet. Where a skill says to provision something, deploy, migrate a live database or keep a credential in a file, use the \`brimlet\` command for it, or say that there is none. Never set up a second one beside it.`;

/**
 * A `url` with the value `x` reads "URL x", a `doc` reads just "x", and another kind puts its own
 * name in front of the value. The description follows after a dash when there is one.
 */
export const references = (entries: readonly RoleReference[]) =>
  `References you were given. Open only those that matter for this task:
${bullets(
  entries.map(({ kind, value, description }) => {
    const what = kind === 'url' ? `URL ${value}` : kind === 'doc' ? value : `${kind} ${value}`;
    return description ? `${what} — ${description}` : what;
  }),
)}`;

/**
 * The names are those in `mcpInPreamble`. The wording leaves open whether a server is there, since
 * the tool's own settings may still provide it.
 */
export const unwiredMcp = (names: readonly string[]) =>
  `MCP servers meant for you: ${names.join(', ')}. They could not be loaded into this tool for a single run, so they are there only if the tool's own settings have them. Check before you rely on one, and say plainly when it is missing.`;

export const aboutProject = (words: string) => `What its owner says about this project: ${words}`;

/**
 * The records text starts with a space and is attached directly, so `sentence` should bring its
 * own full stop.
 */
export const businessContext = (sentence: string) =>
  `Business context for this project: ${sentence}${onceBuilt('business', BUSINESS_RECORDS)}`;

/**
 * Declared below the function that uses it, which works because the name is read when
 * `businessContext` is called, after the module has loaded. Amounts are multiplied by 100 whatever
 * the currency: 12.50 gives 1250 and 980 yen gives 98000. Going by the yen's own smallest unit
 * would give 980, a hundredth of what is meant.
 */
const BUSINESS_RECORDS =
  " Its records are reached with `brimlet business resources` (what there is), `brimlet business list <resource>`, `brimlet business get <resource> <id>`, `brimlet business create <resource> --body '{...}'`, `brimlet business update <resource> <id> --body '{...}'`, `brimlet business delete <resource> <id>` and `brimlet business action <resource> <id> <verb>`. Amounts are whole hundredths of their currency, also where it has no cents: 12.50 euros are written as 1250, and 980 yen as 98000.";

/**
 * Relies on the ask block of kind `secret`, which `ASKS_AND_HANDOVER` explains just before it in
 * the prompt. A redirect in the browser is no proof of payment, because a buyer can close the page
 * early or open the address without paying.
 */
export const PAYMENTS = `Payments: Brimlet's own payment processing is not something an app should rely on yet. Do it the standard way: Stripe Checkout or Payment Links for the buyer, and a webhook endpoint that confirms the payment on the server, never a redirect in the browser alone. Ask the owner for the secret key and the webhook signing key with a "brimlet-ask" block of kind secret; never assume that one is set. Build and try it with test keys; live ones come from the owner when the owner wants to take money. Use another provider only when the owner names one.`;

/**
 * Left out only when `computerUse` is false; undefined counts as true, and `sparing` is truthy and
 * gets this block too. Waiting for approval inside the turn is ruled out because the person asked
 * may not be there, so the same command is run again in a later turn.
 */
export const COMPUTER_USE = `This computer: beyond your own file and shell tools you can take screenshots, move and click the mouse, type, use the clipboard, show notifications, start applications and drive the browser, as far as \`brimlet tool list --json\` offers it. \`brimlet tool run <name> --body '<json params>' --json\` runs one; \`--save <file>\` keeps the picture it takes as a file that you can look at. For plain work on files and in the shell use your own tools. Exit code 5 or "awaiting_approval" means that a person was asked to allow it, and perhaps nobody is looking: stop at once, do not retry, poll or sleep. End the turn, say what needs approval and why, and add a result card with the verdict waiting if you did real work. In a later turn the same command asks again.`;

/**
 * Added for `sparing` alone, straight after `COMPUTER_USE`: the tools stay the same and what they
 * may be used for is narrowed.
 */
export const COMPUTER_USE_BOUNDARY = `Use the screen and the browser to do this step, such as seeing a fault that shows only there, and never to grade it. Walking through the screens, trying the feature end to end and checking your own change in a browser are the tester's step, which comes later.`;
