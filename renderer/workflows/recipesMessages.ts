/*
 * Holds the texts of the recipe screen as message descriptors, each with an id for lookup and an
 * English default. useRecipeActions passes them to formatMessage for its toasts, its delete
 * question and its save dialog. Nothing is formatted here, so a text with a placeholder needs its
 * value from whoever shows it.
 */
import { defineMessages } from '../shell/i18n.ts';

/**
 * Each id is recipesView. followed by the key, so renaming a key means renaming its id and
 * whatever is stored under it. The names in braces must match the values handed to formatMessage:
 * {title} for the delete question, {filePath} for the export, {schedule} and {command} for what
 * was saved. With the cron 0 0 14 * * * the toast reads: Recipe will run at 02:00 pm. Some texts
 * serve more than one action: copyFailedTitle heads a failed link and a failed YAML copy, and
 * errorLoadingRecipes also heads the toast when a chat could not be started.
 */
export const recipesMessages = defineMessages({
  runs: { id: 'recipesView.runs', defaultMessage: 'Runs {schedule}' },
  addSlashCommand: { id: 'recipesView.addSlashCommand', defaultMessage: 'Add slash command' },
  editSlashCommand: { id: 'recipesView.editSlashCommand', defaultMessage: 'Edit slash command' },
  useRecipe: { id: 'recipesView.useRecipe', defaultMessage: 'Use recipe' },
  openInNewWindow: { id: 'recipesView.openInNewWindow', defaultMessage: 'Open in new window' },
  editRecipe: { id: 'recipesView.editRecipe', defaultMessage: 'Edit recipe' },
  shareRecipe: { id: 'recipesView.shareRecipe', defaultMessage: 'Share recipe' },
  copyDeeplink: { id: 'recipesView.copyDeeplink', defaultMessage: 'Copy Deeplink' },
  copyYaml: { id: 'recipesView.copyYaml', defaultMessage: 'Copy YAML' },
  exportToFile: { id: 'recipesView.exportToFile', defaultMessage: 'Export to File' },
  addSchedule: { id: 'recipesView.addSchedule', defaultMessage: 'Add schedule' },
  editSchedule: { id: 'recipesView.editSchedule', defaultMessage: 'Edit schedule' },
  deleteRecipe: { id: 'recipesView.deleteRecipe', defaultMessage: 'Delete recipe' },
  createRecipe: { id: 'recipesView.createRecipe', defaultMessage: 'Create Recipe' },
  searchRecipesPlaceholder: {
    id: 'recipesView.searchRecipesPlaceholder',
    defaultMessage: 'Search recipes...',
  },
  errorLoadingRecipes: {
    id: 'recipesView.errorLoadingRecipes',
    defaultMessage: 'Error Loading Recipes',
  },
  tryAgain: { id: 'recipesView.tryAgain', defaultMessage: 'Try Again' },
  noSavedRecipes: { id: 'recipesView.noSavedRecipes', defaultMessage: 'No saved recipes' },
  noSavedRecipesDescription: {
    id: 'recipesView.noSavedRecipesDescription',
    defaultMessage: 'Saved recipes will show up here.',
  },
  noMatchingRecipes: {
    id: 'recipesView.noMatchingRecipes',
    defaultMessage: 'No matching recipes found',
  },
  adjustSearchTerms: {
    id: 'recipesView.adjustSearchTerms',
    defaultMessage: 'Try adjusting your search terms',
  },
  deleteRecipeTitle: { id: 'recipesView.deleteRecipeTitle', defaultMessage: 'Delete Recipe' },
  deleteRecipeConfirm: {
    id: 'recipesView.deleteRecipeConfirm',
    defaultMessage: 'Are you sure you want to delete "{title}"?',
  },
  deleteRecipeDetail: {
    id: 'recipesView.deleteRecipeDetail',
    defaultMessage: 'Recipe file will be deleted.',
  },
  recipeDeletedSuccess: {
    id: 'recipesView.recipeDeletedSuccess',
    defaultMessage: 'Recipe deleted successfully',
  },
  deeplinkCopiedTitle: { id: 'recipesView.deeplinkCopiedTitle', defaultMessage: 'Deeplink copied' },
  deeplinkCopiedMsg: {
    id: 'recipesView.deeplinkCopiedMsg',
    defaultMessage: 'Recipe deeplink has been copied to clipboard',
  },
  copyFailedTitle: { id: 'recipesView.copyFailedTitle', defaultMessage: 'Copy failed' },
  copyDeeplinkFailedMsg: {
    id: 'recipesView.copyDeeplinkFailedMsg',
    defaultMessage: 'Failed to copy deeplink to clipboard',
  },
  yamlCopiedTitle: { id: 'recipesView.yamlCopiedTitle', defaultMessage: 'YAML copied' },
  yamlCopiedMsg: {
    id: 'recipesView.yamlCopiedMsg',
    defaultMessage: 'Recipe YAML has been copied to clipboard',
  },
  copyYamlFailedMsg: {
    id: 'recipesView.copyYamlFailedMsg',
    defaultMessage: 'Failed to copy recipe YAML to clipboard',
  },
  exportRecipeDialogTitle: {
    id: 'recipesView.exportRecipeDialogTitle',
    defaultMessage: 'Export Recipe',
  },
  yamlFiles: { id: 'recipesView.yamlFiles', defaultMessage: 'YAML Files' },
  allFiles: { id: 'recipesView.allFiles', defaultMessage: 'All Files' },
  recipeExportedTitle: { id: 'recipesView.recipeExportedTitle', defaultMessage: 'Recipe exported' },
  recipeExportedMsg: {
    id: 'recipesView.recipeExportedMsg',
    defaultMessage: 'Recipe saved to {filePath}',
  },
  exportFailedTitle: { id: 'recipesView.exportFailedTitle', defaultMessage: 'Export failed' },
  exportFailedMsg: {
    id: 'recipesView.exportFailedMsg',
    defaultMessage: 'Failed to export recipe to file',
  },
  scheduleDialogTitle: {
    id: 'recipesView.scheduleDialogTitle',
    defaultMessage: '{action} Schedule',
  },
  removeSchedule: { id: 'recipesView.removeSchedule', defaultMessage: 'Remove Schedule' },
  scheduleSavedTitle: { id: 'recipesView.scheduleSavedTitle', defaultMessage: 'Schedule saved' },
  scheduleSavedMsg: {
    id: 'recipesView.scheduleSavedMsg',
    defaultMessage: 'Recipe will run {schedule}',
  },
  scheduleRemovedTitle: {
    id: 'recipesView.scheduleRemovedTitle',
    defaultMessage: 'Schedule removed',
  },
  scheduleRemovedMsg: {
    id: 'recipesView.scheduleRemovedMsg',
    defaultMessage: 'Recipe will no longer run automatically',
  },
  slashCommandTitle: { id: 'recipesView.slashCommandTitle', defaultMessage: 'Slash Command' },
  slashCommandDescription: {
    id: 'recipesView.slashCommandDescription',
    defaultMessage: 'Set a slash command to quickly run this recipe from any chat',
  },
  slashCommandPlaceholder: {
    id: 'recipesView.slashCommandPlaceholder',
    defaultMessage: 'command-name',
  },
  slashCommandUsageHint: {
    id: 'recipesView.slashCommandUsageHint',
    defaultMessage: 'Use /{command} in any chat to run this recipe',
  },
  slashCommandSavedTitle: {
    id: 'recipesView.slashCommandSavedTitle',
    defaultMessage: 'Slash command saved',
  },
  slashCommandSavedMsg: {
    id: 'recipesView.slashCommandSavedMsg',
    defaultMessage: 'Use /{command} to run this recipe',
  },
  slashCommandRemovedTitle: {
    id: 'recipesView.slashCommandRemovedTitle',
    defaultMessage: 'Slash command removed',
  },
  slashCommandRemovedMsg: {
    id: 'recipesView.slashCommandRemovedMsg',
    defaultMessage: 'Recipe slash command has been removed',
  },
  cancel: { id: 'recipesView.cancel', defaultMessage: 'Cancel' },
  save: { id: 'recipesView.save', defaultMessage: 'Save' },
  remove: { id: 'recipesView.remove', defaultMessage: 'Remove' },
});
