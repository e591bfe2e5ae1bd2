'use client';

import { Plus, Trash2 } from 'lucide-react';
import { useEffect, useLayoutEffect, useState } from 'react';
import { to } from '@/common/daemon/routes';
import type { BusinessConfig } from '@/common/records/business';
import { type Product, ProductVariant } from '@/common/records/commerce';
import { listOf } from '@/common/records/schema';
import { ImageUploadField } from '@/src/components/business/image-upload-field';
import { useDialogChanges } from '@/src/components/common/use-changes';
import { Button, ErrorNote, IconButton, Input, Spinner } from '@/src/components/kit';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import { amountText } from '@/src/components/records/money.pure';
import type { FieldSpec } from '@/src/components/records/record-body.pure';
import { RecordFields } from '@/src/components/records/record-fields';
import { useWrite } from '@/src/components/records/use-write';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import {
  type ProductForm,
  type ProductParts,
  productBody,
  productForm,
  productProblem,
  type VariantForm,
  variantForm,
} from './product-form.pure';
import { type ProductDraft, saveProduct } from './save-product';
import { ToggleRow } from './toggle-row';

/**
 * The value stays as it is stored and only the label gets a capital: “draft” is shown as “Draft”.
 */
const choices = (...values: string[]) =>
  values.map((value) => ({ value, label: value.slice(0, 1).toUpperCase() + value.slice(1) }));

/**
 * The keys have to be names of text fields in ProductForm. The form is cast when it is handed to
 * RecordFields, so the type checker won't notice a key that doesn't fit.
 */
const FIELDS: FieldSpec[] = [
  { key: 'name', required: true, wide: true, placeholder: 'Ceramic cup' },
  { key: 'description', type: 'textarea', placeholder: 'What makes it worth having?' },
  { key: 'price', placeholder: amountText(1250) },
  { key: 'currency', type: 'currency', placeholder: 'usd' },
  { key: 'status', type: 'select', required: true, options: choices('draft', 'active', 'archived') },
  {
    key: 'product_type',
    label: 'Type',
    type: 'select',
    options: choices('physical', 'digital', 'service', 'subscription'),
  },
  { key: 'category', placeholder: 'Kitchen' },
  { key: 'sku', label: 'SKU' },
];

/** What a new product most likely is, by how the business was set up. */
function initialProduct(config: BusinessConfig | null): Partial<ProductForm> {
  // Without a config everything here is undefined, which leads to a physical product in usd
  // without stock tracking.
  const { has_physical_products, has_digital_products, has_services, has_inventory, currency } = config ?? {};
  // Physical goods win over digital ones, and these over services. A business with digital
  // products and services starts with “digital”; if it has physical products too, with “physical”.
  const sells = has_digital_products ? 'digital' : has_services ? 'service' : 'physical';
  return {
    currency: currency || 'usd',
    product_type: has_physical_products ? 'physical' : sells,
    track_inventory: has_inventory === true,
  };
}

/**
 * Holds the whole draft, variants included, and saves it in one go. The variants' rows are edited
 * in Variants but belong to this draft, so save checks and sends them together with the product's
 * own fields.
 */
