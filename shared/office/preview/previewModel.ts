import type { ParagraphLook } from '../word/paragraphLooks.ts';

export type TableRows = readonly (readonly string[])[];

/** Texts have `STRUCK` at both ends of what is struck out in them. */
export type PreviewBlock =
  | (ParagraphLook & {
      readonly kind: 'heading' | 'paragraph';
      readonly text: string;
      readonly side?: 'center' | 'end';
      /** Whether its first line begins further in, as in Chinese. */
      readonly isIndented?: boolean;
    })
  /** What stands outside the text, such as a comment or what a speaker is to say. */
  | { readonly kind: 'note'; readonly text: string }
  | { readonly kind: 'image'; readonly src: string; readonly alt: string }
  | { readonly kind: 'table'; readonly rows: TableRows };

export interface PreviewPage {
  readonly name: string;
  readonly blocks: readonly PreviewBlock[];
}

/** What a document holds, without its layout. */
export interface DocumentPreviewModel {
  /** Tells the user what kind of preview this is. */
  readonly format: string;
  readonly pages: readonly PreviewPage[];
}

/** Sections and slides count as pages. */
export const MOST_PREVIEW_PAGES = 120;
export const MOST_PREVIEW_CHARACTERS = 240_000;
