/** Puts the image at this place of the page on the clipboard. Runs from its source text. */
export async function copyImage(x: number, y: number): Promise<void> {
  const image = document.elementsFromPoint(x, y).find((item) => item instanceof HTMLImageElement);
  if (!image) return;
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth;
  canvas.height = image.naturalHeight;
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  const { promise, resolve } = Promise.withResolvers<Blob | null>();
  canvas.toBlob(resolve, 'image/png');
  const png = await promise;
  if (png) await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })]);
}
