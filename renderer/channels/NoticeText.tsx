import { ErrorLine } from '../shell/ui/ErrorLine.tsx';
import { SuccessLine } from '../shell/ui/SuccessLine.tsx';
import type { Notice } from './actionRunner.ts';

/** What came of the last action. It is always drawn, so that a text that comes is announced. */
export function NoticeText({ notice }: { notice: Notice | undefined }) {
  return (
    <>
      <output className="empty:hidden">
        {notice && !notice.isError && <SuccessLine text={notice.text} />}
      </output>
      {notice?.isError && <ErrorLine text={notice.text} />}
    </>
  );
}
