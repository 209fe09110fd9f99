import { useEffect } from 'react';
import { messageBoxes, showMainMessageBox } from './messageBox.ts';
import { FirstRequestHost } from './FirstRequestHost.tsx';
import { MessageBoxDialog } from './MessageBoxDialog.tsx';

/** Asks inside this window what the core wants to know. Returns the function that ends that. */
function hostMainMessageBoxes(): (() => void) | undefined {
  return window.desktopBridge?.onOrvaneMessageBox?.((request, reply, onCancel) => {
    const given = new AbortController();
    const stopListening = onCancel(() => given.abort());
    void showMainMessageBox(request, given.signal).then(({ response, checkboxChecked }) => {
      if (!given.signal.aborted) reply({ response, checkboxChecked });
      stopListening();
    });
  });
}

/** Shows the window's questions one after the other. Mounted once, beside the application. */
export function MessageBoxHost() {
  useEffect(hostMainMessageBoxes, []);
  return (
    <FirstRequestHost requests={messageBoxes}>
      {(box) => <MessageBoxDialog request={box} />}
    </FirstRequestHost>
  );
}
