/** The core's answer when a window's agent server is gone and cannot be started again. */
export const backendLostMessage = 'Orvane 后端断开，自动重连未成功，请点击重试。';
