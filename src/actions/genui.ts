/*
 * Gives pages two actions on the genui family; each tells readers of ai-tasks once the server has
 * answered.
 */
import { pageActions } from './page-actions';

const { changes } = pageActions('genui');

export const submitGenUIAction = changes('submitGenUIAction', ['ai-tasks']);
export const completeWaitpoint = changes('completeWaitpoint', ['ai-tasks']);
