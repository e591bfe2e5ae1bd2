/*
 * Writes a product and its variants to the daemon as a chain of separate requests, with no
 * transaction around them. The product goes first because the variant paths need its id; then
 * removed variants are deleted, and then the remaining ones are created or patched in order. Each
 * step compares what the form says with the `stored` body of the last successful write and sends
 * the difference. The first failure ends the chain, and the returned draft carries the ids and
 * stored bodies reached so far, so callers must keep that draft for the next attempt.
 */
import { withChanges } from '@/common/daemon/json-changes.pure';
import { to } from '@/common/daemon/routes';
import { ProductVariant } from '@/common/records/commerce';
import { id, listOf, record } from '@/common/records/schema';
import { changesTo } from '@/src/components/common/use-changes';
import type { BusinessRecord } from '@/src/components/records/record-body.pure';
import type { WriteReply } from '@/src/components/records/use-write';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import {
  type ProductForm,
  type ProductParts,
  productBody,
  type VariantForm,
  variantBody,
} from './product-form.pure';

/**
 * `ProductParts` brings what is known to be stored (`id`, `stored`, `variants`, `removed`); `form`
 * is what the user has typed and wants stored.
 */
export interface ProductDraft extends ProductParts {
  form: ProductForm;
}

/** What came of a write, and the id of what it was about. */
type Saved = WriteReply & { id?: string };

/**
 * A create needs nothing but the new id from its reply; the stored state is taken from the body
 * that was sent.
 */
const Added = record({ id: id() });

const isEmpty = (changes: object) => Object.keys(changes).length === 0;

/**
 * Saves a product, then its variants one by one. When one of them fails, the draft that comes back knows what is stored
 * by then: saving it again does nothing twice.
 */
export async function saveProduct(
  projectId: string,
  draft: ProductDraft,
): Promise<{ reply: WriteReply; draft: ProductDraft }> {
  const { form } = draft;
  const stored = productBody(form);
  const saved = await storeProduct(projectId, draft, stored);
  const { id: productId } = saved;
  // Without an id no variant path can be built, so the draft goes back as it came and the next
  // save starts with the product again.
  if (!saved.ok || !productId) return { reply: saved, draft };

  // Progress is kept in this variable and in a copied array, so the caller's draft isn't changed
  // while the requests run.
  let { removed } = draft;
  const variants = [...draft.variants];
  // Reads `removed` and `variants` at the moment of the call, so the draft it returns holds each
  // step finished by then. The rest of the reply, such as its status, is passed on with the new
  // message.
  const stopped = (reply: WriteReply, what: string) => {
    const message = `The product is saved, but ${what}: ${reply.error?.message || 'the request failed.'}`;
    const error = { ...reply.error, message };
    return { reply: { ...reply, error }, draft: { id: productId, stored, form, variants, removed } };
  };
  // The loop walks the array it began with; the `filter` below makes a new one each time, so no id
  // is skipped.
  for (const recordId of removed) {
    const path = to('/projects/:projectId/products/:productId/variants/:recordId', {
      projectId,
      productId,
      recordId,
    });
    const reply = await askDaemon({ path, method: 'DELETE' });
    // A 404 means the variant is already gone, which is what was wanted. Treating it as a failure
    // would block each later save on the same id.
    if (!reply.ok && reply.status !== 404) return stopped(reply, 'a variant couldn’t be removed');
    removed = removed.filter((other) => other !== recordId);
  }
  for (const [at, row] of variants.entries()) {
    // A new one is counted as its product is.
    const variant = row.id ? row : { ...row, track_inventory: form.track_inventory };
    const body = variantBody(variant, form.currency);
    const reply = await storeVariant({ projectId, productId }, variant, body);
    if (!reply.ok) return stopped(reply, `not its variant “${variant.name.trim()}”`);
    // The body just sent becomes the new basis for comparison. If the third of three variants
    // fails, the next save finds no changes in the first two and goes straight to the third.
    variants[at] = { ...variant, stored: body, id: reply.id };
  }
  return { reply: saved, draft: { id: productId, stored, form, variants, removed } };
}

/** Only what was changed is sent: meanwhile somebody may have sold one. */
async function storeProduct(projectId: string, known: ProductParts, product: BusinessRecord): Promise<Saved> {
  const { id: recordId } = known;
  const body = changesTo(known.stored ?? {}, product);
  if (!recordId) {
    const path = to('/projects/:projectId/products', { projectId });
    const reply = await askDaemon({ path, method: 'POST', body, reads: Added });
    return { ...reply, id: reply.data?.id };
  }
  // Nothing changed, so no request is made; the id still has to be returned, or `saveProduct`
  // would stop before the variants.
  if (isEmpty(body)) return { ok: true, id: recordId };
  const path = to('/projects/:projectId/products/:recordId', { projectId, recordId });
  return { ...(await askDaemon({ path, method: 'PATCH', body })), id: recordId };
}

async function storeVariant(
  product: { projectId: string; productId: string },
  { id: recordId, stored }: VariantForm,
  variant: BusinessRecord,
): Promise<Saved> {
  const all = to('/projects/:projectId/products/:productId/variants', product);
  const body = changesTo(stored ?? {}, variant);
  if (!recordId) {
    const reply = await askDaemon({ path: all, method: 'POST', body, reads: Added });
    return { ...reply, id: reply.data?.id };
  }
  if (isEmpty(body)) return { ok: true, id: recordId };
  if (stored && body.option_values) {
    // Options are stored as one: what others changed of them since stays.
    const now = await askDaemon({ path: all, reads: listOf(ProductVariant) });
    // If the present options can't be read there is nothing to merge into, so the failure is
    // returned before anything is written.
    if (!now.ok) return now;
    // A variant that isn't in the list falls back to the options this draft last knew.
    const row = now.data.find((each) => each.id === recordId) ?? stored;
    body.option_values = withChanges(row.option_values, stored.option_values, variant.option_values);
  }
  const path = to('/projects/:projectId/products/:productId/variants/:recordId', { ...product, recordId });
  return { ...(await askDaemon({ path, method: 'PATCH', body })), id: recordId };
}
