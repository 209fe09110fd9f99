export function readAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

/** Whether a service's answer is a picture that can be shown, and not an address or a script. */
export const isPngDataUrl = (text: unknown): text is string =>
  typeof text === 'string' && /^data:image\/png;base64,[A-Za-z0-9+/]+=*$/.test(text);
