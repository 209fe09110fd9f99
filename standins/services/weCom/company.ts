/** A company's WeCom: its drive, a document and a sheet. Nothing here changes. */

import { CodedRefusal } from '../codedRefusal.ts';

type Fields = Record<string, unknown>;

interface Entry {
  fileid: string;
  file_name: string;
  /** 1 is a folder, 2 a file. */
  file_type: 1 | 2;
  /**
   * Id of the folder it lies in, or of the space itself for the top level.
   */
  parent: string;
  /**
   * Missing for folders, which is how `findDriveFile` tells them apart. It is a function so that
   * the content is made when it is fetched, not when the module loads.
   */
  bytes?: () => Buffer;
}

const SPACE = 'demo-space';
const text = (content: string) => () => Buffer.from(content);

/**
 * The top level fits on one page, but the 62 reports in `demo-reports` don't: with the default
 * limit they come as 50 and 12.
 */
const entries: readonly Entry[] = [
  { fileid: 'demo-reports', file_name: '门店周报', file_type: 1, parent: SPACE },
  {
    fileid: 'demo-visit',
    file_name: '客户拜访要点.md',
    file_type: 2,
    parent: SPACE,
    bytes: text(
      '# 客户拜访要点\n\n- 先确认对方今年的采购计划和预算周期。\n- 带上上次的报价单，价格以合同附件为准。\n- 当天把待办发给销售内勤，第二天上午回复客户。\n',
    ),
  },
  {
    fileid: 'demo-stores',
    file_name: '门店名单.csv',
    file_type: 2,
    parent: SPACE,
    bytes: text(
      '门店,城市,面积（平方米）,开业\n东湖店,武汉,180,2021-04\n解放路店,杭州,240,2019-11\n天府店,成都,210,2023-06\n',
    ),
  },
  {
    fileid: 'demo-film',
    file_name: '新品发布会.mp4',
    file_type: 2,
    parent: SPACE,
    // One byte more than 8 MiB, 8,388,609 in all, allocated anew for each download.
    bytes: () => Buffer.alloc(8 * 1024 * 1024 + 1),
  },
  ...Array.from({ length: 62 }, (_, index): Entry => ({
    fileid: `demo-report-${index + 1}`,
    file_name: `第 ${index + 1} 周门店周报.txt`,
    file_type: 2,
    parent: 'demo-reports',
    bytes: text(
      `第 ${index + 1} 周\n\n到店 ${1_180 + index * 7} 人，成交 ${96 + (index % 9)} 单。\n`,
    ),
  })),
];

const paragraph = (content: string) => ({ paragraph: { elements: [{ text_run: { content } }] } });

const documents: Record<string, Fields> = {
  'demo-doc': {
    title: '售后处理流程',
    document: {
      body: [
        '收到售后申请后，当天联系客户确认问题。',
        '需要退换的，由门店在系统中登记，仓库两天内发出替换件。',
        '超过 500 元的退款由店长审批，审批结果当天告知客户。',
      ].map(paragraph),
    },
  },
};

const cell = (content: string) => [{ type: 'text', text: content }];

/**
 * Keys are the document's id and the sheet's id joined by a slash, as `get_records` joins them.
 * Rows follow from their index: index 10 is order SO-2611 of 解放路店 with 128 + 370 = 498, still to
 * be shipped because 10 divides by 5.
 */
const sheets: Record<string, Fields[]> = {
  'demo-sheet/orders': Array.from({ length: 64 }, (_, index) => ({
    record_id: `r${index + 1}`,
    values: {
      订单: cell(`SO-${2_601 + index}`),
      门店: cell(['东湖店', '解放路店', '天府店'][index % 3]!),
      金额: 128 + ((index * 37) % 900),
      状态: cell(index % 5 === 0 ? '待发货' : '已完成'),
    },
  })),
};

export const companyGuide = `drive space ${SPACE}, any member, document demo-doc, sheet demo-sheet with orders`;

/** Answers one page of `items` and how it goes on. */
function pageOf<Item>(items: readonly Item[], start: unknown, limit: unknown) {
  // Of 64 rows the first page ends at 50 with more to come; starting at 50, the end is 100,
  // `hasMore` is false and 14 rows are left. `next` may thus lie beyond the last item, so clients
  // have to go by `hasMore`.
  const end = Number(start ?? 0) + Number(limit ?? 50);
  return { page: items.slice(Number(start ?? 0), end), hasMore: end < items.length, next: end };
}

export function findDriveFile(id: unknown): Buffer {
  const file = entries.find(({ fileid, bytes }) => fileid === id && bytes);
  // A folder's id is refused like an unknown one. `bytes` is tested again because the type checker
  // doesn't carry the test inside `find` over to its result.
  if (!file?.bytes) throw new CodedRefusal(640_002, 'file not exist');
  return file.bytes();
}

const answers: Record<string, (given: Fields) => Fields> = {
  'wedrive/file_list': ({ spaceid, fatherid, start, limit }) => {
    if (spaceid !== SPACE) throw new CodedRefusal(640_001, 'space not exist');
    // An unknown folder gives an empty list, not a refusal; the space's own id as `fatherid` lists
    // the top level.
    const inside = entries.filter(({ parent }) => parent === fatherid);
    const { page, hasMore, next } = pageOf(inside, start, limit);
    const item = page.map(({ fileid, file_name, file_type, parent }) => {
      // Built field by field to rename `parent` and to keep the `bytes` function out of the
      // answer.
      return { fileid, file_name, file_type, fatherid: parent };
    });
    return { has_more: hasMore, next_start: next, file_list: { item } };
  },
  'wedoc/document/get': ({ docid }) => {
    const document = documents[String(docid)];
    if (!document) throw new CodedRefusal(640_018, 'doc not exist');
    return document;
  },
  'wedoc/smartsheet/get_records': ({ docid, sheet_id: sheet, offset, limit }) => {
    const records = sheets[`${String(docid)}/${String(sheet)}`];
    if (!records) throw new CodedRefusal(640_018, 'doc not exist');
    const { page, hasMore, next } = pageOf(records, offset, limit);
    return { total: records.length, has_more: hasMore, next, records: page };
  },
};

export function readCompany(path: string, given: Fields): Fields {
  const answer = answers[path]?.(given);
  // Handlers answer a record or throw, so undefined here means that no handler has this name.
  if (!answer) throw new CodedRefusal(48_002, 'api forbidden');
  return { errcode: 0, errmsg: 'ok', ...answer };
}
