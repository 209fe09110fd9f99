export interface ChartContent {
  readonly type: 'bar' | 'line' | 'pie';
  readonly categories: readonly string[];
  readonly series: readonly { readonly name: string; readonly values: readonly number[] }[];
}

/** It has one of table, chart and picture at most; with nothing but a title it opens a section. */
export interface SlideContent {
  readonly title: string;
  /** One that is indented belongs to the one before it. */
  readonly bullets?: readonly string[] | undefined;
  /** The first row holds the headings. */
  readonly table?: readonly (readonly (string | number)[])[] | undefined;
  readonly chart?: ChartContent | undefined;
  readonly picture?: string | undefined;
  readonly notes?: string | undefined;
}

export interface PresentationContent {
  readonly title: string;
  readonly subtitle?: string | undefined;
  readonly slides: readonly SlideContent[];
}

/** The pieces of a text; every second one is bold. */
export function splitAtBold(text: string): string[] {
  return text.split(/\*\*(?=\S)([^*]+)\*\*/);
}

export function withoutMarks(text: string): string {
  return splitAtBold(text).join('');
}
