/*
 * Mounts the sidebar section with a fake bridge and checks when its rows survive a failed request.
 * The bridge answers by action from answers until failure is set, and lookAgain makes the section
 * ask anew.
 */
import { MemoryRouter } from 'react-router';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { PhoneChatAccessProvider } from './PhoneChatAccessProvider.tsx';
import { PhoneConversationsSection } from './PhoneConversationsSection.tsx';

const answers = {
  models: { durableChat: true, models: [] },
  'conversation-list': { items: [{ conversationId: 'a'.repeat(32), title: '店名', updated: 1 }] },
};

test('conversations stay while nothing can be read, and go with the right to see them', async () => {
  let failure: { error: string; status?: number } | undefined;
  let asked = 0;
  bridge.orvaneGetProfile = async () => ({ username: 'lin', balance: 0 });
  bridge.onAccessDefaultChanged = () => () => {};
  bridge.orvaneWorkbenchRequest = async (_area, _action, data) => {
    const { action } = data as { action: keyof typeof answers };
    asked += 1;
    // Read at each request, so setting failure later changes what the mounted section gets next.
    return failure ?? { result: { ...answers[action], spaceId: null } };
  };
  await renderScreen(
    <MemoryRouter>
      <PhoneChatAccessProvider>
        <PhoneConversationsSection />
      </PhoneChatAccessProvider>
    </MemoryRouter>,
  );
  const conversation = page.getByText('店名');
  await expect.element(conversation).toBeVisible();

  const lookAgain = async () => {
    // The count starts at zero again, so that the poll below sees only requests made after the two
    // events.
    asked = 0;
    window.dispatchEvent(new Event('focus'));
    sendAppEvent(appEvents.BILLING_CHANGED);
    await expect.poll(() => asked).toBeGreaterThan(1);
    // The row is already visible, so the next check could pass before the replies are handled. The
    // pause gives them time.
    await new Promise((resolve) => setTimeout(resolve, 50));
  };
  failure = { error: '连接失败' };
  await lookAgain();
  await expect.element(conversation).toBeVisible();
  // Unlike the failure above, this one carries a status: 403 takes the rows away.
  failure = { error: '空间已变化', status: 403 };
  await lookAgain();
  await expect.element(conversation).not.toBeInTheDocument();
});
