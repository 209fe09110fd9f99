/*
 * Offers a set of document services as menu entries and, once one is chosen, shows a form for a
 * share link in their place. The chosen service decides which hosts are accepted and how the
 * inserted text begins. The link is checked only on submitting: a good one goes to the owner as
 * text, a bad one turns the hint of the field into an error. Nothing is fetched from the link.
 */
import { type ReactNode, useState } from 'react';
import { cloudDocServices, isWithin, parsePlainHttps } from '../../shared/cloudDocs.ts';
import { CloudDocIcon } from '../shell/files/CloudDocIcon.tsx';
import { kindIcons } from '../shell/kindIcons.ts';
import { Button } from '../shell/ui/Button.tsx';
import { Field } from '../shell/ui/Field.tsx';
import { Form } from '../shell/ui/Form.tsx';
import { Input } from '../shell/ui/Input.tsx';
import { PickItem } from './PickList.tsx';

interface ShareLinkService {
  readonly name: string;
  /** The first is the one that is told to the user. */
  readonly domains: readonly [string, ...string[]];
  readonly icon: ReactNode;
}

const shareLinkServices: readonly ShareLinkService[] = [
  {
    name: cloudDocServices.tencent.name,
    domains: ['docs.qq.com'],
    icon: <CloudDocIcon provider="tencent" />,
  },
  {
    name: cloudDocServices.feishu.name,
    domains: ['feishu.cn'],
    icon: <CloudDocIcon provider="feishu" />,
  },
  {
    name: cloudDocServices.wps.name,
    domains: ['kdocs.cn', 'wps.cn'],
    icon: <CloudDocIcon provider="wps" />,
  },
  { name: 'ima', domains: ['ima.qq.com'], icon: <kindIcons.knowledge aria-hidden /> },
  { name: '乐享知识库', domains: ['lexiangla.com'], icon: <kindIcons.knowledge aria-hidden /> },
];

interface ShareLinkInserterProps {
  onInsert: (text: string) => void;
}

/** Puts a link to an online document into the draft. It stands in a menu. */
export function ShareLinkInserter({ onInsert }: ShareLinkInserterProps) {
  const [service, setService] = useState<ShareLinkService>();
  const [text, setText] = useState('');
  const [isRefused, setRefused] = useState(false);
  // A refusal speaks of the text that was submitted, so it goes with the first change to it.
  const change = (typed: string) => {
    setText(typed);
    setRefused(false);
  };

  if (!service) {
    return shareLinkServices.map((offered) => (
      <PickItem key={offered.name} onClick={() => setService(offered)}>
        {offered.icon}
        {offered.name}
      </PickItem>
    ));
  }
  const { name, domains } = service;
  function submit() {
    const url = parsePlainHttps(text.trim());
    if (url && isWithin(url.hostname, domains)) onInsert(`${name} · ${url.href}`);
    else setRefused(true);
  }
  // For a service with two domains the refusal names just the first, though a link to either
  // passes.
  const hint = isRefused
    ? `请使用 ${domains[0]} 的 HTTPS 分享链接。`
    : '仅引用链接。读取受限文档需授权浏览器或添加导出的本地文件。';
  return (
    <Form className="grid gap-2 p-2 text-sm" onSubmit={() => text.trim() && submit()}>
      <Field label={`${name}分享链接`} {...(isRefused ? { error: hint } : { hint })}>
        <Input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens to be typed into
          autoFocus
          placeholder="粘贴分享链接"
          className="h-8 text-sm"
          value={text}
          onChange={(event) => change(event.target.value)}
        />
      </Field>
      <div className="flex justify-end gap-2">
        <Button
          size="xs"
          variant="outline"
          onClick={() => {
            // The text outlives the form because its state belongs to this component; without
            // this, the next service would open with the old link in its field.
            change('');
            setService(undefined);
          }}
        >
          取消
        </Button>
        <Button size="xs" type="submit" disabled={!text.trim()}>
          插入链接
        </Button>
      </div>
    </Form>
  );
}
