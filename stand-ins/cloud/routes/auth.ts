/*
 * Opens accounts, signs people in and out, and changes or recovers their access. Sign-in ends in
 * openSession or refreshSession, reached by password, refresh token, one-time code or the link in
 * a letter. A letter's link is followed in the browser and leads to a code that the client
 * exchanges, to tokens in the return address, or to a page of its own. Letters and codes are
 * secrets issued by the store with a limited life, and using one revokes it.
 */
import { textOf } from '@/common/daemon/json.pure';
import { anyRecord, text, textOr } from '@/common/records/schema';
import { findUser, openAccount } from '@/stand-ins/cloud/accounts';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { bearer, signingKey } from '@/stand-ins/cloud/caller';
import { welcome } from '@/stand-ins/cloud/demo';
import { Failure } from '@/stand-ins/cloud/failure';
import { readChanges, readNew } from '@/stand-ins/cloud/fields';
import { sendLetter } from '@/stand-ins/cloud/letters';
import { newPasswordPage, notePage } from '@/stand-ins/cloud/pages/notes';
import { CloudReply, page, redirect } from '@/stand-ins/cloud/reply';
import {
  type CodeChallenge,
  localAddress,
  needAddress,
  withCode,
  withError,
  withTokens,
} from '@/stand-ins/cloud/return-address';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { UserRow } from '@/stand-ins/cloud/rows';
import { authUser, openSession, refreshSession } from '@/stand-ins/cloud/sessions';
import { challengeMatches, hashPassword, passwordMatches, readJwt } from '@/stand-ins/cloud/tokens';

/** The sign-in endpoints, as stock Supabase clients call them. */

const LETTER_LIFE_MS = 60 * 60 * 1000;
/**
 * Five minutes, against one hour for a letter: a code only has to survive the redirect back to the
 * client, while a letter waits for its reader.
 */
const CODE_LIFE_MS = 5 * 60 * 1000;

/** All that the clients send, each request its part of it. */
const SENT = {
  email: textOr(''),
  password: textOr(''),
  data: anyRecord(),
  refresh_token: textOr(''),
  auth_code: textOr(''),
  code_verifier: textOr(''),
  code_challenge: text(),
  code_challenge_method: text(),
  token: textOr(''),
  token_hash: textOr(''),
};
/**
 * A text field that the request leaves out reads as empty, so the handlers need no separate check
 * for it. changePerson reads the same fields as changes instead, because there a missing field
 * must stay undefined.
 */
const sentIn = (call: CloudCall) => readNew(SENT, call.body);

/**
 * Throws instead of returning a verdict, so call it before hashing or storing. Five characters are
 * refused, six are accepted.
 */
function checkPassword(password: string): void {
  if (password.length < 6)
    throw new Failure(422, 'weak_password', 'Password should be at least 6 characters.');
}

/**
 * The client's half of PKCE: it sends the challenge now and proves itself later with the matching
 * verifier. Clients that do not use PKCE send none.
 */
function challengeOf(call: CloudCall): CodeChallenge {
  const { code_challenge, code_challenge_method } = sentIn(call);
  return { code_challenge, code_challenge_method };
}

/** The address that proves a person reads this mailbox. */
function letterLink(call: CloudCall, user: UserRow, type: string, challenge?: CodeChallenge): string {
  // The challenge is stored with the letter, because the link is opened in a browser that knows
  // nothing of the client's request.
  const token = call.store.issue('letter', user.id, { type, ...challenge }, LETTER_LIFE_MS);
  const link = new URL(`${call.cloud.url}/auth/v1/verify`);
  link.searchParams.set('token', token);
  link.searchParams.set('type', type);
  // The return address goes into the link only if localAddress accepts it.
  const back = localAddress(call.asked('redirect_to'));
  if (back) link.searchParams.set('redirect_to', back);
  return link.href;
}

function writeConfirmation(call: CloudCall, user: UserRow, challenge?: CodeChallenge): void {
  const link = letterLink(call, user, 'signup', challenge);
  sendLetter(call.cloud, user.email, 'Welcome to Brimlet', `Confirm your address: ${link}`, [link]);
}

async function signUp(call: CloudCall) {
  const { password, data, ...sent } = sentIn(call);
  const email = needAddress(sent.email);
  checkPassword(password);
  // The hash is made before the lookup, so a taken address costs the same work as a free one. It
  // also has to be ready before the store's atomic block, which runs a synchronous function.
  const hash = await hashPassword(password);
  const known = findUser(call.store, email);
  // A taken address raises no error. The reply looks like a sign-up but has a made-up id and no
  // identities, and nothing is stored or sent.
  if (known) return { ...authUser(known), id: crypto.randomUUID(), user_metadata: {}, identities: [] };
  const full_name = textOf(data?.full_name) ?? null;
  const user = call.store.atomically(() =>
    openAccount(call.store, { email, full_name, password: hash, provider: 'email' }),
  );
  // Runs after the account is stored, since it works with the finished user.
  await welcome(call.cloud, user);
  // The address counts as confirmed already: no letter leaves this computer. Its reader signs in next.
  writeConfirmation(call, user, challengeOf(call));
  return authUser(user);
}

