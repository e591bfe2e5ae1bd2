import { roleIdFor } from '@/common/tasks/roles.pure';

/**
 * What each role of the team may do. Every agent runs with the manager's own credentials, so its limits are kept
 * here as data: the run holds a role to what it may change on disk, the `brimlet` tool refuses it what isn't its part, and
 * the team page shows the limits to the owner.
 */
export interface RoleCapability {
  /** What it may change on disk: anything, what its own step owns, documents only, or nothing. */
  fs: 'project-write' | 'scoped-write' | 'docs-only' | 'read-only';
  /** The verbs of `brimlet` that are meant for it. */
  cli: readonly string[] | '*';
  /** May hand out work. */
  delegate: boolean;
  /** May publish for everybody, after approval. */
  ship: boolean;
  /** The limit, explained to the owner. */
  why: string;
}

const verbs = (list: string) => list.split(' ');

/** Looking is free, and so is writing into the project's record: every role hands over what it made. */
const READ_VERBS = verbs(
  'task board doc decision requirement memory search verify logs status help scan health urls deployments usage artifact note',
);
const BUILD_VERBS = verbs(
  'task board doc decision requirement memory search verify logs status help app env db storage auth checkpoint artifact image design ask sync tool workflow scan health urls deployments usage note',
);
const PUBLISHING_VERBS = verbs('deploy domain versions');

const READS_ONLY: RoleCapability = {
  fs: 'read-only',
  cli: READ_VERBS,
  delegate: false,
  ship: false,
  why: 'This role reads and reports; it does not change the project.',
};

const BUILDS: RoleCapability = {
  fs: 'scoped-write',
  cli: BUILD_VERBS,
  delegate: false,
  ship: false,
  why: 'Engineers change the files their own step owns, and nothing else.',
};

export const ROLE_CAPABILITIES: Readonly<Record<string, RoleCapability>> = {
  pm: {
    fs: 'docs-only',
    cli: verbs(
      'task board doc decision requirement memory search status help ask app health urls usage artifact note',
    ),
    delegate: true,
    ship: false,
    why: 'The manager plans and hands work out; it does not write the code itself.',
  },
  architect: {
    ...BUILDS,
    fs: 'project-write',
    why: 'The architect sets up the shared shape every other step builds inside.',
  },
  web: BUILDS,
  api: BUILDS,
  mobile: BUILDS,
  desktop: BUILDS,
  python: BUILDS,
  automation: BUILDS,
  qa: {
    ...READS_ONLY,
    why: 'The tester checks the work. It cannot change what it is checking, or the check means nothing.',
  },
  security: {
    ...READS_ONLY,
    why: "The security engineer reports what it finds; fixing it is the engineer's step.",
  },
  devops: {
    ...BUILDS,
    fs: 'project-write',
    cli: [...BUILD_VERBS, ...PUBLISHING_VERBS],
    ship: true,
    why: 'The cloud engineer is the only role that ships, and only after the work is accepted.',
  },
  sre: {
    ...READS_ONLY,
    cli: [...READ_VERBS, ...PUBLISHING_VERBS],
    why: 'The reliability engineer watches what is running. It reports; it does not change the code.',
  },
  analyst: { ...READS_ONLY, why: 'The analyst reads the data and writes up what it found.' },
  designer: {
    ...BUILDS,
    why: 'The designer produces the design and the tokens the web step builds from.',
  },
};

/** A mistyped role can look, and not act. */
export const DEFAULT_CAPABILITY: RoleCapability = {
  ...READS_ONLY,
  why: "This role isn't one this version knows, so it can read but not change anything.",
};

/** No role is the manager's own turn. */
export function capabilityFor(role?: string | null): RoleCapability {
  const id = roleIdFor(role || 'pm');
  return (Object.hasOwn(ROLE_CAPABILITIES, id) && ROLE_CAPABILITIES[id]) || DEFAULT_CAPABILITY;
}

/** Whether it builds: the others read, or write documents. */
export const changesFiles = (role?: string | null) =>
  ['project-write', 'scoped-write'].includes(capabilityFor(role).fs);

export function allowsCli(role: string | null | undefined, verb: string): boolean {
  const { cli } = capabilityFor(role);
  return cli === '*' || cli.includes(verb);
}

/** What the command-line tool reads the role from; only the name, so that a run can't write its own rights. */
export const roleEnv = (role?: string | null): Record<string, string> => (role ? { BRIMLET_ROLE: role } : {});
