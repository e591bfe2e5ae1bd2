// How each tool reports a turn in its machine-readable output: one function that, given the session,
// makes the lines for the beginning, a sentence, a shell command, a written file and the end.

export const SPEECH = {
  // The parameter bears the name of the output field, since shorthand properties turn it into the
  // key. The tools spell it differently (`session_id`, `thread_id`, `sessionID`, `sessionId`), so
  // renaming it changes what is printed.
  claude: (session_id) => {
    const assistant = (block) => ({
      type: 'assistant',
      message: { role: 'assistant', type: 'message', content: [block] },
      parent_tool_use_id: null,
      session_id,
    });
    // A call takes two messages: the assistant asks for the tool, then a user message brings the
    // result. Only the shared id ties them together, as `id` in the first and `tool_use_id` in the
    // second.
    const tool = (id, name, input, output, failed) => [
      assistant({ type: 'tool_use', id, name, input }),
      {
        type: 'user',
        message: {
          role: 'user',
          content: [{ type: 'tool_result', tool_use_id: id, content: output, is_error: failed }],
        },
        session_id,
      },
    ];
    return {
      begin: () => [{ type: 'system', subtype: 'init', cwd: process.cwd(), session_id, mcp_servers: [] }],
      say: (text) => [assistant({ type: 'text', text })],
      command: (id, command, output, code) => tool(id, 'Bash', { command }, output, code !== 0),
      edit: (id, file_path, content) =>
        tool(id, 'Write', { file_path, content }, `File created successfully at: ${file_path}`, false),
      // Repeats the closing text in `result`. It reports success even when a command in the turn
      // failed; that shows only in the command's own `is_error`.
      end: (result) => [
        {
          type: 'result',
          subtype: 'success',
          is_error: false,
          result,
          session_id,
          total_cost_usd: 0.01,
          usage: { input_tokens: 100, output_tokens: 20, cache_read_input_tokens: 0 },
        },
      ],
    };
  },

  codex: (thread_id) => {
    // The phase becomes part of the type, so `started` gives `item.started`.
    const item = (phase, value) => ({ type: `item.${phase}`, item: value });
    return {
      // The thread id is given here and in no later line, so a reader that misses the first line
      // can't tell the session.
      begin: () => [{ type: 'thread.started', thread_id }, { type: 'turn.started' }],
      say: (text) => [item('completed', { id: 'item_text', type: 'agent_message', text })],
      // Both events carry the same id. The first has a null exit code and empty output; an exit
      // code of 2 then gives `exit_code: 2` with status `failed`.
      command: (id, command, output, code) => {
        const call = { id, type: 'command_execution', command };
        return [
          item('started', { ...call, aggregated_output: '', exit_code: null, status: 'in_progress' }),
          item('completed', {
            ...call,
            aggregated_output: output,
            exit_code: code,
            status: code === 0 ? 'completed' : 'failed',
          }),
        ];
      },
      // Reports the path alone; the content that callers pass is left out.
      edit: (id, path) => {
        const change = { id, type: 'file_change', changes: [{ path, kind: 'add' }] };
        return [
          item('started', { ...change, status: 'in_progress' }),
          item('completed', { ...change, status: 'completed' }),
        ];
      },
      end: () => [
        { type: 'turn.completed', usage: { input_tokens: 100, cached_input_tokens: 0, output_tokens: 20 } },
      ],
    };
  },

  opencode: (sessionID) => {
    // The session id stands twice, on the event and inside its part. Event types use underscores
    // and part types hyphens, as in `step_start` and `step-start`.
    const event = (type, part) => ({ type, timestamp: Date.now(), sessionID, part: { sessionID, ...part } });
    // One event tells the whole call once it is over. On failure the output moves to `error`, and
    // there is no `output` field.
    const tool = (callID, name, input, output, failed) => [
      event('tool_use', {
        type: 'tool',
        callID,
        tool: name,
        state: failed ? { status: 'error', input, error: output } : { status: 'completed', input, output },
      }),
    ];
    return {
      begin: () => [event('step_start', { type: 'step-start' })],
      say: (text) => [event('text', { type: 'text', text })],
      command: (id, command, output, code) => tool(id, 'bash', { command }, output, code !== 0),
      edit: (id, filePath, content) => tool(id, 'write', { filePath, content }, '', false),
      end: () => [
        event('step_finish', {
          type: 'step-finish',
          reason: 'stop',
          cost: 0.001,
          tokens: { input: 100, output: 20, reasoning: 0, cache: { read: 0, write: 0 } },
        }),
      ],
    };
  },

  'cursor-agent': (session_id) => {
    // Makes two events for one call. The kind of tool is itself the key inside `tool_call`, and
    // the result is added only to the completed event.
    const tool = (call_id, kind, args, result) =>
      ['started', 'completed'].map((subtype) => ({
        type: 'tool_call',
        subtype,
        call_id,
        tool_call: { [kind]: subtype === 'started' ? { args } : { args, result } },
        session_id,
      }));
    return {
      begin: () => [{ type: 'system', subtype: 'init', cwd: process.cwd(), session_id, model: 'Auto' }],
      say: (text) => [
        { type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text }] }, session_id },
      ],
      // The outcome is told by the key: exit code 0 gives `{success: {stdout}}`, any other
      // `{failure: {stdout}}`.
      command: (id, command, stdout, code) =>
        tool(id, 'shellToolCall', { command }, { [code === 0 ? 'success' : 'failure']: { stdout } }),
      edit: (id, path) => tool(id, 'editToolCall', { path }, { success: {} }),
      end: (result) => [
        { type: 'result', subtype: 'success', is_error: false, duration_ms: 10, result, session_id },
      ],
    };
  },

  copilot: (sessionId) => {
    const event = (type, data) => ({ type, timestamp: new Date().toISOString(), data });
    const tool = (toolCallId, toolName, args, output, failed) => [
      event('tool.execution_start', { toolCallId, toolName, arguments: args }),
      event('tool.execution_complete', {
        toolCallId,
        success: !failed,
        ...(failed ? { error: { message: output } } : { result: { content: output } }),
      }),
    ];
    return {
      // Nothing is printed at the start. The session id first appears in the closing `result`
      // line, as the events between don't carry it.
      begin: () => [],
      say: (content) => [event('assistant.message', { content, toolRequests: [] })],
      command: (id, command, output, code) => tool(id, 'bash', { command }, output, code !== 0),
      edit: (id, path, file_text) => tool(id, 'create', { path, file_text }, `Created file ${path}`, false),
      end: () => [
        {
          type: 'result',
          timestamp: new Date().toISOString(),
          sessionId,
          exitCode: 0,
          usage: { premiumRequests: 1, totalApiDurationMs: 5, sessionDurationMs: 10 },
        },
      ],
    };
  },
};
