/*
 * Keeps each sign-in as one desktop_sign_in row, whose status moves from pending to approved to
 * consumed, or to cancelled. Two sides drive that row: calls that must show the secret of the
 * transaction poll, consume and cancel it, while approve and refuse need just its id and a row
 * that is still pending. A poll of an approved row hands out the token that consume asks for, so
 * at least one poll has to come between approval and consumption. Expiry is not a stored status:
 * it is worked out from expires_at whenever a row is read.
 */
import { text, textOr } from '@/common/records/schema';
import { findUser, openAccount } from '@/stand-ins/cloud/accounts';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { welcome } from '@/stand-ins/cloud/demo';
import { conflict, Failure, notFound, unauthorized } from '@/stand-ins/cloud/failure';
import { readNew } from '@/stand-ins/cloud/fields';
import { signInPage } from '@/stand-ins/cloud/pages/sign-in';
import { created, page } from '@/stand-ins/cloud/reply';
import { needAddress, withError } from '@/stand-ins/cloud/return-address';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { DesktopSignIn, UserRow } from '@/stand-ins/cloud/rows';
import { openSession } from '@/stand-ins/cloud/sessions';
import { passwordMatches } from '@/stand-ins/cloud/tokens';

/**
 * Signing the desktop in through a browser: the desktop starts a transaction and keeps its secret, the person
 * approves it on our page, the desktop trades the approval for a session.
 */

const LIFE_MS = 10 * 60 * 1000;
const STARTS_A_MINUTE = 5;

/**
 * Keyed by the cloud object, so all callers of one cloud share the limit, and the list can be
 * collected together with its cloud.
 */
const starts = new WeakMap<object, number[]>();

function countStart(call: CloudCall): void {
  // A sliding window: with starts at 0, 10, 20, 30 and 40 seconds, a sixth at 50 is refused and
  // one at 61 passes, because the start at 0 has dropped out. A refused start throws before it is
  // recorded, so trying again does not lengthen the wait.
  const recent = (starts.get(call.cloud) ?? []).filter((at) => at > Date.now() - 60_000);
  if (recent.length >= STARTS_A_MINUTE)
    throw new Failure(429, 'rate_limited', 'Too many sign-in attempts. Wait a minute and try again.');
  starts.set(call.cloud, [...recent, Date.now()]);
}

function start(call: CloudCall) {
  countStart(call);
  const expires_at = new Date(Date.now() + LIFE_MS).toISOString();
  // While return_to is null, approve and refuse answer with a status alone; a row that has one
  // also gets a next address for the browser.
  const signIn = call.store.insert('desktop_sign_in', '', {
    status: 'pending',
    expires_at,
    user_id: null,
    return_to: null,
    code_challenge: null,
    code_challenge_method: null,
  });
  // The secret goes back in this reply and not into verificationUri, so the page that opens from
  // that address knows the transaction but cannot act as the desktop.
  return created({
    transactionId: signIn.id,
    clientSecret: call.store.issue('desktop', signIn.id),
    verificationUri: `${call.cloud.url}/desktop-auth/verify?transaction=${signIn.id}`,
    expiresAt: expires_at,
    intervalSeconds: 2,
  });
}

/**
 * The moment of expires_at itself already counts as over.
 */
const isOver = (signIn: DesktopSignIn) => new Date(signIn.expires_at).getTime() <= Date.now();

/** The transaction, for the desktop that started it. An unknown one counts as expired. */
function ownTransaction(call: CloudCall): DesktopSignIn | null {
  // An unknown id gives null, which each caller has to handle, while a known id with a secret
  // issued for another transaction throws.
  const id = call.param('transaction');
  const signIn = call.store.get('desktop_sign_in', id);
  if (!signIn) return null;
  const secret = String(call.headers['x-desktop-auth-secret'] ?? '');
  if (call.store.recognise('desktop', secret)?.owner !== id)
    throw unauthorized('This sign-in was started elsewhere. Start it again.');
  return signIn;
}

function poll(call: CloudCall) {
  const signIn = ownTransaction(call);
  // The order decides what the desktop reads: cancelled is tested before the time, so a cancelled
  // sign-in goes on saying so after its ten minutes, while a consumed one reads as expired.
  if (!signIn || signIn.status === 'consumed') return { status: 'expired' };
  if (signIn.status === 'cancelled') return { status: 'cancelled' };
  if (isOver(signIn)) return { status: 'expired' };
  if (signIn.status === 'pending') return { status: 'pending' };
  // Each poll after approval issues another token with the full ten minutes. One issued in minute
  // 9 would outlast the row, which ends at minute 10, and that is why consume tests the row's own
  // time as well.
  return { status: 'approved', consumeToken: call.store.issue('consume', signIn.id, {}, LIFE_MS) };
}