export function ProductEditor({
  projectId,
  product,
  config,
  onClose,
  onSaved,
}: {
  projectId: string;
  product: Product | null;
  config: BusinessConfig | null;
  onClose: () => void;
  onSaved: () => void;
}) {
  // How many uploads are under way. The picture field reports differences, which are added to the
  // latest count so that several reports in a row aren't lost. Above zero, the dialog is marked
  // incomplete.
  const [uploads, setUploads] = useState(0);
  const { busy, problem, write, refuse } = useWrite();
  // The starting point of the draft. The variants of an existing product are missing from it until
  // Variants has read them.
  const record: ProductDraft = {
    form: productForm(product, initialProduct(config)),
    id: product?.id ?? null,
    variants: [],
    removed: [],
  };
  // A new product's draft goes by a key for each project, so one that was left can turn up at the
  // next opening. An existing product has no key.
  const {
    shown: draft,
    change: edit,
    clear,
  } = useDialogChanges(product ? null : `new product ${projectId}`, record);
  // One that was left stored, but without all its variants, is no new product: the next would take its place.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each opening
  useLayoutEffect(() => {
    // An id in what was left means that the product is stored, so a blank record replaces it. A
    // draft without an id stays as it was typed. A layout effect runs before the browser paints,
    // so the old entries don't flash up.
    if (!product) edit((left) => (left.id ? record : left));
  }, []);
  const { form } = draft;
  // Builds on the latest draft and not on the one rendered, so changes in quick succession don't
  // undo each other.
  const change = (fields: Partial<ProductForm>) =>
    edit((known) => ({ ...known, form: { ...known.form, ...fields } }));

  const save = async () => {
    // Everything is checked before the first request, so an unreadable number in a variant can't
    // leave the product half saved.
    const missing = productProblem(form, draft.variants);
    if (missing) return refuse(missing);
    const done = await write(async () => {
      // What is stored is given in the form it would be sent in. For an existing product it goes
      // through the same conversion as the edited form. A new one starts without it and may have
      // it from an earlier attempt.
      const stored = product ? productBody(productForm(product, {})) : draft.stored;
      const result = await saveProduct(projectId, { ...draft, stored });
      // The returned draft is taken over even if the reply is a failure, so the next attempt knows
      // what the last one stored. The form is kept from the current draft, since someone may have
      // typed while the request ran.
      edit((known) => ({ ...result.draft, form: known.form }));
      return result.reply;
    }, 'Couldn’t save the product.');
    // What is stored by now shows in the list, also when the rest still has to follow.
    onSaved();
    // After a failure the dialog stays open with its draft for another attempt. Only a complete
    // save forgets the draft and closes.
    if (!done) return;
    clear?.();
    onClose();
  };
  // Variants passes a function from the known parts to new ones, and its result is laid over the
  // draft, which leaves the form untouched. Cancelling calls clear, so the draft is dropped then.
  return (
    <EditorDialog
      title={product ? `Edit ${product.name}` : 'New product'}
      about={product?.id}
      width="wide"
      busy={busy}
      incomplete={uploads > 0}
      problem={problem}
      submitLabel={product ? 'Save changes' : 'Add product'}
      onSubmit={save}
      onClose={onClose}
      onCancel={clear}
    >
      <div className="grid gap-6 md:grid-cols-[1fr_18rem]">
        <RecordFields
          fields={FIELDS}
          values={form as unknown as Record<string, string>}
          onChange={(key, value) => change({ [key]: value })}
        />
        <div className="space-y-3">
          <ImageUploadField
            projectId={projectId}
            label="Picture"
            folder="products"
            hint="PNG, JPG, GIF, WebP"
            value={form.image_url}
            onChange={(image_url) => change({ image_url })}
            onUploads={(more) => setUploads((count) => count + more)}
          />
          <ToggleRow
            label="Featured"
            hint="Shown first in the shop"
            on={form.is_featured}
            onChange={(is_featured) => change({ is_featured })}
          />
          <ToggleRow
            label="Track stock"
            on={form.track_inventory}
            onChange={(track_inventory) => change({ track_inventory })}
          />
          <RecordFields
            className="sm:grid-cols-1"
            fields={[{ key: 'quantity', label: 'In stock', type: 'number', placeholder: '0' }]}
            values={{ quantity: form.quantity }}
            onChange={(_, quantity) => change({ quantity })}
          />
        </div>
      </div>
      <Variants
        projectId={projectId}
        productId={product?.id}
        price={form.price}
        variants={draft.variants}
        onChange={(next) => edit((known) => ({ ...known, ...next(known) }))}
      />
    </EditorDialog>
  );
}

/**
 * Shared by the heading and the rows so that they line up. The first five widths are for the
 * labelled fields and the last for the remove button; a new field needs a width and a label at the
 * same position.
 */
const COLUMNS = 'grid grid-cols-[1.2fr_1.6fr_6rem_7rem_5rem_1.5rem] items-center gap-2';

