import { cloudRequest } from './core-api';

/** Writes to the people behind the product. Fails when the message wasn't accepted. */
export function contactSales(email: string, message: string): Promise<unknown> {
  return cloudRequest('/contact/sales', { method: 'POST', body: { email, message } });
}
