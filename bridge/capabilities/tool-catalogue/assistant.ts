import { group, number, optional, text, tool } from './define';

export const voiceAgentTools = group('voice-agent', [
  tool('speakToUser', 'voice-agent', 'Make the voice assistant say something to the user.', {
    message: text('What to say'),
  }),
  tool(
    'askUser',
    'voice-agent',
    'Make the voice assistant ask the user a question and await their verbal response',
    {
      question: text('The question'),
      context: optional(text('What the assistant should know to ask it well')),
    },
  ),
  tool(
    'updateVoiceContext',
    'voice-agent.updateContext',
    'Tell the voice assistant something to keep in mind, without saying it aloud.',
    { context: text('What it should know') },
  ),
  tool(
    'showOnHud',
    'voice-agent',
    'Display structured content on the floating Voice HUD overlay at the top of the screen. Supports task progress (with progress bar), step results, artifacts, simple messages, and clearing the display.',
    {
      content_type: text('One of "task_progress", "step_result", "artifact", "message", "clear"'),
      task_name: optional(text('For task progress: name of the task')),
      current_step: optional(number('For task progress: number of the step under way')),
      total_steps: optional(number('For task progress: how many steps there are')),
      step_description: optional(text('For task progress: what happens in this step')),
      status: optional(
        text('For task progress and step results: "pending", "in_progress", "completed" or "failed"'),
      ),
      step_name: optional(text('For step results: name of the step')),
      result_text: optional(text('For step results: what came of it')),
      screenshot_url: optional(text('For step results: a picture, as a URL or data URL')),
      artifact_type: optional(
        text(
          'For artifacts: one of "screenshot", "image", "video", "audio", "html", "csv", "json", "code", "pdf", "file", "text", "link"',
        ),
      ),
      title: optional(text('For artifacts: its title')),
      text: optional(text('For messages: the text')),
      content: optional(text('For artifacts: its content; csv, json and code are shown as they are')),
      image_url: optional(text('For artifacts: URL of the picture')),
      url: optional(text('For artifacts: URL of the video, audio, page or PDF')),
      mime_type: optional(text('For artifacts: its media type')),
      source: optional(text('For messages: "user", "agent" or "system"')),
    },
  ),
]);

const projectId = text('Id of the project');

export const contextDiscoveryTools = group('context-discovery', [
  tool(
    'getAvailableContext',
    'context-discovery',
    "Discover available context items on the user's desktop including open browser tabs and running applications. Returns items with short IDs (tab-0, app-1) that can be referenced when creating tasks. Use this to understand what the user has open before performing actions.",
    { category: optional(text('"tabs", "apps" or "all". Default: all')) },
  ),
  tool(
    'buildTaskContext',
    'context-discovery',
    "Build an XML system_context block from context item IDs and a task description. Accepts comma-separated IDs from getAvailableContext (e.g. 'tab-0,app-1') and wraps the task in XML context that the Computer Use Agent understands. Use this to create context-aware task payloads.",
    {
      task_description: text('What the task is'),
      context_ids: optional(text('Comma-separated ids, such as tab-0,app-1')),
    },
  ),
  tool('searchBrowserTabs', 'context-discovery', 'Find open browser tabs.', {
    query: optional(text('Part of the title or URL')),
    browser: optional(text("Part of the browser's name")),
  }),
  tool('searchRunningApps', 'context-discovery', 'Find running applications.', {
    query: optional(text('Part of the name or bundle id')),
  }),
  tool('searchWorkspaceSkills', 'context-discovery', 'Find skills that are installed for a project.', {
    projectId,
    query: optional(text('Part of the name or description')),
  }),
  tool('searchWorkspaceFiles', 'context-discovery', 'Find files in the workspace of a project.', {
    projectId,
    path: optional(text('A sub-folder to look in')),
    query: optional(text('Part of the name')),
  }),
  tool(
    'searchAllMentionableContext',
    'context-discovery',
    'Unified search across all mentionable context types (browser tabs, apps, skills, files). Searches in parallel and returns merged results. Use when the AI workflow builder needs to find any relevant context by keyword.',
    {
      query: optional(text('Keyword')),
      categories: optional(text('Comma-separated from tabs, apps, skills, files. Default: "tabs,apps"')),
      projectId: optional(text('Id of the project; needed for skills and files')),
    },
  ),
]);
