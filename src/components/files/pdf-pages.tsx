'use client';

import type { PDFDocumentProxy, PDFWorker } from 'pdfjs-dist';
import { useEffect, useRef, useState } from 'react';
import { cn, Skeleton } from '@/src/components/kit';
import { NOT_SHOWN } from './preview-content';
import { Unshown } from './preview-state';

/** A page can claim to be as large as a house. */
const MOST_PIXELS = 8_000_000;
const MOST_PAGES = 300;

/** Reads all documents of this window, since starting it takes longer than reading one. */
let reader: PDFWorker | undefined;
/** Whatever takes longer was made to. */
const OPENING_TIMEOUT_MS = 30_000;

/** Drawn by a library and not by the browser, whose own viewer few windows have. Scripts inside a PDF never run. */
async function openPdf(bytes: Uint8Array<ArrayBuffer>): Promise<PDFDocumentProxy> {
  const { getDocument, GlobalWorkerOptions, PDFWorker } = await import('pdfjs-dist');
  GlobalWorkerOptions.workerSrc ||= new URL('pdfjs-dist/build/pdf.worker.min.mjs', import.meta.url).href;
  reader ??= new PDFWorker();
  const worker = reader;
  const opening = getDocument({ data: bytes.slice(), worker, maxImageSize: 4 * MOST_PIXELS });
  const stuck = setTimeout(() => {
    if (reader === worker) reader = undefined;
    worker.destroy();
    void opening.destroy();
  }, OPENING_TIMEOUT_MS);
  return opening.promise.finally(() => clearTimeout(stuck));
}

/** The pages of a PDF at full width, one below the other, or only the first. */
export function PdfPages({
  bytes,
  title,
  firstOnly = false,
  className,
}: {
  bytes: Uint8Array<ArrayBuffer>;
  title: string;
  firstOnly?: boolean;
  className?: string;
}) {
  const [pdf, setPdf] = useState<PDFDocumentProxy | null>(null);
  const [failed, setFailed] = useState(false);

  useEffect(() => {
    let left = false;
    const opening = openPdf(bytes);
    opening.then(
      (opened) => left || setPdf(opened),
      () => left || setFailed(true),
    );
    return () => {
      left = true;
      setPdf(null);
      setFailed(false);
      opening.then((opened) => opened.loadingTask.destroy()).catch(() => {});
    };
  }, [bytes]);

  if (failed) return <Unshown reason={NOT_SHOWN} />;
  if (!pdf) return <Skeleton className={cn('h-full min-h-40 w-full', className)} />;
  const count = firstOnly ? 1 : Math.min(pdf.numPages, MOST_PAGES);
  return (
    <div className={cn('space-y-3', className)}>
      {Array.from({ length: count }, (_, index) => (
        <PdfPage
          // biome-ignore lint/suspicious/noArrayIndexKey: pages stay where they are
          key={index}
          pdf={pdf}
          number={index + 1}
          label={`${title}, page ${index + 1} of ${pdf.numPages}`}
        />
      ))}
      {!firstOnly && count < pdf.numPages ? (
        <p className="text-center text-muted-foreground text-xs">
          These are the first {count} of {pdf.numPages} pages. Open the file in its own app to see the rest.
        </p>
      ) : null}
    </div>
  );
}

/** Drawn once it comes near, since a long document would fill the memory with pictures. */
function PdfPage({ pdf, number, label }: { pdf: PDFDocumentProxy; number: number; label: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [near, setNear] = useState(number === 1);

  useEffect(() => {
    if (!canvas.current) return;
    const observer = new IntersectionObserver(([entry]) => setNear(entry?.isIntersecting ?? false), {
      rootMargin: '800px',
    });
    observer.observe(canvas.current);
    return () => observer.disconnect();
  }, []);

  useEffect(() => {
    const element = canvas.current;
    if (!element || !near) return;
    let left = false;
    let stop: (() => void) | undefined;
    const draw = async () => {
      const page = await pdf.getPage(number);
      if (left) return;
      const { width, height } = page.getViewport({ scale: 1 });
      const wanted = (element.clientWidth * devicePixelRatio) / width;
      const scale = Math.min(wanted, Math.sqrt(MOST_PIXELS / (width * height)));
      const viewport = page.getViewport({ scale });
      element.width = Math.max(1, Math.floor(viewport.width));
      element.height = Math.max(1, Math.floor(viewport.height));
      element.style.aspectRatio = `${width} / ${height}`;
      const task = page.render({ canvas: element, viewport });
      stop = () => task.cancel();
      await task.promise;
    };
    // A page that can't be drawn stays white; the others still show.
    draw().catch(() => {});
    return () => {
      left = true;
      stop?.();
      element.width = 1;
      element.height = 1;
    };
  }, [pdf, number, near]);

  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label={label}
      className="block w-full rounded-sm bg-white outline outline-border"
      style={{ aspectRatio: '210 / 297' }}
    />
  );
}
