import type { Product, ProductVariant } from '@/common/records/commerce';
import { textForm } from '@/src/components/records/cell-format.pure';
import {
  amountProblem,
  amountText,
  currencyProblem,
  toCount,
  toMinorUnits,
} from '@/src/components/records/money.pure';
import type { BusinessRecord } from '@/src/components/records/record-body.pure';
import { currencyOf } from './commerce-records';

/** What both a product and each of its variants are sold by. Numbers are held as they are typed. */
export interface StockForm {
  name: string;
  price: string;
  sku: string;
  track_inventory: boolean;
  quantity: string;
}

export interface ProductForm extends StockForm {
  description: string;
  product_type: string;
  status: string;
  currency: string;
  image_url: string;
  category: string;
  is_featured: boolean;
}

export interface VariantForm extends StockForm {
  /** Tells rows apart that aren't stored yet. */
  key: string;
  id?: string;
  /** Such as "size=M, colour=Red". */
  options: string;
  /** What of it is stored, as it would be sent. */
  stored?: BusinessRecord;
}

const stockForm = (record: BusinessRecord): StockForm => ({
  name: textForm(record.name),
  price: amountText(record.price_amount),
  sku: textForm(record.sku),
  track_inventory: record.track_inventory === true,
  quantity: textForm(record.quantity_on_hand),
});

export const productForm = (product: Product | null, initial: Partial<ProductForm>): ProductForm => ({
  ...stockForm(product ?? {}),
  description: textForm(product?.description),
  product_type: textForm(product?.product_type),
  status: product?.status ?? 'draft',
  currency: textForm(product?.price_currency),
  image_url: textForm(product?.image_url),
  category: textForm(product?.category),
  is_featured: product?.is_featured === true,
  ...(product ? {} : initial),
});

export function variantForm(variant: ProductVariant): VariantForm {
  const options = Object.entries(variant.option_values ?? {})
    .map(([name, value]) => `${name}=${value}`)
    .join(', ');
  const form = { ...stockForm(variant), key: variant.id, id: variant.id, options };
  return { ...form, stored: variantBody(form, '') };
}

/** The pairs of a variant's options; null when something in them is no pair. A value may hold commas itself: "1,5 kg". */
export function parseOptions(text: string): Record<string, string> | null {
  // A pair begins where the next name does.
  const parts = text.split(/[,\n](?=[^,\n=]*=)/).map((part) => part.replace(/^[,\s]+|[,\s]+$/g, ''));
  const pairs = parts.filter(Boolean).map((part) => part.match(/^([^=]*[^=\s])\s*=\s*(.+)$/s)?.slice(1, 3));
  return pairs.length > 0 && pairs.every((pair) => pair !== undefined) ? Object.fromEntries(pairs) : null;
}

/** Why a product can't be saved as it stands. */
export function productProblem(form: ProductForm, variants: readonly VariantForm[]): string | null {
  if (!form.name.trim()) return 'Name is required.';
  for (const { price, quantity } of [form, ...variants]) {
    const currency = currencyOf(form.currency);
    const cents = toMinorUnits(price, currency);
    if (price.trim() && cents === null) return amountProblem(price, currency, 'price');
    if (cents !== null && cents < 0) return 'Price cannot be negative.';
    if (toCount(quantity) === null) return `“${quantity}” is no whole number. Write it like 1000.`;
  }
  if (!variants.every(({ name, options }) => name.trim() && parseOptions(options)))
    return 'Each variant needs a name and at least one option (key=value).';
  return currencyProblem(form.currency);
}

const orNull = (text: string) => text.trim() || null;

const stockBody = ({ name, price, sku, track_inventory, quantity }: StockForm, currency: string) => ({
  name: name.trim(),
  price_amount: toMinorUnits(price, currencyOf(currency)),
  sku: orNull(sku),
  track_inventory,
  quantity_on_hand: toCount(quantity) ?? 0,
});

/** `currency`: of its product. */
export const variantBody = (form: VariantForm, currency: string): BusinessRecord => ({
  ...stockBody(form, currency),
  option_values: parseOptions(form.options),
});

export const productBody = (form: ProductForm): BusinessRecord => ({
  ...stockBody(form, form.currency),
  description: orNull(form.description),
  product_type: form.product_type || null,
  status: form.status,
  price_currency: form.currency.trim().toLowerCase() || 'usd',
  image_url: orNull(form.image_url),
  category: orNull(form.category),
  is_featured: form.is_featured,
});

/** What of a product that is being edited is stored already, and its variants. */
export interface ProductParts {
  id: string | null;
  /** As it would be sent. */
  stored?: BusinessRecord;
  variants: readonly VariantForm[];
  /** Stored variants that were taken away. */
  removed: readonly string[];
}
