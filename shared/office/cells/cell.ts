/** What a cell holds while a workbook is made or changed. */
export type Cell =
  | { readonly kind: 'empty'; readonly value: null }
  | { readonly kind: 'text' | 'formula'; readonly value: string }
  /** A number without a format is shown in that of its column. */
  | { readonly kind: 'number'; readonly value: number; readonly format?: string }
  /** Dates and times are counted in days. */
  | { readonly kind: 'date' | 'moment' | 'time'; readonly value: number; readonly format: string }
  | { readonly kind: 'truth'; readonly value: boolean };

export type Grid = readonly (readonly Cell[])[];
