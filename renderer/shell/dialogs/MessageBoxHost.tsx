import { useEffect } from 'react';
import { messageBoxes, showMainMessageBox } from '../messageBox.ts';
import { useStore } from '../store.ts';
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
  const [first] = useStore(messageBoxes);
  useEffect(hostMainMessageBoxes, []);
  return first && <MessageBoxDialog key={first.id} request={first} />;
}
