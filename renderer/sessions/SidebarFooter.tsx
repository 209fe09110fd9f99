import { LogOut, Settings } from 'lucide-react';
import { useEffect, useState } from 'react';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { desktopBridge } from '../agent/bridge.ts';
import { signOut } from '../account/sign-in/signOut.ts';
import { useIntl } from '../shell/i18n.ts';
import { navigationItemLabel, settingsNavItem } from '../shell/navigation/navigation.ts';
import { prefetchScreen } from '../shell/navigation/prefetch.ts';
import { showErrorToast } from '../shell/toasts/toasts.ts';
import { ConfirmationModal } from '../shell/ui/ConfirmationModal.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';

/** The signed-in name; undefined while it is unknown. */
function useUsername(): string | undefined {
  const [username, setUsername] = useState<string>();
  useEffect(() => {
    const read = () =>
      desktopBridge.orvaneGetProfile().then(
        (profile) => setUsername(profile?.username),
        // Without a connection the last known name stays.
        () => undefined,
      );
    void read();
    const listening = new AbortController();
    window.addEventListener('focus', () => void read(), { signal: listening.signal });
    return () => listening.abort();
  }, []);
  return username;
}

function SignOutButton({ username }: { username: string }) {
  const [isAsking, setAsking] = useState(false);
  const [isEnding, setEnding] = useState(false);
  const confirm = async () => {
    setEnding(true);
    try {
      await signOut(username);
    } catch (error) {
      showErrorToast({ msg: getErrorMessage(error, '退出登录失败，请重试。') });
      setEnding(false);
    }
  };
  return (
    <>
      <IconButton label="退出登录" onClick={() => setAsking(true)}>
        <LogOut aria-hidden />
      </IconButton>
      <ConfirmationModal
        isOpen={isAsking}
        title="退出登录？"
        message="请先保存正在编辑的工作。退出将重启应用并回到登录页。"
        cancelLabel="取消"
        confirmLabel="已保存，退出登录"
        submittingLabel="正在退出…"
        isSubmitting={isEnding}
        onConfirm={() => void confirm()}
        onCancel={() => setAsking(false)}
      />
    </>
  );
}

/** Who is signed in, and the way to the settings. */
export function SidebarFooter({ open }: { open: (path: string) => void }) {
  const intl = useIntl();
  const username = useUsername();
  return (
    <footer className="flex h-14 shrink-0 items-center gap-0.5 border-t pr-2 pl-5">
      {username && (
        <>
          <span
            aria-hidden
            className="mr-2.5 grid size-7 shrink-0 place-items-center rounded-full bg-background-inverse text-xs font-semibold text-text-inverse"
          >
            {Array.from(username)[0]?.toUpperCase()}
          </span>
          <span className="truncate" title={username}>
            {username}
          </span>
        </>
      )}
      <span className="flex-1" />

      <IconButton
        label={navigationItemLabel(settingsNavItem, intl)}
        onClick={() => open(settingsNavItem.path)}
        {...prefetchScreen(settingsNavItem.path)}
      >
        <Settings aria-hidden />
      </IconButton>
      {username && <SignOutButton username={username} />}
    </footer>
  );
}
