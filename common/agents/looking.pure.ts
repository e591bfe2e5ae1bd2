import { recordOf, textOf } from '@/common/daemon/json.pure';
import { splitCommands } from '@/common/steps/shell-words.pure';

/** Asked of `brimlet` about each command line of an agent that may only look. */
export const MAY_RUN = 'may-run';

/** What only tells something. The agent tools themselves refuse the options with which some of these write. */
const LOOKS =
  /^(?:basename|brimlet|cat|cd|cmp|column|cut|date|diff|dirname|du|echo|file|find|[ef]?grep|git|head|id|jq|ls|nl|od|pwd|readlink|realpath|rg|sed|sort|stat|strings|tail|tr|tree|true|type|uname|uniq|wc|which|whoami|(?:get|select|measure|test|compare)-\w+)(?=[\s)"]|$)/i;
const SEPARATORS = ['||', '&&', ';', '|', '&', '\n', '$(', '`'];
/** The form in which agents are told to give a text of several lines. Nothing in it is run. */
const TEXT = /(?<!\\)\$\(cat << ?'(\w+)'\n(?:(?!\1\n).*\n)*\1\n\s*\)/g;
/** It only joins complaints and answers. */
const JOINED = /\d?>&\d/g;

/**
 * Why a command line may not run: not every command in it is one that looks. The tools judge each by its own name, so that
 * what sets a variable in front of it could have it start anything.
 */
export const whyNotLooking = (line: string): string | undefined =>
  splitCommands(line.replace(TEXT, '').replace(JOINED, ''), SEPARATORS).every((command) =>
    LOOKS.test(command),
  )
    ? undefined
    : 'You may only look here: each command has to be one that reads, such as ls, cat, rg, git status or brimlet, and sets no variable.';

/** Answers Copilot's question whether a tool may be used. Without an answer its own rules hold. */
export function answerToCopilot(question: unknown): object | undefined {
  const { toolArgs } = recordOf(question);
  const reason = whyNotLooking(textOf(recordOf(toolArgs).command) ?? '');
  return reason === undefined ? undefined : { permissionDecision: 'deny', permissionDecisionReason: reason };
}
