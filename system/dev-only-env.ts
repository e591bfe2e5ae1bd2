/** What a development run can be told to work with. An installed app forgets it when it starts, whatever it says. */
export const DEV_ONLY_ENV = [
  'BRIMLET_GIT',
  'BRIMLET_MAX_BUNDLE_BYTES',
  'BRIMLET_OPENCODE',
  'BRIMLET_QUARN_SOCKET',
  'BRIMLET_TEMPORARY',
] as const;

export const devOnlyEnv = (name: (typeof DEV_ONLY_ENV)[number]): string | undefined => process.env[name];
