// The three ways in which agent tools speak to a model: Anthropic's messages, and OpenAI's responses and
// chat completions. Each reads a request into turns and tools, and writes a reply as the stream it expects.

const textOf = (content) =>
  typeof content === 'string'
    ? content
    : (content ?? []).map((part) => (typeof part === 'string' ? part : (part.text ?? ''))).join('\n');

/**
 * Gives just the names at the top level of a JSON schema; a tool without a schema gets an empty
 * list.
 */
const properties = (schema) => Object.keys(schema?.properties ?? {});
/**
 * The 800 cached tokens are part of the 1200, as OpenAI counts them. Anthropic counts them apart,
 * so there the input is given as 1200 - 800 = 400 beside 800 read from the cache.
 */
const USAGE = { input: 1200, output: 40, cached: 800 };
/**
 * Shared by the three protocols and never set back, so an id isn't given twice while the process
 * runs, whatever its prefix: msg_000001 may be followed by toolu_000002.
 */
let count = 0;
const newId = (prefix) => `${prefix}_${String(++count).padStart(6, '0')}`;

export const messages = {
  read(body) {
    // One message can become several turns, in the order of its parts. Parts of another type, such
    // as a tool_result, are dropped: it comes with the role user, and would otherwise look like
    // something the user wrote.
    const turns = body.messages.flatMap(({ role, content }) => {
      const parts = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
      return parts.flatMap((part) => {
        if (part.type === 'tool_use') return [{ role: 'call', text: part.name }];
        return part.type === 'text' ? [{ role: role === 'user' ? 'user' : 'text', text: part.text }] : [];
      });
    });
    const tools = (body.tools ?? []).map((tool) => ({
      name: tool.name,
      properties: properties(tool.input_schema),
    }));
    return { turns, tools };
  },
  // The tool tells failures apart by this type as well as by the status. A status that isn't in
  // the table, such as 500, becomes api_error.
  fail: (status, message) => ({
    type: 'error',
    error: {
      type:
        {
          400: 'invalid_request_error',
          401: 'authentication_error',
          404: 'not_found_error',
          429: 'rate_limit_error',
          529: 'overloaded_error',
        }[status] ?? 'api_error',
      message,
    },
  }),
  // A reply may hold text, a call or both; the text comes first. With a call the stop reason is
  // tool_use, which tells the tool to run it and send the result.
  whole(body, reply) {
    const content = [];
    if (reply.text) content.push({ type: 'text', text: reply.text });
    if (reply.call)
      content.push({ type: 'tool_use', id: newId('toolu'), name: reply.call.name, input: reply.call.input });
    return {
      id: newId('msg'),
      type: 'message',
      role: 'assistant',
      model: body.model,
      content,
      stop_reason: reply.call ? 'tool_use' : 'end_turn',
      stop_sequence: null,
      usage: {
        input_tokens: USAGE.input - USAGE.cached,
        cache_read_input_tokens: USAGE.cached,
        cache_creation_input_tokens: 0,
        output_tokens: USAGE.output,
      },
    };
  },
  // Cuts the whole reply into events, so both forms hold the same. It is built once, since each
  // call of whole() takes new ids, and found through `this`, so stream has to be called on its
  // object.
  *stream(body, reply) {
    const whole = this.whole(body, reply);
    const event = (type, data) => `event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`;
    // The message opens empty: its content follows in blocks, its stop reason and final count of
    // output tokens in message_delta.
    yield event('message_start', {
      message: { ...whole, content: [], stop_reason: null, usage: { ...whole.usage, output_tokens: 1 } },
    });
    for (const [index, block] of whole.content.entries()) {
      const isText = block.type === 'text';
      yield event('content_block_start', {
        index,
        content_block: isText ? { type: 'text', text: '' } : { ...block, input: {} },
      });
      // The input of a call travels as JSON text, which the tool joins and parses at the end of
      // the block. Here one piece holds all of it.
      yield event('content_block_delta', {
        index,
        delta: isText
          ? { type: 'text_delta', text: block.text }
          : { type: 'input_json_delta', partial_json: JSON.stringify(block.input) },
      });
      yield event('content_block_stop', { index });
    }
    yield event('message_delta', {
      delta: { stop_reason: whole.stop_reason, stop_sequence: null },
      usage: { output_tokens: USAGE.output },
    });
    yield event('message_stop', {});
  },
};

