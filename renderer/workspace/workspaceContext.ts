import { type ComponentType, createContext } from 'react';
import type { Workspace } from './workspace.ts';

export const WorkspaceContext = createContext<Workspace | undefined>(undefined);

export type MarkdownView = ComponentType<{ content: string; localDocument?: boolean }>;

/** The chat's way of drawing Markdown, handed in since the workspace lies below the chat. */
export const MarkdownContext = createContext<MarkdownView>(({ content }) => content);
