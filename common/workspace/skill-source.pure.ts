/** Where a skill comes from, as people paste it: a repository, or the whole command that a web page told them. */

export interface SkillSource {
  /** Such as `owner/name`, or an address. */
  repo: string;
  /** All of the repository's when absent. */
  skill?: string;
}

/** A word of a command without its quotes; nothing for an option, which the installer would take for one of ours. */
function plainWord(token: string | undefined): string | undefined {
  const word = token?.replace(/^(["'])(.*)\1$/, '$2').trim();
  return word && !word.startsWith('-') ? word : undefined;
}

/** The repository and skill of a command like `npx skills add owner/name --skill notes`. */
export function readInstallCommand(text: string): SkillSource | null {
  const repo = plainWord(/\bskills(?:@\S+)?\s+add\s+(\S+)/.exec(text)?.[1]);
  if (!repo) return null;
  const skill = plainWord(/\s--skill(?:=|\s+)(\S+)/.exec(text)?.[1]);
  return { repo, ...(skill && { skill }) };
}

/** What to install; a skill that is named apart wins over the one in the command. */
export function parseSkillInstallInput(text: string, named = ''): SkillSource | null {
  const source = readInstallCommand(text) ?? { repo: text.trim() };
  const skill = named.trim() || source.skill;
  return source.repo ? { repo: source.repo, ...(skill && { skill }) } : null;
}

/** A command begins with the bare name of a program; a repository, an address or a folder has more in its first word. */
export const isUnreadCommand = (repo: string): boolean => /^\s*(?:\$\s+)?[\w-]+\s+\S/.test(repo);
