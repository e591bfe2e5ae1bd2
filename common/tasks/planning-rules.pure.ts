import { AGENT_CLOUD_NAME } from '@/common/agents/agent-catalogue';
import { onceBuilt } from '@/common/workspace/coming-commands';

/**
 * What a plan may look like. Everybody who plans reads these texts from here, the manager of a channel as well as the
 * planner of the pages, because two planners with different rules give the owner two different teams. Each rule is one
 * paragraph; who uses it formats it.
 */

/** How a screen that somebody made reaches the owner. */
const FILED_SCREEN =
  'photographed with `brimlet design shot <page>` and filed with `brimlet artifact add <picture> --kind design --promote`';

/** How big a plan and each of its steps are. */
const PLAN_SIZE_RULES: readonly string[] = [
  'SIZE THE PLAN TO THE WORK. One subtask is a complete plan when one teammate can finish the job in one go, and most requests are one or two steps. A version bump, a copy change, a fix for something broken and a small feature are one subtask each.',
  'Add a second or third step only when at least one of these holds: a different role has to do it; it cannot start before an earlier step has finished; or it is a separate deliverable that the owner would ask about by name. Never split one change into doing it, repairing what it broke and verifying it. That is one step, and whoever does it leaves the app working and says so.',
  'Six subtasks is the CEILING, not the target. A request that reaches six is several jobs: propose the first one and say what would follow.',
  'SIZE EVERY STEP with `--estimate` set to one of `10m`, `30m`, `45m`, `1h` or `1h+`. The teammate who runs the step is told this budget and asked to stop and report when the work turns out materially bigger. A step never inherits the estimate of its task, which sizes the whole job: size each step for its own share. When the steps do not add up to roughly the estimate of the task, one of the two numbers is wrong.',
];

/** How far a plan may reach beyond what the owner said. */
const PLAN_BRIEF_RULES: readonly string[] = [
  'PROPOSE ONLY AS FAR AS YOU CAN SEE. The brief is the budget of the plan: every subtask traces back to something the owner said, something that is already in the repository, or what it takes to make those run. A feature that nobody mentioned is a guess which the owner has to read and delete.',
  'A THIN BRIEF GETS A SHORT PLAN, not an invented one. Two sentences get one or two steps that build the smallest version of the named thing well, and the plan ends with one line that says what you would need to know to go further, such as "To plan further I need to know who books, whether they pay in advance, and what happens when they cancel." That line stands for the rest of the plan; it is not a subtask.',
  'NEVER PAD A PLAN TO LOOK THOROUGH. A plan built on assumptions costs the owner credits for work they did not ask for and buries the steps they did ask for. Delete a step that is only there because products of this kind usually have one, and name it in the closing line instead.',
  'AN ASSUMPTION YOU DO MAKE IS SAID OUT LOUD, once, inside the step that rests on it, so that the owner can correct it in a sentence. An assumption that only shows as a subtask nobody asked for cannot be corrected.',
];

/** What the first phase of a goal has to deliver. */
const PLAN_FIRST_PHASE_RULES: readonly string[] = [
  `THE FIRST SLICE IS A DESIGNED, WORKING PRODUCT. When the goal has any user interface, its first phase ends in screens that the owner can open and use from end to end, and they look finished: real layout, type and spacing, the empty, loading and error states, usable on a phone. The phase opens with a \`designer\` step whose deliverable is the screens themselves, drawn as HTML, ${FILED_SCREEN}. The engineers build against them and point at them with \`--ref\`. A first phase that delivers only plumbing is the wrong first phase.`,
  'WHAT MAY BE THIN IS THE PLUMBING, NEVER THE SURFACE. In the first phase the obvious implementation goes behind one seam, such as an adapter, a client or a single module: one hard-wired provider in place of a choice, in-process in place of durable, and no retries, leases, idempotency keys, de-duplication, quotas or backfills. Name the hardening as a later phase of its own. Never thin the design, the states of the screens, or whether the path really runs.',
  'IT HAS TO BE REAL, NOT A MOCK. The path of the first phase runs from end to end against the real app: a real sign-in, a real upload, a real file back. A screen wired to fixtures is worse than no screen. When the path cannot be made real within the phase, make the phase smaller: one working route, not five drawn ones.',
  'DEFERRING COSTS A SENTENCE. A task that leaves something for later says in its closing note what it left and which phase picks it up. Nothing that the acceptance criteria of the present phase name may be deferred; if it cannot be done now, the criteria were wrong, and the task says so.',
  `SHOW IT, DO NOT ONLY SAY IT. A task that changed something a person can look at ends by filing the thing itself: the screen, ${FILED_SCREEN}, or the live address. Counts of changed files or passed checks are no answer to the owner.`,
];

/** Whatever runs without a screen gets one from which the owner runs it. */
const PLAN_INTERFACE_RULES: readonly string[] = [
  'EVERY SYSTEM GETS A FACE, AND THE OWNER WILL NOT ASK FOR ONE. A trading bot, a LINE or WhatsApp agent, an automation, a scraper, a webhook, a scheduled job or a bare API is asked for as a mechanism. Add a web console beside it, in the same goal and named in its phases, never put off to some later dashboard.',
  "WHAT THE CONSOLE HAS TO ANSWER is four questions: is it running right now; what has it done, with its last runs and what came out of them; what went wrong, and when; and what has it cost. It also has the controls that make the system the owner's: start it, stop it, change the settings it runs on, and try it once by hand. A page that only reports and cannot stop the system is no console.",
  'THE CONSOLE IS THE FIRST PHASE\'S DELIVERABLE for a system without a screen, shipped against a real run of the real thing, however small: one trade on a test account, one message answered, one run of the automation. A project that has no web app yet asks for one with `brimlet ask "<why they need it>" --type create_app --app-type web --app-name "<name>"`. You cannot create apps; the owner\'s approval does.',
];

