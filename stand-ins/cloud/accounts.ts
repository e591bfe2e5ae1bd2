/*
 * Looks up users by email and creates the rows a new account starts with. The user is inserted
 * first, because the organization's member row and the project carry its id; the ids of both are
 * written back to the user last. All state lives in the store that is passed in.
 */
import { firstName } from '@/common/text/title-case.pure';
import type { OrganizationRow, ProjectRow, UserRow } from './rows';
import type { Store } from './store';

const STARTING_CREDIT = 1000;

/**
 * Used for storing and for finding alike, so case and outer spaces never separate a user from
 * their row.
 */
const normalEmail = (email: string) => email.trim().toLowerCase();

export const findUser = (store: Store, email: string) =>
  store.first('user', { where: { email: normalEmail(email) } });

/** Three letters made from the name, that no other project of the organization has. */
function keyPrefix(store: Store, organization: string, name: string): string {
  // NFKD splits an accented letter into its base letter and a mark, so É still counts as E.
  const words = name
    .normalize('NFKD')
    .toUpperCase()
    .split(/[^A-Z]+/)
    .filter(Boolean);
  // 'My first project' gives MFP from its initials; 'Shop' has fewer than three words and gives
  // SHO; 'Ab' is filled up to ABX.
  const letters = words.length >= 3 ? words.map((word) => word[0]).join('') : words.join('');
  // An Arabic or Chinese name has none.
  const wanted = `${letters || 'PROJECT'}XXX`.slice(0, 3);
  const taken = new Set(store.list('project', { under: organization }).map((project) => project.key_prefix));
  const alphabet = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];
  const others = alphabet.flatMap((a) => alphabet.map((b) => `${wanted[0]}${a}${b}`));
  const near = alphabet.map((letter) => `${wanted.slice(0, 2)}${letter}`);
  // Tries the wanted prefix, then those sharing its first two letters, then those sharing the
  // first: with MFP taken, MFA is next. If all of these are in use, the wanted one is given again.
  return [wanted, ...near, ...others].find((prefix) => !taken.has(prefix)) ?? wanted;
}

export function openOrganization(
  store: Store,
  user: string,
  fields: Partial<OrganizationRow>,
): OrganizationRow {
  const organization = store.insert('organization', '', { description: null, logo_url: null, ...fields });
  store.insert('member', organization.id, { user_id: user });
  store.insert('credit_entry', organization.id, {
    type: 'topup',
    credit_amount: STARTING_CREDIT,
    balance: STARTING_CREDIT,
    remark: 'Starting credit',
  });
  return organization;
}

/** A project with everything that its pages expect to be there at once. */
export function openProject(
  store: Store,
  user: string,
  organization: string,
  fields: Partial<ProjectRow> & { name: string },
): ProjectRow {
  // The defaults stand before `fields`, so a caller can override them; the organization, user and
  // prefix stand after, so a caller can't.
  const project = store.insert('project', organization, {
    description: null,
    image_url: null,
    project_type: 'web',
    is_operation_task: false,
    is_enable_cloud: true,
    default_provider: null,
    default_model: null,
    ...fields,
    organization_id: organization,
    user_id: user,
    key_prefix: keyPrefix(store, organization, fields.name),
  });
  store.insert('channel', project.id, {
    project_id: project.id,
    name: 'general',
    description: null,
    is_default: true,
  });
  const pipeline = store.insert('pipeline', project.id, { name: 'Sales', is_default: true });
  // Positions count from 0, in the order of the names.
  for (const [position, name] of ['New', 'Talking', 'Agreed'].entries())
    store.insert('pipeline_stage', pipeline.id, { name, position });
  // Asks the inserted row, so a caller's `is_enable_cloud: false` leaves out both the database and
  // the bucket.
  if (project.is_enable_cloud) {
    store.insert('database', project.id, { name: 'main', region: 'local', status: 'ready' });
    store.insert('bucket', project.id, {
      bucket: `${project.key_prefix.toLowerCase()}-${project.id.slice(0, 8)}`,
    });
  }
  return project;
}

/** A new account, with the organization and the project that it opens with. */
export function openAccount(
  store: Store,
  fields: {
    email: string;
    full_name?: string | null;
    password?: string | null;
    provider: UserRow['provider'];
  },
): UserRow {
  const email = normalEmail(fields.email);
  const full_name = fields.full_name?.trim() || null;
  // The cleaned email and name follow `fields` to replace the raw ones.
  const user = store.insert('user', '', {
    image_url: null,
    password: null,
    last_sign_in_at: store.now(),
    ...fields,
    email,
    full_name,
  });
  // A missing or blank name falls back to the part of the email before the @.
  const name = (full_name && firstName(full_name)) || email.split('@')[0];
  const organization = openOrganization(store, user.id, { name: `${name}'s workspace` });
  const project = openProject(store, user.id, organization.id, { name: 'My first project' });
  return store.change('user', user.id, {
    active_organization_id: organization.id,
    active_project_id: project.id,
  });
}
