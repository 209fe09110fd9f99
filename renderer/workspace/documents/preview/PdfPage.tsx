import type { PDFDocumentProxy } from 'pdfjs-dist';
import { useEffect, useRef, useState } from 'react';
import { TabNote } from '../../tabs/TabNote.tsx';

/**
 * The library's `AnnotationMode.ENABLE`, which draws the fields, notes and stamps as the file shows
 * them; importing it would fetch the library with every preview.
 */
const WITH_ENTRIES = 1;

/** A canvas that is shown at less than half its size loses the thin strokes of its letters. */
function findWidestDrawing(canvas: HTMLCanvasElement): number {
  const room = canvas.parentElement?.parentElement?.clientWidth ?? 0;
  return room > 0 ? Math.min(1_200, Math.max(800, room * devicePixelRatio * 1.9)) : 1_200;
}

async function drawPage(
  pdf: PDFDocumentProxy,
  number: number,
  canvas: HTMLCanvasElement,
  signal: AbortSignal,
): Promise<void> {
  const page = await pdf.getPage(number);
  try {
    signal.throwIfAborted();
    const { width, height } = page.getViewport({ scale: 1 });
    const scale = Math.min(findWidestDrawing(canvas) / width, 1_600 / height, 2);
    if (!(scale > 0)) throw new Error('PDF 页面尺寸无效。');
    const viewport = page.getViewport({ scale });
    canvas.width = Math.max(1, Math.ceil(viewport.width));
    canvas.height = Math.max(1, Math.ceil(viewport.height));
    const drawing = page.render({ canvas, viewport, annotationMode: WITH_ENTRIES });
    signal.addEventListener('abort', () => drawing.cancel());
    await drawing.promise;
  } finally {
    page.cleanup();
  }
}

/** Draws one page once: another page needs another key. */
export function PdfPage({ pdf, number }: { pdf: PDFDocumentProxy; number: number }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [state, setState] = useState<'drawing' | 'drawn' | 'failed'>('drawing');
  useEffect(() => {
    const left = new AbortController();
    const end = (result: typeof state) => () => left.signal.aborted || setState(result);
    drawPage(pdf, number, canvas.current!, left.signal).then(end('drawn'), end('failed'));
    return () => left.abort();
  }, [pdf, number]);
  return (
    <>
      {state === 'drawing' && <TabNote>正在绘制第 {number} 页…</TabNote>}
      {state === 'failed' && <TabNote isAlert>此 PDF 页面无法显示。</TabNote>}
      <div hidden={state !== 'drawn'} className="min-h-0 flex-1 overflow-y-auto px-3 pt-px pb-3">
        <canvas
          ref={canvas}
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role
          role="img"
          aria-label={`PDF 第 ${number} 页`}
          className="w-full rounded-[8px] shadow-sm ring-1 ring-border-primary"
        />
      </div>
    </>
  );
}
