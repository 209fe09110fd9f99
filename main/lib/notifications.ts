import { Notification } from 'electron';

/**
 * The platform takes back a notification, and its click is lost, once nobody holds it. One that has
 * closed may still lie in the system's list and be clicked there.
 */
const shown = new Set<Notification>();

/** Shows a notification of the system. A click counts for as long as the program runs. */
export function showNotification(title: string, body: string, onClick?: () => void): void {
  const notification = new Notification({ title, body });
  const forget = () => void shown.delete(notification);
  notification.on('click', () => {
    forget();
    onClick?.();
  });
  notification.on('failed', forget);
  shown.add(notification);
  notification.show();
}
