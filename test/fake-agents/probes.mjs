// What the real tools answer when they are only asked about themselves, as recorded from claude 2.1.358,
// codex-cli 0.177.3, opencode 1.19.5 and copilot 1.0.102. Help texts are cut to the lines about running
// without a terminal. A test changes an answer with `agents.answers`.

const CLAUDE_HELP = `Usage: claude [options] [command] [prompt]

Claude Code - starts an interactive session by default, use -p/--print for
non-interactive output

Options:
  --add-dir <directories...>            Additional directories to allow tool
                                        access to
  --allowedTools, --allowed-tools <tools...>
      Comma or space-separated list of tool names to allow (e.g. "Bash(git *)
      Edit")
  --effort <level>                      Effort level for the current session
                                        (low, medium, high, xhigh, max)
  -h, --help                            Display help for command
  --mcp-config <configs...>             Load MCP servers from JSON files or
                                        strings (space-separated)
  --model <model>                       Model for the current session. Use an
                                        alias for the latest model (e.g.
                                        'fable', 'opus', or 'sonnet') or a
                                        model's full name.
  --output-format <format>              Output format (only works with --print):
                                        "text" (default), "json" (single
                                        result), or "stream-json" (realtime
                                        streaming) (choices: "text", "json",
                                        "stream-json")
  --permission-mode <mode>              Permission mode to use for the session
                                        (choices: "acceptEdits", "auto",
                                        "bypassPermissions", "manual",
                                        "dontAsk", "plan")
  -r, --resume [value]                  Resume a conversation by session ID or
  --session-id <uuid>                   Use a specific session ID for the
  --verbose                             Override the verbose setting
  -v, --version                         Output the version number`;

/**
 * Answered on stdout for `codex --help`. Each option's description stands on the line below its
 * flags, so code that reads this help line by line finds the flag and its meaning apart. The
 * version flag is a capital `-V` here, while the other help texts list `-v`. Reasoning effort
 * isn't among the options; effort levels come from the `debug models` answer instead.
 */
const CODEX_HELP = `Codex CLI

Usage: codex [OPTIONS] [PROMPT]
       codex [OPTIONS] <COMMAND> [ARGS]

Options:
  -m, --model <MODEL>
          Model the agent should use
  -s, --sandbox <SANDBOX_MODE>
          Select the sandbox policy to use when executing model-generated shell commands
  -a, --ask-for-approval <APPROVAL_POLICY>
          Configure when the model requires human approval before executing a command
  -h, --help
          Print help (see a summary with '-h')
  -V, --version
          Print version`;

/**
 * The column padding and the `[string]` and `[boolean]` marks belong to the text, so keep them
 * when editing. `--model` asks for the form provider/model, which is also how the `models` answer
 * in `PROBES` lists them, one a line, as in `opencode/big-pickle`; a model added there needs its
 * provider in front.
 */
const OPENCODE_HELP = `Commands:
  opencode run [message..]     run opencode with a message
  opencode models [provider]   list all available models

Options:
  -h, --help          show help                                                            [boolean]
  -v, --version       show version number                                                  [boolean]
      --print-logs    print logs to stderr                                                 [boolean]
  -m, --model         model to use in the format of provider/model                          [string]
  -s, --session       session id to continue                                                [string]
      --agent         agent to use                                                          [string]
      --auto          auto-approve permissions that are not explicitly denied (dangerous!)`;

/**
 * Each option fits on one line here, flags first and then the description. The choices are written
 * in running text, as in `plan | ask`, not in brackets. The commands `about` and `models` are
 * answered in `PROBES` but don't appear here, so this text alone doesn't show which probes the
 * tool takes.
 */
const CURSOR_HELP = `Usage: cursor-agent [options] [command] [prompt...]

Options:
  -v, --version                Output the version number
  -p, --print                  Print responses to console (for scripts or non-interactive use).
  --output-format <format>     Output format (only works with --print): text | json | stream-json
  --mode <mode>                Start in the given execution mode: plan | ask
  --resume [chatId]            Select a session to resume
  --model <model>              Model to use
  -f, --force                  Force allow commands unless explicitly denied
  --trust                      Trust the current workspace without prompting
  -h, --help                   Display help for command`;

