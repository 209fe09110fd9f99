/** What the largest cameras make. A picture that is decoded takes four bytes for each. */
export const MOST_PIXELS = 200_000_000;

/** How many pixels a picture has, without decoding it. Fails for one that is none. */
export async function countPixels(picture: Blob): Promise<number> {
  const url = URL.createObjectURL(picture);
  const image = new Image();
  try {
    await new Promise((resolve, reject) => {
      image.onload = resolve;
      image.onerror = () => reject(new Error('The picture cannot be read'));
      image.src = url;
    });
    return image.naturalWidth * image.naturalHeight;
  } finally {
    URL.revokeObjectURL(url);
  }
}
