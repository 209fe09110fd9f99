import {
  BookOpenText,
  House,
  PanelLeft,
  ShieldAlert,
  SquareArrowOutUpRight,
  TextQuote,
} from 'lucide-react';
import { useEffect, useState } from 'react';
import { cloudDocServices } from '../../../shared/cloudDocs.ts';
import type { CloudDocProvider } from '../../../shared/embeddedViews.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { QuoteDialog, SignOutDialog } from './CloudDocDialogs.tsx';
import { CloudDocSession } from './cloudDocSession.ts';
import { useNativeViewBounds } from './useNativeViewBounds.ts';
import { useReadingDraft } from './useReadingDraft.ts';
import { HistoryButtons, ReloadIcon, ViewPlaceholder, ViewToolbar } from './ViewParts.tsx';

interface CloudDocPageProps {
  provider: CloudDocProvider;
  username: string;
  /** Without a document the page is the library's, and begins on the service's home page. */
  url?: string;
  back: () => void;
  /** Shows or hides the library's directory. */
  toggle?: () => void;
  collapsed?: boolean;
}

interface LibraryToolsProps {
  home: string;
  signOut: (() => void) | undefined;
  back: () => void;
}

function LibraryTools({ home, signOut, back }: LibraryToolsProps) {
  return (
    <>
      <IconButton
        label="在系统浏览器打开官网，需单独登录"
        onClick={() => void desktopBridge.openExternal(home)}
      >
        <SquareArrowOutUpRight aria-hidden />
      </IconButton>
      <Button size="xs" variant="ghost" disabled={!signOut} onClick={signOut}>
        清除本机登录
      </Button>
      <Button size="xs" variant="ghost" onClick={back}>
        返回资料库
      </Button>
    </>
  );
}

interface BannerProps {
  isAlert?: boolean;
  text: string;
  dismissLabel: string;
  dismiss: () => void;
}

function Banner({ isAlert, text, dismissLabel, dismiss }: BannerProps) {
  return (
    <div className="flex shrink-0 items-center gap-2 border-b py-1.5 pr-2 pl-3.5 text-xs">
      <ShieldAlert aria-hidden className="size-3.5 shrink-0 text-text-warning" />
      {isAlert ? (
        <p role="alert" className="flex-1">
          {text}
        </p>
      ) : (
        <output className="flex-1">{text}</output>
      )}
      <Button size="xs" variant="ghost" onClick={dismiss}>
        {dismissLabel}
      </Button>
    </div>
  );
}

export function CloudDocPage({
  provider,
  username,
  url,
  back,
  toggle,
  collapsed,
}: CloudDocPageProps) {
  const { name, hint, home } = cloudDocServices[provider];
  /** The text that the quote dialog begins with, while it is open. */
  const [selection, setSelection] = useState<string>();
  const [isSigningOut, setSigningOut] = useState(false);
  const [session] = useState(() => new CloudDocSession(setSelection));
  const { view, page, isBlocked, failure: refusal } = useStore(session.state);
  const failure = refusal ?? (page?.error ? '网页加载失败' : undefined);
  const documentUrl = page?.documentUrl;
  const reading = useReadingDraft(username);
  const hasDialog = selection !== undefined || isSigningOut;
  const placeholder = useNativeViewBounds(view, !hasDialog && !failure, session.place);
  useEffect(() => {
    const request = {
      action: 'open',
      provider,
      username,
      ...(url !== undefined && { url }),
    } as const;
    session.open(async () => request);
    return session.close;
  }, [session, provider, username, url]);

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ViewToolbar>
        {toggle && (
          <IconButton label={collapsed ? '展开目录' : '收起目录'} onClick={toggle}>
            <PanelLeft aria-hidden />
          </IconButton>
        )}
        <HistoryButtons page={page} navigate={session.navigate} />
        <IconButton label="文档首页" disabled={!view} onClick={() => session.navigate('home')}>
          <House aria-hidden />
        </IconButton>
        <IconButton label="刷新网页" disabled={!view} onClick={() => session.navigate('reload')}>
          <ReloadIcon isLoading={page?.loading && !failure} />
        </IconButton>
        <div className="mx-1.5 grid min-w-0 flex-1">
          <b className="truncate leading-[18px]">{name}</b>
          <span title={page?.host} className="truncate text-xs leading-4 text-text-tertiary">
            {page?.host || (!failure && '正在连接…')}
          </span>
        </div>
        {documentUrl && !page?.loading && (
          <Button
            size="xs"
            variant="outline"
            disabled={reading.isBusy}
            onClick={() => void reading.start(documentUrl)}
          >
            <BookOpenText aria-hidden />
            {reading.isBusy ? '准备中…' : '让 Agent 读取'}
          </Button>
        )}
        <Button size="xs" variant="outline" onClick={() => setSelection('')}>
          <TextQuote aria-hidden />
          引用到对话
        </Button>
        {url === undefined && (
          <LibraryTools
            home={home}
            signOut={view ? () => setSigningOut(true) : undefined}
            back={back}
          />
        )}
      </ViewToolbar>
      {reading.failure && (
        <Banner isAlert text={reading.failure} dismissLabel="关闭" dismiss={reading.dismiss} />
      )}
      {isBlocked && (
        <Banner
          text="已阻止跳转到其他网站或应用，请在当前网页操作。"
          dismissLabel="知道了"
          dismiss={session.dismissBlocked}
        />
      )}
      <ViewPlaceholder
        ref={placeholder}
        failure={failure}
        retry={session.retry}
        note={`正在打开${name}…`}
      />
      <footer className="shrink-0 border-t px-3.5 py-1 text-xs text-text-tertiary">
        {url === undefined
          ? `${hint} · 登录状态仅保留在本机，按平台规则过期。文档内容需手动引用。`
          : '使用本机资料库的登录状态'}
      </footer>
      {selection !== undefined && (
        <QuoteDialog
          service={name}
          username={username}
          selection={selection}
          close={() => setSelection(undefined)}
        />
      )}
      {isSigningOut && (
        <SignOutDialog
          service={name}
          signOut={() => session.disconnect().then(back)}
          close={() => setSigningOut(false)}
        />
      )}
    </div>
  );
}