/**
 * Descriptions are wrapped, even inside a list of choices: the values of `--mode` break after
 * `interactive,` and go on with `plan, autopilot` on the next line. Code that looks for a choice
 * has to read past the line end. `--session-id` both resumes a session and names a new one, where
 * the claude help has `--resume` and `--session-id` for the two.
 */
const COPILOT_HELP = `Usage: copilot [OPTIONS] [COMMAND]

GitHub Copilot CLI - An AI-powered coding assistant.

Options:
  -v, --version
          show version information
  -p, --prompt <text>
          Execute a prompt in non-interactive mode (exits after
          completion)
      --mode <mode>
          Set the initial agent mode [possible values: interactive,
          plan, autopilot]
      --model <model>
          Set the AI model to use (use 'auto' to let Copilot pick
          automatically)
      --session-id <id>
          Resume an existing session or task by ID, or set the UUID
          for a new session
      --allow-all-tools
          Allow all tools to run automatically without confirmation;
          required for non-interactive mode.
      --output-format <format>
          Output format: 'text' (default) or 'json' (JSONL, one JSON
          object per line) [possible values: text, json]`;

/**
 * Printed as JSON on a single line by the `debug models` probe. There is one model, with a `slug`
 * beside a separate `display_name` for people. Its default level `low` is also one of its two
 * supported levels, next to `high`; keep the default among the supported ones when changing
 * either, or the answer contradicts itself.
 */
const CODEX_MODELS = {
  models: [
    {
      slug: 'gpt-6.3-astra',
      display_name: 'GPT-6.3-Astra',
      description: 'Our most capable and intuitive model.',
      default_reasoning_level: 'low',
      supported_reasoning_levels: [
        { effort: 'low', description: 'Fast responses with lighter reasoning' },
        { effort: 'high', description: 'Greater reasoning depth for complex problems' },
      ],
      visibility: 'list',
      supported_in_api: true,
      priority: 1,
    },
  ],
};

/**
 * Keyed by tool, then by the beginning of the command line without the tool's name. Versions come
 * in different shapes: the number stands alone for opencode, behind `codex-cli` for codex, and
 * before a full stop and a second line for copilot, so a reader has to pick `1.0.102` out of
 * `1.0.102.`. Cursor's version stands in both `--version` and `about`, codex's also in
 * `userAgent`; change them together. The login JSON is indented over several lines and must be
 * parsed whole. `app-server` answers by method, with a result for `initialize` and an error for
 * the rate limits.
 */
export const PROBES = {
  claude: {
    '--version': { stdout: '2.1.358 (Claude Code)' },
    '--help': { stdout: CLAUDE_HELP },
    // Signed out it says `false` and ends with 1.
    'auth status --json': {
      stdout: JSON.stringify({ loggedIn: true, authMethod: 'claude.ai', apiProvider: 'firstParty' }, null, 2),
    },
  },
  codex: {
    '--version': { stdout: 'codex-cli 0.177.3' },
    '--help': { stdout: CODEX_HELP },
    'debug models': { stdout: JSON.stringify(CODEX_MODELS) },
    'app-server': {
      rpc: {
        initialize: { result: { userAgent: 'brimlet/0.177.3', platformFamily: 'unix', platformOs: 'linux' } },
        'account/rateLimits/read': {
          error: { code: -32600, message: 'codex account authentication required to read rate limits' },
        },
      },
    },
  },
  // Prints its help on standard error.
  opencode: {
    '--version': { stdout: '1.19.5' },
    '--help': { stderr: OPENCODE_HELP },
    models: { stdout: 'opencode/big-pickle\nopencode/glm-5.3-flash-free' },
  },
  'cursor-agent': {
    '--version': { stdout: '2026.11.20-3f1c9ab' },
    '--help': { stdout: CURSOR_HELP },
    'about --format json': { stdout: JSON.stringify({ cliVersion: '2026.11.20-3f1c9ab' }) },
    models: { stdout: 'Available models\n\nauto - Auto\nsonnet-4-thinking - Claude 4 Sonnet Thinking' },
  },
  copilot: {
    '--version': { stdout: "GitHub Copilot CLI 1.0.102.\nRun 'copilot update' to check for updates." },
    '--help': { stdout: COPILOT_HELP },
  },
  npm: { '--version': { stdout: '11.19.1' } },
  npx: { '--version': { stdout: '11.19.1' } },
};
