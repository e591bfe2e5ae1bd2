import { catalogueTool, group, numberParameter, optionalParameter, textParameter } from './define';

export const voiceAgentTools = group('voice-agent', [
  catalogueTool('speakToUser', 'voice-agent', 'Make the voice assistant say something to the user.', {
    message: textParameter('What to say'),
  }),
  catalogueTool(
    'askUser',
    'voice-agent',
    'Make the voice assistant ask the user a question and await their verbal response',
    {
      question: textParameter('The question'),
      context: optionalParameter(textParameter('What the assistant should know to ask it well')),
    },
  ),
  catalogueTool(
    'updateVoiceContext',
    'voice-agent.updateContext',
    'Tell the voice assistant something to keep in mind, without saying it aloud.',
    { context: textParameter('What it should know') },
  ),
  catalogueTool(
    'showOnHud',
    'voice-agent',
    'Display structured content on the floating Voice HUD overlay at the top of the screen. Supports task progress (with progress bar), step results, artifacts, simple messages, and clearing the display.',
    {
      content_type: textParameter('One of "task_progress", "step_result", "artifact", "message", "clear"'),
      task_name: optionalParameter(textParameter('For task progress: name of the task')),
      current_step: optionalParameter(numberParameter('For task progress: number of the step under way')),
      total_steps: optionalParameter(numberParameter('For task progress: how many steps there are')),
      step_description: optionalParameter(textParameter('For task progress: what happens in this step')),
      status: optionalParameter(
        textParameter(
          'For task progress and step results: "pending", "in_progress", "completed" or "failed"',
        ),
      ),
      step_name: optionalParameter(textParameter('For step results: name of the step')),
      result_text: optionalParameter(textParameter('For step results: what came of it')),
      screenshot_url: optionalParameter(textParameter('For step results: a picture, as a URL or data URL')),
      artifact_type: optionalParameter(
        textParameter(
          'For artifacts: one of "screenshot", "image", "video", "audio", "html", "csv", "json", "code", "pdf", "file", "text", "link"',
        ),
      ),
      title: optionalParameter(textParameter('For artifacts: its title')),
      text: optionalParameter(textParameter('For messages: the text')),
      content: optionalParameter(
        textParameter('For artifacts: its content; csv, json and code are shown as they are'),
      ),
      image_url: optionalParameter(textParameter('For artifacts: URL of the picture')),
      url: optionalParameter(textParameter('For artifacts: URL of the video, audio, page or PDF')),
      mime_type: optionalParameter(textParameter('For artifacts: its media type')),
      source: optionalParameter(textParameter('For messages: "user", "agent" or "system"')),
    },
  ),
]);

const projectId = textParameter('Id of the project');

export const contextDiscoveryTools = group('context-discovery', [
  catalogueTool(
    'getAvailableContext',
    'context-discovery',
    "Discover available context items on the user's desktop including open browser tabs and running applications. Returns items with short IDs (tab-0, app-1) that can be referenced when creating tasks. Use this to understand what the user has open before performing actions.",
    { category: optionalParameter(textParameter('"tabs", "apps" or "all". Default: all')) },
  ),
  catalogueTool(
    'buildTaskContext',
    'context-discovery',
    "Build an XML system_context block from context item IDs and a task description. Accepts comma-separated IDs from getAvailableContext (e.g. 'tab-0,app-1') and wraps the task in XML context that the Computer Use Agent understands. Use this to create context-aware task payloads.",
    {
      task_description: textParameter('What the task is'),
      context_ids: optionalParameter(textParameter('Comma-separated ids, such as tab-0,app-1')),
    },
  ),
  catalogueTool('searchBrowserTabs', 'context-discovery', 'Find open browser tabs.', {
    query: optionalParameter(textParameter('Part of the title or URL')),
    browser: optionalParameter(textParameter("Part of the browser's name")),
  }),
  catalogueTool('searchRunningApps', 'context-discovery', 'Find running applications.', {
    query: optionalParameter(textParameter('Part of the name or bundle id')),
  }),
  catalogueTool(
    'searchWorkspaceSkills',
    'context-discovery',
    'Find skills that are installed for a project.',
    {
      projectId,
      query: optionalParameter(textParameter('Part of the name or description')),
    },
  ),
  catalogueTool('searchWorkspaceFiles', 'context-discovery', 'Find files in the workspace of a project.', {
    projectId,
    path: optionalParameter(textParameter('A sub-folder to look in')),
    query: optionalParameter(textParameter('Part of the name')),
  }),
  catalogueTool(
    'searchAllMentionableContext',
    'context-discovery',
    'Unified search across all mentionable context types (browser tabs, apps, skills, files). Searches in parallel and returns merged results. Use when the AI workflow builder needs to find any relevant context by keyword.',
    {
      query: optionalParameter(textParameter('Keyword')),
      categories: optionalParameter(
        textParameter('Comma-separated from tabs, apps, skills, files. Default: "tabs,apps"'),
      ),
      projectId: optionalParameter(textParameter('Id of the project; needed for skills and files')),
    },
  ),
]);
