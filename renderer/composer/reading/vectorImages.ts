const DRAWING_LIMIT_MS = 10_000;

/** Draws the picture that it is sent, and answers with the bitmap, or null. */
const drawingPage = `<script>
async function draw(picture) {
  const image = new Image();
  image.src = URL.createObjectURL(picture);
  await image.decode();
  const factor = Math.min(1, 1536 / Math.max(image.width, image.height));
  const canvas = new OffscreenCanvas(image.width * factor, image.height * factor);
  canvas.getContext('2d').drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob();
}
onmessage = async ({ data }) => {
  parent.postMessage(await draw(data).catch(() => null), '*');
};
</script>`;

/**
 * A few lines of SVG can keep whoever draws them busy for hours. A frame without rights has a
 * process of its own, which ends with it. Fails when no picture comes of it in time.
 */
export async function drawVectorImage(picture: Blob): Promise<Blob> {
  const frame = document.createElement('iframe');
  frame.sandbox.add('allow-scripts');
  frame.srcdoc = drawingPage;
  frame.hidden = true;
  const { promise, resolve, reject } = Promise.withResolvers<Blob>();
  const fail = () => reject(new Error('The vector image could not be drawn'));
  const take = ({ source, data }: MessageEvent<unknown>) => {
    if (source !== frame.contentWindow) return;
    if (data instanceof Blob) resolve(data);
    else fail();
  };
  const timer = setTimeout(fail, DRAWING_LIMIT_MS);
  window.addEventListener('message', take);
  frame.onload = () => frame.contentWindow?.postMessage(picture, '*');
  document.body.append(frame);
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    window.removeEventListener('message', take);
    frame.remove();
  }
}
