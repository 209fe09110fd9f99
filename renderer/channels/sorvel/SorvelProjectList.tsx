/*
 * Lists the projects of the connected site page by page, with a search and a button to copy the
 * number and title of each. Opening the list, searching and turning pages all go through `load`,
 * and its answer replaces the page on show. What is typed stays apart from what was searched until
 * the form is sent. Loading and copying share one notice, which appears as an error line or as
 * plain output depending on its `isError`.
 */
import { Copy } from 'lucide-react';
import { useState } from 'react';
import type { SorvelProjectPage } from '../../../shared/account.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { createActionRunner } from '../actionRunner.ts';

interface Shown extends SorvelProjectPage {
  /** What the page was searched by, whatever is typed meanwhile. */
  keyword: string;
}

/** The projects of the connected site, whose numbers the agent can be told. */
export function SorvelProjectList() {
  // Created once, so busy flag and notice outlast each drawing. The second text stands in when the
  // error has no message of its own.
  const [runner] = useState(() =>
    createActionRunner((error) => getErrorMessage(error) || '暂时无法读取Sorvel项目，请稍后重试。'),
  );
  const isLoading = useStore(runner.isBusy);
  const notice = useStore(runner.notice);
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState('');
  // Nothing until a first page has arrived; a failed reading does not fill it.
  const [shown, setShown] = useState<Shown>();

  // Pages count from 1. The keyword is passed in and not read from the field, since turning a page
  // has to continue the search on show.
  const load = (page: number, keyword: string) =>
    void runner.perform(async () => {
      // The page changes only after the answer, so the former one stays visible during loading and
      // after a failure. The keyword is kept with it: search for `cat`, type `dog` without sending
      // it, and the next page is still page 2 of `cat`.
      setShown({ ...(await desktopBridge.sorvelProjects({ page, keyword })), keyword });
    });

  async function copy(id: string, title: string): Promise<void> {
    try {
      // Project 12 with the title `Spring` is copied as `12 Spring`, one without a title as `12`
      // alone, with no space after it.
      await navigator.clipboard.writeText(title ? `${id} ${title}` : id);
      runner.notice.set({ text: `已复制项目 ${id}` });
    } catch {
      // Writing to the clipboard can be refused by the browser. Number and title are on the
      // screen, so the user can still select them by hand.
      runner.notice.set({ text: '无法复制项目，请手动选择编号与标题。', isError: true });
    }
  }

  return (
    <div className="grid gap-3 border-t pt-3">
      <Button
        variant="outline"
        size="sm"
        className="justify-self-start"
        aria-expanded={isOpen}
        disabled={isLoading}
        onClick={() => {
          setOpen(!isOpen);
          // `isOpen` still has its value from before the click, so this runs on opening. A page
          // that was read before is shown again without a request, while a first reading that
          // failed is tried anew the next time the list is opened.
          if (!isOpen && !shown) load(1, typed.trim());
        }}
      >
        {isOpen ? '收起项目' : '查看我的项目'}
      </Button>
      {isOpen && (
        <section aria-label="我的Sorvel项目" className="grid gap-2">
          <Form className="flex gap-2" onSubmit={() => load(1, typed.trim())}>
            <Input
              aria-label="检索Sorvel项目"
              placeholder="输入项目名称"
              maxLength={80}
              className="h-8 max-w-72 text-sm"
              value={typed}
              onChange={({ target }) => setTyped(target.value)}
            />
            <Button type="submit" variant="outline" size="sm" disabled={isLoading}>
              检索项目
            </Button>
          </Form>
          {notice?.isError && <ErrorLine text={notice.text} />}
          <output className="text-text-secondary empty:hidden">
            {isLoading ? '正在读取Sorvel项目…' : !notice?.isError && notice?.text}
          </output>
          {shown?.projects.length === 0 && <p className="text-text-secondary">这一页没有项目。</p>}
          {shown && shown.projects.length > 0 && (
            <ul className="max-h-72 divide-y overflow-y-auto rounded-md border">
              {shown.projects.map(({ id, title }) => (
                <li key={id} className="flex items-center gap-3 px-3 py-1.5">
                  <span className="min-w-0 flex-1 truncate" title={title}>
                    {title || '未命名项目'}
                  </span>
                  <span className="text-xs text-text-secondary tabular-nums">编号 {id}</span>
                  <Button
                    variant="ghost"
                    size="xs"
                    aria-label={`复制项目 ${id}`}
                    onClick={() => void copy(id, title)}
                  >
                    <Copy aria-hidden />
                    复制
                  </Button>
                </li>
              ))}
            </ul>
          )}
          {shown && (
            <nav aria-label="Sorvel项目分页" className="flex items-center gap-2 text-xs">
              <Button
                variant="outline"
                size="xs"
                disabled={isLoading || shown.page <= 1}
                onClick={() => load(shown.page - 1, shown.keyword)}
              >
                上一页
              </Button>
              <span className="tabular-nums">第 {shown.page} 页</span>
              <Button
                variant="outline"
                size="xs"
                disabled={isLoading || !shown.hasNext}
                onClick={() => load(shown.page + 1, shown.keyword)}
              >
                下一页
              </Button>
            </nav>
          )}
        </section>
      )}
    </div>
  );
}
