/*
 * Holds the texts for the screens around local models, in three groups: managing models, searching
 * for them, and signing in to Hugging Face. Each entry joins an id to its English default, and
 * components pass an entry to formatMessage. The groups repeat some key names, such as title,
 * recommended and downloading; the prefix of the id keeps those entries apart.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * Names in braces are filled in by the caller and must match exactly: {model} in the labels for
 * cancelling and deleting, {time} for what remains, and three values for the progress. The percent
 * sign belongs to the progress text, so the caller passes the bare number, and 42 reads as "42%".
 * The retry text is also used by the model settings panel, so a new wording shows there too.
 */
export const inferenceMessages = defineMessages({
  title: { id: 'localInferenceSettings.title', defaultMessage: 'Local Inference Models' },
  description: {
    id: 'localInferenceSettings.description',
    defaultMessage:
      'Download and manage local LLM models for inference without API keys. Search Hugging Face for GGUF models.',
  },
  huggingFaceSignInNote: {
    id: 'localInferenceSettings.huggingFaceSignInNote',
    defaultMessage:
      'Sign in to increase rate limits when searching and downloading models, and to access private or gated Hugging Face repositories.',
  },
  downloading: { id: 'localInferenceSettings.downloading', defaultMessage: 'Downloading' },
  downloadProgress: {
    id: 'localInferenceSettings.downloadProgress',
    defaultMessage: '{downloaded} / {total} ({percent}%)',
  },
  remaining: { id: 'localInferenceSettings.remaining', defaultMessage: '{time} remaining' },
  downloadFailed: {
    id: 'localInferenceSettings.downloadFailed',
    defaultMessage: 'Download failed',
  },
  downloadCancelled: {
    id: 'localInferenceSettings.downloadCancelled',
    defaultMessage: 'Download cancelled',
  },
  cancelDownload: {
    id: 'localInferenceSettings.cancelDownload',
    defaultMessage: 'Cancel the download of {model}',
  },
  retry: { id: 'localInferenceSettings.retry', defaultMessage: 'Retry' },
  dismiss: { id: 'localInferenceSettings.dismiss', defaultMessage: 'Dismiss' },
  downloadedModels: {
    id: 'localInferenceSettings.downloadedModels',
    defaultMessage: 'Downloaded Models',
  },
  loadedInMemory: {
    id: 'localInferenceSettings.loadedInMemory',
    defaultMessage: 'Loaded in memory',
  },
  recommended: { id: 'localInferenceSettings.recommended', defaultMessage: 'Recommended' },
  modelSettingsTitle: {
    id: 'localInferenceSettings.modelSettingsTitle',
    defaultMessage: 'Model settings',
  },
  evictFromMemory: {
    id: 'localInferenceSettings.evictFromMemory',
    defaultMessage: 'Evict from memory',
  },
  noModels: { id: 'localInferenceSettings.noModels', defaultMessage: 'No models available' },
  modelSettings: { id: 'localInferenceSettings.modelSettings', defaultMessage: 'Model Settings' },
  deleteModel: { id: 'localInferenceSettings.deleteModel', defaultMessage: 'Delete {model}' },
  deleteConfirm: {
    id: 'localInferenceSettings.deleteConfirm',
    defaultMessage: 'Delete this model? You can re-download it later.',
  },
});

/**
 * The warning tooLarge takes {size} and {available} as they should appear, units included, because
 * the text adds none. An empty result and a failed search have separate texts, so that a failure
 * does not read as if nothing matched.
 */
export const searchMessages = defineMessages({
  searchHuggingFace: {
    id: 'huggingFaceModelSearch.searchHuggingFace',
    defaultMessage: 'Search HuggingFace',
  },
  searchPlaceholder: {
    id: 'huggingFaceModelSearch.searchPlaceholder',
    defaultMessage: 'Search for local models...',
  },
  loadingVariants: {
    id: 'huggingFaceModelSearch.loadingVariants',
    defaultMessage: 'Loading variants...',
  },
  recommended: { id: 'huggingFaceModelSearch.recommended', defaultMessage: 'Recommended' },
  download: { id: 'huggingFaceModelSearch.download', defaultMessage: 'Download' },
  downloaded: { id: 'huggingFaceModelSearch.downloaded', defaultMessage: 'Downloaded' },
  downloading: { id: 'huggingFaceModelSearch.downloading', defaultMessage: 'Downloading…' },
  tooLarge: {
    id: 'huggingFaceModelSearch.tooLarge',
    defaultMessage: 'May not fit in memory ({size} model, {available} available)',
  },
  noGgufModels: {
    id: 'huggingFaceModelSearch.noGgufModels',
    defaultMessage: 'No compatible local models found for this query.',
  },
  searchFailed: {
    id: 'huggingFaceModelSearch.searchFailed',
    defaultMessage: 'Search failed. Please try again.',
  },
});

/**
 * Covers the steps of signing in: the offer, the wait, the success and the failure. The last one
 * needs an {error} value with the reason.
 */
export const signInMessages = defineMessages({
  title: { id: 'huggingFaceSignInPrompt.title', defaultMessage: 'Hugging Face' },
  signIn: { id: 'huggingFaceSignInPrompt.signIn', defaultMessage: 'Sign in' },
  signingIn: { id: 'huggingFaceSignInPrompt.signingIn', defaultMessage: 'Signing in...' },
  signedIn: {
    id: 'huggingFaceSignInPrompt.signedIn',
    defaultMessage: 'Hugging Face signed in',
  },
  failedToConfigure: {
    id: 'huggingFaceSignInPrompt.failedToConfigure',
    defaultMessage: 'Failed to sign in to Hugging Face: {error}',
  },
});
