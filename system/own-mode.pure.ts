/** How Brimlet itself and its pages run. */
const OWN_MODE = /^(NODE_ENV|__NEXT_\w+)$/;

/**
 * A project's tools would take our mode for theirs: npm would leave out what its developers need, and a build of the same
 * page framework would use the settings of our pages.
 */
export const withoutOwnMode = (env: NodeJS.Dict<string>): NodeJS.Dict<string> =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !OWN_MODE.test(name)));
