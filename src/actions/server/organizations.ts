/*
 * Reads and changes organizations and their questionnaires, with one backend request for each
 * call. Failures aren't caught here: the `CloudError` goes on to the caller.
 */
import { Organization, Questionnaire, type QuestionnaireAnswers } from '@/common/records/account';
import { listOf } from '@/common/records/schema';
import { cloudRequest, pathSegment } from './core-api';

export function getAllUserOrganizations(userId: string): Promise<Organization[]> {
  return cloudRequest('/organizations', { reads: listOf(Organization), query: { user_id: userId } });
}

export function createOrganization(organization: {
  name: string;
  description?: string;
  logo_url?: string;
}): Promise<Organization> {
  return cloudRequest('/organizations', { reads: Organization, method: 'POST', body: organization });
}

export function updateOrganization(
  organizationId: string,
  changes: Partial<Pick<Organization, 'name' | 'description' | 'logo_url'>>,
): Promise<Organization> {
  // A change that is undefined drops out of the JSON, so the backend sees only the fields that
  // were set.
  return cloudRequest(`/organizations/${pathSegment(organizationId)}`, {
    reads: Organization,
    method: 'PATCH',
    body: changes,
  });
}

export function deleteOrganization(organizationId: string): Promise<unknown> {
  // Deleting an organization that is already gone resolves to null, because no `reads` is given
  // and `cloudRequest` then accepts a 404.
  return cloudRequest(`/organizations/${pathSegment(organizationId)}`, { method: 'DELETE' });
}

/**
 * Shared by reading, saving and skipping, so the three can't drift apart. An empty id throws here,
 * before any request is made.
 */
const questionnaire = (organizationId: string) =>
  `/organizations/${pathSegment(organizationId)}/questionnaire`;

export function getQuestionnaire(organizationId: string): Promise<Questionnaire> {
  return cloudRequest(questionnaire(organizationId), { reads: Questionnaire });
}

export function saveQuestionnaire(
  organizationId: string,
  answers: QuestionnaireAnswers,
): Promise<Questionnaire> {
  return cloudRequest(questionnaire(organizationId), { reads: Questionnaire, method: 'PUT', body: answers });
}

export function skipQuestionnaire(organizationId: string): Promise<Questionnaire> {
  return cloudRequest(`${questionnaire(organizationId)}/skip`, {
    reads: Questionnaire,
    method: 'POST',
    body: {},
  });
}
