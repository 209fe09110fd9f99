const BEGINNING = '模型服务要求稍后再问，';

/** What a conversation shows while a provider keeps it waiting. */
export const modelWaitText = (seconds: number): string => `${BEGINNING}${seconds} 秒后自动继续…`;

/** Such a wait may last for minutes, so the window offers its end beside it. */
export const isModelWait = (text: string | undefined): boolean =>
  text?.startsWith(BEGINNING) === true;
