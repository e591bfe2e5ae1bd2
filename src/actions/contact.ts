import { pageActions } from './page-actions';
import type * as server from './server/contact';

export const { contactSales } = pageActions<typeof server>('contact');
