import type { Customer } from '@/common/records/commerce';

/** What a customer is called in lists, in orders and wherever else they stand. */
export function customerName({
  first_name,
  last_name,
  company_name,
  email,
}: Pick<Customer, 'first_name' | 'last_name' | 'company_name' | 'email'>): string {
  const name = [first_name, last_name].filter(Boolean).join(' ').trim();
  return name || company_name || email || 'Unnamed customer';
}
