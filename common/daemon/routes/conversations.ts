import { changes, shows } from './line';

export const conversationsLines = {
  // conversations
  'GET /conversations': shows('conversations'),
  'POST /conversations': changes('conversations'),
  'GET /conversations/:conversationId': shows('conversations'),
  'PATCH /conversations/:conversationId': changes('conversations'),
  'DELETE /conversations/:conversationId': changes('conversations'),
  'GET /conversations/:conversationId/messages': shows('talk'),
  'POST /conversations/:conversationId/messages': changes('talk'),
  'GET /conversations/:conversationId/steps': shows('talk'),
  'POST /conversations/:conversationId/steps': changes('talk'),
  'GET /conversations/:conversationId/steps/:stepId': shows('talk'),
  'PATCH /conversations/:conversationId/steps/:stepId': changes('talk'),
  'GET /conversations/:conversationId/interactions': shows('talk'),
  'POST /conversations/:conversationId/interactions': changes('talk'),
  'PATCH /conversations/:conversationId/interactions/:interactionId': changes('talk'),
  'GET /conversations/:conversationId/artifacts': shows('results'),
  'POST /conversations/:conversationId/artifacts': changes('results', 'talk'),
  'POST /conversations/:conversationId/activate': changes('conversations'),
  'GET /conversations/:conversationId/agent-commands': shows('conversations'),
  'POST /conversations/:conversationId/agent-commands/run': changes('conversations'),
  'GET /conversations/:conversationId/turn': shows('turns'),
  'POST /conversations/:conversationId/turn': changes('turns'),
  'POST /conversations/:conversationId/turn/stop': changes('turns'),

  // project_channels
  'GET /project-channels': shows('channels'),
  'GET /project-channels/:channelId/turn': shows('turns'),
  'POST /project-channels/:channelId/turn': changes('turns'),
  'POST /project-channels/:channelId/turn/stop': changes('turns'),

  // voice_talks
  'POST /voice-talks': changes('voice'),
  'PATCH /voice-talks/:talkId': changes('voice'),
  'POST /voice-talks/:talkId/messages': changes('voice'),
  'POST /voice-talks/:talkId/tasks': changes('voice'),

  // asks
  'GET /asks': shows('asks'),
  'POST /asks/:askId/respond': changes('asks', 'tasks'),
  'POST /asks/:askId/cancel': changes('asks', 'tasks'),
};
