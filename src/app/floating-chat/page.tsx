import { FloatingChat } from '@/src/components/floating-chat/floating-chat';

export default function FloatingChatRoute() {
  return <FloatingChat />;
}
