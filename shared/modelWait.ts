/** How the agent begins to say that a provider wants to be asked later, in both its languages. */
const beginnings = ['模型服务要求稍后再问，', 'The provider asks to wait; '];

/** Such a wait may last for minutes, so the window offers its end beside it. */
export const isModelWait = (text = ''): boolean =>
  beginnings.some((beginning) => text.startsWith(beginning));
