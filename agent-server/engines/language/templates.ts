import { specializedChatWrapperTypeNames } from 'node-llama-cpp';

/** The engine writes this one in its own way; everybody else calls it so. */
const CHAT_ML = 'chatml';

export async function listTemplates(): Promise<string[]> {
  return specializedChatWrapperTypeNames.map((name) => (name === 'chatML' ? CHAT_ML : name));
}
