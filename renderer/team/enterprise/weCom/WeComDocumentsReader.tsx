/*
 * Brings the WeCom import together: it finds a usable connection, offers the kinds of resources,
 * and shows the matching form, the preview and the outcome. One reader is created per mount and
 * shared by the parts below, which call its methods and subscribe to its store and its actions.
 * The connection is worked out anew on each render from that store and the account given by the
 * host. Without a connection the user sees a hint on how to get one.
 */
import { useEffect, useState } from 'react';
import type { ChannelAccount } from '../../../../shared/channelAccounts.ts';
import { appEvents, listenAppEvent } from '../../../agent/appEvents.ts';
import { useStore } from '../../../lib/store.ts';
import { closeLibraryForm } from '../../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { ErrorLine } from '../../../shell/ui/ErrorLine.tsx';
import { FilterButton } from '../../../shell/ui/FilterButton.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import { SuccessLine } from '../../../shell/ui/SuccessLine.tsx';
import { useFocusKept } from '../../../shell/ui/useFocusKept.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import type { KnowledgeDestination } from '../knowledgeScreen.ts';
import { DriveBrowser } from './DriveBrowser.tsx';
import { ImportPreview } from './ImportPreview.tsx';
import { ResourceForm } from './ResourceForm.tsx';
import {
  connectionIn,
  createWeComReader,
  type WeComConnection,
  type WeComReader,
  type WeComResourceKind,
  weComResourceKinds,
} from './weComReader.ts';

interface WeComDocumentsReaderProps {
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  /** Without one nothing can be saved. */
  destination: KnowledgeDestination | undefined;
  /** The account that the host has chosen; without one the reader finds a connection itself. */
  channelAccount?: ChannelAccount | undefined;
  /** Opens the place where WeCom is connected, unless the reader stands there. */
  onConnect?: (() => void) | undefined;
}

/** Takes files of the drive, documents and sheets of a connected WeCom into the knowledge base. */
export function WeComDocumentsReader({
  request,
  destination,
  channelAccount,
  onConnect,
}: WeComDocumentsReaderProps) {
  // The initialiser runs once, so a different `request` in a later render has no effect. Since the
  // reader lives here and not in `Resources`, its form and preview outlast a connection that
  // disappears for a while.
  const [reader] = useState(() => createWeComReader(request));
  // Asks for the connections on mount and again whenever a channel account changes. The returned
  // value is the cleanup that React runs on unmount.
  useEffect(() => {
    void reader.readConnections();
    return listenAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED, () => void reader.readConnections());
  }, [reader]);
  const state = useStore(reader.state);
  // Derived and not stored, so a changed account or preference takes effect with the next render.
  const connection = connectionIn(state, channelAccount);
  if (connection) {
    return (
      <Resources
        reader={reader}
        connection={connection}
        destination={destination}
        canSwitch={!channelAccount}
      />
    );
  }
  // With an account from the host the answer doesn't depend on loading: it is connected or not,
  // and the hint can appear at once.
  if (state.isLoading && !channelAccount) return <Reading />;
  return (
    <div className="grid justify-items-start gap-3">
      <p className="text-pretty text-text-secondary">
        {!onConnect && '在「账号授权」'}连接企业微信后，可读取获授权的微盘文件、在线文档和智能表格。
      </p>
      {onConnect && (
        <Button size="sm" onClick={onConnect}>
          连接企业微信
        </Button>
      )}
    </div>
  );
}

function Reading() {
  return (
    <span className="flex items-center gap-1.5 text-text-secondary">
      <Spinner className="size-3.5" />
      正在读取企业微信资料…
    </span>
  );
}

interface ResourcesProps {
  reader: WeComReader;
  connection: WeComConnection;
  destination: KnowledgeDestination | undefined;
  /** The user may choose between both ways of authorisation. */
  canSwitch: boolean;
}

function Resources({ reader, connection, destination, canSwitch }: ResourcesProps) {
  // `kind` is also the key of `ResourceForm`. Going from documents to sheets thus mounts a new
  // form, and ids typed for one kind don't linger in the uncontrolled inputs of the other.
  const { kind, connections, preview } = useStore(reader.state);
  const busy = useStore(reader.actions.isBusy);
  // One notice carries success and failure alike. `isError` sends it to the matching line, and the
  // other line gets an empty text.
  const notice = useStore(reader.actions.notice);
  // Buttons are disabled while busy and can lose the focus by it. The ref goes to the section,
  // whose `tabIndex` of -1 allows it to be focused from code.
  const part = useFocusKept<HTMLElement>(busy);
  // The choice between both ways appears when both are connected. With one of them, just its name
  // is shown.
  const { scan, manual } = connections;
  return (
    <section
      ref={part}
      tabIndex={-1}
      aria-label="企业微信文档"
      aria-busy={busy}
      className="grid grid-cols-1 gap-4 outline-none"
    >
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <fieldset aria-label="企业微信资料类型" className="flex gap-1">
          {Object.entries(weComResourceKinds).map(([id, label]) => (
            <FilterButton
              key={id}
              isPressed={id === kind}
              disabled={busy}
              onClick={() => void closeLibraryForm(() => reader.showKind(id as WeComResourceKind))}
            >
              {label}
            </FilterButton>
          ))}
        </fieldset>
        {canSwitch && scan && manual ? (
          <Select
            aria-label="企业微信连接"
            className="ml-auto h-8 w-64 text-sm"
            disabled={busy}
            value={connection.authorization}
            options={[
              { value: 'scan', label: `扫码授权 · ${scan.name}` },
              { value: 'manual', label: `自建应用 · ${manual.name}` },
            ]}
            onValueChange={(chosen) =>
              void closeLibraryForm(() => reader.preferManual(chosen === 'manual'))
            }
          />
        ) : (
          <span
            className="ml-auto min-w-0 truncate text-xs text-text-secondary"
            title={connection.name}
          >
            {connection.name}
          </span>
        )}
      </div>
      {kind === 'drive' ? (
        <DriveBrowser reader={reader} connection={connection} />
      ) : (
        <ResourceForm key={kind} kind={kind} reader={reader} connection={connection} />
      )}
      {preview && <ImportPreview reader={reader} preview={preview} destination={destination} />}
      <div className="min-h-5">
        <output>
          {busy && <Reading />}
          {!notice?.isError && <SuccessLine text={notice?.text ?? ''} />}
        </output>
        <ErrorLine text={notice?.isError ? notice.text : ''} />
      </div>
    </section>
  );
}
