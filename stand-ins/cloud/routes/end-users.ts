/*
 * Manages the sign-in that a project offers in its own apps: whether it is on, which providers
 * have a client, and the users and sessions behind it. The settings live in one end_user_auth row
 * per project in this server's store, while users, accounts and sessions are tables in the
 * project's database, reached through query. Switching on creates those tables before the flag is
 * saved, so the handlers that touch them look at the flag first: the two lists answer empty while
 * it is off, and the changes throw.
 */
import { randomUUID } from 'node:crypto';
import { flag, oneOf, text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { createEndUserTables } from '@/stand-ins/cloud/end-users';
import { badRequest, conflict, notFound } from '@/stand-ins/cloud/failure';
import { readNew, required } from '@/stand-ins/cloud/fields';
import { notePage } from '@/stand-ins/cloud/pages/notes';
import { created, page } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';
import { hashPassword } from '@/stand-ins/cloud/tokens';
import { provisionDatabase } from './database';

/** Sign-in for the people who use a project's apps. */

const settings = (call: CloudCall): Row | undefined =>
  call.store.first('end_user_auth', { under: call.project });
/**
 * A project without a settings row counts as off.
 */
const isEnabled = (call: CloudCall) => settings(call)?.enabled === true;

/**
 * The row comes into being with the first change. The given fields are spread over the defaults,
 * so setting a provider on a fresh project stores its client and leaves sign-in off.
 */
function save(call: CloudCall, fields: Record<string, unknown>): Row {
  const known = settings(call);
  if (known) return call.store.change('end_user_auth', known.id, fields);
  return call.store.insert('end_user_auth', call.project, { enabled: false, clients: {}, ...fields });
}

const PROVIDERS = ['google', 'github', 'vercel'] as const;

/**
 * A stored client makes the credentials "own"; without one, google falls back to "shared" and the
 * others to "none", which state leaves out. A fresh project therefore lists email and google, and
 * github joins once its client is set.
 */
function providerView(call: CloudCall, id: string) {
  const client = ((settings(call)?.clients ?? {}) as Record<string, string>)[id];
  if (client) return { id, clientId: client, credentials: 'own' };
  return { id, credentials: id === 'google' ? 'shared' : 'none' };
}

const state = (call: CloudCall) => ({
  enabled: isEnabled(call),
  providers: ['email', ...PROVIDERS.filter((id) => providerView(call, id).credentials !== 'none')],
});

async function toggle(call: CloudCall) {
  const { enabled } = readNew({ enabled: required(flag()) }, call.body);
  // The tables must be there before the flag is saved, because the lists query them as soon as it
  // is true; if either step throws, the flag keeps its old value. Switching off changes just the
  // flag and does not touch the users.
  if (enabled) {
    provisionDatabase(call);
    await createEndUserTables(call.cloud.databases, call.project);
  }
  save(call, { enabled });
  return state(call);
}

/**
 * The stored clients are spread in before the new one, so the other providers keep theirs; with no
 * settings yet the spread adds nothing.
 */
function setProvider(call: CloudCall) {
  const fields = readNew(
    {
      provider: required(oneOf(...PROVIDERS)),
      client_id: required(text()),
      client_secret: required(text()),
    },
    call.body,
  );
  // The secret would only be needed to reach the provider, which this server never does.
  save(call, { clients: { ...(settings(call)?.clients as object), [fields.provider]: fields.client_id } });
  return providerView(call, fields.provider);
}

function clearProvider(call: CloudCall) {
  const { provider: id } = readNew({ provider: required(oneOf(...PROVIDERS)) }, call.params);
  // Takes the one provider out and keeps the rest. Clearing a provider that has no client changes
  // nothing, and google then reads as "shared" again.
  const { [id]: _, ...clients } = (settings(call)?.clients ?? {}) as Record<string, string>;
  save(call, { clients });
  return providerView(call, id);
}

/**
 * Values travel as parameters; the one piece of text pasted into statements below is the fixed
 * column list in USER.
 */
const query = async (call: CloudCall, sql: string, params: unknown[] = []) =>
  (await call.cloud.databases.query(call.project, sql, params)).rows;

/**
 * The quotes keep the capitals in names such as "emailVerified", which Postgres would otherwise
 * fold to lower case, and "user" is a reserved word there.
 */
const USER = '"id", "name", "email", "image", "emailVerified", "createdAt"';

const users = async (call: CloudCall) =>
  isEnabled(call) ? query(call, `SELECT ${USER} FROM "user" ORDER BY "createdAt" DESC`) : [];

const sessions = async (call: CloudCall) =>
  isEnabled(call)
    ? query(
        call,
        'SELECT "id", "userId", "createdAt", "expiresAt", "ipAddress", "userAgent" FROM "session" ORDER BY "createdAt" DESC',
      )
    : [];

function needEnabled(call: CloudCall): void {
  if (!isEnabled(call)) throw badRequest('Switch sign-in on first.');
}

/**
 * The length is taken as sent, without trimming: 7 characters fail and 8 pass. Both callers check
 * this before the password is hashed.
 */
function checkPassword(password: string): void {
  if (password.length < 8) throw badRequest('The password needs 8 characters at least.');
}

async function addUser(call: CloudCall) {
  needEnabled(call);
  const fields = readNew(
    {
      email: required(text()),
      password: required(text()),
      name: text(),
      email_verified: flag(),
    },
    call.body,
  );
  checkPassword(fields.password);
  // Trimmed and lowered before both the lookup and the insert, so the same address in capitals
  // meets the stored one and gives a conflict. Without a name, the part before the @ is used.
  const email = fields.email.trim().toLowerCase();
  if ((await query(call, 'SELECT 1 AS known FROM "user" WHERE "email" = $1', [email])).length > 0)
    throw conflict('A user with this address already exists.');
  const id = randomUUID();
  const [user] = await query(
    call,
    `INSERT INTO "user" ("id", "name", "email", "emailVerified") VALUES ($1, $2, $3, $4) RETURNING ${USER}`,
    [id, fields.name ?? email.split('@')[0], email, fields.email_verified],
  );
  // The password is not part of the user row; it goes into an account row that points to the user
  // by id, so the user is inserted first.
  await givePassword(call, id, fields.password);
  return created(user);
}

/** Whoever came in with an account from elsewhere has none until now. */
async function givePassword(call: CloudCall, user: string, password: string): Promise<void> {
  // The update comes first, and the ids it returns show whether a credential account was there;
  // one is inserted only when none came back. Accounts from other providers are left as they are,
  // so such a user ends up with a further row, whose accountId is the user's own id.
  const hash = await hashPassword(password);
  const known = await query(
    call,
    `UPDATE "account" SET "password" = $1 WHERE "userId" = $2 AND "providerId" = 'credential' RETURNING "id"`,
    [hash, user],
  );
  if (known.length > 0) return;
  await query(
    call,
    `INSERT INTO "account" ("id", "accountId", "providerId", "userId", "password") VALUES ($1, $2, 'credential', $2, $3)`,
    [randomUUID(), user, hash],
  );
}

/** Runs a statement on one user of the database, who must exist. */
async function onUser(call: CloudCall): Promise<string> {
  // Runs only the lookup and hands back the id; the caller's own statement follows. Without this
  // check, revoking the sessions of an unknown user would answer 0 instead of "not found".
  needEnabled(call);
  const id = call.param('endUser');
  if ((await query(call, 'SELECT 1 AS known FROM "user" WHERE "id" = $1', [id])).length === 0)
    throw notFound('user');
  return id;
}

async function removeUser(call: CloudCall) {
  const id = await onUser(call);
  await query(call, 'DELETE FROM "user" WHERE "id" = $1', [id]);
  return { deleted: true, id };
}

async function setPassword(call: CloudCall) {
  const id = await onUser(call);
  const { password } = readNew({ password: required(text()) }, call.body);
  checkPassword(password);
  await givePassword(call, id, password);
  return { ok: true };
}

async function revokeSessions(call: CloudCall) {
  const id = await onUser(call);
  // One row comes back for each deleted session, so the length is the count; a user without
  // sessions gives 0 and no error.
  const gone = await query(call, 'DELETE FROM "session" WHERE "userId" = $1 RETURNING 1 AS gone', [id]);
  return { revoked: gone.length };
}

async function removeSession(call: CloudCall) {
  needEnabled(call);
  const id = call.param('session');
  // The delete doubles as the existence check: no returned row means there was no such session.
  const gone = await query(call, 'DELETE FROM "session" WHERE "id" = $1 RETURNING 1 AS gone', [id]);
  if (gone.length === 0) throw notFound('session');
  return { deleted: true, id };
}

const AUTH = '/projects/:project/auth';

export const cloudEndUserRoutes: CloudRoutes = {
  [`GET ${AUTH}`]: state,
  [`PATCH ${AUTH}`]: toggle,
  [`GET ${AUTH}/mode`]: () => ({ neonManaged: false, ownedBy: 'brimlet' }),
  [`GET ${AUTH}/oauth-providers`]: (call) => ({ providers: PROVIDERS.map((id) => providerView(call, id)) }),
  [`POST ${AUTH}/oauth-providers`]: setProvider,
  [`DELETE ${AUTH}/oauth-providers/:provider`]: clearProvider,
  [`GET ${AUTH}/users`]: users,
  [`POST ${AUTH}/users`]: addUser,
  [`DELETE ${AUTH}/users/:endUser`]: removeUser,
  [`POST ${AUTH}/users/:endUser/password`]: setPassword,
  [`POST ${AUTH}/users/:endUser/revoke-sessions`]: revokeSessions,
  [`GET ${AUTH}/sessions`]: sessions,
  [`DELETE ${AUTH}/sessions/:session`]: removeSession,
  // The address leads to the page answered by the next entry. It names no project, so the page
  // reads the same for all of them.
  [`POST ${AUTH}/transfer-ownership`]: (call) => ({
    url: `${call.cloud.url}/connect/ownership`,
  }),
  'GET /connect/ownership': {
    open: true,
    answer: () =>
      page(
        notePage('Nothing to take over', 'On this machine the sign-in of your apps already belongs to you.'),
      ),
  },
};
