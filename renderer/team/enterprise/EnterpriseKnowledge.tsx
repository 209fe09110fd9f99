import { ArrowLeft, CircleAlert, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ChannelAccount } from '../../../shared/channelAccounts.ts';
import { openConnector } from '../../channels/connectors/connectors.ts';
import { useStore } from '../../lib/store.ts';
import { closeLibraryForm } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../shell/ui/Tabs.tsx';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { AdminView } from './admin/AdminView.tsx';
import { EnterpriseColumn } from './EnterpriseColumn.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { SuccessLine } from '../../shell/ui/SuccessLine.tsx';
import { FilesView } from './files/FilesView.tsx';
import { KnowledgeDialogs } from './KnowledgeDialogs.tsx';
import {
  createKnowledgeScreen,
  destinationIn,
  isLocked,
  type KnowledgeScreen,
  type KnowledgeSelection,
  type KnowledgeView,
} from './knowledgeScreen.ts';
import type { ReportStarter } from './reports/reportDraft.ts';
import { WeComDocumentsReader } from './weCom/WeComDocumentsReader.tsx';

interface EnterpriseKnowledgeProps {
  /** The key of the signed-in account. Another one starts the screen afresh. */
  accountId: string;
  /** Asks the workbench area `enterprise`. */
  request: WorkbenchRequester;
  /** What is selected at first; a document is opened. */
  initialProject?: KnowledgeSelection | undefined;
  /** Hands a draft to the chat window; fails when the window did not take it. */
  onStartReport?: ReportStarter | undefined;
  /** Asks the workbench area `publishing`. Without it no way leads to the documents in WeCom. */
  channelRequest?: WorkbenchRequester | undefined;
  /** Shows only the documents in WeCom, beside the choice of a project to save them to. */
  documentsOnly?: boolean;
  /** The WeCom account to read from; without one the reader finds a connection. */
  channelAccount?: ChannelAccount | undefined;
}

const panel =
  'min-h-0 min-w-0 flex-1 overflow-y-auto p-4 pr-2 in-[[role=dialog]]:px-0 [scrollbar-gutter:stable]';

/** Where the members of an enterprise keep its knowledge, its accounts and its points. */
export function EnterpriseKnowledge(props: EnterpriseKnowledgeProps) {
  return <AccountKnowledge key={props.accountId} {...props} />;
}

function AccountKnowledge({
  request,
  initialProject,
  onStartReport,
  channelRequest,
  documentsOnly = false,
  channelAccount,
}: EnterpriseKnowledgeProps) {
  const [screen] = useState(() => createKnowledgeScreen(request, initialProject));
  useEffect(() => screen.setRequester(request), [screen, request]);
  useEffect(() => screen.open(), [screen]);
  const state = useStore(screen.state);
  const isUnreadable = !state.listing && !isLocked(state);
  return (
    <Tabs
      value={documentsOnly ? 'wecom' : state.view}
      onValueChange={(chosen: KnowledgeView) =>
        void closeLibraryForm(() => screen.showView(chosen))
      }
      className="@container flex h-full min-h-0 flex-col text-sm"
    >
      {!documentsOnly && <Header screen={screen} />}
      <Feedback
        screen={screen}
        idleText={documentsOnly ? '' : '企业成员按项目权限访问已导入的资料。'}
      />
      <div className="flex min-h-0 flex-1 flex-col border-t @4xl:flex-row in-[[role=dialog]]:border-t-0">
        {isUnreadable && !documentsOnly && (
          <Unreadable screen={screen} canStartReport={onStartReport !== undefined} />
        )}
        {isUnreadable && documentsOnly && (
          <div className="border-b py-2.5 @4xl:w-56 @4xl:border-r @4xl:border-b-0">
            <RereadButton screen={screen} />
          </div>
        )}
        {state.listing && (
          <>
            <EnterpriseColumn screen={screen} />
            <TabsContent value="files" className={panel}>
              <FilesView
                screen={screen}
                canStartReport={onStartReport !== undefined}
                canReadWeCom={channelRequest !== undefined}
              />
            </TabsContent>
            <TabsContent value="admin" className={panel}>
              <AdminView screen={screen} />
            </TabsContent>
          </>
        )}
        {channelRequest && (
          <TabsContent value="wecom" className={panel}>
            {!documentsOnly && (
              <Button
                variant="ghost"
                size="sm"
                className="mb-2 -ml-3"
                onClick={() => void closeLibraryForm(() => screen.showView('files'))}
              >
                <ArrowLeft aria-hidden />
                返回项目文件
              </Button>
            )}
            <WeComDocumentsReader
              // A place that is made for what was read must not reset the reader.
              key={state.visit}
              request={channelRequest}
              destination={destinationIn(screen, state)}
              channelAccount={channelAccount}
              onConnect={documentsOnly ? undefined : () => openConnector('wecom-documents')}
            />
          </TabsContent>
        )}
      </div>
      <KnowledgeDialogs screen={screen} onStartReport={onStartReport} />
    </Tabs>
  );
}

function RereadButton({ screen }: { screen: KnowledgeScreen }) {
  return (
    <Button size="sm" onClick={() => void screen.refresh()}>
      重新读取
    </Button>
  );
}

interface UnreadableProps {
  screen: KnowledgeScreen;
  canStartReport: boolean;
}

/** Shown while nobody knows whether the account belongs to an enterprise. */
function Unreadable({ screen, canStartReport }: UnreadableProps) {
  return (
    <EmptyState
      icon={CircleAlert}
      title="未能读取企业资料"
      className="flex-1 content-center"
      actions={
        <>
          <RereadButton screen={screen} />
          {canStartReport && (
            <Button variant="outline" size="sm" onClick={() => screen.openDialog('report')}>
              导入脱敏报表
            </Button>
          )}
        </>
      }
    />
  );
}

function Header({ screen }: { screen: KnowledgeScreen }) {
  const locked = useStore(screen.state, isLocked);
  return (
    <header className="flex items-center gap-3 px-4">
      <h1 className="min-w-0 flex-1 truncate text-heading-sm font-semibold">企业知识库</h1>
      <TabsList aria-label="知识库视图">
        <TabsTrigger value="files">项目文件</TabsTrigger>
        <TabsTrigger value="admin">企业管理</TabsTrigger>
      </TabsList>
      <Button variant="outline" size="sm" disabled={locked} onClick={() => void screen.refresh()}>
        <RefreshCw aria-hidden />
        刷新
      </Button>
    </header>
  );
}

/**
 * There is always a line, so that nothing below jumps when there is something to tell. In a dialog,
 * where it is mostly empty, it stands at the foot.
 */
function Feedback({ screen, idleText }: { screen: KnowledgeScreen; idleText: string }) {
  const state = useStore(screen.state);
  const locked = isLocked(state);
  const error = state.dialog ? '' : state.error;
  return (
    <div className="flex min-h-9 flex-wrap items-center gap-x-4 px-4 py-2 text-xs text-text-secondary in-[[role=dialog]]:order-last in-[[role=dialog]]:px-0">
      {!locked && !state.status && !error && idleText}
      <output className="flex items-center gap-1.5 empty:hidden">
        {locked && <Spinner className="size-3.5" />}
        {state.isLoading && '正在读取企业知识库…'}
        <SuccessLine text={state.status} />
      </output>
      <ErrorLine text={error} />
    </div>
  );
}
