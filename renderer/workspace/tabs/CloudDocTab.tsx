import type { CloudDocRef } from '../../../shared/cloudDocs.ts';
import { accountState } from '../../account/panel/accountState.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { CloudDocPage } from '../bodies.tsx';
import { TabNote } from './TabNote.tsx';

/** Mostly it is known already, and nothing waits for the cloud. */
const fetchUsername = async () =>
  accountState.get().profile?.username ?? (await desktopBridge.orvaneGetProfile())?.username ?? '';

export function CloudDocTab({ doc, close }: { doc: CloudDocRef; close: () => void }) {
  const { value: username, hasFailed } = useLoaded(doc.key, fetchUsername);
  if (username === undefined && !hasFailed) return <TabNote>正在打开文档…</TabNote>;
  if (!username) return <TabNote isAlert>请登录 Orvane 后打开文档。</TabNote>;
  return <CloudDocPage provider={doc.provider} url={doc.url} username={username} back={close} />;
}
