/*
 * Hands a window's language pack request to its runner, together with the application's user data
 * folder.
 */
import { app } from 'electron';
import { runLanguagePack } from '../agent-host/syntax/languagePacks.ts';
import type { SomeOperations } from './serve.ts';

export const languagePackHandlers = {
  languagePack: (_caller, action, extension, text) =>
    runLanguagePack(app.getPath('userData'), action, extension, text),
} satisfies SomeOperations;
