import { EventEmitter } from 'node:events';

/** What `app` announces. The other files raise it here, since `app` itself builds on them. */
export const appEvents = new EventEmitter();

class PreventableEvent {
  defaultPrevented = false;

  preventDefault(): void {
    this.defaultPrevented = true;
  }
}

export function createEvent<Fields extends object>(fields: Fields): PreventableEvent & Fields {
  return Object.assign(new PreventableEvent(), fields);
}
