import { Webhook } from 'lucide-react';
import type { ChatAppDefinition } from '@/src/components/connections/chat-app-catalogue';

/** A chat app's logo on a tile of its colour. */
export function ChatAppMark({ app, size = 36 }: { app: ChatAppDefinition | undefined; size?: number }) {
  return (
    <span
      aria-hidden="true"
      className="grid shrink-0 place-items-center rounded-lg bg-muted text-faint"
      style={{ width: size, height: size, backgroundColor: app && `${app.color}20` }}
    >
      {app ? (
        // biome-ignore lint/performance/noImgElement: small files of this page server
        <img src={app.icon} alt="" width={size / 2} height={size / 2} />
      ) : (
        <Webhook size={size / 2} />
      )}
    </span>
  );
}
