/*
 * Offers two ways to publish a draft: opening the channel's own portal, or preparing a task for
 * the agent's browser. The outer component works out whether the current draft has content and
 * approval and hands that down. The inner one turns the draft, the attachment names and a typed
 * account name into a prompt for `onStartBrowser`.
 */
import { ExternalLink } from 'lucide-react';
import { useState } from 'react';
import type { PublishingChannel } from '../../../shared/publishingChannels.ts';
import { useStore } from '../../lib/store.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { buildBrowserPublishPrompt } from './browserPrompt.ts';
import type { PublishingDesk } from './publishingDesk.ts';
import { hasContent } from './publishingDrafts.ts';

interface DeliveryPanelsProps {
  desk: PublishingDesk;
  browserReady: boolean;
  onStartBrowser: (text: string) => Promise<void>;
}

const panelClass = 'grid gap-3 rounded-lg border p-4';

/** The ways out that every channel has, beside those at the foot of the desk. */
export function DeliveryPanels({ desk, ...browser }: DeliveryPanelsProps) {
  const { channel, drafts } = useStore(desk.state);
  const draft = drafts[channel];
  const isReady = hasContent(draft) && draft.approved;
  return (
    <div className="grid grid-cols-1 gap-4">
      <section aria-label="复核与交付" className={panelClass}>
        <header className="flex items-center gap-2">
          <h4 className="flex-1 font-semibold">复核与交付</h4>
          <Badge tone={draft.approved ? 'success' : 'neutral'}>
            {draft.approved ? '交付复核已通过' : '待交付复核'}
          </Badge>
        </header>
        <Button
          variant="outline"
          size="sm"
          className="justify-self-start"
          onClick={() => void desk.openPortal()}
        >
          <ExternalLink aria-hidden />
          打开官方创作后台
        </Button>
      </section>
      <BrowserPublishing desk={desk} isReady={isReady} {...browser} />
    </div>
  );
}

function BrowserPublishing({
  desk,
  browserReady,
  onStartBrowser,
  isReady,
}: DeliveryPanelsProps & { isReady: boolean }) {
  const channel = useStore(desk.state, (state) => state.channel);
  // One typed name for each channel, so that a look at another channel loses nothing: with '茶铺'
  // typed for xiaohongshu, wechat still starts at ''. It lasts as long as this component stays
  // mounted.
  const [accounts, setAccounts] = useState<Partial<Record<PublishingChannel, string>>>({});
  const typed = accounts[channel] ?? '';
  // Trimmed for the check and the prompt alike: ' 茶铺 ' is sent as '茶铺', and a name of blanks keeps
  // the button disabled. The input goes on showing the text as typed.
  const expectedAccount = typed.trim();
  const prepare = () =>
    desk.actions.report(async () => {
      // Read at the moment of submitting, because this component takes only the channel from its
      // subscription and holds no draft text.
      const { drafts, attachments } = desk.state.get();
      const { title, body } = drafts[channel];
      // Only the names go into the prompt; the user picks the files themselves in the browser.
      const names = attachments[channel].map(({ name }) => name);
      const publication = { channel, expectedAccount, title, body, attachments: names };
      // Awaited, so the success text is returned only after the chat took the task; a rejection
      // goes to `report` instead.
      await onStartBrowser(buildBrowserPublishPrompt(publication));
      return '浏览器协助任务草稿已准备。';
    });
  return (
    <section aria-label="浏览器协助发布" className={panelClass}>
      <h4 className="font-semibold">浏览器协助发布</h4>
      <p className="text-pretty text-text-secondary">
        请本人在 Orvane 浏览器登录。发送任务后，Orvane
        协助填稿，提交前会在对话中等你确认。素材在浏览器里选择。
      </p>
      {!browserReady && <p className="text-text-secondary">先在「技能」启用 Orvane 浏览器。</p>}
      <Form className="grid justify-items-start gap-3" onSubmit={() => void prepare()}>
        <Field label="目标平台账号名或账号 ID" className="w-full">
          <Input
            maxLength={120}
            value={typed}
            onChange={({ target }) => setAccounts({ ...accounts, [channel]: target.value })}
          />
        </Field>
        <Button
          type="submit"
          variant="outline"
          size="sm"
          disabled={!browserReady || !expectedAccount || !isReady}
        >
          准备浏览器发布任务
        </Button>
      </Form>
    </section>
  );
}
