/*
 * Offers Electron's image calls over plain PNG bytes. Whatever is not a PNG becomes an image of
 * zero bytes, so the methods need to tell only these two states apart; pixels are decoded for
 * cropping alone.
 */
import { readFileSync } from 'node:fs';
import type { Rectangle, Size } from 'electron';
import { cutOut, isPng, pngSize, readPng, writePng } from './png.ts';

/** Holds a PNG file's bytes as they are. */
export class NativeImage {
  readonly #png: Buffer;

  constructor(png: Buffer) {
    this.#png = isPng(png) ? png : Buffer.alloc(0);
  }

  isEmpty(): boolean {
    return this.#png.length === 0;
  }

  getSize(): Size {
    return this.isEmpty() ? { width: 0, height: 0 } : pngSize(this.#png);
  }

  /** Only macOS draws such pictures differently. */
  setTemplateImage(): void {}

  crop(area: Rectangle): NativeImage {
    return new NativeImage(writePng(cutOut(readPng(this.#png), area)));
  }

  toPNG(): Buffer {
    // A copy, so a caller that writes into it does not change the image.
    return Buffer.from(this.#png);
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.#png.toString('base64')}`;
  }
}

export const nativeImage = {
  createEmpty: () => new NativeImage(Buffer.alloc(0)),
  createFromBuffer: (bytes: Buffer) => new NativeImage(bytes),
  createFromDataURL: (url: string) =>
    new NativeImage(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')),
  createFromPath(path: string): NativeImage {
    try {
      return new NativeImage(readFileSync(path));
    } catch {
      return nativeImage.createEmpty();
    }
  },
};
