/*
 * Sends one batch of CREATE TABLE statements to the database of the project that the caller names.
 * Their order matters: "user" comes first because "session" and "account" reference it. Deleting a
 * user also deletes that user's rows in those two tables, while "verification" refers to no user
 * and keeps its rows.
 */
import type { Databases } from './databases';

/** The accounts of the people who use a project's apps, in the four tables that sign-in libraries expect. */
const TABLES = `
  CREATE TABLE IF NOT EXISTS "user" (
    "id" text PRIMARY KEY, "name" text NOT NULL, "email" text NOT NULL UNIQUE,
    "emailVerified" boolean NOT NULL DEFAULT false, "image" text,
    "createdAt" timestamptz NOT NULL DEFAULT now(), "updatedAt" timestamptz NOT NULL DEFAULT now());
  CREATE TABLE IF NOT EXISTS "session" (
    "id" text PRIMARY KEY, "token" text NOT NULL UNIQUE, "expiresAt" timestamptz NOT NULL,
    "ipAddress" text, "userAgent" text, "userId" text NOT NULL REFERENCES "user" ("id") ON DELETE CASCADE,
    "createdAt" timestamptz NOT NULL DEFAULT now(), "updatedAt" timestamptz NOT NULL DEFAULT now());
  CREATE TABLE IF NOT EXISTS "account" (
    "id" text PRIMARY KEY, "accountId" text NOT NULL, "providerId" text NOT NULL,
    "userId" text NOT NULL REFERENCES "user" ("id") ON DELETE CASCADE,
    "accessToken" text, "refreshToken" text, "idToken" text, "accessTokenExpiresAt" timestamptz,
    "refreshTokenExpiresAt" timestamptz, "scope" text, "password" text,
    "createdAt" timestamptz NOT NULL DEFAULT now(), "updatedAt" timestamptz NOT NULL DEFAULT now());
  CREATE TABLE IF NOT EXISTS "verification" (
    "id" text PRIMARY KEY, "identifier" text NOT NULL, "value" text NOT NULL, "expiresAt" timestamptz NOT NULL,
    "createdAt" timestamptz DEFAULT now(), "updatedAt" timestamptz DEFAULT now());`;

/**
 * A repeated call keeps existing tables and their rows, since each statement says IF NOT EXISTS.
 * For the same reason, a column added to TABLES later doesn't reach a table that is already there.
 */
export const createEndUserTables = (databases: Databases, project: string) =>
  databases.query(project, TABLES);
