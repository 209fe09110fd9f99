import { defineMessages } from '../../shell/i18n.ts';

export const appMessages = defineMessages({
  appFallbackTitle: { id: 'mcpAppRenderer.appFallbackTitle', defaultMessage: 'App' },
  close: { id: 'mcpAppRenderer.close', defaultMessage: 'Close' },
  exitFullscreen: { id: 'mcpAppRenderer.exitFullscreen', defaultMessage: 'Exit fullscreen' },
  exitFullscreenTitle: {
    id: 'mcpAppRenderer.exitFullscreenTitle',
    defaultMessage: 'Exit fullscreen (Esc)',
  },
  failedToInitSandbox: {
    id: 'mcpAppRenderer.failedToInitSandbox',
    defaultMessage: 'Failed to initialize sandbox proxy',
  },
  failedToLoadResource: {
    id: 'mcpAppRenderer.failedToLoadResource',
    defaultMessage: 'Failed to load resource',
  },
  fullscreen: { id: 'mcpAppRenderer.fullscreen', defaultMessage: 'Fullscreen' },
  invalidUrl: { id: 'mcpAppRenderer.invalidUrl', defaultMessage: 'Invalid URL' },
  movePipWindow: {
    id: 'mcpAppRenderer.movePipWindow',
    defaultMessage: 'Move Picture-in-Picture window',
  },
  notKept: {
    id: 'mcpAppRenderer.notKept',
    defaultMessage: 'What you entered is not saved yet. Trying again…',
  },
  pictureInPicture: { id: 'mcpAppRenderer.pictureInPicture', defaultMessage: 'Picture-in-Picture' },
  playingInPip: {
    id: 'mcpAppRenderer.playingInPip',
    defaultMessage: 'Playing in Picture-in-Picture',
  },
  resizePipWindow: {
    id: 'mcpAppRenderer.resizePipWindow',
    defaultMessage: 'Resize Picture-in-Picture window',
  },
});
