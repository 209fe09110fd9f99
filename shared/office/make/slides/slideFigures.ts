import type PptxGenJS from 'pptxgenjs';
import { toBase64 } from '../../base64.ts';
import { colours, FONT, pictureAt, type Pictures } from '../design.ts';
import { fitInto, holdsFigures, sum, textWidth } from '../measure.ts';
import { CELL_PADDING_EM, fitTable, POINTS_PER_INCH } from './fitting.ts';
import { type ChartContent, type SlideContent, withoutMarks } from './slideContent.ts';
import type { Box } from './slideLayouts.ts';
import { paragraphRuns } from './slideRuns.ts';

/** Draws a table, a chart or a picture, or as much of it as one slide holds. */
type Drawing = (slide: PptxGenJS.Slide) => void;

/** With more values than this, a chart is read by its axis. */
const MOST_LABELS = 16;
const CHART_POINTS = 13;
/** How much of its box a chart leaves for the bars, beside its axes and its legend. */
const PLOT_SHARE = 0.85;
/** The gap between two groups is this many bars wide. */
const BAR_GAP = 0.7;
const SLICE_COLOURS = [...colours.accents, ...colours.lightAccents];

function tableDrawings(given: NonNullable<SlideContent['table']>, box: Box): Drawing[] {
  const count = Math.max(...given.map((row) => row.length));
  const table = given.map((row) => Array.from({ length: count }, (_, at) => String(row[at] ?? '')));
  const { size, widths, pages, stretch } = fitTable(table, box);
  const alignments = widths.map((_, at) =>
    at > 0 && holdsFigures(table.slice(1).map((row) => withoutMarks(row[at]!))) ? 'right' : 'left',
  );
  const [x, y] = [CELL_PADDING_EM.x, CELL_PADDING_EM.y].map(
    (em) => (em * size) / POINTS_PER_INCH,
  ) as [number, number];
  const none = { type: 'none' } as const;
  const line = { type: 'solid', pt: 0.75, color: colours.line } as const;
  const toCell = (text: string, at: number, row: number): PptxGenJS.TableCell => {
    const look = {
      fontSize: size,
      bold: row === 0,
      color: row === 0 ? 'bg1' : 'tx1',
      align: alignments[at]!,
    } as const;
    return {
      text: text.trim() ? paragraphRuns(text, look) : '',
      options: {
        ...look,
        valign: 'middle',
        margin: [y, x, y, x],
        fill: { color: row === 0 ? 'tx2' : row % 2 === 0 ? 'bg2' : 'bg1' },
        border: [row > 1 ? line : none, none, line, none],
      },
    };
  };
  return pages.map((rows) => (slide) => {
    const rowH = rows.map(({ height }) => (height * stretch) / POINTS_PER_INCH);
    const cells = rows.map((row, index) => row.cells.map((text, at) => toCell(text, at, index)));
    slide.addTable(cells, { x: box.x, y: box.y, w: box.w, h: sum(rowH), colW: widths, rowH });
  });
}

function checkChart({ type, categories, series }: ChartContent): void {
  const uneven = series.find(({ values }) => values.length !== categories.length);
  if (uneven) {
    throw new Error(
      `The series ${uneven.name} has ${uneven.values.length} values for ${categories.length} categories.`,
    );
  }
  const hasNegative = series[0]!.values.some((value) => value < 0);
  if (
    type === 'pie' &&
    (series.length > 1 || hasNegative || categories.length > SLICE_COLOURS.length)
  ) {
    throw new Error('A pie takes one series of up to 12 values, none negative; use a bar chart.');
  }
}

/** A number that is written as 1e-7 has seven decimals. */
function countDecimals(value: number): number {
  const [digits, exponent = 0] = String(value).split('e');
  return Math.max(0, (digits!.split('.')[1]?.length ?? 0) - Number(exponent));
}

/** Values show all their decimals, but three at most unless the smallest needs more. */
function shownDecimals(values: readonly number[]): number {
  const sizes = values.filter((value) => value !== 0).map(Math.abs);
  const enough = Math.max(3, 2 - Math.floor(Math.log10(Math.min(1, ...sizes))));
  return Math.min(enough, Math.max(...values.map(countDecimals)));
}

