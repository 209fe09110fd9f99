import { getErrorMessage } from '../agent/connection/agentErrors.ts';

const voice = { echoCancellation: true, noiseSuppression: true, autoGainControl: true };

const hasName = (error: unknown, ...names: string[]) =>
  error instanceof DOMException && names.includes(error.name);

/** Opens the preferred microphone, or without one the system's; its owner releases it. */
export async function openMicrophone(deviceId: string): Promise<MediaStream> {
  const preferred = deviceId ? { ...voice, deviceId: { exact: deviceId } } : voice;
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: preferred });
  } catch (error) {
    const isGone = hasName(error, 'NotFoundError', 'OverconstrainedError');
    if (!deviceId || !isGone) throw error;
    return navigator.mediaDevices.getUserMedia({ audio: voice });
  }
}

export function releaseMicrophone(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

/** Why a microphone did not open, or whatever else went wrong. */
export function explainMicrophone(error: unknown): string {
  if (hasName(error, 'NotAllowedError', 'SecurityError')) {
    return '没有使用麦克风的权限。请在系统的隐私设置中允许 Orvane 使用麦克风，然后重试。';
  }
  if (hasName(error, 'NotFoundError', 'OverconstrainedError')) {
    return '没有找到麦克风。请接上麦克风后重试。';
  }
  if (hasName(error, 'NotReadableError', 'AbortError')) {
    return '麦克风无法打开，可能正被其他程序占用。';
  }
  return getErrorMessage(error);
}
