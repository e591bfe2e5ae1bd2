/*
 * Keeps one questionnaire row per organization, holding the answers and their status together in a
 * single object. Completing and skipping both go through `write`, which answers with what `read`
 * then finds.
 */
import { text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { readNew, required } from '@/stand-ins/cloud/fields';
import type { CloudRoutes } from '@/stand-ins/cloud/router';

/** The first-run questions of an organization. */

const ANSWERS = {
  primary_role: required(text()),
  main_goal: required(text()),
  team_size: required(text()),
  company_stage: required(text()),
  industry: required(text()),
  intended_use_case: required(text()),
  description: { ...text(), max: 2000 },
};
/**
 * Gives each question a null, so the reply has the same keys before anything was answered.
 */
const NONE = Object.fromEntries(Object.keys(ANSWERS).map((name) => [name, null]));

const organization = (call: CloudCall) => call.need('organization', call.param('organization')).id;

function read(call: CloudCall) {
  const known = call.store.first('questionnaire', { under: organization(call) });
  // Later spreads win: stored answers replace the nulls, and the status saved among them replaces
  // the null status.
  return { ...NONE, status: null, ...(known?.answers as object) };
}

function write(call: CloudCall, answers: object) {
  const under = organization(call);
  const known = call.store.first('questionnaire', { under });
  // Changing the known row instead of adding another keeps `first` unambiguous.
  if (known) call.store.change('questionnaire', known.id, { answers });
  else call.store.insert('questionnaire', under, { answers });
  return read(call);
}

const PATH = '/organizations/:organization/questionnaire';

export const cloudQuestionnaireRoutes: CloudRoutes = {
  [`GET ${PATH}`]: read,
  [`PUT ${PATH}`]: (call) => write(call, { ...readNew(ANSWERS, call.body), status: 'completed' }),
  // The current answers are read first and written back, so skipping changes only the status and
  // loses no earlier answer.
  [`POST ${PATH}/skip`]: (call) => write(call, { ...read(call), status: 'skipped' }),
};
