import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AgentUsage, AgentUsageStatus } from '@/common/agents/detection';
import { recordOf } from '@/common/daemon/json.pure';
import { CLAUDE_KEYCHAIN_SERVICE, readKeychainItem } from './keychain';
import { claudePlanLabel, claudeUsageFromResponse } from './usage-mappers.pure';

/**
 * Claude Code's usage, asked of Anthropic with Claude Code's own access token. The token lives in this
 * module's memory only. Its refresh token is never used: that would sign the user out of the tool.
 */

const USAGE_URL = 'https://api.anthropic.com/api/oauth/usage';
const EXPIRY_MARGIN_MS = 30_000;

let remembered: { token: string; expiresAt: number } | undefined;

type Access = { token: string } | 'expired' | 'needs_permission' | 'missing';

export async function readClaudeUsage(allowKeychain: boolean): Promise<AgentUsage> {
  const access = await readClaudeAccessToken(allowKeychain);
  if (access === 'expired') {
    remembered = undefined;
    return failed(
      'not_signed_in',
      "Claude Code's login has expired on this computer. Open Claude Code once to refresh it, then check again.",
    );
  }
  if (access === 'needs_permission')
    return failed(
      access,
      "Claude Code keeps its login in your Mac's Keychain. Brimlet needs your permission once to read your usage.",
    );
  if (access === 'missing')
    return failed(
      'not_signed_in',
      'No Claude Code login found on this computer. Run claude in a terminal to sign in, then check again.',
    );

  let response: Response;
  try {
    response = await fetch(USAGE_URL, {
      headers: {
        Authorization: `Bearer ${access.token}`,
        'anthropic-beta': 'oauth-2025-04-20',
        'Content-Type': 'application/json',
      },
      redirect: 'error',
      signal: AbortSignal.timeout(15_000),
    });
  } catch {
    return failed(
      'unavailable',
      "Couldn't reach Anthropic to read your usage. Check your connection and try again.",
    );
  }
  if (response.status === 401 || response.status === 403) {
    remembered = undefined;
    return failed(
      'not_signed_in',
      "Claude Code's login is no longer valid. Open Claude Code once to sign in again, then check here.",
    );
  }
  if (response.status === 429)
    return failed(
      'unavailable',
      'Anthropic is rate-limiting usage lookups right now. Try again in a minute.',
    );
  if (!response.ok)
    return failed('unavailable', "Anthropic couldn't return your usage right now. Try again shortly.");
  try {
    return claudeUsageFromResponse(await response.json(), claudePlanLabel(await readSettings()));
  } catch {
    return failed('unavailable', "Anthropic returned usage Brimlet couldn't read.");
  }
}

function failed(status: AgentUsageStatus, message: string): AgentUsage {
  return { id: 'claude', status, windows: [], fetchedAt: new Date().toISOString(), message };
}

async function readClaudeAccessToken(allowKeychain: boolean): Promise<Access> {
  if (remembered && remembered.expiresAt > Date.now() + EXPIRY_MARGIN_MS) return remembered;
  const given = process.env.CLAUDE_CODE_OAUTH_TOKEN?.trim();
  if (given) return { token: given };
  const stored = await readFile(join(homedir(), '.claude/.credentials.json'), 'utf8').catch(() => '');
  const access = accessIn(stored);
  if (access !== 'missing' || process.platform !== 'darwin') return access;
  const secret = allowKeychain ? await readKeychainItem(CLAUDE_KEYCHAIN_SERVICE) : undefined;
  return secret === undefined ? 'needs_permission' : accessIn(secret);
}

/** A token about to run out counts as expired: the tool renews it, and the read would race that. */
function accessIn(credentials: string): Access {
  try {
    const stored = recordOf(JSON.parse(credentials));
    const { accessToken: token, expiresAt } = recordOf(stored.claudeAiOauth ?? stored);
    if (typeof token !== 'string' || token === '') return 'missing';
    if (typeof expiresAt !== 'number' || expiresAt === 0) return { token };
    if (expiresAt <= Date.now() + EXPIRY_MARGIN_MS) return 'expired';
    remembered = { token, expiresAt };
    return remembered;
  } catch {
    return 'missing';
  }
}

async function readSettings(): Promise<unknown> {
  try {
    return JSON.parse(await readFile(join(homedir(), '.claude.json'), 'utf8'));
  } catch {
    return undefined;
  }
}
