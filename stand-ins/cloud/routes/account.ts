/*
 * Answers the requests about the signed-in user, their organizations and the project a call is
 * for, as a table that pairs method and path with a function of the call. The handlers look
 * records up through `call.need`, read and write through `call.store`, and return plain values
 * that become the reply. Bodies first pass `readNew` or `readChanges` with a field table derived
 * from the record schema. User rows leave only through two views that pick their columns by name.
 */
import { BrimletUser, Organization as OrganizationRecord } from '@/common/records/account';
import { openOrganization } from '@/stand-ins/cloud/accounts';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, conflict } from '@/stand-ins/cloud/failure';
import { fieldsOf, readChanges, readNew } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { OrganizationRow, UserRow } from '@/stand-ins/cloud/rows';
import { searchRecords } from '@/stand-ins/cloud/search';

/** The signed-in person, their organizations, and who and where a request is. */

function userView({ id, email, full_name, image_url, ...user }: UserRow): BrimletUser {
  // The reply is built from named columns, so a column added to the row stays inside until it is
  // named here as well.
  const { active_organization_id, active_project_id, created_at } = user;
  return { id, email, full_name, image_url, active_organization_id, active_project_id, created_at };
}

/**
 * Only a null or undefined full name gives way to the email address; an empty string would stay as
 * the name.
 */
const brief = ({ id, email, full_name }: UserRow) => ({ id, email, name: full_name ?? email });

const USER = fieldsOf(BrimletUser, { email: 'ours' });

function changeMe(call: CloudCall) {
  const changes = readChanges(USER, call.body);
  // Both ids are looked up before anything is stored, and this first lookup is made for its check
  // alone. An id that is null or absent skips it.
  if (changes.active_organization_id) call.need('organization', changes.active_organization_id);
  if (changes.active_project_id) {
    const project = call.need('project', changes.active_project_id);
    // Choosing only a project also makes its organization the active one, so the two are stored
    // together. An organization that came in the body is kept.
    changes.active_organization_id ??= project.organization_id;
  }
  return userView(call.store.change('user', call.user.id, changes));
}

const ORGANIZATION = fieldsOf(OrganizationRecord, { name: { required: true } });

/**
 * An id without a row becomes an empty list, which `flatMap` drops, so the result holds rows only.
 */
const organizations = (call: CloudCall): OrganizationRow[] =>
  call.organizations.flatMap((id) => call.store.get('organization', id) ?? []);

function removeOrganization(call: CloudCall) {
  const { id } = call.need('organization', call.param('organization'));
  // The count comes before the removal: a single project under the organization is enough to
  // refuse with a conflict, and nothing is deleted.
  if (call.store.count('project', { under: id }) > 0)
    throw conflict('This organization still holds projects. Delete them first.');
  call.store.remove(id);
  return { deleted: true, id };
}

function whoami(call: CloudCall) {
  const project = call.need('project', call.project);
  const organization = call.need('organization', project.organization_id);
  // A call may come without a device; the reply then carries the missing value instead of an
  // object.
  const { device } = call.who;
  return {
    user: brief(call.user),
    organization: { id: organization.id, name: organization.name },
    project: { id: project.id, name: project.name },
    device: device && { id: device.id, name: device.device_name },
  };
}

function status(call: CloudCall) {
  const project = call.need('project', call.project);
  // Sorting by newest makes the first row the latest deployment. A project without one gets null
  // for `latestDeploy`, and a deployment without an address has no `url` key at all.
  const latest = call.store.first('deployment', { project: project.id, order: 'newest' });
  return {
    user: brief(call.user),
    workspace: { id: project.organization_id },
    project: { id: project.id, name: project.name },
    latestDeploy: latest
      ? {
          id: latest.id,
          status: latest.status,
          environment: latest.environment,
          ...(latest.url ? { url: latest.url } : {}),
          created_at: latest.created_at,
        }
      : null,
  };
}

function searchProject(call: CloudCall) {
  // Trimming turns a query of nothing but spaces into an empty one, which is refused like a
  // missing one.
  const words = call.asked('q')?.trim();
  if (!words) throw badRequest('Say what to search for.');
  return searchRecords(call.store, call.project, words, call.askedNumber('maxResults', 20));
}

export const cloudAccountRoutes: CloudRoutes = {
  'GET /users/me': (call) => userView(call.user),
  'PATCH /users/me': changeMe,
  'GET /organizations': organizations,
  'POST /organizations': (call) =>
    created(openOrganization(call.store, call.user.id, readNew(ORGANIZATION, call.body))),
  'GET /organizations/:organization': (call) => call.need('organization', call.param('organization')),
  'PATCH /organizations/:organization': (call) => {
    const { id } = call.need('organization', call.param('organization'));
    return call.store.change('organization', id, readChanges(ORGANIZATION, call.body));
  },
  'DELETE /organizations/:organization': removeOrganization,
  'GET /whoami': whoami,
  'GET /status': status,
  'GET /search': searchProject,
};