function consume(call: CloudCall) {
  const signIn = ownTransaction(call);
  // An unknown transaction ends here too, since the status of null reads as undefined; below this
  // line signIn is known to exist.
  if (signIn?.status !== 'approved')
    throw conflict('This sign-in was already used, or is not approved. Start it again.');
  const { consume_token } = readNew({ consume_token: textOr('') }, call.body);
  if (call.store.recognise('consume', consume_token)?.owner !== signIn.id || isOver(signIn))
    throw unauthorized('This sign-in has expired. Start it again.');
  // Marked before the session is opened, so a second trade fails on the status above, even with a
  // token from a different poll.
  call.store.change('desktop_sign_in', signIn.id, { status: 'consumed' });
  const user = call.store.get('user', signIn.user_id ?? '');
  if (!user) throw unauthorized('This account is gone.');
  const session = openSession(call.cloud, user, 'oauth');
  return { accessToken: session.access_token, refreshToken: session.refresh_token };
}

/**
 * The gate for the page's side: it returns a row that can still be decided and throws for one that
 * is unknown, decided or out of time.
 */
function pending(call: CloudCall): DesktopSignIn {
  const signIn = call.store.get('desktop_sign_in', call.param('transaction'));
  if (!signIn) throw notFound('sign-in');
  if (signIn.status !== 'pending' || isOver(signIn))
    throw conflict('This sign-in is over. Go back to Brimlet and start it again.');
  return signIn;
}

const APPROVER = { email: textOr(''), full_name: text(), password: textOr('') };

/** The account that approves: a signed-in one, or the one of the address. A new address opens an account. */
async function approver(call: CloudCall): Promise<UserRow | (() => UserRow)> {
  if (call.caller) return call.user;
  const { password, full_name, ...sent } = readNew(APPROVER, call.body);
  const email = needAddress(sent.email);
  const known = findUser(call.store, email);
  // Handed back as a function instead of being run here, so that approve can open the account
  // atomically and can tell a new account, which gets welcomed, from a known one.
  if (!known) return () => openAccount(call.store, { email, full_name, provider: 'google' });
  if (known.password && !(await passwordMatches(password, known.password)))
    throw new Failure(
      401,
      'password_required',
      password ? 'This is not the password of this account.' : 'Enter the password of this account.',
    );
  return known;
}

async function approve(call: CloudCall) {
  // Checked here so that a dead sign-in neither asks for a password nor opens an account. The
  // check is repeated below because the awaits in between leave time for another request to cancel
  // or approve the same row.
  pending(call);
  const found = await approver(call);
  const isNew = typeof found === 'function';
  const user = isNew ? call.store.atomically(found) : found;
  if (isNew) await welcome(call.cloud, user);
  return call.store.atomically(() => {
    const signIn = pending(call);
    call.store.change('desktop_sign_in', signIn.id, { status: 'approved', user_id: user.id });
    const { return_to, code_challenge, code_challenge_method } = signIn;
    if (!return_to) return { status: 'approved' };
    const letter = { type: 'signup', code_challenge, code_challenge_method };
    const token = call.store.issue('letter', user.id, letter, LIFE_MS);
    // URLSearchParams escapes the return address, so a query of its own stays inside redirect_to
    // instead of mixing with token and type.
    const next = new URLSearchParams({ token, type: 'signup', redirect_to: return_to });
    return { status: 'approved', next: `/auth/v1/verify?${next}` };
  });
}

function cancel(call: CloudCall) {
  // Repeating the call does no harm: an unknown, consumed or already cancelled sign-in gets the
  // same answer and no row is changed. An approved one can still be withdrawn until it is
  // consumed.
  const signIn = ownTransaction(call);
  if (signIn?.status === 'pending' || signIn?.status === 'approved')
    call.store.change('desktop_sign_in', signIn.id, { status: 'cancelled' });
  return { status: 'cancelled' };
}

/** "Cancel" on the page, which holds no secret. */
function refuse(call: CloudCall) {
  // Stricter than cancel: once the sign-in is approved, the page gets a conflict here.
  const signIn = pending(call);
  call.store.change('desktop_sign_in', signIn.id, { status: 'cancelled' });
  if (!signIn.return_to) return { status: 'cancelled' };
  const next = withError(signIn.return_to, 'access_denied', 'Authentication cancelled');
  return { status: 'cancelled', next };
}

const TRANSACTION = '/desktop-auth/transactions/:transaction';

export const cloudDesktopAuthRoutes: CloudRoutes = {
  'POST /desktop-auth/transactions': { open: true, answer: start },
  [`GET ${TRANSACTION}`]: { open: true, answer: poll },
  [`POST ${TRANSACTION}/consume`]: { open: true, answer: consume },
  [`POST ${TRANSACTION}/cancel`]: { open: true, answer: cancel },
  [`POST ${TRANSACTION}/approve`]: { open: true, ownPages: true, answer: approve },
  [`POST ${TRANSACTION}/refuse`]: { open: true, ownPages: true, answer: refuse },
  'GET /desktop-auth/verify': { open: true, answer: () => page(signInPage) },
};