async function signInByPassword(call: CloudCall) {
  const { email, password } = sentIn(call);
  const user = findUser(call.store, email);
  // An unknown address and a wrong password give the same failure, so the reply does not tell
  // which of them was wrong.
  if (!user || !(await passwordMatches(password, user.password)))
    throw new Failure(400, 'invalid_credentials', 'Invalid login credentials');
  return openSession(call.cloud, user, 'password');
}

function signInByCode(call: CloudCall) {
  const { auth_code: code, code_verifier } = sentIn(call);
  const found = call.store.recognise<CodeChallenge>('code', code);
  const { code_challenge, code_challenge_method } = found?.body ?? {};
  const user = found && call.store.get('user', found.owner);
  // Revoked before the checks below, so a code is spent even when the verifier is wrong. What it
  // carried was read above.
  call.store.revoke('code', code);
  // The code alone is not enough: it must carry a challenge that the verifier matches. A challenge
  // without a method is checked as s256.
  if (
    !user ||
    !code_challenge ||
    !challengeMatches(code_verifier, code_challenge, code_challenge_method ?? 's256')
  )
    throw new Failure(400, 'bad_code_verifier', 'This sign-in link was already used or opened elsewhere.');
  return openSession(call.cloud, user, 'otp');
}

function token(call: CloudCall) {
  const grant = call.asked('grant_type');
  if (grant === 'password') return signInByPassword(call);
  if (grant === 'refresh_token') return refreshSession(call.cloud, sentIn(call).refresh_token);
  if (grant === 'pkce') return signInByCode(call);
  throw new Failure(400, 'validation_failed', 'This kind of sign-in is not supported.');
}

/** The signed-in person; the client tells a bad token from a session that was ended. */
function person(call: CloudCall): UserRow {
  if (call.caller?.session) return call.user;
  // A token that readJwt accepts but that has no session means the session was ended, which gives
  // 403. Anything else is a bad token and gives 401.
  if (readJwt(bearer(call.headers.authorization) ?? '', signingKey(call.store)))
    throw new Failure(403, 'session_not_found', 'Session from session_id claim in JWT does not exist');
  throw new Failure(401, 'bad_jwt', 'Invalid token. Sign in again.');
}

async function changePerson(call: CloudCall) {
  const user = person(call);
  // Changes are collected first and written in one go at the end, so a refused email also leaves
  // the password as it was.
  const changes: Partial<UserRow> = {};
  const { password, email, data } = readChanges(SENT, call.body);
  if (password !== undefined) {
    checkPassword(password);
    changes.password = await hashPassword(password);
  }
  if (email !== undefined) {
    changes.email = needAddress(email).toLowerCase();
    // The holder may be the person themselves, as when the same address is sent again; only
    // someone else's account blocks the change.
    const holder = findUser(call.store, changes.email);
    if (holder && holder.id !== user.id)
      throw new Failure(422, 'email_exists', 'A user with this email address has already been registered');
  }
  // Of the free-form data only full_name is kept, and only as text.
  if (typeof data?.full_name === 'string') changes.full_name = data.full_name;
  return authUser(call.store.change('user', user.id, changes));
}

function signOut(call: CloudCall): CloudReply {
  const user = person(call);
  const scope = call.asked('scope') ?? 'global';
  const own = call.who.session;
  // Global removes all the person's sessions and local only the current one. Any other scope, such
  // as others, removes all but the current one, because then the two comparisons agree only where
  // the id is not the own one.
  for (const { id } of call.store.list('session', { under: user.id }))
    if (scope === 'global' || (scope === 'local') === (id === own)) call.store.remove(id);
  return new CloudReply(204, '');
}

/**
 * The answer is the same whether or not the address has an account. The letter leads to a session,
 * with which the person can set a new password.
 */
function recover(call: CloudCall) {
  const user = findUser(call.store, sentIn(call).email);
  if (user) {
    const link = letterLink(call, user, 'recovery', challengeOf(call));
    sendLetter(call.cloud, user.email, 'Reset your password', `Choose a new password: ${link}`, [link]);
  }
  return {};
}

function resend(call: CloudCall) {
  const user = findUser(call.store, sentIn(call).email);
  // No challenge is passed on, so this letter's link cannot end in a code; followLetter answers it
  // with tokens or a page.
  if (user) writeConfirmation(call, user);
  return {};
}

