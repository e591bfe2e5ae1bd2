import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { brimletBinDir } from './brimlet-path';
import { blockBody, PRODUCT_BLOCK, withBlock } from './guarded-block.pure';
import { changeUserFile } from './user-file';

export interface ShellRcFile {
  file: string;
  syntax: 'fish' | 'posix';
}

/** The start-up file of the user's own shell; always exactly one. */
export function shellRcFiles(platform = process.platform): ShellRcFile[] {
  const shell = process.env.SHELL ?? '';
  const home = homedir();
  if (shell.includes('fish')) return [{ file: join(home, '.config/fish/config.fish'), syntax: 'fish' }];
  const isBash = shell.includes('bash') && !shell.includes('zsh');
  const ofBash = () => (platform === 'darwin' ? bashLoginFile(home) : '.bashrc');
  return [{ file: join(home, isBash ? ofBash() : '.zshrc'), syntax: 'posix' }];
}

/** Bash reads the first one that is there and none of the others: a new one would switch off the user's own. */
const bashLoginFile = (home: string) =>
  ['.bash_profile', '.bash_login', '.profile'].find((name) => existsSync(join(home, name))) ??
  '.bash_profile';

/** Makes `brimlet` a command in the user's terminals. */
export function ensurePathInShellRc(): { file: string; changed: boolean }[] {
  return shellRcFiles().map(({ file, syntax }) => {
    const body = [
      '# Added by Brimlet Quarn so coding agents can run `brimlet`.',
      pathLine(syntax, brimletBinDir()),
    ].join('\n');
    try {
      // The block stands below an empty line, also in a file that begins with it.
      const change = (text: string) => (text ? '' : '\n') + withBlock(text, PRODUCT_BLOCK, body);
      return { file, changed: changeUserFile(file, change) };
    } catch (error) {
      console.warn(`[Brimlet Code] Could not patch shell rc ${file}: ${error}`);
      return { file, changed: false };
    }
  });
}

export function isShellRcPatched(): boolean {
  return shellRcFiles().some(({ file }) => {
    try {
      return blockBody(readFileSync(file, 'latin1'), PRODUCT_BLOCK) !== undefined;
    } catch {
      return false;
    }
  });
}

function pathLine(syntax: ShellRcFile['syntax'], folder: string): string {
  const quoted = folder.replace(/["$`\\]/g, '\\$&');
  return syntax === 'fish' ? `fish_add_path --prepend --path "${quoted}"` : `export PATH="${quoted}:$PATH"`;
}
