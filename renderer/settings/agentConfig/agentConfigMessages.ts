/*
 * Holds the texts of the agent settings cards for a failed read, another try, a setting without
 * effect in the built-in agent, and an incomplete address.
 */
import { defineMessages } from '../../shell/i18n.ts';

export const agentConfigMessages = defineMessages({
  readFailed: {
    id: 'agentConfig.readFailed',
    defaultMessage: 'The stored settings could not be read.',
  },
  retry: { id: 'agentConfig.retry', defaultMessage: 'Try again' },
  notUsed: {
    id: 'agentConfig.notUsed',
    defaultMessage: 'The built-in agent does not use this setting yet.',
  },
  invalidAddress: {
    id: 'agentConfig.invalidAddress',
    defaultMessage: 'Enter a full address that begins with https:// or http://.',
  },
});
