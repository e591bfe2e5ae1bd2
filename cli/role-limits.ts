import { allowsCli, capabilityFor, changesFiles, ROLE_CAPABILITIES } from '@/common/agents/role-capabilities';
import { type Command, CommandRefusal } from './command';
import type { CallerPlace } from './place';

/**
 * What the roles of a team may do with this tool. It holds for agents that run as one of them: people in a terminal, and
 * runs without a role, may use everything.
 */
const roleOf = ({ runId, role }: CallerPlace) => (runId ? role : undefined);

/** What is in none of the roles' lists is open to all of them, as far as the command itself doesn't say otherwise. */
const LISTED = new Set(Object.values(ROLE_CAPABILITIES).flatMap(({ cli }) => cli));

/** Every agent is told to use these, whatever its list says. */
const TAUGHT = new Set(['ask', 'deployments', 'design', 'verify', 'versions']);

const isOpenTo = (role: string, verb: string) =>
  !LISTED.has(verb) || TAUGHT.has(verb) || allowsCli(role, verb) || (verb === 'deploy' && changesFiles(role));

const notYours = (role: string, why: string, code = 'not_your_part') =>
  new CommandRefusal(
    code,
    role === 'pm'
      ? `${why} Hand it to a teammate, as a step of a plan.`
      : `${why} Say in your reply what should be done; it is picked up there.`,
  );

/** While the owner wants a plan alone, an agent looks and writes down what it found, whatever its role could do. */
function refuseToAct({ usage, only, acts }: Command): void {
  const [verb = ''] = usage.split(' ', 1);
  if (only !== 'builder' && !acts && ['pm', 'qa'].some((role) => isOpenTo(role, verb))) return;
  throw new CommandRefusal(
    'not_your_part',
    `The owner wants a plan, and nothing changed yet. Say in your reply what \`brimlet ${verb}\` is needed for.`,
  );
}

export function refuseForeign(command: Command, place: CallerPlace): void {
  if (place.plansOnly) refuseToAct(command);
  const { usage, only } = command;
  const role = roleOf(place);
  if (!role) return;
  if (only === 'manager' && role !== 'pm') {
    throw notYours(role, "Planning is the manager's part in this project.", 'manager_only');
  }
  // A check by somebody who can change what they check would mean nothing.
  if (only === 'builder' && capabilityFor(role).fs === 'read-only') {
    throw notYours(role, 'Your role looks and reports, and changes nothing.');
  }
  const [verb = ''] = usage.split(' ', 1);
  if (!isOpenTo(role, verb)) throw notYours(role, `\`brimlet ${verb}\` isn't part of your role.`);
}

/** Going live is one role's part, and the owner is asked even then. */
export function refuseToShip(place: CallerPlace): void {
  const role = roleOf(place);
  if (role && !capabilityFor(role).ship) throw notYours(role, 'Only the cloud engineer takes an app live.');
}
