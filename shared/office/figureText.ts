import type { Document, Element } from '@xmldom/xmldom';
import { showDate } from './cells/cellDates.ts';
import { shownTime } from './cells/formatPlaces.ts';
import { withoutNoise } from './formulas/formulaValues.ts';
import { childElements, textOfParagraphs, xmlElements } from './xmlParts.ts';

/** Enough for what people read in a chart; the last ones are told by their number. */
const MOST_ROWS = 60;

const textIn = (element: Element, name: string) => childElements(element, name)[0]?.textContent;

function pointText(value: string, format: string): string {
  if (shownTime(format)) return showDate(value, false, format);
  const number = Number(value);
  return value && Number.isFinite(number) ? String(withoutNoise(number)) : value;
}

/** What a part of a series shows, by its place in the chart. */
function readPoints(series: Element, ...parts: string[]): Map<number, string> {
  const points = new Map<number, string>();
  for (const part of parts.flatMap((name) => childElements(series, name))) {
    const format = xmlElements(part, 'formatCode')[0]?.textContent ?? '';
    for (const point of xmlElements(part, 'pt')) {
      const place = Number(point.getAttribute('idx'));
      // Names on several levels begin with the closest one.
      if (!points.has(place)) points.set(place, pointText(textIn(point, 'v') ?? '', format));
    }
  }
  return points;
}

function readChart(chart: Document): string {
  const titles = xmlElements(chart, 'title').map(textOfParagraphs).filter(Boolean);
  const all = xmlElements(chart, 'ser');
  const names = all.map((series) =>
    childElements(series, 'tx')
      .flatMap((name) => xmlElements(name, 'v'))
      .map(({ textContent }) => textContent)
      .join(' '),
  );
  const values = all.map((series) => readPoints(series, 'val', 'yVal'));
  const categories = new Map(all.flatMap((series) => [...readPoints(series, 'cat', 'xVal')]));
  const places = [...new Set(values.flatMap((points) => [...points.keys()]))].sort((a, b) => a - b);
  const rows = places
    .slice(0, MOST_ROWS)
    .map((place) => [
      categories.get(place) ?? `${place + 1}`,
      ...values.map((points) => points.get(place) ?? ''),
    ]);
  return [
    titles.join(' · '),
    ...[...(rows.length > 0 ? [['', ...names]] : []), ...rows].map((row) => row.join('\t')),
    ...(places.length > MOST_ROWS ? [`……共 ${places.length} 行`] : []),
  ]
    .filter(Boolean)
    .join('\n');
}

/** The text of a chart or a diagram, which has a part of its own. */
export const figureText = (part: Document): string =>
  part.documentElement?.localName === 'chartSpace' ? readChart(part) : textOfParagraphs(part);
