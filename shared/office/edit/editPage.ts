import type { ParagraphLook } from '../word/paragraphLooks.ts';

export interface EditField extends ParagraphLook {
  /** The path of the part, "#", and the number of a text or the reference of a cell. */
  readonly id: string;
  readonly value: string;
  /** How much of the text is struck out. */
  readonly struckOut?: string;
  /** The cell is shown but cannot be changed. */
  readonly locked?: boolean;
  /** The cell holds no number, whatever it looks like. */
  readonly isText?: boolean;
  /**
   * What a formula gives. Dates are texts here, since they stand like them, and without a stored
   * result a number is to be expected.
   */
  readonly result?: 'number' | 'text' | 'nothing';
  /** What a number in this cell may be typed with, such as `%`; "@" for a cell of texts. */
  readonly marks?: string;
}

export interface EditPage {
  readonly name: string;
  readonly fields: readonly EditField[];
  /** How much of a sheet is offered. A cell without a field is empty. */
  readonly grid?: { readonly rows: number; readonly cols: number };
  /** The marks that cells of a sheet without a field take over from their columns. */
  readonly columns?: readonly {
    readonly min: number;
    readonly max: number;
    readonly marks: string;
  }[];
  /** What stands before the reference of a sheet's cell in its id. */
  readonly prefix?: string;
}

/** The new text of each changed field, in the order in which the user came to them. */
export type Edits = ReadonlyMap<string, string>;

export type OfficeKind = 'docx' | 'xlsx' | 'pptx';

export function isOfficeKind(extension: string): extension is OfficeKind {
  return extension === 'docx' || extension === 'xlsx' || extension === 'pptx';
}
