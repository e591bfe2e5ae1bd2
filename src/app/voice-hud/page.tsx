/*
 * Serves the voice HUD at `/voice-hud`, without passing it any props.
 */
import { VoiceHudPage } from '@/src/components/voice/hud-page';

export default function VoiceHudRoute() {
  return <VoiceHudPage />;
}
