'use client';

import { ImageIcon } from 'lucide-react';
import { useState } from 'react';
import { Product } from '@/common/records/commerce';
import { useBusinessConfig } from '@/src/components/business/use-business-config';
import { Picture } from '@/src/components/common/picture';
import { formatMoney } from '@/src/components/records/money.pure';
import { type BusinessRecordKind, RecordTab } from '@/src/components/records/record-tab';
import { statusColumn } from '@/src/components/records/status-badge';
import { currencyOf } from './commerce-records';
import { ProductEditor } from './product-editor';

/**
 * The Stock column separates "none left" from "not counted". With `track_inventory` on, a quantity
 * of 0 is shown as 0; with it off, 0 becomes null and then a dash, while an untracked 3 still
 * shows 3. A null quantity is a dash either way. The `??` must stay as it is: `||` there would
 * turn a tracked 0 into a dash too.
 */
const PRODUCTS: BusinessRecordKind<Product> = {
  reads: Product,
  path: 'products',
  title: 'Products',
  columns: [
    { key: 'picture', label: '', width: 44, render: ({ image_url }) => <Thumbnail src={image_url} /> },
    { key: 'name', render: ({ name }) => <span className="font-medium">{name}</span> },
    {
      key: 'price_amount',
      label: 'Price',
      // The amount is formatted in the row's own currency, not in that of the project's config.
      render: ({ price_amount, price_currency }) => formatMoney(price_amount, currencyOf(price_currency)),
    },
    {
      key: 'quantity_on_hand',
      label: 'Stock',
      // Of a service, or of what is made to order, "0" would say that it is sold out.
      render: ({ track_inventory, quantity_on_hand }) =>
        (track_inventory ? quantity_on_hand : quantity_on_hand || null) ?? '—',
    },
    statusColumn(),
  ],
  addLabel: 'Add product',
  // An empty or null name gives "Delete this product?" instead of a pair of empty quotes.
  deleteQuestion: ({ name }) => `Delete ${name ? `"${name}"` : 'this product'}?`,
  emptyText: 'No products yet.',
};

export function ProductsTab({ projectId }: { projectId: string }) {
  // The config may not have arrived when the tab first renders; the list doesn't wait for it.
  const { data } = useBusinessConfig(projectId);
  return (
    <RecordTab
      projectId={projectId}
      kind={PRODUCTS}
      editor={(product, events) => (
        <ProductEditor projectId={projectId} product={product} config={data} {...events} />
      )}
    />
  );
}

function Thumbnail({ src }: { src: string | null }) {
  // Holds the address that failed, not a yes or no. When the row gets another `image_url`, the two
  // differ and the new picture is tried without any reset.
  const [broken, setBroken] = useState<string | null>(null);
  return (
    <span className="grid size-8 place-items-center overflow-hidden rounded-sm border bg-sunken text-faint">
      {src && src !== broken ? (
        <Picture src={src} alt="" onError={() => setBroken(src)} className="size-full object-cover" />
      ) : (
        <ImageIcon aria-hidden="true" className="size-3.5" />
      )}
    </span>
  );
}
