/*
 * Decides whether a turn may use a managed model and books what the turn cost. A turn gets its key
 * from credential, can compare its cost with the balance at checkpoint, and is charged in settle.
 * The steps share no state here except the organization's balance, found through the call's
 * project, and neither of the first two reserves or deducts anything.
 */
import { numeric, oneOf, text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { MANAGED_MODELS } from '@/stand-ins/cloud/catalog/models';
import { hasModel, NO_MODEL } from '@/stand-ins/cloud/cloud-model';
import { balanceOf, creditsOf, settleCharge } from '@/stand-ins/cloud/credits';
import { badRequest } from '@/stand-ins/cloud/failure';
import { readNew, required } from '@/stand-ins/cloud/fields';
import type { CloudRoutes } from '@/stand-ins/cloud/router';

/** Managed models: the product's own key is lent to one turn at a time, and the turn is paid in credits. */

const organizationOf = (call: CloudCall) => call.need('project', call.project).organization_id;

/** Refusals are answers too: an error status would read as "not connected". */
function credential(call: CloudCall) {
  const { model } = readNew({ model: required(text()) }, call.body);
  const apiKey = call.cloud.env.OPENROUTER_API_KEY;
  // Tested before the model, so without a key even a free model is refused.
  if (!apiKey)
    return {
      ok: false,
      code: 'not_configured',
      message: NO_MODEL,
    };
  const offered = MANAGED_MODELS.find(({ value }) => value === model);
  if (!offered) return { ok: false, code: 'not_configured', message: `The model "${model}" is not offered.` };
  // A free model skips the balance. For the others anything above 0 is enough, since the cost of
  // the turn is not known yet; checkpoint does the comparison with a cost.
  if (!offered.isFree && balanceOf(call.store, organizationOf(call)) <= 0)
    return { ok: false, code: 'insufficient_credits', message: 'Your organization has no credit left.' };
  return { ok: true, apiKey, provider: offered.provider, tier: offered.tier, unlimited: false };
}

function checkpoint(call: CloudCall) {
  const { costUsd } = readNew({ costUsd: required(numeric()) }, call.body);
  // A balance equal to the cost still continues: with 50 credits left, a cost of 50 goes on and 51
  // stops. Nothing is deducted here, so the cost sent should be the whole unsettled cost and not
  // just what was added since the last check.
  if (balanceOf(call.store, organizationOf(call)) >= creditsOf(costUsd)) return { continue: true };
  return { continue: false, message: 'Your organization has no credit left for this turn.' };
}

/**
 * Read from the same body as the fields settle demands, but none of these is required, so a turn
 * without measurements can still be charged.
 */
const MEASURED = {
  inputTokens: numeric(),
  outputTokens: numeric(),
  cachedInputTokens: numeric(),
  reasoningTokens: numeric(),
  modelCalls: numeric(),
  latencyMs: numeric(),
  ttftMs: numeric(),
  finishReason: oneOf('stop', 'length', 'content_filter', 'error', 'cancelled'),
};

function settle(call: CloudCall) {
  const fields = readNew(
    {
      model: required(text()),
      costUsd: required(numeric()),
      taskId: text(),
      turnId: required(text()),
    },
    call.body,
  );
  // Zero and negative costs stop here, so settleCharge is not called with an amount that would add
  // credit.
  if (fields.costUsd <= 0) throw badRequest('"costUsd" must be above 0.');
  const charge = settleCharge(call.store, organizationOf(call), {
    turn_id: fields.turnId,
    surface: 'quarn',
    model: fields.model,
    costUsd: fields.costUsd,
    task_id: fields.taskId,
    project_id: call.project,
    remark: `Turn on ${fields.model}`,
    measured: readNew(MEASURED, call.body),
  });
  // "charged" follows the credits booked and not the dollars sent: a charge that comes to 0
  // credits answers false although settleCharge ran.
  const creditsSpent = Number(charge.creditsSpent);
  return { charged: creditsSpent > 0, creditsSpent };
}

export const cloudGatewayRoutes: CloudRoutes = {
  'GET /agent-gateway/models': (call) => (hasModel(call.cloud) ? MANAGED_MODELS : []),
  'POST /agent-gateway/credential': credential,
  'POST /agent-gateway/checkpoint': checkpoint,
  'POST /agent-gateway/settle': settle,
};
