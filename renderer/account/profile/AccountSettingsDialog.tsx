/*
 * Shows the account settings as three tabs over one shared form. The form's store decides which
 * tab is open and holds the busy flag, the status and the error, which appear below the tabs
 * whichever of them caused them. While the form is busy the tabs cannot be switched.
 */
import { useState } from 'react';
import { useStore } from '../../lib/store.ts';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../shell/ui/Tabs.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { type AccountDetails, isWeChatOnly } from './accountDetails.ts';
import { PasswordTab } from './PasswordTab.tsx';
import { PhoneTab } from './PhoneTab.tsx';
import { ProfileTab } from './ProfileTab.tsx';
import { createSettingsForm, type SettingsListeners } from './settingsForm.ts';

interface AccountSettingsDialogProps extends SettingsListeners {
  details: AccountDetails;
  onClose: () => void;
}

export function AccountSettingsDialog(props: AccountSettingsDialogProps) {
  // What is left after taking out `details` and `onClose` is exactly the set of listeners the form
  // needs.
  const { details, onClose, ...listeners } = props;
  // The initializer runs once per mounted dialog, so typed input survives new props. It also means
  // that the form keeps the first `details` and listeners; the tabs, in contrast, get the current
  // `details` on each render.
  const [form] = useState(() => createSettingsForm(details, listeners));
  const { tab, busy, status, error } = useStore(form.state);
  // Each `id` is a value of the form's `tab`, so the two must agree. The array is rebuilt on each
  // render, but the components in it are the same, so React does not remount the tabs and their
  // local state stays.
  const tabs = [
    { id: 'profile', title: '个人资料', Content: ProfileTab },
    { id: 'phone', title: '手机号', Content: PhoneTab },
    {
      id: 'password',
      title: isWeChatOnly(details) ? '设置密码' : '修改密码',
      Content: PasswordTab,
    },
  ];
  return (
    <DialogFrame
      title="账号设置"
      description="更新 Orvane 的个人资料和账号安全设置。"
      // Held by its top, so that the tabs stay where they are while the height changes.
      className="top-(--top) max-h-[calc(100vh-var(--top)-1rem)] self-start [--top:max(1rem,50vh-330px)]"
      busy={busy}
      holdsInput
      onClose={onClose}
    >
      <Tabs value={tab} onValueChange={form.showTab} className="flex min-h-0 flex-col gap-3">
        <TabsList aria-label="设置分类">
          {tabs.map(({ id, title }) => (
            <TabsTrigger key={id} value={id} disabled={busy}>
              {title}
            </TabsTrigger>
          ))}
        </TabsList>
        {tabs.map(({ id, Content }) => (
          <TabsContent
            key={id}
            value={id}
            tabIndex={-1}
            className="-mx-6 -mb-1 min-h-0 overflow-y-auto px-6 py-1 data-ending-style:hidden"
          >
            <Content form={form} details={details} />
          </TabsContent>
        ))}
      </Tabs>
      {error && (
        <p role="alert" className="text-text-danger">
          {error}
        </p>
      )}
      <output className="text-text-success empty:-mt-4">{status}</output>
    </DialogFrame>
  );
}
