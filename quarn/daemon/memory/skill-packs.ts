import { COMING } from '@/common/workspace/coming-commands';

/**
 * The skills that every teammate starts with. Brimlet's own are written into the project's folders by Brimlet; the others
 * are fetched once. A pack is short on purpose: what a role needs on most days, and `find-skills` for the rest.
 */
export const PACK_ROLES = [
  'pm',
  'architect',
  'designer',
  'web',
  'api',
  'mobile',
  'python',
  'automation',
  'qa',
  'devops',
  'sre',
  'security',
  'analyst',
] as const;

/** Sent along with the catalogue, for whoever keeps a copy. */
export const PACK_VERSION = 1;

export interface PackEntry {
  /** The folder it is installed as, and the name that a role's configuration holds. */
  skill: string;
  /** On GitHub. Empty for Brimlet's own, which are never fetched. */
  repo: string;
  /** For everybody, or a speciality. */
  tier: 'core' | 'role';
  /** We have read every line of it. */
  audited: boolean;
  publisher: string;
  /** What it is for, as the owner reads it. */
  reason: string;
  /** What the `skills` command computed for the version that was read when it was admitted. */
  hash?: string;
}

const own = (skill: string, tier: PackEntry['tier'], reason: string): PackEntry => ({
  skill,
  repo: '',
  tier,
  audited: true,
  publisher: 'Brimlet',
  reason,
});

/** Brimlet's own with the roles that get them; without any: all. */
const OWN: readonly (readonly [entry: PackEntry, roles?: readonly string[]])[] = [
  [
    own(
      'brimlet',
      'core',
      "The project's own tasks, records, data and approvals, through the brimlet command.",
    ),
  ],
  [
    own(
      'brimlet-sdk',
      'role',
      "Reaching the project's data, sign-in, storage and connections from server code.",
    ),
    ['architect', 'web', 'api', 'automation'],
  ],
  [
    own('qel', 'role', 'Building apps that are AI agents: their instructions, tools and channels.'),
    ['architect', 'automation', 'api', 'qa'],
  ],
];

/** What has to be there before a skill about it is written. */
const ABOUT_COMING: Partial<Record<string, string>> = { 'brimlet-sdk': '@brimlet/app' };

const from =
  (repo: string, publisher: string, tier: PackEntry['tier'] = 'role') =>
  (skill: string, reason: string): PackEntry => ({ skill, repo, tier, audited: false, publisher, reason });

const anthropic = from('anthropics/skills', 'Anthropic');
const expo = from('expo/skills', 'Expo');
const osmani = from('addyosmani/web-quality-skills', 'Addy Osmani');
const playwright = from('microsoft/playwright-cli', 'Microsoft');
const trailOfBits = from('trailofbits/skills', 'Trail of Bits');
const vercel = from('vercel-labs/agent-skills', 'Vercel Labs');
const wshobson = from('wshobson/agents', 'Seth Hobson');

const CORE = from(
  'vercel-labs/skills',
  'Vercel Labs',
  'core',
)('find-skills', 'Looking up a narrow speciality when a task genuinely needs one.');

const accessibility = osmani(
  'accessibility',
  'Screens that everybody can use, with a keyboard and a screen reader too.',
);

const PACKS: Partial<Record<string, readonly PackEntry[]>> = {
  pm: [anthropic('doc-coauthoring', 'Writing a plan or a specification that its readers understand.')],
  architect: [
    wshobson('architecture-patterns', 'Choosing the shape of a backend, and where its borders run.'),
  ],
  designer: [
    anthropic('frontend-design', 'Screens with a character of their own in place of the usual look.'),
    accessibility,
  ],
  web: [
    vercel('vercel-react-best-practices', 'React and Next.js pages that load and answer fast.'),
    accessibility,
  ],
  api: [wshobson('api-design-principles', 'Interfaces that other developers understand at first sight.')],
  mobile: [
    vercel('vercel-react-native-skills', 'React Native screens that scroll and move smoothly.'),
    expo('building-native-ui', 'Expo apps that look at home on each phone.'),
  ],
  python: [wshobson('python-testing-patterns', 'Tests of Python code that find faults and stay readable.')],
  automation: [anthropic('mcp-builder', 'Tools that an AI agent can use well.')],
  qa: [playwright('playwright-cli', 'Using an app in a real browser the way its users do.'), accessibility],
  // What there is for this role sets up hosting of its own, which is Brimlet's part.
  devops: [],
  sre: [wshobson('postmortem-writing', 'Reports after an outage that say what to change, without blame.')],
  security: [
    trailOfBits('insecure-defaults', 'Finding settings that leave an app open when nobody changes them.'),
  ],
  analyst: [wshobson('data-storytelling', 'Telling what figures mean, so that somebody can decide.')],
};

/** Good skills that no pack holds, and why: they would teach a second way to do what Brimlet does. */
export const HELD: Readonly<Record<string, string>> = {
  neon: 'It sets up databases of its own, beside the one that the project has.',
  'create-auth': "It builds a sign-in of its own, beside the project's.",
  'ai-sdk': 'It teaches another way to build agents than `qel`, and an app can only follow one.',
  'open-pencil': 'It draws in files of its own, which the design canvas of the project does not show.',
};

/** A role nobody knows gets what everybody gets. */
export function packFor(role: string): PackEntry[] {
  const brimlet = OWN.filter(([, roles]) => !roles || roles.includes(role))
    .map(([entry]) => entry)
    .filter(({ skill }) => !ABOUT_COMING[skill] || !COMING.has(ABOUT_COMING[skill]));
  return [...brimlet, CORE, ...(Object.hasOwn(PACKS, role) ? (PACKS[role] ?? []) : [])];
}

/** The names that a new role's configuration holds. */
export const defaultSkillsFor = (role: string): string[] => packFor(role).map(({ skill }) => skill);

/** What these roles need fetched, each skill once. */
export function installList(roles: readonly string[]): PackEntry[] {
  const fetched = roles.flatMap(packFor).filter(({ repo }) => repo !== '');
  return [...new Map(fetched.map((entry) => [entry.skill, entry])).values()];
}

/** Adds a pack to what a role has. Nothing that somebody chose goes away. */
export const mergeSkills = (current: readonly string[], pack: readonly string[]): string[] => [
  ...current,
  ...pack.filter((skill) => !current.includes(skill)),
];