function labelsFit({ type, categories, series }: ChartContent, box: Box, isSideways: boolean) {
  const isGrouped = type === 'bar' && series.length > 1;
  const places = categories.length * (isGrouped ? series.length + BAR_GAP : 1);
  const room = ((isSideways ? box.h : box.w) * PLOT_SHARE * POINTS_PER_INCH) / places;
  const values = series.flatMap((one) => one.values);
  const digits = shownDecimals(values);
  const needed = values.map((value) =>
    isSideways ? 1 : textWidth(`${Math.trunc(value).toLocaleString('en')}${'0'.repeat(digits)}`),
  );
  return values.length <= MOST_LABELS && Math.max(...needed) * CHART_POINTS <= room;
}

function chartLook({ type, categories, series }: ChartContent, box: Box): PptxGenJS.IChartOpts {
  const values = series.flatMap((one) => one.values);
  const decimals = shownDecimals(values);
  const format = decimals === 0 ? '#,##0' : `#,##0.${'0'.repeat(decimals)}`;
  const namesWidth = Math.max(...categories.map(textWidth)) * categories.length * CHART_POINTS;
  const isSideways =
    type === 'bar' && namesWidth > box.w * POINTS_PER_INCH && categories.length <= 15;
  const showValue = labelsFit({ type, categories, series }, box, isSideways);
  const looks: Record<ChartContent['type'], PptxGenJS.IChartOpts> = {
    bar: {
      barGapWidthPct: BAR_GAP * 100,
      dataLabelPosition: 'outEnd',
      // Bars that do not start at nought would overstate their differences.
      ...(values.every((value) => value >= 0) && { valAxisMinVal: 0 }),
      ...(isSideways && {
        barDir: 'bar',
        catAxisOrientation: 'maxMin' as 'minMax',
        valAxisHidden: showValue,
      }),
    },
    line: {
      lineSize: 2.5,
      lineDataSymbolSize: 7,
      dataLabelPosition: 't',
      showValue: showValue && series.length === 1,
    },
    pie: {
      showValue: false,
      showPercent: true,
      showLegend: true,
      legendPos: 'r',
      dataLabelPosition: 'outEnd',
      dataLabelFormatCode: '0%',
    },
  };
  return {
    chartColors: type === 'pie' ? SLICE_COLOURS : colours.accents.slice(0, series.length),
    chartArea: { roundedCorners: false },
    showLegend: series.length > 1,
    legendPos: 'b',
    showTitle: series.length === 1,
    title: series[0]!.name,
    showValue,
    dataLabelFormatCode: format,
    valAxisLabelFormatCode: values.some((value) => Math.abs(value) >= 1_000) ? '#,##0' : 'General',
    valAxisLineShow: false,
    valGridLine: { color: colours.line, size: 0.5 },
    catAxisLineColor: colours.line,
    catAxisLabelPos: 'low',
    ...Object.fromEntries(
      ['title', 'legend', 'dataLabel', 'catAxisLabel', 'valAxisLabel'].flatMap((part) => [
        [`${part}FontFace`, FONT],
        [`${part}FontSize`, part === 'title' ? 16 : CHART_POINTS],
        [`${part}Color`, colours.text],
      ]),
    ),
    ...looks[type],
  };
}

function chartDrawing(chart: ChartContent, box: Box, altText: string): Drawing {
  checkChart(chart);
  return (slide) => {
    const data = chart.series.map(({ name, values }) => ({
      name,
      labels: [...chart.categories],
      // As a number, a nought would be left out of the chart's own workbook.
      values: values.map(String),
    }));
    slide.addChart(chart.type, data, { ...box, altText, ...chartLook(chart, box) });
  };
}

function pictureDrawing(address: string, pictures: Pictures, box: Box, altText: string): Drawing {
  const picture = pictureAt(pictures, address);
  const { width: w, height: h } = fitInto(picture, box.w, box.h);
  const data = `image/${picture.format};base64,${toBase64(picture.bytes)}`;
  const place = { x: box.x + (box.w - w) / 2, y: box.y, w, h };
  return (slide) => void slide.addImage({ data, altText, ...place });
}

/** One drawing for each slide that the figure needs; none without a figure. */
export function figureDrawings(
  content: SlideContent,
  pictures: Pictures,
  { x, y, w, h }: Box,
): Drawing[] {
  const { title, table, chart, picture } = content;
  const box = { x, y, w, h };
  if ([table, chart, picture].filter(Boolean).length > 1) {
    throw new Error('It has more than one of table, chart and picture; give each its own slide.');
  }
  if (table) return tableDrawings(table, box);
  if (chart) return [chartDrawing(chart, box, title)];
  return picture ? [pictureDrawing(picture, pictures, box, title)] : [];
}
