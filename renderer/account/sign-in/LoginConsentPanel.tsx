/*
 * Draws the consent to the agreements, whose titles unfold their texts in place, and below it the
 * separate choice to share usage counts. Both answers belong to the owner and come back through
 * its callbacks; the panel itself remembers just which text is open.
 */
import { useId, useState } from 'react';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { loginAgreementTexts } from './loginAgreementTexts.ts';

// The brackets carry half a blank of their own, which neighbours in one text would share.
const link = 'not-first-of-type:-ml-[0.5em] cursor-pointer text-text-info hover:underline';

/** A text may open below the edge of a small window. */
const showWhole = (text: HTMLElement | null) => text?.scrollIntoView({ block: 'nearest' });

interface LoginConsentPanelProps {
  agreed: boolean;
  stats: boolean;
  /**
   * Locks the two boxes while a sign-in runs; the agreement texts can still be opened and read.
   */
  disabled: boolean;
  agree: (agreed: boolean) => void;
  change: (stats: boolean) => void;
}

/**
 * The titles are buttons outside the label, so opening a text does not change the tick.
 */
export function LoginConsentPanel({
  agreed,
  stats,
  disabled,
  agree,
  change,
}: LoginConsentPanelProps) {
  // Holds a title, so at most one text is open: clicking another title replaces it, and clicking
  // the same one again gives null.
  const [open, setOpen] = useState<string | null>(null);
  const boxId = useId();
  // Ties the title buttons to the region they open. That element stays in the page while hidden,
  // so aria-controls has a target.
  const textId = useId();
  // Looked up by title, so titles must differ. The title is also the section's key: switching
  // texts mounts a new section, which runs showWhole again and starts its scrolling at the top.
  const shown = loginAgreementTexts.find(({ title }) => title === open);
  return (
    <div className="grid gap-1.5 border-t pt-3.5">
      <div className="flex gap-2 text-sm">
        <Checkbox
          id={boxId}
          aria-label="我已阅读并同意注册协议、登录协议和隐私说明"
          checked={agreed}
          disabled={disabled}
          onChange={(event) => agree(event.target.checked)}
        />
        <span>
          <label htmlFor={boxId}>我已阅读并同意</label>
          {loginAgreementTexts.map(({ title }) => (
            <button
              key={title}
              type="button"
              className={link}
              aria-expanded={open === title}
              aria-controls={textId}
              onClick={() => setOpen(open === title ? null : title)}
            >
              《{title}》
            </button>
          ))}
        </span>
      </div>
      <div id={textId} hidden={!shown}>
        {shown && (
          <section
            key={shown.title}
            ref={showWhole}
            className="mb-1 max-h-40 overflow-y-auto rounded-lg border bg-background-secondary p-3 text-xs leading-5"
          >
            <header className="flex items-center justify-between">
              <b>{shown.title}</b>
              <button
                type="button"
                className="cursor-pointer text-text-info hover:underline"
                onClick={() => setOpen(null)}
              >
                收起
              </button>
            </header>
            {shown.paragraphs.map((paragraph) => (
              <p key={paragraph} className="mt-1.5 text-text-secondary">
                {paragraph}
              </p>
            ))}
          </section>
        )}
      </div>
      <Checkbox
        checked={stats}
        disabled={disabled}
        onChange={(event) => change(event.target.checked)}
      >
        分享使用次数给 Orvane（可选）
      </Checkbox>
    </div>
  );
}
