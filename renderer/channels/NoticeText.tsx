import { ErrorLine } from '../shell/ui/ErrorLine.tsx';
import { SuccessLine } from '../shell/ui/SuccessLine.tsx';
import type { Notice } from './actionRunner.ts';

/** The text may come below the edge of a small window. Whoever has gone on is not disturbed. */
function showWhole(text: HTMLElement | null): void {
  const focused = document.activeElement;
  const isWaitedFor = focused?.contains(text) || text?.parentElement?.contains(focused);
  if (isWaitedFor) text?.scrollIntoView({ block: 'nearest' });
}

/** What came of the last action. It is always drawn, so that a text that comes is announced. */
export function NoticeText({ notice }: { notice: Notice | undefined }) {
  return (
    <>
      <output className="empty:hidden">
        {notice && !notice.isError && <SuccessLine text={notice.text} />}
      </output>
      {notice?.isError && <ErrorLine ref={showWhole} text={notice.text} />}
    </>
  );
}
