import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { DetectorId } from '@/common/agents/agent-ids.pure';
import { parseJson, recordOf, textOf } from '@/common/daemon/json.pure';
import { ttlCache } from '@/system/ttl-cache';
import { envWithAgentPath } from './agent-path';
import { CLAUDE_KEYCHAIN_SERVICE, keychainHasItem } from './keychain';
import { PLAIN_OUTPUT_ENV } from './plain-output.pure';
import { runAgentTool } from './run-agent-tool';

/**
 * Whether a tool is signed in, from the traces it leaves on this computer. Telling a signed-in user to
 * sign in is worse than saying nothing, so whatever these traces don't decide is `unknown`. Nothing here
 * opens a browser, shows a dialog or starts a tool's own screen.
 */
export type SignInTrace = boolean | 'unknown';

export async function readSignIn(agent: DetectorId): Promise<SignInTrace> {
  return SIGNS[agent]();
}

/** After the user has signed in somewhere. */
export function forgetSignIns(): void {
  claudeStatus.forget();
}

const SIGNS: Readonly<Record<DetectorId, () => Promise<SignInTrace>>> = {
  async claude() {
    if (anySet('CLAUDE_CODE_OAUTH_TOKEN', 'ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN')) return true;
    const stored = await readJson('.claude/.credentials.json');
    if (textAt(stored, 'claudeAiOauth', 'accessToken')) return true;
    if (await keychainHasItem(CLAUDE_KEYCHAIN_SERVICE)) return true;
    return claudeStatus.get('');
  },

  async codex() {
    if (anySet('CODEX_API_KEY')) return true;
    const home = process.env.CODEX_HOME || '.codex';
    const stored = await readJson(join(home, 'auth.json'));
    if (textAt(stored, 'tokens', 'access_token') || textAt(stored, 'OPENAI_API_KEY')) return true;
    // Signing out removes the file: what is in it is a login of another kind.
    if (stored) return 'unknown';
    // The login may be in the system's keyring, or another provider may need none.
    const settings = await readText(join(home, 'config.toml'));
    return /^[ \t]*(cli_auth_credentials_store|model_provider|profile)\s*=/m.test(settings)
      ? 'unknown'
      : false;
  },

  /** It has free models as well, so a missing login says nothing. */
  async opencode() {
    const stored = await readJson(join(process.env.XDG_DATA_HOME || '.local/share', 'opencode/auth.json'));
    return Object.keys(stored ?? {}).length > 0 || 'unknown';
  },

  async cursor() {
    if (anySet('CURSOR_API_KEY')) return true;
    return Boolean(textAt(await readJson('.cursor/cli-config.json'), 'authInfo', 'email')) || 'unknown';
  },

  /** Its settings file has comments in it. The login of the `gh` tool counts too, and can't be seen. */
  async copilot() {
    if (anySet('COPILOT_GITHUB_TOKEN')) return true;
    const settings = await readText('.copilot/config.json');
    return /"(loggedInUsers|logged_in_users)"\s*:\s*\[\s*\{/.test(settings) || 'unknown';
  },

  /** It is lent its credential for each turn. */
  async brimlet_code() {
    return true;
  },
};

/** The one question that starts the tool and may reach the network; asked at most once a minute. */
const claudeStatus = ttlCache(60_000, async (): Promise<SignInTrace> => {
  const { stdout } = await runAgentTool('claude', ['auth', 'status', '--json'], {
    env: { ...envWithAgentPath(), ...PLAIN_OUTPUT_ENV },
    timeoutMs: 5_000,
  });
  // Signed out, it answers properly and ends with an error.
  const loggedIn = (parseJson(stdout) as { loggedIn?: unknown } | undefined)?.loggedIn;
  return typeof loggedIn === 'boolean' ? loggedIn : 'unknown';
});

function anySet(...names: string[]): boolean {
  return names.some((name) => Boolean(process.env[name]?.trim()));
}

/** A path is taken from the home folder unless it is absolute. */
async function readText(path: string): Promise<string> {
  return readFile(resolve(homedir(), path), 'utf8').catch(() => '');
}

async function readJson(path: string): Promise<object | undefined> {
  const value = parseJson(await readText(path));
  return typeof value === 'object' && value !== null ? value : undefined;
}

function textAt(value: unknown, ...keys: string[]): string | undefined {
  return textOf(keys.reduce((at, key) => recordOf(at)[key], value));
}
