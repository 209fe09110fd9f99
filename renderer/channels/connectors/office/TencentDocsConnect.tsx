/*
 * Offers two ways to connect: a button that runs `officeAuthorize`, and a disclosure section where
 * the user opens the token page, copies the token and submits it with `officeConnect`. It keeps no
 * connection state of its own. The parent owns `busy` and deals with the outcome of each operation
 * that it receives through `run`.
 */
import { Button } from '../../../shell/ui/Button.tsx';
import { type CredentialField, CredentialsForm } from '../CredentialsForm.tsx';
import { DisclosureSection } from '../../../shell/ui/Disclosure.tsx';
import { TokenPageGuide } from './TokenPageGuide.tsx';

interface TencentDocsConnectProps {
  busy: boolean;
  /**
   * Data goes along with `officeConnect` alone; the two operations behind the buttons are called
   * by name without it.
   */
  run: (operation: string, data?: { token: string }) => void;
}

/**
 * The `'token'` type parameter ties the field's name to the key that `onSubmit` destructures
 * below.
 */
const fields: readonly CredentialField<'token'>[] = [
  { name: 'token', label: '腾讯文档个人 Token', maxLength: 4_096, kind: 'secret' },
];

/** The two ways to connect Tencent Docs: agreeing on its page, or pasting a token. */
export function TencentDocsConnect({ busy, run }: TencentDocsConnectProps) {
  return (
    <>
      <p className="text-pretty text-text-secondary">
        登录腾讯文档并确认授权后，就能在对话中让 Agent 查找和读取文档。
      </p>
      <Button
        size="sm"
        className="justify-self-start"
        disabled={busy}
        onClick={() => run('officeAuthorize')}
      >
        打开腾讯文档授权页
      </Button>
      <DisclosureSection label="手动填写 Token">
        <Button
          variant="outline"
          size="sm"
          className="justify-self-start"
          disabled={busy}
          onClick={() => run('officeOpenAuthorization')}
        >
          打开 Token 获取页
        </Button>
        <p className="text-pretty text-text-secondary">
          在「Agent 原生接入流程」第 3 项点击「复制」，再粘贴到下方。
        </p>
        <TokenPageGuide />
        <CredentialsForm
          fields={fields}
          busy={busy}
          submitLabel="验证并连接"
          onSubmit={({ token }) => run('officeConnect', { token })}
        />
      </DisclosureSection>
    </>
  );
}
