import { expect, test } from 'vitest';
import { abilities } from './abilities.ts';

const stepFor = (text: string, attached?: string) =>
  abilities.flatMap(
    (ability) => ability.recognise(text, attached ? [{ name: 'a.txt', text: attached }] : []) ?? [],
  )[0];

test.each([
  [
    '帮我制作一份演示文稿，主题是：Q3/回顾。进展：新店开业；外卖增长。收入：七月 1,390，八月 420',
    {
      path: 'Q3 回顾.pptx',
      slides: [
        { title: '进展', bullets: ['新店开业', '外卖增长'] },
        {
          title: '收入',
          chart: { categories: ['七月', '八月'], series: [{ values: [1390, 420] }] },
        },
      ],
    },
  ],
  ['帮我制作一份演示文稿，主题是：', { path: '演示文稿.pptx', slides: { length: 4 } }],
  [
    '帮我起草一份办公文档：周报\n## 收入\n一店 3 万，二店 2 万',
    { path: '周报.docx', markdown: '# 周报\n\n## 收入\n\n- 一店 3 万，二店 2 万' },
  ],
  [
    '做一张表格：收入，一店 320，二店 280',
    {
      path: '收入.xlsx',
      sheets: [
        {
          rows: [
            ['一店', 320],
            ['二店', 280],
            ['合计', '=SUM(B2:B3)'],
          ],
        },
      ],
    },
  ],
  [
    'make a table: name,amount\nTea,3',
    { sheets: [{ columns: { length: 2 }, rows: [['Tea', 3]] }] },
  ],
  ['新建 note.txt，内容是：做一张表格：a 1，b 2', { path: 'note.txt' }],
])('the demo model arranges %j', (text, input) => {
  expect(stepFor(text)).toMatchObject({ input });
});

test('the demo model takes the text of an attachment, and invents no numbers', () => {
  const slides = [{ title: '本周', bullets: ['盘点'] }];
  expect(stepFor('制作PPT', '# 周报\n## 本周\n- 盘点')).toMatchObject({
    input: { title: '周报', slides },
  });
  expect(stepFor('做一张表格：门店收入')).toHaveProperty('say');
});
