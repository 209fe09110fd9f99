import { Hammer } from 'lucide-react';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';

/** Stands for the publishing desk, which is still to be built, and says so. */
export const PublishingPage = () => (
  <EmptyState icon={Hammer} title="发布中心" className="h-full content-center">
    这个页面还没有做好。通过复核的任务请到对应平台手工发布。
  </EmptyState>
);
