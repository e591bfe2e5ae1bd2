/*
 * Binds the one contact action by name, through looks.
 */
import { pageActions } from './page-actions';

const { looks } = pageActions('contact');

export const contactSales = looks('contactSales');
