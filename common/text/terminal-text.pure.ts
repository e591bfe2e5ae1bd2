/** Window titles, hyperlinks and the like; one without an end is left alone. */
const OPERATING_SYSTEM_COMMAND = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g;
/** Colours and cursor moves. */
const CONTROL_SEQUENCE = /\x1b\[[\d;?]*[ -/]*[@-~]/g;

/** What an agent tool printed, without its escape sequences. Safe on JSON, which can't hold a raw ESC. */
export function stripAnsi(text: string): string {
  return stripControlSequences(text.replace(OPERATING_SYSTEM_COMMAND, ''));
}

/** The same without touching titles and hyperlinks: for the output of servers, read while it arrives. */
export function stripControlSequences(text: string): string {
  return text.replace(CONTROL_SEQUENCE, '');
}

const JUMP = /\x1b\[\d+(?:;\d+)?H/g;
const STEP_RIGHT = /\x1b\[\d*C/g;
/** The next piece goes on with it. */
const BEGUN = /\x1b(?:\[[\d;?]*[ -/]*|\][^\x07\x1b]*\x1b?)?$/;

/** Reads the words that stand in a terminal, from all that arrives for its screen. */
export function terminalReader(): (piece: string) => string {
  let begun = '';
  return (piece) => {
    const text = begun + piece;
    begun = BEGUN.exec(text)?.[0] ?? '';
    const whole = text.slice(0, text.length - begun.length);
    return stripAnsi(whole.replace(JUMP, '\n').replace(STEP_RIGHT, ' '));
  };
}

const COLOURED = /(?:\[\d+(?:;\d+)*m)+((?:(?!\[\d+(?:;\d+)*m).)*)\[0m/g;

/**
 * For recorded steps, where the escape character itself may have been lost on the way. Without it a colour counts only
 * where its end follows, so that "[info]" and "built in [12ms]" stay what they are.
 */
export function stripStepAnsi(text: string): string {
  return text.replace(/\x1b\[[\d;?]*[A-Za-z]/g, '').replace(COLOURED, '$1');
}