interface OpenedLetter extends CodeChallenge {
  type: string;
}

/** A letter's link can be used once. */
function openLetter(call: CloudCall, secret: string): { user: UserRow; letter: OpenedLetter } | null {
  const found = call.store.recognise<OpenedLetter>('letter', secret);
  const user = found && call.store.get('user', found.owner);
  // The letter is spent even if its user no longer exists.
  call.store.revoke('letter', secret);
  return user ? { user, letter: found.body } : null;
}

function followLetter(call: CloudCall): CloudReply {
  const back = localAddress(call.asked('redirect_to'));
  const opened = openLetter(call, call.asked('token') ?? '');
  if (!opened) {
    const message = 'Email link is invalid or has expired';
    if (back) return redirect(withError(back, 'access_denied', message));
    return page(
      notePage('This link no longer works', 'It was used before or is too old. Ask for a new one.'),
      400,
    );
  }
  const { user, letter } = opened;
  // With a return address and a challenge, only a short-lived code goes into the address. The
  // letter's content travels with it, so signInByCode finds the challenge there.
  if (back && letter.code_challenge)
    return redirect(withCode(back, call.store.issue('code', user.id, letter, CODE_LIFE_MS)));
  // Without a return address there is no client to hand a session to, so a confirmation opens
  // none. Recovery goes on, because its page needs a session to set the password.
  if (!back && letter.type !== 'recovery')
    return page(notePage('Your address is confirmed', 'Go back to Brimlet and sign in.'));
  const session = openSession(call.cloud, user, 'otp');
  if (!back) return page(newPasswordPage(user.email, session.access_token));
  // Reached when there is a return address but no challenge: the client cannot exchange a code, so
  // it gets the tokens themselves.
  return redirect(
    withTokens(back, {
      access_token: session.access_token,
      refresh_token: session.refresh_token,
      expires_in: String(session.expires_in),
      expires_at: String(session.expires_at),
      token_type: session.token_type,
      type: letter.type,
    }),
  );
}

function verify(call: CloudCall) {
  const { token_hash, token, email } = sentIn(call);
  // Clients send the secret under either name; an empty token_hash falls back to token.
  const opened = openLetter(call, token_hash || token);
  // The email is optional, but if given it must lead to the owner of the letter. The letter has
  // been spent by then, so a mismatch uses it up as well.
  if (!opened || (email && findUser(call.store, email)?.id !== opened.user.id))
    throw new Failure(403, 'otp_expired', 'Token has expired or is invalid');
  return openSession(call.cloud, opened.user, 'otp');
}

/** A sign-in with an outside account, in a popup: the page of the desktop sign-in stands for the provider's. */
function authorize(call: CloudCall): CloudReply {
  // The request is parked as a pending record that lasts ten minutes, together with the return
  // address and challenge needed to finish it. Without a usable return address the popup ends on
  // the done page below.
  const signIn = call.store.insert('desktop_sign_in', '', {
    status: 'pending',
    expires_at: new Date(Date.now() + 10 * 60 * 1000).toISOString(),
    user_id: null,
    return_to: localAddress(call.asked('redirect_to')) ?? `${call.cloud.url}/auth/v1/done`,
    code_challenge: call.asked('code_challenge') ?? null,
    code_challenge_method: call.asked('code_challenge_method') ?? null,
  });
  return redirect(`/desktop-auth/verify?transaction=${signIn.id}`);
}

/**
 * Marks a route as open. Handlers that need a signed-in person, such as changePerson and signOut,
 * check this themselves through person, which gives the error codes that the clients expect.
 */
const open = (answer: (call: CloudCall) => unknown) => ({ open: true, answer });

export const cloudAuthRoutes: CloudRoutes = {
  'POST /auth/v1/signup': open(signUp),
  'POST /auth/v1/token': open(token),
  'GET /auth/v1/user': open((call) => authUser(person(call))),
  'PUT /auth/v1/user': open(changePerson),
  'POST /auth/v1/logout': open(signOut),
  'POST /auth/v1/recover': open(recover),
  'GET /auth/v1/verify': open(followLetter),
  'POST /auth/v1/verify': open(verify),
  'POST /auth/v1/resend': open(resend),
  'GET /auth/v1/authorize': open(authorize),
  'GET /auth/v1/done': open(() =>
    page(notePage('All done', 'You can close this page and go back to Brimlet.')),
  ),
  'GET /auth/v1/.well-known/jwks.json': open(() => ({ keys: [] })),
  'GET /auth/v1/settings': open(() => ({ external: { email: true, google: true }, disable_signup: false })),
  'GET /auth/v1/health': open(() => ({ version: '1', name: 'Brimlet local cloud' })),
};
