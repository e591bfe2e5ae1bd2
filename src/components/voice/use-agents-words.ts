'use client';

import { useEffect, useEffectEvent } from 'react';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import type { VoiceClient } from './voice-client';

/** Other agents reach the user through the conversation while there is one. */
export function useAgentsWords(currentClient: () => VoiceClient | undefined): void {
  // Lets the effect below subscribe once, with no dependencies, and still ask the latest
  // `currentClient` at each event. If there is no client at that moment, the message goes nowhere.
  const client = useEffectEvent(currentClient);
  useEffect(() => {
    const api = desktopApi();
    if (!api) return;
    const stops = [
      api.onVoiceAgentSpeak(({ message }) => client()?.prompt(`Tell the user this for an agent: ${message}`)),
      api.onVoiceAgentAsk(({ question, context }) => {
        // The background goes first, so the agent has it when it is told to ask.
        if (context) client()?.inform(context);
        client()?.prompt(`Ask the user this for an agent, and wait for the answer: ${question}`);
      }),
      api.onVoiceAgentContext(({ context }) => client()?.inform(context)),
    ];
    return () => {
      for (const end of stops) end();
    };
  }, []);
}
