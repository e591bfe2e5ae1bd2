/** The PATH of an environment. Windows spells its name "Path", and a copied environment tells cases apart. */
export function pathKey(env: NodeJS.Dict<string>): string {
  return Object.keys(env).find((name) => name.toLowerCase() === 'path') ?? 'PATH';
}

export function pathText(env: NodeJS.Dict<string>): string {
  return env[pathKey(env)] ?? '';
}

export function pathSeparator(platform: NodeJS.Platform = process.platform): string {
  return platform === 'win32' ? ';' : ':';
}

export function pathEntries(
  text: string | undefined,
  platform: NodeJS.Platform = process.platform,
): string[] {
  return (text ?? '').split(pathSeparator(platform)).filter((entry) => entry !== '');
}

/** The list with every entry added that it lacks, in their order. */
export function withEntries(list: readonly string[], ...more: readonly (readonly string[])[]): string[] {
  return [...list, ...new Set(more.flat().filter((entry) => !list.includes(entry)))];
}
