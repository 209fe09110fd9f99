/*
 * Builds the publishing page for one account. A single desk object, made once per mount, holds the
 * state, and every part below gets it as a prop, so the fields, the delivery panels, the WeChat
 * section and the bar at the foot all act on the same drafts. While an action runs, the scrolling
 * area and the bar are both disabled.
 */
import { useEffect, useState } from 'react';
import { channelPlatformNames } from '../../../shared/publishingChannels.ts';
import { useStore } from '../../lib/store.ts';
import { CHANNEL_FILES, useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { FilterButton } from '../../shell/ui/FilterButton.tsx';
import { useFocusKept } from '../../shell/ui/useFocusKept.ts';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { PageHeading } from '../../team/board/PageHeading.tsx';
import { DeliveryBar } from './DeliveryBar.tsx';
import { DeliveryPanels } from './DeliveryPanels.tsx';
import { DraftFields } from './DraftFields.tsx';
import { OfficialAccountSection } from './OfficialAccountSection.tsx';
import { createPublishingDesk, hasLooseFiles } from './publishingDesk.ts';
import { publishingChannels } from './publishingDrafts.ts';

interface PublishingDeskProps {
  /** Another account starts the desk afresh. */
  accountId: string;
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  browserReady: boolean;
  /** Hands a text to a chat; fails when the chat did not take it. */
  onStartBrowser: (text: string) => Promise<void>;
}

/** Brings reviewed texts to the channels: by hand, by the agent's browser or by WeChat itself. */
export function PublishingDesk(props: PublishingDeskProps) {
  return <AccountDesk key={props.accountId} {...props} />;
}

function AccountDesk({ accountId, request, ...browser }: PublishingDeskProps) {
  // The initializer runs once per mount, so a later `request` is not taken up; a new `accountId`
  // gets its own desk through the key above.
  const [desk] = useState(() => createPublishingDesk(accountId, request));
  // What `follow` returns serves as the effect's cleanup, so following ends when the page goes.
  useEffect(() => desk.follow(), [desk]);
  const { channel } = useStore(desk.state);
  // Attached files last only while the desk is open, so having some is reported as an unsaved
  // edit.
  useFormEdits(CHANNEL_FILES, useStore(desk.state, hasLooseFiles));
  const isBusy = useStore(desk.actions.isBusy);
  // A control that gets disabled can lose the focus; the wrapper has `tabIndex={-1}` so that it
  // can take it.
  const part = useFocusKept<HTMLDivElement>(isBusy);
  // Only the draft fields are keyed by channel. The delivery panels stay mounted, which keeps the
  // account names typed there.
  return (
    <div
      ref={part}
      tabIndex={-1}
      className="flex h-full flex-col outline-none focus-visible:shadow-none"
    >
      <fieldset
        disabled={isBusy}
        aria-busy={isBusy}
        className="min-h-0 min-w-0 flex-1 overflow-y-auto px-5 py-4"
      >
        <div className="flex flex-wrap items-start gap-x-3">
          <PageHeading title="发布中心">复核稿件后提交发布、检查任务状态或导出素材包。</PageHeading>
          <fieldset aria-label="渠道" className="mb-3 flex gap-1">
            {publishingChannels.map((name) => (
              <FilterButton
                key={name}
                isPressed={name === channel}
                onClick={() => desk.choose(name)}
              >
                {channelPlatformNames[name]}
              </FilterButton>
            ))}
          </fieldset>
        </div>
        <div className="grid grid-cols-1 items-start gap-5 @3xl:grid-cols-[minmax(0,1fr)_340px]">
          <DraftFields key={channel} desk={desk} />
          <DeliveryPanels desk={desk} {...browser} />
        </div>
        {/* Credentials that are being typed outlive a look at another channel. */}
        <div hidden={channel !== 'wechat'}>
          <OfficialAccountSection desk={desk} />
        </div>
      </fieldset>
      <DeliveryBar desk={desk} />
    </div>
  );
}
