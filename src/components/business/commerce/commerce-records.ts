import type { Customer } from '@/common/records/commerce';

/** The code of an amount's currency as `formatMoney` takes it. */
export const currencyOf = (currency: unknown) =>
  (typeof currency === 'string' && currency ? currency : 'usd').toUpperCase();

export function customerName({ first_name, last_name, company_name, email }: Customer): string {
  const name = [first_name, last_name].filter(Boolean).join(' ').trim();
  return name || company_name || email || 'Unnamed customer';
}

const byName = new Intl.Collator().compare;

/** Whoever was deleted has left no name. */
export const UNKNOWN_CUSTOMER = 'Unknown customer';

/**
 * All customers to choose from by their names, and the one that is `chosen` also when it is not, or not yet, among them.
 * Two of one name are told apart by how they are reached.
 */
export function customerChoices(customers: readonly Customer[], chosen: string | undefined, isRead: boolean) {
  const named = customers
    .map((customer) => ({ customer, name: customerName(customer) }))
    .sort((a, b) => byName(a.name, b.name));
  const count = new Map<string, number>();
  for (const { name } of named) count.set(name, (count.get(name) ?? 0) + 1);
  const choices = named.map(({ customer, name }) => {
    const reached = customer.email || customer.phone || customer.company_name;
    const isAlone = count.get(name) === 1 || !reached || reached === name;
    return { value: customer.id, label: isAlone ? name : `${name} (${reached})` };
  });
  if (chosen && !customers.some(({ id }) => id === chosen))
    choices.push({ value: chosen, label: isRead ? UNKNOWN_CUSTOMER : '…' });
  return choices;
}
