import type { RefObject } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import type { ComposerHandle } from './composer-field';

/** For what is sent by a press elsewhere: when that fails, its words wait in the field, behind what stands there. */
export const keepUnsent =
  (composer: RefObject<ComposerHandle | null>, text: string) => (failure: unknown) => {
    toast.error(messageOf(failure) || 'That couldn’t be sent. Try again.');
    composer.current?.insert(text);
  };
