/*
 * Lets the user look through an account's lists, pick a draft and preview, publish or mass-send
 * it, then ask how the resulting tasks stand. The three parts share one releases store: each reads
 * its state and calls its methods, and none passes results to another directly. A draft picked in
 * the list thus appears in the middle part through the store. The middle part stays away while
 * there is neither a picked nor a staged draft.
 */
import { useState } from 'react';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Select, type SelectOption } from '../../shell/ui/Select.tsx';
import type { ActionRunner } from '../actionRunner.ts';
import type { OfficialAccount, StagedDraft } from './officialAccount.ts';
import {
  type ContentList,
  contentLists,
  createWeChatReleases,
  type ListedItem,
  type MassStatistics,
  PAGE_SIZE,
  taskTypeLabels,
  type WeChatReleases,
} from './weChatReleases.ts';

interface WeChatPublishingPanelProps {
  /** Asks about the chosen account. Another account or another staged draft needs a new panel. */
  ask: OfficialAccount['ask'];
  /**
   * The same runner goes to the releases, and its isBusy locks the list and task selects here, so
   * that neither choice changes during an action.
   */
  actions: ActionRunner;
  /** The desk has just put it into the account's drafts. */
  staged: StagedDraft | undefined;
}

interface PartProps {
  releases: WeChatReleases;
  isBusy: boolean;
}

/** What is in an official account, and the ways from there to its readers. */
export function WeChatPublishingPanel({ ask, actions, staged }: WeChatPublishingPanelProps) {
  // Made once per mount: a later ask or staged draft would not be noticed, which is why the panel
  // itself has to be replaced for them.
  const [releases] = useState(() => createWeChatReleases(ask, actions, staged));
  const isBusy = useStore(actions.isBusy);
  return (
    <section
      aria-label="草稿、发表与群发"
      className="grid grid-cols-1 gap-4 rounded-lg border p-4 text-sm"
    >
      <h5 className="font-semibold">草稿、发表与群发</h5>
      <Contents releases={releases} isBusy={isBusy} />
      <CurrentDraft releases={releases} />
      <Tasks releases={releases} isBusy={isBusy} />
    </section>
  );
}

/**
 * Object.entries widens the keys to string, so the cast restores their type. The options keep the
 * order of contentLists.
 */
const lists = (Object.entries(contentLists) as [ContentList, string][]).map(
  ([value, label]): SelectOption<ContentList> => ({ value, label }),
);

function Contents({ releases, isBusy }: PartProps) {
  const { list, page, offset } = useStore(releases.state);
  // This is also the offset of the next page. If PAGE_SIZE were 10 and the total 25, offset 10
  // would give 20 and a next page, while offset 20 would give 30 and none.
  const end = offset + PAGE_SIZE;
  // Before a page has been read the total is unknown, so there is no way forward. The way back
  // depends on the offset alone and remains even when no page is held.
  const hasNext = page !== undefined && end < page.total;
  return (
    <div className="grid grid-cols-1 gap-2">
      <div className="flex gap-2">
        <Select
          aria-label="公众号内容库"
          className="h-8 flex-1 text-sm"
          disabled={isBusy}
          value={list}
          options={lists}
          onValueChange={releases.chooseList}
        />
        <Button variant="outline" size="sm" onClick={() => void releases.readPage(0)}>
          读取公众号列表
        </Button>
      </div>
      {page && list === 'wechatArticles' && (
        <p className="text-xs text-text-tertiary">发布接口记录不覆盖全部群发历史。</p>
      )}
      {page && page.items.length > 0 && (
        <ul aria-label={contentLists[list]} className="divide-y border-y">
          {page.items.map((item, index) => (
            <li key={item.id ?? index}>
              <ListRow item={item} releases={releases} />
            </li>
          ))}
        </ul>
      )}
      {page?.mass && <MassSends mass={page.mass} />}
      {(offset > 0 || hasNext) && (
        <div className="flex gap-2">
          <Button
            variant="outline"
            size="xs"
            disabled={offset === 0}
            onClick={() => void releases.readPage(offset - PAGE_SIZE)}
          >
            上一页
          </Button>
          <Button
            variant="outline"
            size="xs"
            disabled={!hasNext}
            onClick={() => void releases.readPage(end)}
          >
            下一页
          </Button>
        </div>
      )}
    </div>
  );
}

const NO_TITLE = '未提供标题';

function ListRow({ item, releases }: { item: ListedItem; releases: WeChatReleases }) {
  const { list, chosen } = useStore(releases.state);
  const { id, title, articles } = item;
  const name = title || id || NO_TITLE;
  // The first article is skipped, as the row's name already stands for it. With the name A and
  // articles A, B and one without a title, the row reads A · B · 未提供标题.
  const others = articles.slice(1).map((article) => ` · ${article.title || NO_TITLE}`);
  const content = (
    <>
      {name}
      {others.length > 0 && <span className="text-text-secondary">{others}</span>}
    </>
  );
  // Only drafts can be picked, and only by their id. Entries of the other lists, and drafts
  // without an id, are plain text.
  if (list !== 'wechatDrafts' || !id) {
    return <p className="px-2 py-1.5 wrap-anywhere">{content}</p>;
  }
  return (
    <button
      type="button"
      aria-pressed={chosen?.id === id}
      className="w-full rounded-sm px-2 py-1.5 text-left wrap-anywhere hover:bg-background-secondary aria-pressed:bg-background-tertiary"
      onClick={() => releases.chooseDraft({ id, title: title || id })}
    >
      {content}
    </button>
  );
}

