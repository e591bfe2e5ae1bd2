'use client';

import { ImageUp, Sparkles } from 'lucide-react';
import { useState } from 'react';
import type { ElementPatch, InspectedNode } from '@/common/design/frame-messages';
import { Button, Form, Mono, Textarea } from '@/src/components/kit';
import { pictureOf } from './style-fields.pure';

/** Where pictures come from. Each answers the picture's address, or what was done; nothing when it failed. */
export interface PictureTools {
  /**
   * While true, the buttons for choosing, generating and asking can't be pressed.
   */
  busy: boolean;
  /**
   * Shown as an alert at the end of the section for as long as it is set.
   */
  error: string | null;
  choose: () => Promise<string | null>;
  generate: (prompt: string) => Promise<string | null>;
  /**
   * Unlike the two above, this answers words for the reader, which are shown as they are and never
   * put into the element.
   */
  requestNew: (ask: string) => Promise<string | null>;
  /** The picture as it can be shown here; pages name theirs from where they lie. */
  addressOf: (picture: string) => string;
}

/** The picture in or behind an element, and others to put there. */
export function PictureSection({
  node,
  tools,
  onPatch,
  onPatchLater,
}: {
  node: InspectedNode;
  tools: PictureTools;
  onPatch: (patch: ElementPatch) => void;
  /** For pictures that take a while. */
  onPatchLater: (making: Promise<ElementPatch | null>) => void;
}) {
  // Whether the field for the prompt is open. Closing it by the Generate button keeps what was
  // written.
  const [writing, setWriting] = useState(false);
  const [prompt, setPrompt] = useState('');
  // What became of the request for another picture. Once there is an answer, it takes the place of
  // the button that asked, for as long as this section stays mounted.
  const [filed, setFiled] = useState<string | null>(null);
  // Holds the address that failed to load rather than a yes or no, so another picture in the same
  // element is tried again.
  const [broken, setBroken] = useState<string | null>(null);
  const picture = pictureOf(node);
  // An img carries its picture in `src`, any other element in its background. Showing, removing
  // and asking for a picture all turn on this.
  const isImage = node.tag === 'img';

  // Turns an address into the patch that shows it. It works with the element as it was in this
  // render, even if the address arrives later.
  const showing = (address: string): ElementPatch => {
    if (isImage) return { attrs: { src: address } };
    // Words would cover it. Without them the element needs a height of its own.
    const covered = node.editableText && node.text !== '';
    // A quote, backslash or line break would break the quoted CSS string, so these are
    // percent-encoded: a"b.png becomes a%22b.png. If there are words, they are emptied in the same
    // patch and the present height is kept as a minimum: 239.6 becomes 240px.
    return {
      styles: {
        'background-image': `url("${address.replace(/["\\\n]/g, encodeURIComponent)}")`,
        'background-size': 'cover',
        'background-position': 'center',
        'background-repeat': 'no-repeat',
        ...(covered && { 'min-height': `${Math.round(node.rect.height)}px` }),
      },
      ...(covered && { text: '' }),
    };
  };
  // Hands the promise on at once instead of waiting for the address, so the change is tied to this
  // element from the start. A missing address stays null, which means no change.
  const put = (making: Promise<string | null>) =>
    onPatchLater(making.then((address) => (address ? showing(address) : null)));
  const generate = async () => {
    // One promise serves twice: `put` makes the patch from it, and the lines below wait for it to
    // tidy up the form. Calling `generate` again would make a second picture.
    const making = tools.generate(prompt.trim());
    put(making);
    // After a failure the field stays open with its prompt, so it can be sent again or reworded.
    if (!(await making)) return;
    setWriting(false);
    setPrompt('');
  };
  // A failed request answers null, which leaves the button in place for another try.
  const request = async () =>
    setFiled(
      await tools.requestNew(isImage ? 'Add another picture next to this one' : 'Add a picture below this'),
    );
  const { busy, error } = tools;
  return (
    <section aria-label="Picture" className="flex flex-col items-start gap-2 border-t px-3 py-2.5">
      <h4 className="font-medium text-xs">Picture</h4>
      {picture ? (
        <div className="flex w-full items-center gap-2">
          {broken === picture ? null : (
            // biome-ignore lint/performance/noImgElement: a picture of the user's page
            <img
              src={tools.addressOf(picture)}
              alt=""
              className="size-9 shrink-0 rounded-sm object-cover"
              onError={() => setBroken(picture)}
            />
          )}
          <Mono className="min-w-0 flex-1 truncate text-2xs text-muted-foreground" title={picture}>
            {picture}
          </Mono>
          <Button
            size="xs"
            variant="ghost"
            onClick={() => onPatch(isImage ? { attrs: { src: '' } } : { styles: { 'background-image': '' } })}
          >
            Remove
          </Button>
        </div>
      ) : null}
      <div className="flex gap-1.5">
        <Button size="xs" variant="outline" disabled={busy} onClick={() => put(tools.choose())}>
          <ImageUp aria-hidden="true" />
          From a file
        </Button>
        <Button
          size="xs"
          variant={writing ? 'secondary' : 'outline'}
          aria-expanded={writing}
          disabled={busy}
          onClick={() => setWriting(!writing)}
        >
          <Sparkles aria-hidden="true" />
          Generate
        </Button>
      </div>
      {writing ? (
        <Form className="contents" onSubmit={generate}>
          <Textarea
            rows={2}
            autoFocus
            aria-label="What the picture shows"
            className="min-h-13 text-xs"
            placeholder="A flat-lay photo of a notebook on a pale desk"
            value={prompt}
            onChange={({ target }) => setPrompt(target.value)}
          />
          <Button size="xs" type="submit" disabled={!prompt.trim()} loading={busy}>
            Make it
          </Button>
        </Form>
      ) : null}
      {filed ? (
        <p className="text-success text-xs">{filed}</p>
      ) : (
        <button
          type="button"
          disabled={busy}
          className="bm-focus rounded-sm text-left text-link text-xs hover:underline disabled:opacity-50"
          onClick={request}
        >
          Need a NEW picture here? Ask the Designer to add one
        </button>
      )}
      {error ? (
        <p role="alert" className="text-danger text-xs">
          {error}
        </p>
      ) : null}
    </section>
  );
}
