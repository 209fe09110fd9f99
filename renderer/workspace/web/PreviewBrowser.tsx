import { SquareArrowOutUpRight } from 'lucide-react';
import { use, useEffect, useRef, useState } from 'react';
import { classifyCloudDocLink } from '../../../shared/cloudDocs.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { safeHttpUrl } from '../../agent/paths.ts';
import { useStore } from '../../lib/store.ts';
import { ChatFileContext } from '../../shell/files/chatFiles.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { isEnter } from '../../shell/ui/keys.ts';
import { BrowserTab, typedUrl } from './browserTab.ts';
import { useNativeViewBounds } from './useNativeViewBounds.ts';
import { HistoryButtons, ReloadIcon, ViewPlaceholder, ViewToolbar } from './ViewParts.tsx';

interface PreviewBrowserProps {
  target: { readonly url: string };
  /** True in at most one panel of a window: that of the chat on the screen. */
  visible: boolean;
}

function AddressBar({ tab, target }: { tab: BrowserTab } & Pick<PreviewBrowserProps, 'target'>) {
  const address = useStore(tab.state, (state) => state.address);
  const browse = use(ChatFileContext)?.browse;
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (!target.url) field.current?.focus();
  }, [target]);

  function submit() {
    const doc = classifyCloudDocLink(typedUrl(address));
    if (!doc || !browse) return tab.load(address);
    tab.restoreAddress();
    browse(doc.url);
  }

  return (
    <Input
      ref={field}
      aria-label="网址"
      placeholder="输入网址后按回车"
      spellCheck={false}
      className="mx-1 h-7 flex-1 px-2.5 text-sm text-ellipsis"
      value={address}
      onChange={(event) => tab.type(event.target.value)}
      onFocus={() => tab.setEditing(true)}
      onBlur={() => tab.setEditing(false)}
      onKeyDown={(event) => isEnter(event) && submit()}
    />
  );
}

export function PreviewBrowser({ target, visible }: PreviewBrowserProps) {
  const [tab] = useState(() => new BrowserTab());
  const { address, page, view, failure: refusal } = useStore(tab.state);
  const failure = refusal ?? (page?.error ? '网页加载失败，请重试' : undefined);
  const placeholder = useNativeViewBounds(view, visible && !failure, tab.place);
  useEffect(() => tab.close, [tab]);
  useEffect(() => tab.follow(target, visible), [tab, target, visible]);

  const shownUrl = safeHttpUrl(page?.url ?? '');
  const loadAddress = () => tab.load(address);
  return (
    <div hidden={!visible} className="flex min-h-0 flex-1 flex-col">
      <ViewToolbar>
        <HistoryButtons page={page} navigate={(action) => tab.navigate(action)} />
        <IconButton
          label="重新加载"
          disabled={!page && !address}
          onClick={() => (failure || !page ? loadAddress() : tab.navigate('reload'))}
        >
          <ReloadIcon isLoading={page?.loading && !failure} />
        </IconButton>
        <AddressBar tab={tab} target={target} />
        <IconButton
          label="用系统浏览器打开"
          disabled={!shownUrl}
          onClick={() => void desktopBridge.openExternal(shownUrl)}
        >
          <SquareArrowOutUpRight aria-hidden />
        </IconButton>
      </ViewToolbar>
      <ViewPlaceholder
        ref={placeholder}
        failure={failure}
        retry={loadAddress}
        note={view || target.url ? '正在打开网页…' : '在上方输入网址'}
      />
    </div>
  );
}
