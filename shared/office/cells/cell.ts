/** What a cell holds while a workbook is made or changed. */
export type Cell =
  | { readonly kind: 'empty'; readonly value: null }
  | { readonly kind: 'text' | 'formula'; readonly value: string }
  /** In the format of its column unless it has its own. */
  | { readonly kind: 'number'; readonly value: number; readonly format?: string }
  /** Counted in days, and shown in a format of its own. */
  | { readonly kind: 'date' | 'moment' | 'time'; readonly value: number; readonly format: string }
  | { readonly kind: 'truth'; readonly value: boolean };

/** Its rows, which may differ in length. */
export type Grid = readonly (readonly Cell[])[];
