/** What the project remembers, and who writes it down. */

export const READ_FIRST = `Project memory: the decisions, requirements and documents of this project are shared with the owner. Before anything beyond a trivial edit run \`brimlet decision list\`. When you touch behaviour that is written down, look at \`brimlet doc list\` and \`brimlet requirement list\` too. \`brimlet decision show <id>\`, \`brimlet doc show <id>\` and \`brimlet requirement show <id>\` give a whole record.`;

/** For a turn that isn't told where the project stands. */
export const READ_PLANS = `Run \`brimlet goal list\` as well: the request may belong to a plan that is under way.`;

/**
 * Needs both `sdlcEntities` and `phases` left on; switching off the first drops this block
 * whatever the second says. The plan's document goes without `--work-item`, while `WHAT_TO_RECORD`
 * offers that flag for other documents, so an edit to either text has to keep that difference.
 */
export const PHASES = `When the work has phases: they are subtasks on the task's own page already, filed when it was planned or with \`brimlet task subtask add\`. Write the reasoning behind the plan down once, as a document of the project: \`brimlet doc create <title> --markdown <the plan>\`, without \`--work-item\`, because a document tied to a work item doesn't show among the project's documents. Record an approach that is settled with \`brimlet decision create <title> --context <why> --decision <what>\`.`;

/**
 * Angle brackets mark what the agent fills in, square brackets what it may leave out. The block
 * goes in with `READ_FIRST` whenever `sdlcEntities` isn't false, also when `phases` is off, so the
 * commands for decisions and documents are spelled out here again and don't lean on `PHASES`.
 */
export const WHAT_TO_RECORD = `What to record, as it happens. The owner sees each record at once as a card, so write what somebody who maintains this will need, not every step.
- A choice between real alternatives: \`brimlet decision create <title> --context <why> --decision <what> [--consequences <what follows>]\`. Decisions are never edited; a new one supersedes the old.
- What the product must do: \`brimlet requirement create <title> --body <text> [--status <status>]\`, and \`brimlet requirement update <id> --status done\` once it does.
- How something works: \`brimlet doc create <title> --markdown <text> [--work-item <id>]\`. Revise it with \`brimlet doc update <id> --markdown <text>\`; never write a second copy. A long text goes in as a file, and on Windows any of several lines: \`--markdown-file <file>\`.
Work you noticed outside of this task is said in your reply, never filed.`;