/** The forms a product comes in, such as sizes. Those that are stored are read as the editor opens. */
function Variants({
  projectId,
  productId,
  price,
  variants,
  onChange,
}: {
  projectId: string;
  productId: string | undefined;
  /** Of the product: what a variant without one costs. */
  price: string;
  variants: readonly VariantForm[];
  /**
   * Takes a function instead of finished parts, because the stored variants may arrive after rows
   * were added. Each change then applies to what is there at that moment.
   */
  onChange: (change: (known: ProductParts) => ProductParts) => void;
}) {
  const call = useQuarnAction();
  /** Whoever has asked for a row writes in it next. */
  const [added, setAdded] = useState('');
  // Raising this number runs the reading effect again, which is how a retry works.
  const [attempt, setAttempt] = useState(0);
  // Null while reading, an empty object once done, and with an error if it failed. A new product
  // has nothing to read and starts as done, so no spinner appears.
  const [read, setRead] = useState<{ error?: string } | null>(productId ? null : {});

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each opening, and again when asked to
  useEffect(() => {
    if (!productId) return;
    // Belongs to this one run of the effect. The cleanup sets it, and a reply that comes later is
    // dropped. Otherwise two overlapping runs would both add the stored variants, and each would
    // be listed twice.
    let gone = false;
    // Takes away an earlier error and brings the spinner back during a retry.
    setRead(null);
    const path = to('/projects/:projectId/products/:productId/variants', { projectId, productId });
    void call({ reads: listOf(ProductVariant), path }).then((reply) => {
      if (gone) return;
      setRead(reply.ok ? {} : { error: reply.error.message });
      // They come newest first, and are added at the end.
      const stored = (reply.data ?? []).map(variantForm).reverse();
      // Stored variants go before the rows that were added while reading, which are kept. A failed
      // reading changes no rows.
      if (reply.ok) onChange((known) => ({ ...known, variants: [...stored, ...known.variants] }));
    });
    return () => {
      gone = true;
    };
  }, [attempt]);

  const add = () => {
    // A row left blank prevents saving, because productProblem asks for a name and at least one
    // option in each.
    const empty = { name: '', options: '', price: '', sku: '', quantity: '', track_inventory: false };
    // The row has no id before it is stored, so a random key identifies it for React, for edits
    // and for removal.
    const row: VariantForm = { ...empty, key: crypto.randomUUID() };
    setAdded(row.key);
    onChange((known) => ({ ...known, variants: [...known.variants, row] }));
  };
  // A stored variant leaves its id in removed, so that saving can still know of it. A row that was
  // never stored has no id and simply disappears.
  const remove = ({ key, id }: VariantForm) =>
    onChange((known) => ({
      ...known,
      variants: known.variants.filter((row) => row.key !== key),
      removed: id ? [...known.removed, id] : known.removed,
    }));
  // Only the row with this key is copied with its changes; the others stay the same objects.
  const edit = (key: string, changes: Partial<VariantForm>) =>
    onChange((known) => ({
      ...known,
      variants: known.variants.map((row) => (row.key === key ? { ...row, ...changes } : row)),
    }));

  // Fit for the text fields only, since it writes what was typed as a string: track_inventory
  // would stop being a boolean. The focus is taken when the name field of a new row mounts, not at
  // each later edit.
  const cell = (row: VariantForm, field: keyof VariantForm, label: string, placeholder?: string) => (
    <Input
      autoFocus={field === 'name' && row.key === added}
      aria-label={label}
      placeholder={placeholder}
      value={String(row[field] ?? '')}
      onChange={({ target }) => edit(row.key, { [field]: target.value })}
    />
  );
  // The price placeholder shows the product's price, or a sample amount if there is none. It is
  // only a hint, and the variant's own price stays empty. A row without a name gets the button
  // label “Remove variant”, trimmed of its trailing space.
  return (
    <section aria-label="Variants" className="mt-6 border-t pt-4">
      <header className="flex items-center gap-2">
        <h3 className="font-medium">Variants</h3>
        <span className="text-faint text-xs">Sizes, colours and other forms it comes in</span>
        <Button size="xs" variant="outline" className="ml-auto" onClick={add}>
          <Plus aria-hidden="true" />
          Add variant
        </Button>
      </header>
      {read === null ? <Spinner className="mt-3" label="Loading variants…" /> : null}
      {read?.error ? (
        <ErrorNote className="mt-3" reason={read.error} onRetry={() => setAttempt(attempt + 1)} />
      ) : null}
      {variants.length > 0 ? (
        <div className="mt-3 space-y-2">
          <div aria-hidden="true" className={`${COLUMNS} text-faint text-xs`}>
            {['Name', 'Options', 'Price', 'SKU', 'Stock'].map((label) => (
              <span key={label}>{label}</span>
            ))}
          </div>
          {variants.map((row) => (
            <div key={row.key} className={COLUMNS}>
              {cell(row, 'name', 'Variant name', 'Large')}
              {cell(row, 'options', 'Options', 'size=L, colour=Red')}
              {cell(row, 'price', 'Variant price', price || amountText(1250))}
              {cell(row, 'sku', 'Variant SKU')}
              {cell(row, 'quantity', 'Variant stock', '0')}
              <IconButton size="xs" label={`Remove variant ${row.name}`.trim()} onClick={() => remove(row)}>
                <Trash2 aria-hidden="true" />
              </IconButton>
            </div>
          ))}
        </div>
      ) : null}
    </section>
  );
}
