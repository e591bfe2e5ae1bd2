// The script of a conversation stands in its last prompt, one directive a line:
//
//   @model say On it.
//   @model run ls -la
//   @model write notes/a.md Some text
//   @model read notes/a.md
//   @model call some_tool {"any":"arguments"}
//   @model fail 429 Rate limit reached
//
// Every reply plays the next ones: what is said joins the call behind it. A prompt without directives is
// answered "ok".

/**
 * What the model answers to a conversation.
 * @param {{ role: 'user' | 'call' | 'text', text: string }[]} turns everything so far, in order
 * @param {{ name: string, properties: string[], freeform?: boolean }[]} tools what the agent tool offers
 * @returns {{ text: string, call?: { name: string, input: any }, fail?: { status: number, message: string } }}
 */
export function nextReply(turns, tools) {
  // Titles and summaries are asked for on the side, without tools.
  if (tools.length === 0) return { text: 'ok' };
  const asked = turns.findLastIndex((turn) => turn.role === 'user' && /^\s*@model /m.test(turn.text));
  if (asked < 0) return { text: 'ok' };
  const replies = [];
  let text = '';
  for (const [, verb, rest] of turns[asked].text.matchAll(/^\s*@model (\w+) ?(.*)$/gm)) {
    if (verb === 'say') text = text ? `${text}\n${rest}` : rest;
    else {
      replies.push({ text, ...actionOf(verb, rest, tools) });
      text = '';
    }
  }
  if (text || replies.length === 0) replies.push({ text });
  const done = turns.slice(asked + 1).filter((turn) => turn.role === 'call').length;
  return replies[done] ?? { text: 'Done.' };
}

function actionOf(verb, rest, tools) {
  const [first, ...others] = rest.split(' ');
  const tail = others.join(' ');
  if (verb === 'fail') return { fail: { status: Number(first), message: tail } };
  // Some models of Codex call its tools in a script.
  const isScripted = tools.some(({ name, freeform }) => freeform && name === 'exec');
  const inScript = (name, input) => ({
    call: { name: 'exec', input: `text(await tools.${name}(${JSON.stringify(input)}))` },
  });
  if (verb === 'call') {
    const input = JSON.parse(tail || '{}');
    return isScripted && !tools.some(({ name }) => name === first)
      ? inScript(first, input)
      : { call: { name: first, input } };
  }
  const values = {
    run: { command: rest, cmd: rest, description: 'Try something out' },
    read: { file_path: first, filePath: first, path: first, command: `cat ${first}`, cmd: `cat ${first}` },
    write: {
      file_path: first,
      filePath: first,
      path: first,
      content: tail,
      file_text: tail,
      command: `printf '%s' '${tail}' > ${first}`,
      cmd: `printf '%s' '${tail}' > ${first}`,
    },
  }[verb];
  const patch = `*** Begin Patch\n*** Add File: ${first}\n+${tail}\n*** End Patch\n`;
  if (isScripted && values)
    return verb === 'write' ? inScript('apply_patch', patch) : inScript('exec_command', { cmd: values.cmd });
  const tool = toolFor(verb, tools);
  if (!tool || !values) throw new Error(`No tool can ${verb}; there are ${tools.map((each) => each.name)}.`);
  if (tool.freeform) {
    return { call: { name: tool.name, input: patch } };
  }
  const input = Object.fromEntries(Object.entries(values).filter(([key]) => tool.properties.includes(key)));
  return { call: { name: tool.name, input } };
}

const SHELLS = /^(bash|shell|exec_command|shell_command|local_shell|powershell|run_in_terminal)$/i;

/** The tool that does it best; a shell does everything. */
function toolFor(verb, tools) {
  const wanted = {
    run: SHELLS,
    read: /^(read|view|read_file)$/i,
    write: /^(write|create|write_file|apply_patch)$/i,
  };
  return tools.find((tool) => wanted[verb]?.test(tool.name)) ?? tools.find((tool) => SHELLS.test(tool.name));
}
