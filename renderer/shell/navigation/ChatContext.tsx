import { createContext, type ReactNode, useContext, useMemo } from 'react';
import type { Message } from '../../agent/message.ts';
import type { Recipe } from '../../agent/records/recipes.ts';

/** The chat that the window works on, for the screens outside the chat view. */
export interface ChatRecord {
  /** Empty when there is none. */
  sessionId: string;
  name: string;
  messages: readonly Message[];
  recipe?: Recipe | null | undefined;
  recipeParameterValues?: Readonly<Record<string, string>> | null | undefined;
}

export const defaultChatName = 'New Chat';

export const emptyChat: ChatRecord = {
  sessionId: '',
  name: defaultChatName,
  messages: [],
  recipe: null,
  recipeParameterValues: null,
};

interface ChatContextValue {
  chat: ChatRecord;
  setChat: (chat: ChatRecord) => void;
  resetChat: () => void;
  hasActiveSession: boolean;
  /** Drops the parameter values of the recipe before. */
  setRecipe: (recipe: Recipe) => void;
  clearRecipe: () => void;
  contextKey: string;
}

const ChatContext = createContext<ChatContextValue | null>(null);

/** Null outside every provider. */
export function useChatContext(): ChatContextValue | null {
  return useContext(ChatContext);
}

type ChatProviderProps = Pick<ChatContextValue, 'chat' | 'setChat' | 'contextKey'> & {
  children: ReactNode;
};

export function ChatProvider({ children, chat, setChat, contextKey }: ChatProviderProps) {
  // Every new value is looked for in all that the window holds, the conversations included.
  const value = useMemo<ChatContextValue>(
    () => ({
      chat,
      setChat,
      contextKey,
      hasActiveSession: chat.messages.length > 0,
      resetChat: () => setChat(emptyChat),
      setRecipe: (recipe) => setChat({ ...chat, recipe, recipeParameterValues: null }),
      clearRecipe: () => setChat({ ...chat, recipe: null }),
    }),
    [chat, setChat, contextKey],
  );
  return <ChatContext value={value}>{children}</ChatContext>;
}