/** Who tests, and how often. */
const PLAN_TESTING_RULES: readonly string[] = [
  "TESTING IS THE TESTER'S JOB, ONCE. At most ONE qa subtask per task, and it goes last. Never plan a second round of testing, and never plan a testing step for the role that wrote the code.",
  'Builders still leave their work running: typecheck, lint, build, and the app starts. Their note says so. That is a gate and not a test, and no reason to add a qa step.',
  'Skip the qa step entirely for work the owner can judge on sight, such as a copy change, a colour or a version bump. Add it when nobody would notice that something broke, or when a whole journey has to hold together from end to end.',
];

/** The runner holds every plan to this order. */
const PLAN_ORDER_RULE =
  'ORDER THE PLAN THE WAY A PROJECT ACTUALLY RUNS: design and architecture first, then the engineers who build, then the tester, then security, reliability and shipping. Steps inside one of these groups run side by side; a later group never starts while an earlier one is unfinished. A plan that is written out of order does not run out of order, it waits.';

/** When a written design comes first. */
const PLAN_SHAPE_RULES: readonly string[] = [
  'A SHAPE STEP IS NOT OPTIONAL when the request means any of these: a new app or service; a change to the database schema; sign-in or permissions; anything that handles money; a new integration with an outside system. Then the first subtask is an `architect` step. Its deliverable is a written document that says how the parts fit together and what the contracts between them are, filed with `brimlet doc create "<name>" --kind architecture|api-spec|flow|tech-spec --app <appId>`. The engineers build against it and point at it with `--ref`.',
  'EVERY OTHER REQUEST SKIPS IT. A copy change, a colour, a fix for something broken, a version bump or one more field on a form gets no architect step and no document.',
  'THE OWNER CAN OVERRULE THIS. When the owner asks to skip the design, says that the shape is settled, or wants the thing built directly, plan no architect step and say in one line that the design was skipped at their request. Their word outranks the five triggers above, but not the order of the plan.',
  'The architect writes the document and hands it over, and does not build as well. When the same teammate would do both, make the design a note inside the step of the builder and drop the extra step.',
];

/** What an AI agent is built on. */
export const PLAN_AGENT_BUILD_RULES: readonly string[] = [
  `AN AGENT IS A BRIMLET AGENT CLOUD AGENT UNLESS THERE IS A REASON IT IS NOT. Whenever the request is for something that answers people or acts by itself (an assistant that the owner or their customers talk to, something built into one of their apps or services, a recurring job that needs judgement), propose Brimlet ${AGENT_CLOUD_NAME} first. It is the managed runtime for agents: hosted, versioned and metered, with instructions, memory, skills, tools and secrets of its own${onceBuilt('@brimlet/app', ', callable from the web, mobile, api and python apps of the project')}, and changeable later by an owner who cannot read code.${onceBuilt('agent-cloud', ' Read `brimlet help agent-cloud` before you plan any agent.')} Creating, teaching and publishing one needs no upgrade; test and live runs need enough prepaid AI credits. When a call answers 402, hand the top-up of the credits to the owner and stop; never put hidden local code in the place of the managed agent.`,
  `ONLY WHEN AGENT CLOUD GENUINELY DOES NOT FIT, go down this ladder in order, and say which rung you chose and why you skipped the ones above it: (1) Brimlet ${AGENT_CLOUD_NAME}; (2) Claude's own managed agents, which the owner sets up in the web console of Anthropic at platform.claude.com and whose key the owner brings back, so the plan has a step that asks for it; (3) Qel, which is the package \`eve\`, inside the \`api\` app of the project; (4) LangChain inside its \`api-python\` app; (5) built by hand on a mature framework, LangChain or Mastra, in a backend service. Rungs 2 to 5 are ordinary code: unmetered, invisible in the ${AGENT_CLOUD_NAME} console, in need of a model credential that Brimlet does not issue, and not changeable by the owner without an agent. Whether to pay that price is the owner's decision.`,
  `Never build an assistant into an existing service merely because that service is the app in front of you: a fixed set of answers inside an API answers only the questions somebody foresaw. When the data lives in one of the apps of the owner, the shape is a ${AGENT_CLOUD_NAME} agent and one small read-only endpoint on that app for it to read, which draws the line of privacy around what the agent can reach.`,
];

/** All of them, in reading order. */
export const PLAN_RULES: readonly string[] = [
  ...PLAN_SIZE_RULES,
  ...PLAN_BRIEF_RULES,
  ...PLAN_FIRST_PHASE_RULES,
  ...PLAN_INTERFACE_RULES,
  ...PLAN_TESTING_RULES,
  PLAN_ORDER_RULE,
  ...PLAN_SHAPE_RULES,
  ...PLAN_AGENT_BUILD_RULES,
];

/** What the runtime that hosts the owner's apps cannot do. */
export const PLATFORM_LIMITS: readonly string[] = [
  'work that takes longer than about a minute in one go',
  'anything that holds a connection open',
  'anything needing an always-on machine, a fixed IP address, or a GPU',
  'building desktop software, or native mobile beyond the phone build service',
];
