import { pageActions } from './page-actions';
import type * as server from './server/genui';

export const { submitGenUIAction, completeWaitpoint } = pageActions<typeof server>('genui');
