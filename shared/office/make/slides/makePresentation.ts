import PptxGenJS from 'pptxgenjs';
import { AUTHOR, FONT, languageOf, latinLanguageOf, type Pictures } from '../design.ts';
import { reviseParts } from '../reviseParts.ts';
import { fitBullets, fitText } from './fitting.ts';
import { languageRevision, presentationRevisions } from './presentationParts.ts';
import { type PresentationContent, type SlideContent, withoutMarks } from './slideContent.ts';
import { figureDrawings } from './slideFigures.ts';
import { boxes, defineLayouts, type LayoutName, type TextBox } from './slideLayouts.ts';
import { bulletRuns, paragraphRuns, readBullets } from './slideRuns.ts';

type AddSlide = (layout: LayoutName) => PptxGenJS.Slide;

function fill(
  slide: PptxGenJS.Slide,
  placeholder: string,
  text: string,
  box: TextBox,
  color: string,
) {
  const fontSize = fitText(text, box, placeholder === 'title' ? 'title' : 'subtitle');
  slide.addText(paragraphRuns(text, { fontSize, color }), { placeholder });
}

function addCover(add: AddSlide, { title, subtitle }: PresentationContent): void {
  const slide = add('封面');
  fill(slide, 'title', title, boxes.coverTitle, 'bg1');
  if (subtitle) fill(slide, 'body', subtitle, boxes.subtitle, 'bg2');
}

const continued = (title: string, number: number) =>
  title + (languageOf(title) === 'zh-CN' ? '（续）' : ` (${number})`);

function addContent(add: AddSlide, content: SlideContent, pictures: Pictures): void {
  const { title, notes } = content;
  const bullets = readBullets(content.bullets ?? []);
  const figures = figureDrawings(
    content,
    pictures,
    bullets.length > 0 ? boxes.sideFigure : boxes.body,
  );
  if (bullets.length === 0 && figures.length === 0) {
    const slide = add('节标题');
    fill(slide, 'title', title, boxes.sectionTitle, 'tx2');
    if (notes) slide.addNotes(notes);
    return;
  }
  const { size, gap, pages } = fitBullets(
    bullets,
    figures.length > 0 ? boxes.sideText : boxes.body,
  );
  for (let index = 0; index < Math.max(pages.length, figures.length); index += 1) {
    const [points = [], draw] = [pages[index], figures[index]];
    const slide = add(points.length === 0 ? '仅标题' : draw ? '两栏内容' : '标题和内容');
    fill(slide, 'title', index === 0 ? title : continued(title, index + 1), boxes.title, 'tx2');
    if (points.length > 0) slide.addText(bulletRuns(points, size, gap), { placeholder: 'body' });
    draw?.(slide);
    if (notes && index === 0) slide.addNotes(notes);
  }
}

/** There are more slides than in the content where some ran over. */
export async function makePresentation(content: PresentationContent, pictures: Pictures) {
  const presentation = new PptxGenJS();
  Object.assign(presentation, {
    layout: 'LAYOUT_WIDE',
    theme: { headFontFace: FONT, bodyFontFace: FONT },
    title: withoutMarks(content.title),
    subject: '',
    author: AUTHOR,
    company: '',
  });
  defineLayouts(presentation);
  let slideCount = 0;
  const add: AddSlide = (masterName) => {
    slideCount += 1;
    return presentation.addSlide({ masterName });
  };
  addCover(add, content);
  for (const [index, slide] of content.slides.entries()) {
    try {
      addContent(add, slide, pictures);
    } catch (cause) {
      throw new Error(`slides[${index}]: ${(cause as Error).message}`, { cause });
    }
  }
  const file = (await presentation.write({ outputType: 'uint8array' })) as Uint8Array;
  const language = latinLanguageOf(JSON.stringify(content));
  const revisions = [languageRevision(language), ...presentationRevisions];
  return { bytes: await reviseParts(file, revisions), slideCount };
}
