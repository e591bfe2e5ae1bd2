/*
 * Looks after the accounts of the people who use what a project publishes, through the routes
 * under /projects/:projectId/auth. `inProject` gives the name that all these routes need, and
 * `user` adds the id for those about one person. `status` and `enable` both get a SignIn back and
 * share `stateText`. Blocking takes two requests in a fixed order; the other commands take one
 * each.
 */
import { randomBytes } from 'node:crypto';
import { type CommandInput, command, type Desk, type Group } from '@/cli/command';
import { table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { EndUser, SignIn } from '@/common/records/end-user';
import { listOf, numeric, record } from '@/common/records/schema';
import { inProject } from './project';

const user = (input: CommandInput, desk: Desk) => ({ ...inProject(desk), userId: input.need('user-id') });

/**
 * How many sessions were ended. The sentence of `sign-out` allows for null here.
 */
const SignedOut = record({ revoked: numeric() });

const stateText = ({ enabled, providers }: SignIn) =>
  enabled ? `Sign-in is on. Users come in with: ${providers.join(', ')}.` : 'Sign-in is off.';

export const auth: Group = {
  name: 'auth',
  about: "the sign-in of the apps' own users",
  guide: `These are the people who use what the project publishes, never the owner's own account. The accounts lie in the
project's database, in the tables user, account, session and verification.

\`brimlet auth block\` keeps out whoever signs in with a password. Whoever comes in with an account from elsewhere, such as
Google, can only be deleted.`,
  commands: [
    command({
      usage: 'auth status',
      about: 'Whether users can sign in, and how',
      reads: SignIn,
      run: (_, desk) => desk.get(to('/projects/:projectId/auth', inProject(desk))),
      print: stateText,
    }),
    command({
      usage: 'auth enable',
      about: 'Turn sign-in on; it makes the tables it needs',
      reads: SignIn,
      only: 'builder',
      // This only turns sign-in on; the group has no command that turns it off.
      run: (_, desk) => desk.patch(to('/projects/:projectId/auth', inProject(desk)), { enabled: true }),
      print: stateText,
    }),
    command({
      usage: 'auth users',
      about: 'Everybody who has an account',
      reads: listOf(EndUser),
      run: (_, desk) => desk.get(to('/projects/:projectId/auth/users', inProject(desk))),
      print: (users) =>
        table(
          users.map(({ id, email, name, emailVerified }) => [
            id,
            email,
            name,
            emailVerified ? 'verified' : 'unverified',
          ]),
          'Nobody has an account yet.',
        ),
    }),
    command({
      reads: SignedOut,
      usage: 'auth sign-out <user-id>',
      about: 'Sign a user out everywhere',
      only: 'builder',
      run: (input, desk) =>
        desk.post(to('/projects/:projectId/auth/users/:userId/revoke-sessions', user(input, desk))),
      // Null leaves the count out, while 0 is printed: 3 gives "Signed out of 3 session(s)."
      print: ({ revoked }) => `Signed out${revoked === null ? '' : ` of ${revoked} session(s)`}.`,
    }),
    command<unknown>({
      usage: 'auth block <user-id>',
      about: 'Sign a user out everywhere, and put a password that nobody knows in place of theirs',
      only: 'builder',
      // When the password can't be set, the error ends the command and the sessions are left
      // alone. When only the second request fails, the old password is gone but open sessions
      // last. Running the command again does both steps anew, with another password.
      async run(input, desk) {
        const names = user(input, desk);
        // First the password: signed out alone, they could come right back.
        const password = randomBytes(24).toString('base64url');
        // The 24 random bytes make 32 characters. They go into this request and are neither
        // printed nor returned, which is why the owner has to set a new password to let the user
        // in again.
        await desk.post(to('/projects/:projectId/auth/users/:userId/password', names), { password });
        return desk.post(to('/projects/:projectId/auth/users/:userId/revoke-sessions', names));
      },
      print: () =>
        'Blocked. The owner lets them in again with a new password, on the page "User" of the project.',
    }),
    command<unknown>({
      usage: 'auth delete <user-id>',
      about: "Delete a user's account; it cannot be undone",
      only: 'builder',
      run: (input, desk) => desk.remove(to('/projects/:projectId/auth/users/:userId', user(input, desk))),
      print: () => 'Deleted.',
    }),
  ],
};
