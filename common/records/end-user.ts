import { anything, flag, id, listIn, optional, type Read, record, text, textOr, texts } from './schema';

/** Whether people can sign in to what a project publishes, and with accounts of whom. */
export const SignIn = record({ enabled: flag(), providers: texts() });

/** An account from elsewhere with which they can sign in, and whose keys that takes. */
const SignInProvider = record({
  id: id(),
  clientId: optional(text()),
  credentials: textOr('none'),
  redirectUri: optional(text()),
});

export const SignInProviders = record({ providers: listIn(SignInProvider), baseUrl: text() });

/** Who runs the sign-in. */
export const SignInOwner = record({ neonManaged: flag(), ownedBy: text(), baseUrl: text() });

/** Somebody who uses what a project publishes. */
export const EndUser = record({
  id: id(),
  name: optional(text()),
  email: optional(text()),
  image: optional(text()),
  emailVerified: anything(),
  createdAt: optional(text()),
});

/** A device on which one of them is signed in. */
export const EndUserSession = record({
  id: id(),
  userId: text(),
  createdAt: text(),
  expiresAt: text(),
  ipAddress: text(),
  userAgent: text(),
});

export type SignIn = Read<typeof SignIn>;
export type SignInProvider = Read<typeof SignInProvider>;
export type SignInProviders = Read<typeof SignInProviders>;
export type SignInOwner = Read<typeof SignInOwner>;
export type EndUser = Read<typeof EndUser>;
export type EndUserSession = Read<typeof EndUserSession>;
