/*
 * Serves the chat apps page at `/chat-apps`, without passing any props.
 */
import { ChatAppsPage } from '@/src/components/chat-apps/chat-apps-page';

export default function Page() {
  return <ChatAppsPage />;
}
