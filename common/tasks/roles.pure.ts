import { titleCase } from '@/common/text/title-case.pure';

export type RoleFamily = 'lead' | 'build' | 'design' | 'verify' | 'operate' | 'analyse';

export interface RoleMeta {
  id: string;
  label: string;
  short: string;
  family: RoleFamily;
  /** Name in the icon set. */
  icon: string;
  blurb: string;
}

const role = (
  id: string,
  label: string,
  short: string,
  family: RoleFamily,
  icon: string,
  blurb: string,
): RoleMeta => ({ id, label, short, family, icon, blurb });

/** The fourteen teammates a project can have. */
export const ROLES: readonly RoleMeta[] = [
  role(
    'pm',
    'Project Manager',
    'PM',
    'lead',
    'ClipboardList',
    'Splits the work, decides when it is ready, writes the handover.',
  ),
  role(
    'architect',
    'Software Architect',
    'SA',
    'build',
    'Network',
    'Decides how the whole thing fits together before anyone builds it.',
  ),
  role('designer', 'Designer', 'DE', 'design', 'Palette', 'Screens, flows, and how it all looks.'),
  role(
    'web',
    'Web Engineer',
    'WE',
    'build',
    'Globe',
    'Builds the web app your customers and staff click through.',
  ),
  role(
    'api',
    'Backend Engineer',
    'BE',
    'build',
    'Server',
    'Builds the services and the data behind the screens.',
  ),
  role('mobile', 'Mobile App Engineer', 'MO', 'build', 'Smartphone', 'Builds the phone app.'),
  role(
    'desktop',
    'Desktop App Engineer',
    'DT',
    'build',
    'Monitor',
    'Builds the app people install on their computer.',
  ),
  role(
    'python',
    'Python Developer',
    'PY',
    'build',
    'ChartColumn',
    'Data work, scripts, and anything that has to calculate.',
  ),
  role(
    'automation',
    'AI & Automation Engineer',
    'AI',
    'build',
    'Workflow',
    'Wires up the agents and jobs that run without you.',
  ),
  role(
    'qa',
    'Software Tester',
    'ST',
    'verify',
    'FlaskConical',
    'Checks the work against what you actually asked for.',
  ),
  role(
    'security',
    'Security Engineer',
    'SE',
    'verify',
    'Shield',
    'Looks for what could leak, break, or be abused.',
  ),
  role(
    'devops',
    'Cloud Engineer',
    'CE',
    'operate',
    'Rocket',
    'Ships it, and keeps the pipeline that ships it working.',
  ),
  role(
    'sre',
    'Reliability Engineer',
    'RE',
    'operate',
    'Activity',
    'Watches it once it is live and handles what goes wrong.',
  ),
  role(
    'analyst',
    'Data Analyst',
    'DA',
    'analyse',
    'ChartLine',
    'Turns the numbers into an answer you can act on.',
  ),
];

export const ROLE_IDS = ROLES.map(({ id }) => id);

export function roleMeta(id: string | null | undefined): RoleMeta | undefined {
  return ROLES.find((known) => known.id === id);
}

/** Whoever is called like one of these is that one, not a second of the name. Only the manager is no subagent's role. */
export function roleIdFor(name: string): string {
  const called = name.trim().toLowerCase();
  return ROLES.find(({ id, label }) => id !== 'pm' && label.toLowerCase() === called)?.id ?? name;
}

/** What a teammate is called; whoever the owner added goes by their own name, and work of nobody in particular is the manager's. */
export function roleLabel(role: string | null | undefined): string {
  const id = roleIdFor(role || 'pm');
  const name = roleMeta(id)?.label ?? id;
  // Written for programs, as "data-entry"; a name such as "iOS expert" stays as its owner has it.
  return /^[a-z0-9_-]+$/.test(name) ? titleCase(name.replaceAll('-', ' ')) : name;
}

/** The order in which the groups of a project's work run. */
const ROLE_PHASES = ['shape', 'build', 'verify', 'harden'] as const;
export type RolePhase = (typeof ROLE_PHASES)[number];

/** Roles that aren't named here take part whenever they are wanted. */
const PHASE_OF: Readonly<Partial<Record<string, RolePhase>>> = {
  designer: 'shape',
  architect: 'shape',
  web: 'build',
  api: 'build',
  mobile: 'build',
  python: 'build',
  automation: 'build',
  qa: 'verify',
  security: 'harden',
  sre: 'harden',
  devops: 'harden',
};

export function phaseOf(role: string | null | undefined): RolePhase | undefined {
  const id = role && roleIdFor(role);
  return id && Object.hasOwn(PHASE_OF, id) ? PHASE_OF[id] : undefined;
}

/** The place of a role's phase in the order, or null when the order doesn't govern it. */
export function phaseRank(role: string | null | undefined): number | null {
  const phase = phaseOf(role);
  return phase ? ROLE_PHASES.indexOf(phase) : null;
}
