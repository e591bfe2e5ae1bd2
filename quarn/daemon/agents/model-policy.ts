/**
 * Models that agents may not choose for each other. A person still may: only work that one agent hands to another on
 * its own is kept from them. The `brimlet` tool teaches the same list.
 */
export interface BlockedModel {
  /** Occurs in every form of the model's name: alias, pinned id, id behind a gateway's prefix. */
  match: string;
  label: string;
  reason: string;
}

const DELEGATION_BLOCKED_MODELS: readonly BlockedModel[] = [
  {
    match: 'fable',
    label: 'Claude Fable 5',
    reason:
      'it is the most expensive model available and no delegated step is worth it — ask the owner if you think this one is',
  },
];

/** Nothing for no model: the agent's own default is what a refused delegation falls back to. */
export function blockedDelegationModel(model: string | null | undefined): BlockedModel | null {
  const name = model?.trim().toLowerCase();
  return (name && DELEGATION_BLOCKED_MODELS.find(({ match }) => name.includes(match))) || null;
}

/** For the agent that asked; told only "no", it would try the same again. */
export const blockedModelMessage = (model: string, { reason }: BlockedModel) =>
  `"${model}" can't be chosen for a delegated run: ${reason}. Pick another model, or leave it unset to use the agent's own default.`;

/** The same as one line of a planner's prompt. */
export const blockedModelsLine = () =>
  DELEGATION_BLOCKED_MODELS.map(
    ({ label, match, reason }) => `${label} (any "${match}" model) — ${reason}`,
  ).join('; ');
