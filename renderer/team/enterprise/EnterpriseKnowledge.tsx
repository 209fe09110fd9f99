import { Hammer } from 'lucide-react';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';

export interface EnterpriseKnowledgeProps {
  /** The key of the signed-in account. Another one starts the screen afresh. */
  accountId: string;
  /** Asks the workbench area `enterprise`. */
  request: WorkbenchRequester;
  /** What is selected at first; a document is opened. */
  initialProject?: { team: string; project: string; documentId?: string | undefined } | undefined;
  /** Hands a draft to the chat window; fails when the window did not take it. */
  onStartReport?: ((text: string) => Promise<void>) | undefined;
  /** Asks the workbench area `publishing`, for the documents in WeCom. */
  channelRequest?: WorkbenchRequester | undefined;
}

/** Where the members of an enterprise keep its knowledge, its accounts and its points. */
export function EnterpriseKnowledge(_props: EnterpriseKnowledgeProps) {
  return (
    <EmptyState icon={Hammer} title="企业知识库" className="h-full content-center">
      这个页面还没有做好。
    </EmptyState>
  );
}
