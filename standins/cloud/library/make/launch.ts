/*
 * Builds a sample product presentation of five slides: a cover, three with bullet points and one
 * with a chart. Slides appear in the order in which they are added, so the order of the calls in
 * makeLaunch is the order of the talk. Its inner function add makes the titled slides and is
 * handed to addSurvey, so that the chart slide looks like the others.
 */
import PptxGenJS from 'pptxgenjs';

/**
 * PptxGenJS takes colours as hexadecimal digits without a leading `#`.
 */
const INK = '183458';
const TEXT = '344054';
const ACCENT = '2F6FBF';
/**
 * Only the name goes into the file, not the font itself.
 */
const FONT = 'Microsoft YaHei';

/**
 * Each entry becomes one slide, with the points as its bullets and the notes for the speaker only.
 */
const slides: { title: string; points: string[]; notes: string }[] = [
  {
    title: '桌面越来越满，放不下一盏台灯',
    points: [
      '去年 312 位顾客的问卷中，61% 说台灯占地方',
      '夜里看屏幕，四周太暗，眼睛更容易疲劳',
      '普通挂灯照到屏幕上会反光',
    ],
    notes: '先请听众回想自己的桌面，再说问卷结果。',
  },
  {
    title: 'S1 挂在屏幕上，只照亮桌面',
    points: [
      '长 45 厘米，不占桌面',
      '偏光设计，光线不落在屏幕上',
      '由 USB-C 供电，显示器接口供电不足时用附带的充电器线',
      '售价 229 元，保修 1 年',
    ],
    notes: '现场演示：关掉房间的灯，再打开 S1。',
  },
  {
    title: '适合大多数平面显示器',
    points: [
      '适合厚 5–30 毫米的屏幕上沿',
      '曲率小于 1500R 的曲面屏夹不稳，请勿推荐',
      '笔记本电脑屏幕太薄，不适用',
    ],
    notes: '退货的主要原因是曲面屏，销售时一定先问清楚。',
  },
];

/** Answers what people did with their desks, as a chart that can be edited. */
function addSurvey(
  presentation: PptxGenJS,
  add: (title: string, notes: string) => PptxGenJS.Slide,
) {
  // Title and notes repeat the figures of the chart: 3 + 7 + 40 = 50 people, and 40 of 50 are
  // eight in ten. Change them together.
  const slide = add('试用两周后，八成的人愿意留下它', '共 50 人试用，其中 40 人愿意购买。');
  // Labels and values belong together by position.
  const answers = [{ name: '人数', labels: ['不需要', '再考虑', '愿意购买'], values: [3, 7, 40] }];
  // The value axis and its grid lines are hidden, so the labels on the bars are the only place
  // where the numbers can be read.
  slide.addChart(presentation.ChartType.bar, answers, {
    x: 0.8,
    y: 1.7,
    w: 11.7,
    h: 4.7,
    barDir: 'bar',
    chartColors: [ACCENT],
    catAxisLabelFontFace: FONT,
    catAxisLabelFontSize: 18,
    catAxisLabelColor: TEXT,
    valAxisHidden: true,
    valGridLine: { style: 'none' },
    showValue: true,
    dataLabelFontSize: 18,
    dataLabelColor: TEXT,
    barGapWidthPct: 60,
  });
}

export async function makeLaunch(): Promise<Buffer> {
  const presentation = new PptxGenJS();
  // This layout is 13.33 by 7.5 inches, and all positions are in inches. A box at 0.8 that is 11.7
  // wide ends at 12.5, which leaves nearly equal margins.
  presentation.layout = 'LAYOUT_WIDE';
  presentation.title = '屏幕挂灯 S1 新品介绍';
  presentation.author = '示例科技';
  // The addText calls name no font and rely on this theme; the category labels of the chart are
  // given theirs directly.
  presentation.theme = { headFontFace: FONT, bodyFontFace: FONT };

  const cover = presentation.addSlide();
  cover.background = { color: INK };
  cover.addText('屏幕挂灯 S1', {
    x: 0.8,
    y: 2.4,
    w: 11.7,
    h: 1.2,
    fontSize: 48,
    bold: true,
    color: 'FFFFFF',
  });
  cover.addText('示例科技 · 新品介绍 · 2026 年 5 月', {
    x: 0.8,
    y: 3.7,
    w: 11.7,
    h: 0.6,
    fontSize: 20,
    color: 'C9D7E8',
  });

  // Returns the slide so that the caller can fill the space below the title, which ends at 0.5 +
  // 0.9 = 1.4 inches; the bodies begin at 1.7.
  const add = (title: string, notes: string) => {
    const slide = presentation.addSlide();
    slide.addText(title, {
      x: 0.8,
      y: 0.5,
      w: 11.7,
      h: 0.9,
      fontSize: 30,
      bold: true,
      color: INK,
    });
    slide.addNotes(notes);
    return slide;
  };
  for (const { title, points, notes } of slides) {
    // With breakLine each point is a paragraph of its own; otherwise the runs would follow each
    // other on one line.
    const runs = points.map((text) => ({ text, options: { bullet: true, breakLine: true } }));
    add(title, notes).addText(runs, {
      x: 0.8,
      y: 1.7,
      w: 11.7,
      h: 4.5,
      fontSize: 26,
      color: TEXT,
      valign: 'top',
      paraSpaceAfter: 22,
    });
  }
  addSurvey(presentation, add);
  // The library declares several possible results for write; the output type asked for here makes
  // it a Buffer, which the cast states.
  return (await presentation.write({ outputType: 'nodebuffer' })) as Buffer;
}
