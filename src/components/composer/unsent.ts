import type { RefObject } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import type { ComposerHandle } from './composer-field';

/** For what is sent by a press elsewhere: when that fails, its words wait in the field, behind what stands there. */
export const keepUnsent =
  (composer: RefObject<ComposerHandle | null>, text: string) => (failure: unknown) => {
    toast.error('That couldn’t be sent. Its words wait in the message field.', {
      description: messageOf(failure),
    });
    composer.current?.insert(text);
  };

/** For what is picked in a talk as one's next message: the files that wait in the field go with it. */
export const withWaitingFiles =
  (composer: RefObject<ComposerHandle | null>, say: (text: string) => unknown) => (text: string) =>
    (composer.current?.sendWithFiles ?? say)(text);
