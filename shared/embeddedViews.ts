/** Counted in pixels of the page. */
export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type CloudDocProvider = 'tencent' | 'feishu' | 'wps';

export interface CloudDocRequest {
  /** Names this opening of the view. */
  id: string;
  action:
    | 'open'
    | 'office'
    | 'close'
    | 'disconnect'
    | 'home'
    | 'back'
    | 'forward'
    | 'reload'
    | 'bounds';
  provider?: CloudDocProvider;
  url?: string;
  username?: string;
  /** null hides the view. */
  bounds?: ViewBounds | null;
}

export interface CloudDocState {
  id: string;
  host: string;
  documentUrl?: string;
  loading: boolean;
  back: boolean;
  forward: boolean;
  error: boolean;
  closed?: boolean;
  blocked?: boolean;
  /** Text the user chose to quote. */
  selection?: string;
}

export type PreviewBrowserRequest =
  | { action: 'load'; url: string }
  | { action: 'close' | 'back' | 'forward' | 'reload' }
  | { action: 'bounds'; bounds: ViewBounds | null };

export interface PreviewBrowserState {
  url: string;
  title: string;
  loading: boolean;
  error: boolean;
  back: boolean;
  forward: boolean;
}
