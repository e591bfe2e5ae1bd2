import { customerName } from '@/common/business/customer-name.pure';
import type { Customer, Order } from '@/common/records/commerce';

/** The code of an amount's currency as `formatMoney` takes it. */
export const currencyOf = (currency: unknown) =>
  (typeof currency === 'string' && currency ? currency : 'usd').toUpperCase();

const byName = new Intl.Collator().compare;

/** The name of one who was deleted since, as far as an order or a deal has kept it. */
export const formerCustomer = (kept: Pick<Order, 'customer_name'> | null) =>
  kept?.customer_name || 'Unknown customer';

/**
 * All customers to choose from by their names, and the one that is `chosen` also when it is not, or not yet, among them.
 * Two of one name are told apart by how they are reached.
 */
export function customerChoices(
  customers: readonly Customer[],
  chosen: string | undefined,
  isRead: boolean,
  former = formerCustomer(null),
) {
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
    choices.push({ value: chosen, label: isRead ? former : '…' });
  return choices;
}
