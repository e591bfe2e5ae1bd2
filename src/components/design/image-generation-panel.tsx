'use client';

import { Check, Copy, Sparkles, Star } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { type GeneratedImage, GeneratedImages } from '@/common/records/generated-images';
import { type ImageBrand, promptWithBrand } from '@/src/components/common/image-generation.pure';
import { useWindowState } from '@/src/components/common/use-entered';
import { Button, Card, Checkbox, Textarea, useTry } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { DesignNotice } from './notice';

/** Makes pictures from a description, in the look of the brand. */
export function ImageGenerationPanel({ projectId, brand }: { projectId: string; brand: ImageBrand | null }) {
  // The window state keys below carry the project id, so the prompt, note and pictures of one
  // project don't show up in another.
  const call = useQuarnAction();
  const matchId = useId();
  // Drawing takes its time, and nobody has to stay for it.
  const [prompt, setPrompt] = useWindowState(`images prompt ${projectId}`, '');
  const [matching, setMatching] = useState(true);
  const [note, setNote] = useWindowState<string | null>(`images note ${projectId}`, null);
  const [images, setImages] = useWindowState<readonly GeneratedImage[]>(`images ${projectId}`, []);
  const [generating, setGenerating] = useWindowState(`images under way ${projectId}`, false);
  // Holds the address and not just a yes, so only the button of that one picture says "Copied".
  const [copied, setCopied] = useState<string | null>(null);
  // The cleanup stops the running timer when another address is copied or the panel goes away.
  // Without it, the timer of the first copy would clear the mark of the second too early.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(null), 1500);
    return () => clearTimeout(timer);
  }, [copied]);

  // Both the preview under the buttons and the request use this one value, so what is shown is
  // what is sent.
  const sent = matching ? promptWithBrand(prompt, brand) : prompt;
  // `reference` is the address of an earlier picture, given by "Variation" alone. The "Generate"
  // button wraps its call in a function, as the click event would otherwise arrive here as the
  // reference.
  const [, generate, error] = useTry('New image', async (reference?: string) => {
    // The keyboard shortcut and "Variation" don't look at the prompt themselves, so a blank one is
    // stopped here, before any state changes.
    if (!prompt.trim()) return;
    setNote(null);
    setGenerating(true);
    // Without a reference the spread adds nothing, and the body has no `referenceImageUrls` at
    // all.
    const answer = await call({
      reads: GeneratedImages,
      path: to('/projects/:projectId/images/generate', { projectId }),
      method: 'POST',
      body: { prompt: sent, ...(reference && { referenceImageUrls: [reference] }) },
    });
    // Comes before the answer is looked at, so that a refused request frees the buttons as well.
    setGenerating(false);
    if (!answer.ok) return answer.error.message || "Couldn't generate that image.";
    const { images: made, texts } = answer.data;
    // New pictures go in front. The updater form adds them to the list as it stands when the
    // answer arrives, not as it was when the request began.
    setImages((before) => [...made, ...before]);
    // Words of the model are shown even when pictures came with them: ["a", "b"] becomes "a b". No
    // words and no pictures give the fixed sentence; pictures without words give null, and no
    // notice appears.
    setNote(
      texts.join(' ') || (made.length === 0 ? 'The model returned no image and gave no reason.' : null),
    );
  });
  // The second handler runs when the browser refuses to write to the clipboard; `copied` stays as
  // it was then.
  const copy = (address: string) =>
    navigator.clipboard.writeText(address).then(
      () => setCopied(address),
      () => toast.error('The address couldn’t be copied.'),
    );

  return (
    <div className="flex flex-col gap-5">
      <Card className="flex flex-col gap-3 p-4">
        <Textarea
          rows={3}
          aria-label="What the picture shows"
          className="min-h-20 text-base"
          placeholder="A hero image for a frozen-food shop — fresh produce on a clean counter, warm daylight"
          value={prompt}
          onChange={({ target }) => setPrompt(target.value)}
          onKeyDown={({ key, metaKey, ctrlKey }) => {
            // Enter alone still starts a new line in the text. `generating` is checked here
            // because the loading state of the button has no say over keys pressed in the field.
            if (key === 'Enter' && (metaKey || ctrlKey) && !generating) void generate();
          }}
        />
        <div className="flex items-center gap-4">
          <Button
            size="sm"
            disabled={!prompt.trim()}
            onClick={() => generate()}
            loading={generating}
            icon={<Star aria-hidden="true" />}
          >
            {generating ? 'Generating…' : 'Generate'}
          </Button>
          {brand ? (
            <div className="flex items-center gap-2">
              <Checkbox
                id={matchId}
                checked={matching}
                onCheckedChange={(checked) => setMatching(checked === true)}
              />
              <label htmlFor={matchId}>Match my brand</label>
            </div>
          ) : null}
        </div>
        {matching && brand && prompt.trim() ? (
          <p className="font-mono text-2xs text-muted-foreground">{sent}</p>
        ) : null}
        {error ? <DesignNotice kind="error">{error}</DesignNotice> : null}
        {note ? <DesignNotice kind="warn">{note}</DesignNotice> : null}
      </Card>
      {images.length > 0 ? (
        <ul className="grid grid-cols-2 gap-4 xl:grid-cols-3">
          {images.map(({ publicUrl, filename }) => (
            <li key={publicUrl} className="flex flex-col gap-1.5">
              {/* biome-ignore lint/performance/noImgElement: it lies where the cloud keeps it */}
              <img
                src={publicUrl}
                alt={filename}
                className="aspect-square w-full rounded-lg border object-cover"
              />
              <div className="flex gap-1">
                <Button size="xs" variant="ghost" onClick={() => copy(publicUrl)}>
                  {copied === publicUrl ? <Check aria-hidden="true" /> : <Copy aria-hidden="true" />}
                  {copied === publicUrl ? 'Copied' : 'Copy URL'}
                </Button>
                <Button
                  size="xs"
                  variant="ghost"
                  title="Generate a new image using this one as a reference"
                  disabled={generating}
                  onClick={() => generate(publicUrl)}
                >
                  <Sparkles aria-hidden="true" />
                  Variation
                </Button>
              </div>
            </li>
          ))}
        </ul>
      ) : (
        <p className="py-6 text-center text-muted-foreground">
          Images you generate appear here.
          <br />
          This list covers this session only — copy the URL of anything you want to keep.
        </p>
      )}
    </div>
  );
}
