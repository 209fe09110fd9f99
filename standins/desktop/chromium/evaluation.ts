import type { ProtocolEvent, ProtocolSession } from './chromium-process.ts';

type ExceptionDetails = ProtocolEvent<'Runtime.exceptionThrown'>['exceptionDetails'];

export async function evaluate(
  session: ProtocolSession,
  options: { expression: string; userGesture?: boolean; contextId?: number },
): Promise<any> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    ...options,
    awaitPromise: true,
    returnByValue: true,
  });
  if (!exceptionDetails) return result.value;
  throw new Error(describeException(exceptionDetails).split('\n')[0]);
}

export function describeException({ exception, text }: ExceptionDetails): string {
  return exception?.description ?? text;
}

/**
 * The preload asks for a picked file's path by pausing itself: the path is written into the stopped
 * function. Pauses of others are left to whoever debugs the page.
 */
export async function answerPathRequest(
  session: ProtocolSession,
  { callFrames }: ProtocolEvent<'Debugger.paused'>,
): Promise<void> {
  const [frame] = callFrames;
  if (frame?.functionName !== 'pathOfFile') return;
  const { callFrameId } = frame;
  try {
    const { result } = await session.send('Debugger.evaluateOnCallFrame', {
      callFrameId,
      expression: '_file',
    });
    const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId ?? '' });
    // Chromium takes this one in by another way than `resume`, which could overtake it.
    await session.send('Debugger.evaluateOnCallFrame', {
      callFrameId,
      expression: `path = ${JSON.stringify(path)}`,
    });
  } catch {
    // It is no file, or its page has gone: the path stays empty.
  } finally {
    session.tell('Debugger.resume');
  }
}
