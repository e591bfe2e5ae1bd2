import type { StoredRecord } from '@/src/components/records/record-tab';

/** What the cloud keeps of a shop. Amounts are whole hundredths, currencies lower-case codes. */
export interface Product extends StoredRecord {
  name: string;
  status: string | null;
  price_amount: number | null;
  price_currency: string | null;
  image_url: string | null;
  quantity_on_hand: number | null;
}

export interface ProductVariant extends StoredRecord {
  name: string;
  option_values: Record<string, string> | null;
}

export interface Customer extends StoredRecord {
  first_name?: string | null;
  last_name?: string | null;
  email?: string | null;
  company_name?: string | null;
}

export interface LineItem {
  name: string;
  product_id?: string | null;
  sku?: string | null;
  unit_price: number;
  quantity: number;
  discount_amount?: number | null;
  tax_amount?: number | null;
  sort_order: number;
}

/** Test orders are placed while a shop is set up, and count in no figures. */
export type OrderMode = 'live' | 'test';

export interface Order extends StoredRecord {
  mode?: OrderMode;
  order_number: string | null;
  status: string | null;
  payment_status: string | null;
  currency: string | null;
  customer_id: string | null;
  subtotal: number | null;
  total_amount: number | null;
  line_items?: LineItem[];
}

export interface Deal extends StoredRecord {
  title: string;
  stage_id: string | null;
  customer_id: string | null;
  amount: number | null;
  currency: string | null;
  status: string | null;
}

export interface Pipeline {
  id: string;
  is_default: boolean;
}

export interface PipelineStage {
  id: string;
  name: string;
  position: number;
}

/** The code of an amount's currency as `formatMoney` takes it. */
export const currencyOf = (currency: unknown) =>
  (typeof currency === 'string' && currency ? currency : 'usd').toUpperCase();

export function customerName({ first_name, last_name, company_name, email }: Customer): string {
  const name = [first_name, last_name].filter(Boolean).join(' ').trim();
  return name || company_name || email || 'Unnamed customer';
}
