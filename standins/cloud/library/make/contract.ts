/*
 * Builds a sample purchase contract as a Word file. The wording lies in goods and clauses, and
 * makeContract sets it between the parties at the top and the places for the seals at the end.
 * Amounts are plain text in both the table and the clauses, and nothing calculates them, so a
 * changed price must be carried through by hand.
 */
import {
  AlignmentType,
  Document,
  HeadingLevel,
  Packer,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx';

/**
 * The first row is the header, and each row needs one text per column width. The figures agree
 * with the clauses: 2399 × 0.92 = 2207.08, times 20 is 44141.60, of which 30% is 13242.48 and the
 * rest 30899.12.
 */
const goods = [
  ['产品', '规格', '数量', '单价（元）', '金额（元）'],
  ['升降桌 D3 标准', '120 × 60 厘米，胡桃', '20', '2207.08', '44141.60'],
];
/**
 * In twentieths of a point, in the order of the columns of goods; together 9000, or 450 points.
 */
const columnWidths = [2_200, 2_800, 1_000, 1_500, 1_500];

/**
 * Titles carry their own numerals, but items do not: makeContract numbers them from 1 within each
 * clause.
 */
const clauses: { title: string; items: string[] }[] = [
  {
    title: '一、价款和支付',
    items: [
      '合同总价为人民币 44141.60 元（大写：肆万肆仟壹佰肆拾壹元陆角），含增值税、送货上楼和安装费用。单价已按零售价 2399 元享受 9.2 折。',
      '甲方在合同签订后 5 个工作日内支付 30% 预付款，即 13242.48 元；验收合格后 15 天内支付余款 30899.12 元。',
      '乙方在收到每笔款项后 5 个工作日内开具增值税专用发票。',
    ],
  },
  {
    title: '二、交付和安装',
    items: [
      '乙方在收到预付款后 12 天内，将货物送至示例市演示路 66 号 3 楼，并在 2 天内完成安装。',
      '甲方应提前清空安装区域。因甲方原因改期的，应至少提前两天通知乙方。',
    ],
  },
  {
    title: '三、验收和保修',
    items: [
      '安装完成后 3 天内，双方按数量、外观和升降功能逐张验收，并在验收单上签字。',
      '桌架保修 10 年，电机和控制盒保修 5 年，桌板保修 2 年，均自验收次日起算。',
    ],
  },
  {
    title: '四、违约责任',
    items: [
      '乙方逾期交付的，每逾期一天，按未交付部分价款的 0.5% 支付违约金；逾期超过 15 天，甲方可以解除合同并要求退还已付款项。',
      '甲方逾期付款的，每逾期一天，按应付未付金额的 0.5% 支付违约金。',
    ],
  },
  {
    title: '五、争议解决',
    items: [
      '双方先协商解决；协商不成的，向甲方所在地人民法院起诉。',
      '本合同一式两份，双方各执一份，自双方盖章之日起生效。',
    ],
  },
];

/**
 * The space after a paragraph is in twentieths of a point, so 90 is 4.5 points. The line value
 * counts 240 as single spacing, so 320 is a third more.
 */
const line = (text: string) => new Paragraph({ spacing: { after: 90, line: 320 }, text });

function goodsTable(): Table {
  // Bold also stands for the header row and brings the shading; spreading `false` adds nothing to
  // the other cells. From the third column on, the texts are numbers and align to the right.
  const cell = (text: string, index: number, bold: boolean) =>
    new TableCell({
      width: { size: columnWidths[index] ?? 0, type: WidthType.DXA },
      margins: { top: 80, bottom: 80, left: 100, right: 100 },
      ...(bold && { shading: { fill: 'EDF2F8' } }),
      children: [
        new Paragraph({
          alignment: index > 1 ? AlignmentType.RIGHT : AlignmentType.LEFT,
          children: [new TextRun({ text, bold })],
        }),
      ],
    });
  // The widths are given for the table and again in each cell; both come from columnWidths, so
  // they cannot disagree.
  return new Table({
    columnWidths,
    rows: goods.map(
      (row, at) =>
        new TableRow({ children: row.map((text, index) => cell(text, index, at === 0)) }),
    ),
  });
}

export function makeContract(): Promise<Buffer> {
  // Shared by the title and the clause headings, which differ only in size and spacing.
  const heading = { color: '183458', font: '宋体' };
  // Font sizes are in half points: 22 is 11 points, 36 is 18. The default styles reach the
  // paragraphs through their heading level, so those name no fonts. With keepNext a clause heading
  // stays on the page of its first item, and the line for the seals on that of the dates.
  const document = new Document({
    creator: '示例科技',
    title: '采购合同（示例）',
    styles: {
      default: {
        document: { run: { font: '宋体', size: 22 } },
        title: { run: { ...heading, size: 36, bold: true } },
        heading1: {
          run: { ...heading, size: 24, bold: true },
          paragraph: { spacing: { before: 200, after: 100 } },
        },
      },
    },
    sections: [
      {
        children: [
          new Paragraph({
            heading: HeadingLevel.TITLE,
            alignment: AlignmentType.CENTER,
            spacing: { after: 300 },
            text: '采购合同（示例）',
          }),
          line('合同编号：SL-2026-0718'),
          line('甲方（采购方）：演示设计工作室'),
          line('乙方（供货方）：示例科技有限公司'),
          line('甲乙双方经协商一致，就甲方向乙方采购办公家具订立本合同。'),
          goodsTable(),
          ...clauses.flatMap(({ title, items }) => [
            new Paragraph({ heading: HeadingLevel.HEADING_1, keepNext: true, text: title }),
            ...items.map((text, index) => line(`${index + 1}. ${text}`)),
          ]),
          new Paragraph({
            keepNext: true,
            spacing: { before: 360 },
            text: '甲方（盖章）：＿＿＿＿＿＿　　　乙方（盖章）：＿＿＿＿＿＿',
          }),
          new Paragraph({
            spacing: { before: 200 },
            text: '日期：＿＿＿＿＿＿　　　　　　日期：＿＿＿＿＿＿',
          }),
        ],
      },
    ],
  });
  return Packer.toBuffer(document);
}
