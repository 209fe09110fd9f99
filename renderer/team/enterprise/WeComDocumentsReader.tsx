import { Hammer } from 'lucide-react';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';

/** Stands for the reader of the documents in WeCom, which is still to be built, and says so. */
export function WeComDocumentsReader() {
  return (
    <EmptyState icon={Hammer} title="企业微信文档" className="h-full content-center">
      这个页面还没有做好。
    </EmptyState>
  );
}
