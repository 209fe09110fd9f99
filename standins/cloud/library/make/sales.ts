/*
 * Builds a workbook of two sheets from a fixed product table and the text of the June orders. The
 * June count is added to the five known months of each product, and both sheets are then drawn
 * from these joined rows, so their figures agree. Totals are worked out here and written as plain
 * numbers, not as formulas.
 */
import writeExcelFile, { type CellObject } from 'write-excel-file/node';

const months = ['一月', '二月', '三月', '四月', '五月', '六月'];

/** Pieces sold from January to May; those of June are in the orders. */
const products: [name: string, group: string, price: number, pieces: number[]][] = [
  ['升降桌 D3 标准', '升降桌', 2_399, [6, 4, 9, 8, 7]],
  ['升降桌 D3 加宽', '升降桌', 2_699, [3, 2, 4, 5, 3]],
  ['升降桌 D3 Lite', '升降桌', 1_599, [5, 3, 4, 2, 2]],
  ['台灯 L2', '灯具', 299, [14, 18, 21, 13, 15]],
  ['台灯 L2 Pro', '灯具', 459, [4, 6, 7, 6, 8]],
  ['屏幕挂灯 S1', '灯具', 229, [0, 0, 0, 0, 4]],
  ['显示器支架 A1', '支架和配件', 259, [5, 3, 8, 7, 6]],
  ['走线盒 C1', '支架和配件', 69, [7, 4, 10, 9, 6]],
];

const sum = (numbers: readonly number[]) => numbers.reduce((total, one) => total + one, 0);

/**
 * Lines are cut at every comma, with no regard to quotes, so no field may hold a comma. The third
 * column is matched exactly with the product name and the fifth is added up; a product without
 * orders gets 0.
 */
function piecesInJune(orders: string, product: string): number {
  const rows = orders.split('\n').map((row) => row.split(','));
  return sum(rows.filter(([, , name]) => name === product).map((row) => Number(row[4])));
}

const head = (text: string, align: 'left' | 'right' = 'right'): CellObject => ({
  value: text,
  type: String,
  fontWeight: 'bold',
  backgroundColor: '#EDF2F8',
  align,
});
const text = (value: string): CellObject => ({ value, type: String });
const figure = (value: number): CellObject => ({ value, type: Number, format: '#,##0' });
const bold = (cell: CellObject): CellObject => ({ ...cell, fontWeight: 'bold' });

/** Sales of the showroom in half a year: money by month, and pieces by product. */
export function makeSales(orders: string): Promise<Buffer> {
  // June lands at index 5, in step with `months`.
  const sold = products.map(([name, group, price, pieces]) => {
    return { name, group, price, pieces: [...pieces, piecesInJune(orders, name)] };
  });
  // A Set keeps the order of first appearance, so the columns follow the product table.
  const groups = [...new Set(sold.map(({ group }) => group))];
  // Without a group it counts all products. For January and 灯具: 14 × 299 + 4 × 459 + 0 × 229 =
  // 6,022.
  const takings = (month: number, group?: string) =>
    sum(
      sold
        .filter((product) => !group || product.group === group)
        .map(({ price, pieces }) => price * (pieces[month] ?? 0)),
    );
  const byMonth = months.map((month, index) => [
    text(month),
    ...groups.map((group) => figure(takings(index, group))),
    figure(takings(index)),
  ]);
  // Adds up the same monthly takings, so the bottom row matches the rows above it.
  const inAll = (group?: string) => figure(sum(months.map((_, index) => takings(index, group))));
  const sheets = [
    {
      sheet: '月度销售额',
      columns: [{ width: 12 }, ...groups.map(() => ({ width: 16 })), { width: 16 }],
      stickyRowsCount: 1,
      orientation: 'landscape' as const,
      data: [
        [head('月份', 'left'), ...groups.map((group) => head(group)), head('合计（元）')],
        ...byMonth,
        [text('上半年'), ...groups.map((group) => inAll(group)), inAll()].map(bold),
      ],
    },
    {
      sheet: '产品销量',
      columns: [{ width: 20 }, { width: 12 }, ...months.map(() => ({ width: 8 })), { width: 10 }],
      stickyRowsCount: 1,
      orientation: 'landscape' as const,
      data: [
        [
          head('产品名称', 'left'),
          head('单价'),
          ...months.map((month) => head(month)),
          head('合计'),
        ],
        ...sold.map(({ name, price, pieces }) => [
          text(name),
          figure(price),
          ...pieces.map(figure),
          bold(figure(sum(pieces))),
        ]),
      ],
    },
  ];
  return writeExcelFile(sheets, { fontFamily: 'Microsoft YaHei', fontSize: 10 }).toBuffer();
}
