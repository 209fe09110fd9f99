import type PptxGenJS from 'pptxgenjs';

/** In inches, on a page of 13.33 by 7.5. */
export interface Box {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

/** A place for text, with the sizes in points that it may have, the usual one first. */
export interface TextBox extends Box {
  readonly sizes: readonly [number, ...number[]];
}

const BODY = { y: 1.75, h: 5.05 };

export const boxes = {
  coverTitle: { x: 1.1, y: 1.5, w: 11.1, h: 2.3, sizes: [44, 38, 32, 28] },
  subtitle: { x: 1.1, y: 4.35, w: 11.1, h: 1.6, sizes: [20, 18, 16] },
  sectionTitle: { x: 1.45, y: 2.85, w: 10.7, h: 1.8, sizes: [36, 32, 28, 24] },
  title: { x: 0.85, y: 0.42, w: 11.6, h: 0.92, sizes: [30, 26, 22, 20] },
  body: { x: 0.85, w: 11.6, ...BODY, sizes: [24, 22, 20, 18] },
  sideText: { x: 0.85, w: 4.3, ...BODY, sizes: [20, 18, 16] },
  sideFigure: { x: 5.55, w: 6.9, ...BODY },
} as const satisfies Record<string, Box | TextBox>;

export const BULLET_INDENT_POINTS = 22;
export const LINE_SPACING = 1.1;

type Layout = Omit<PptxGenJS.SlideMasterProps, 'title'>;

const bar = (box: Box, color = 'accent1') => ({ rect: { ...box, fill: { color } } });

function placeholder(
  type: 'title' | 'body',
  { sizes, ...box }: TextBox,
  look: Partial<PptxGenJS.PlaceholderProps>,
) {
  const options = {
    name: type,
    type,
    ...box,
    fontSize: sizes[0],
    align: 'left' as const,
    margin: 0,
    ...look,
  };
  return { placeholder: { options, text: '' } };
}

/** Colours are those of the theme, so that the user can change them all at once. */
function contentLayout(body?: TextBox): Layout {
  const points = { color: 'tx1', valign: 'top', bullet: { indent: BULLET_INDENT_POINTS } } as const;
  return {
    background: { color: 'bg1' },
    slideNumber: {
      x: 11.55,
      y: 6.92,
      w: 1,
      h: 0.35,
      align: 'right',
      fontSize: 11,
      color: 'accent6',
    },
    objects: [
      placeholder('title', boxes.title, { bold: true, color: 'tx2', valign: 'bottom' }),
      bar({ x: 0.85, y: 1.42, w: 0.7, h: 0.05 }),
      ...(body ? [placeholder('body', body, points)] : []),
    ],
  };
}

const layouts = {
  封面: (): Layout => ({
    background: { color: 'tx2' },
    objects: [
      placeholder('title', boxes.coverTitle, { bold: true, color: 'bg1', valign: 'bottom' }),
      bar({ x: 1.1, y: 4.03, w: 1.1, h: 0.07 }, 'accent2'),
      placeholder('body', boxes.subtitle, { color: 'bg2', valign: 'top' }),
    ],
  }),
  节标题: (): Layout => ({
    background: { color: 'bg2' },
    objects: [
      placeholder('title', boxes.sectionTitle, { bold: true, color: 'tx2', valign: 'middle' }),
      bar({ x: 1.1, y: 3.3, w: 0.08, h: 0.9 }),
    ],
  }),
  标题和内容: () => contentLayout(boxes.body),
  两栏内容: () => contentLayout(boxes.sideText),
  仅标题: () => contentLayout(),
};

export type LayoutName = keyof typeof layouts;

export function defineLayouts(presentation: PptxGenJS): void {
  for (const [title, layout] of Object.entries(layouts)) {
    presentation.defineSlideMaster({ title, ...layout() });
  }
}