const openAiFailure = (status, message) => ({
  error: {
    message,
    // OpenCode asks again, for ever, after what it takes for the server's own trouble.
    type: status === 429 ? 'rate_limit_exceeded' : status < 500 ? 'invalid_request_error' : 'server_error',
    code: status === 429 ? 'rate_limit_exceeded' : null,
  },
});

/** For some models they stand in the conversation. */
const toolsOf = ({ tools = [], input }) => [
  ...tools,
  ...(Array.isArray(input) ? input : []).flatMap((item) =>
    item.type === 'additional_tools' ? item.tools : [],
  ),
];

export const responses = {
  read(body) {
    // A bare string is short for a single message of the user.
    const input = typeof body.input === 'string' ? [{ role: 'user', content: body.input }] : body.input;
    const turns = input.flatMap((item) => {
      // Calls have no role and are known by the end of their type. A function_call_output doesn't
      // match and has no role either, so results are left out. A call without a name goes by its
      // type.
      if (/_call$/.test(item.type ?? '')) return [{ role: 'call', text: item.name ?? item.type }];
      return item.role === undefined
        ? []
        : [{ role: item.role === 'user' ? 'user' : 'text', text: textOf(item.content) }];
    });
    // Tools within a namespace are lifted out to stand beside the others, and those without a name
    // are dropped, as a reply could not call them. `freeform` marks the custom ones, which take
    // plain text instead of JSON.
    const tools = toolsOf(body)
      .flatMap((tool) => (tool.type === 'namespace' ? tool.tools : [tool]))
      .filter((tool) => tool.name)
      .map((tool) => ({
        name: tool.name,
        properties: properties(tool.parameters),
        freeform: tool.type === 'custom',
      }));
    return { turns, tools };
  },
  fail: openAiFailure,
  whole(body, reply) {
    const output = [];
    if (reply.text) {
      output.push({
        id: newId('msg'),
        type: 'message',
        role: 'assistant',
        status: 'completed',
        content: [{ type: 'output_text', text: reply.text, annotations: [] }],
      });
    }
    if (reply.call) {
      const { name } = reply.call;
      // The tools of an MCP server stand together under its name.
      const namespace = toolsOf(body).find(({ tools }) => tools?.some((tool) => tool.name === name))?.name;
      // For a tool outside of a namespace this is undefined, and JSON.stringify leaves the field
      // out.
      const call = { id: newId('fc'), call_id: newId('call'), namespace, name, status: 'completed' };
      // The kind of input decides: a string is passed as it is to a custom tool, anything else
      // becomes the JSON text of a function call.
      output.push(
        typeof reply.call.input === 'string'
          ? { ...call, type: 'custom_tool_call', input: reply.call.input }
          : { ...call, type: 'function_call', arguments: JSON.stringify(reply.call.input) },
      );
    }
    return {
      id: newId('resp'),
      object: 'response',
      created_at: Math.floor(Date.now() / 1000),
      status: 'completed',
      model: body.model,
      output,
      usage: {
        input_tokens: USAGE.input,
        input_tokens_details: { cached_tokens: USAGE.cached },
        output_tokens: USAGE.output,
        output_tokens_details: { reasoning_tokens: 10 },
        total_tokens: USAGE.input + USAGE.output,
      },
    };
  },
  *stream(body, reply) {
    const whole = this.whole(body, reply);
    let sequence = 0;
    // The number goes up as each event is made, so events have to be yielded in the order in which
    // they are built; the first has 0.
    const event = (type, data) =>
      `event: ${type}\ndata: ${JSON.stringify({ type, sequence_number: sequence++, ...data })}\n\n`;
    yield event('response.created', {
      response: { ...whole, status: 'in_progress', output: [], usage: null },
    });
    for (const [index, item] of whole.output.entries()) {
      const at = { output_index: index, item_id: item.id };
      yield event('response.output_item.added', {
        output_index: index,
        item: item.type === 'message' ? { ...item, content: [] } : { ...item, arguments: '' },
      });
      // Text and function calls get their content in one delta, then again in full. A
      // custom_tool_call has no such events here; its input comes with the item itself.
      if (item.type === 'message') {
        yield event('response.content_part.added', {
          ...at,
          content_index: 0,
          part: { type: 'output_text', text: '', annotations: [] },
        });
        yield event('response.output_text.delta', { ...at, content_index: 0, delta: item.content[0].text });
        yield event('response.output_text.done', { ...at, content_index: 0, text: item.content[0].text });
      } else if (item.type === 'function_call') {
        yield event('response.function_call_arguments.delta', { ...at, delta: item.arguments });
        yield event('response.function_call_arguments.done', { ...at, arguments: item.arguments });
      }
      yield event('response.output_item.done', { output_index: index, item });
    }
    // Repeats the reply in full, now with the usage that was null at the start.
    yield event('response.completed', { response: whole });
  },
};