/**
 * The days are expected newest first, because the last one is printed as the start. Checked days
 * 2025-11-03, 2025-11-02 and 2025-11-01 with two records give "2025-11-01 至 2025-11-03，共返回 2
 * 条记录。". The default for unavailable keeps the word "undefined" out of the sentence.
 */
function describeDays({ checked, records, unavailable = '', delayed }: MassStatistics): string {
  const days =
    checked.length > 0
      ? `${checked.at(-1)} 至 ${checked[0]}，共返回 ${records.length} 条记录。`
      : '未取得群发统计。';
  // Both additions appear even when no day could be checked, so the reason is still told.
  return days + unavailable + (delayed.length > 0 ? ` 数据延迟日期 ${delayed.join('、')}` : '');
}

/**
 * Without records the list element is empty and hidden, so it takes up no gap, while the heading
 * and the summary remain.
 */
const MassSends = ({ mass }: { mass: MassStatistics }) => (
  <section aria-label="群发统计" className="grid gap-1">
    <h6 className="font-semibold">群发统计</h6>
    <p className="text-pretty text-text-secondary tabular-nums">{describeDays(mass)}</p>
    <ul className="empty:hidden">
      {mass.records.map(({ date, title }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the list is drawn anew when it changes
        <li key={index} className="wrap-anywhere tabular-nums">
          {date} · {title || NO_TITLE}
        </li>
      ))}
    </ul>
  </section>
);

function CurrentDraft({ releases }: { releases: WeChatReleases }) {
  const { chosen, isChecked } = useStore(releases.state);
  const [to, setTo] = useState('');
  // A draft picked from the list goes before the one the desk has staged.
  const draft = chosen ?? releases.staged;
  // The hooks stand above this return because React needs them in the same order on every render.
  if (!draft) return null;
  // The staged draft needs no tick; any other does. With m1 staged, picking m2 locks the buttons
  // until the box is ticked, whereas picking m1 itself leaves them open.
  const isAllowed = draft.id === releases.staged?.id || isChecked;
  // None of the three actions is told which draft to use, so the releases take it from their own
  // state. The draft named here has to be chosen by the same order as there, or the user would
  // approve one and send another.
  return (
    <section aria-label="当前草稿" className="grid grid-cols-1 gap-3 border-t pt-3">
      <p className="wrap-anywhere">
        当前草稿 <b>{draft.title}</b>
      </p>
      {chosen && (
        <Checkbox
          checked={isChecked}
          onChange={({ target }) => releases.setChecked(target.checked)}
        >
          已在公众号后台核对这篇草稿
        </Checkbox>
      )}
      <Form className="flex gap-2" onSubmit={() => void releases.preview(to)}>
        <Input
          aria-label="接收预览的微信号"
          placeholder="接收预览的微信号"
          className="h-8 flex-1 text-sm"
          maxLength={20}
          spellCheck={false}
          value={to}
          onChange={({ target }) => setTo(target.value.trim())}
        />
        <Button type="submit" variant="outline" size="sm" disabled={!isAllowed || !to}>
          发送手机预览
        </Button>
      </Form>
      <div className="flex flex-wrap gap-2">
        <Button size="sm" disabled={!isAllowed} onClick={() => void releases.publish()}>
          仅发表文章
        </Button>
        <Button
          variant="outline"
          size="sm"
          disabled={!isAllowed}
          onClick={() => void releases.massSend()}
        >
          群发给全部关注者
        </Button>
      </div>
    </section>
  );
}

/**
 * The state query passes no id either: it concerns the taskId in the store, which the select shows
 * and changes. Until tasks have been read, only the reading button is there.
 */
function Tasks({ releases, isBusy }: PartProps) {
  const { tasks, taskId } = useStore(releases.state);
  return (
    <div className="grid grid-cols-1 gap-2 border-t pt-3">
      <Button
        variant="outline"
        size="sm"
        className="justify-self-start"
        onClick={() => void releases.readTasks()}
      >
        读取发表与群发任务
      </Button>
      {tasks.length > 0 && (
        <div className="flex gap-2">
          <Select
            aria-label="任务编号"
            className="h-8 flex-1 text-sm tabular-nums"
            disabled={isBusy}
            value={taskId}
            options={tasks.map(({ id, type }) => ({
              value: id,
              label: `${taskTypeLabels[type]} · ${id}`,
            }))}
            onValueChange={releases.chooseTask}
          />
          <Button
            variant="outline"
            size="sm"
            disabled={!taskId}
            onClick={() => void releases.readTaskState()}
          >
            查询任务状态
          </Button>
        </div>
      )}
    </div>
  );
}
