/*
 * Holds the texts for editing a recipe's activities: the message at the top and the buttons below
 * it, each with a label and a description. The two groups mirror activities.ts, where the message
 * is the entry that starts with 'message:' and the others are buttons.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * A translation is found by the id, so it must stay as it is when the English text is reworded.
 * Each id ends in the name of its property.
 */
export const activityMessages = defineMessages({
  activitiesLabel: { id: 'recipeActivityEditor.activitiesLabel', defaultMessage: 'Activities' },
  activitiesDescription: {
    id: 'recipeActivityEditor.activitiesDescription',
    defaultMessage:
      'The top-line prompts and activity buttons that will display in the recipe chat window.',
  },
  messageLabel: { id: 'recipeActivityEditor.messageLabel', defaultMessage: 'Message' },
  messageDescription: {
    id: 'recipeActivityEditor.messageDescription',
    defaultMessage:
      'A formatted message that will appear at the top of the recipe. Supports markdown formatting.',
  },
  messagePlaceholder: {
    id: 'recipeActivityEditor.messagePlaceholder',
    defaultMessage:
      'Enter a user facing introduction message for your recipe (supports **bold**, *italic*, `code`, etc.)',
  },
  activityButtonsLabel: {
    id: 'recipeActivityEditor.activityButtonsLabel',
    defaultMessage: 'Activity Buttons',
  },
  activityButtonsDescription: {
    id: 'recipeActivityEditor.activityButtonsDescription',
    defaultMessage:
      'Clickable buttons that will appear below the message to help users interact with your recipe.',
  },
  addNewActivityPlaceholder: {
    id: 'recipeActivityEditor.addNewActivityPlaceholder',
    defaultMessage: 'Add new activity...',
  },
  addActivity: { id: 'recipeActivityEditor.addActivity', defaultMessage: 'Add activity' },
});