export const completions = {
  read(body) {
    // Text comes before the calls of the same message. Results, which have the role tool, are left
    // out, and so is the empty content of a message that only calls.
    const turns = body.messages.flatMap(({ role, content, tool_calls: calls }) => [
      ...(content && role !== 'tool'
        ? [{ role: role === 'user' ? 'user' : 'text', text: textOf(content) }]
        : []),
      ...(calls ?? []).map((call) => ({ role: 'call', text: call.function?.name ?? '' })),
    ]);
    const tools = (body.tools ?? []).map((tool) => ({
      name: tool.function?.name ?? '',
      properties: properties(tool.function?.parameters),
    }));
    return { turns, tools };
  },
  fail: openAiFailure,
  whole(body, reply) {
    // Stays undefined without a call; then tool_calls is left out of the message and the finish
    // reason is stop.
    const calls = reply.call && [
      {
        id: newId('call'),
        type: 'function',
        function: { name: reply.call.name, arguments: JSON.stringify(reply.call.input) },
      },
    ];
    return {
      id: newId('chatcmpl'),
      object: 'chat.completion',
      created: Math.floor(Date.now() / 1000),
      model: body.model,
      choices: [
        {
          index: 0,
          message: { role: 'assistant', content: reply.text || null, ...(calls && { tool_calls: calls }) },
          finish_reason: calls ? 'tool_calls' : 'stop',
        },
      ],
      usage: {
        prompt_tokens: USAGE.input,
        completion_tokens: USAGE.output,
        total_tokens: USAGE.input + USAGE.output,
        prompt_tokens_details: { cached_tokens: USAGE.cached },
      },
    };
  },
  *stream(body, reply) {
    // What remains in `head`, the id, time and model, is the same in each chunk, which is how they
    // are known to belong together.
    const { choices, usage, ...head } = this.whole(body, reply);
    const { message, finish_reason } = choices[0];
    // `more` comes last, so that the closing chunk can replace the null of finish_reason.
    const chunk = (delta, more = {}) =>
      `data: ${JSON.stringify({ ...head, object: 'chat.completion.chunk', choices: [{ index: 0, delta, finish_reason: null, ...more }] })}\n\n`;
    yield chunk({ role: 'assistant', content: message.content ?? '' });
    for (const [index, call] of (message.tool_calls ?? []).entries())
      yield chunk({ tool_calls: [{ index, ...call }] });
    yield chunk({}, { finish_reason });
    // The usage has a chunk of its own, without choices, after the one that finishes the reply.
    yield `data: ${JSON.stringify({ ...head, object: 'chat.completion.chunk', choices: [], usage })}\n\n`;
    yield 'data: [DONE]\n\n';
  },
};
