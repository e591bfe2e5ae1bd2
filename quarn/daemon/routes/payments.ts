/*
 * Passes a project's payment requests on to the cloud and asks the owner before the ones with
 * consequences. Reading, and the account's link and session, are relayed straight away. Enabling
 * payments, opening an account and going live first read the sent fields, build a question from
 * them and relay only once ask gives true.
 */
import { type GateQuestion, passGate } from '@/quarn/daemon/server/approvals';
import { pickQuery, relay, relayed, sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';
import type { Answer, Call } from '@/quarn/daemon/server/types';
import { placeOfQuestion } from './question-place';

/**
 * Used by the plain relayed routes and by queryOf alike, so a new name here reaches both.
 */
const QUERY = ['mode', 'limit'];

/**
 * The payments that a project's apps take from their customers. Turning them on, and charging real customers, is for
 * the owner to allow.
 */
export const paymentRoutes = routes({
  'GET /projects/:projectId/payments/overview': relayed(...QUERY),
  'GET /projects/:projectId/payments/resources/:kind': relayed(...QUERY),
  'POST /projects/:projectId/payments/enable': enable,
  'PATCH /projects/:projectId/payments/mode': changeMode,

  'POST /projects/:projectId/payments/account': openAccount,
  'GET /projects/:projectId/payments/status': relayedToAccount('status'),
  'POST /projects/:projectId/payments/account-link': relayedToAccount('account-link'),
  'POST /projects/:projectId/payments/account-session': relayedToAccount('account-session'),
});

const queryOf = ({ query }: Call) => pickQuery(query, ...QUERY);

/** The account itself doesn't lie under the project's payments. */
function relayedToAccount(part: string): Answer<'projectId'> {
  // The path is built from the project id in the route, with the part as its last piece.
  return (call) =>
    relay(call, { path: upstreamPath('project-payment', call.projectId, part), query: queryOf(call) });
}

/**
 * Gives true if the call may go on. The callers send nothing on false, so the answer to a refused
 * call has to come from passGate. The project and place are set after the spread and win over any
 * in the question.
 */
function ask(call: Call<'projectId'>, question: GateQuestion): Promise<boolean> {
  const { projectId } = call;
  return passGate(call, { ...question, projectId, where: placeOfQuestion(call, projectId) });
}

async function enable(call: Call<'POST /projects/:projectId/payments/enable'>): Promise<void> {
  const fields = await sentFields(call);
  const details = { country: fields.country, email: fields.email };
  const summary = 'Enable Stripe payments for this project';
  if (await ask(call, { action: 'payment.enable', summary, details })) {
    await relay(call, { query: queryOf(call) });
  }
}

async function openAccount(call: Call<'POST /projects/:projectId/payments/account'>): Promise<void> {
  const fields = await sentFields(call);
  const details = { country: fields.country, email: fields.email };
  const summary = 'Create a Stripe account for this project';
  // Asks under the same action as enable does, only with another summary.
  if (!(await ask(call, { action: 'payment.enable', summary, details }))) return;
  // This path has no project in it, so the body names it. It comes after the spread, so a
  // project_id that was sent can't replace the one from the route.
  const body = { ...fields, project_id: call.projectId };
  await relay(call, { path: '/project-payment', query: queryOf(call), body });
}

async function changeMode(call: Call<'PATCH /projects/:projectId/payments/mode'>): Promise<void> {
  const fields = await sentFields(call);
  const { environment, mode } = fields;
  // Only for the wording of the question. The details show the environment as it was sent.
  const where = typeof environment === 'string' && environment ? environment : 'this app';
  const question: GateQuestion = {
    action: 'payment.live',
    summary: `Enable LIVE payments for ${where}`,
    details: {
      environment,
      mode,
      financialImpact: 'Real customers can be charged after live mode is enabled.',
    },
  };
  // However it is written: the cloud may read it more kindly than this does.
  const isLive = String(mode).trim().toLowerCase() === 'live';
  // ' Live ' becomes 'live' and is asked about, and so is ['live'], which String turns into the
  // same text. Any other mode, also a missing one, is relayed without a question.
  if (!isLive || (await ask(call, question))) await relay(call, { query: queryOf(call) });
}
