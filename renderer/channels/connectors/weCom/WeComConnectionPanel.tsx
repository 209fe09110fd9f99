/*
 * Renders one section that puts the scan authorisation and the form for a company's own app side
 * by side, in a single column until the container is wide enough for two. It keeps no state and
 * sends nothing itself; the same `request` goes on to both children. Below them a disclosure holds
 * background text and two buttons, which hand page addresses to the desktop bridge to be opened
 * outside this panel.
 */
import type { Ref } from 'react';
import { desktopBridge } from '../../../agent/bridge.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { channelPages } from '../../channelPages.ts';
import { DisclosureSection } from '../../../shell/ui/Disclosure.tsx';
import { ScanAuthorization } from '../scan/ScanAuthorization.tsx';
import { WeComAppForm } from './WeComAppForm.tsx';

interface WeComConnectionPanelProps {
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  /**
   * Ends up on the outer `section`, so a parent can reach the whole panel's element. It is taken
   * as an ordinary prop, without `forwardRef`.
   */
  ref?: Ref<HTMLElement>;
}

/** The two ways to connect a company: an administrator's scan, or an app of its own. */
export function WeComConnectionPanel({ request, ref }: WeComConnectionPanelProps) {
  return (
    <section ref={ref} aria-label="企业微信" className="grid gap-4 border-t pt-4">
      <h3 className="text-md font-semibold">企业微信</h3>
      <div className="grid gap-x-8 gap-y-5 @xl:grid-cols-2">
        <ScanAuthorization request={request} platform="wecom" />
        <WeComAppForm request={request} />
      </div>
      <DisclosureSection label="管理员扫码授权与其他权限">
        <div className="grid gap-2 text-pretty text-text-secondary">
          <p>
            企业微信支持服务商发起第三方应用安装和自建应用代开发扫码授权。Orvane
            的扫码接入需要企业微信服务商应用及 HTTPS 授权回调。
          </p>
          <p>
            微信客服由企业管理员为指定客服账号开通 API
            权限。会话存档需先在企业微信开通，再在本页填写独立的存档配置。
          </p>
        </div>
        <div className="flex flex-wrap gap-2">
          <Button
            variant="outline"
            size="sm"
            onClick={() => void desktopBridge.openExternal(channelPages.weComAdmin)}
          >
            打开企业微信管理后台
          </Button>
          <Button
            variant="outline"
            size="sm"
            onClick={() => void desktopBridge.openExternal(channelPages.weComScanGuide)}
          >
            查看官方扫码授权说明
          </Button>
        </div>
      </DisclosureSection>
    </section>
  );
}
