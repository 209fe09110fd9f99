/*
 * Shows a single text field and turns what is typed there into a new chat window. Enter passes the
 * text and the default working directory over the bridge and closes this window after a short
 * delay, while Escape closes it at once. The text is held in component state alone.
 */
import { useState } from 'react';
import { getDefaultWorkingDir } from '../config/workingDir.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { defineMessages, useIntl } from '../i18n.ts';
import { isEnter, isEscape } from '../ui/keys.ts';

const messages = defineMessages({
  placeholder: { id: 'launcher.placeholder', defaultMessage: 'Ask Orvane anything...' },
});

/** The request must have left the window before it goes. */
const CLOSE_DELAY_MS = 200;

/** One line over everything else, from which a chat begins. */
export function QuickLauncher() {
  const { formatMessage } = useIntl();
  const [text, setText] = useState('');

  function submit() {
    // Text of nothing but spaces is ignored and the window stays open; other text is sent as
    // typed, untrimmed.
    if (!text.trim()) return;
    // Emptied right away, so a second Enter during the delay before closing finds no text and
    // opens no second chat.
    setText('');
    desktopBridge.createChatWindow({ query: text, dir: getDefaultWorkingDir() });
    setTimeout(() => desktopBridge.closeWindow(), CLOSE_DELAY_MS);
  }

  const placeholder = formatMessage(messages.placeholder);
  return (
    <main
      data-launcher
      className="ov-drag flex h-screen items-center bg-background-primary/90 px-5 backdrop-blur-xl"
    >
      <input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the window is this field
        autoFocus
        type="text"
        aria-label={placeholder}
        placeholder={placeholder}
        value={text}
        className="ov-no-drag w-full border-0 bg-transparent text-xl text-text-primary caret-accent-ink outline-none placeholder:text-text-tertiary focus-visible:shadow-none"
        onChange={({ target }) => setText(target.value)}
        onKeyDown={(event) => {
          if (isEnter(event)) submit();
          else if (isEscape(event)) desktopBridge.closeWindow();
        }}
      />
    </main>
  );
}
