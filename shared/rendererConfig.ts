/** What a window is told once, when it is created. Keys without a value are absent. */
export interface RendererConfig {
  NIMBREL_DEFAULT_PROVIDER?: string;
  NIMBREL_DEFAULT_MODEL?: string;
  /** The JSON text of a list of models offered instead of the providers' own. */
  NIMBREL_PREDEFINED_MODELS?: string;
  /** The folder of the agent server's data. */
  NIMBREL_PATH_ROOT?: string;
  NIMBREL_WORKING_DIR?: string;
  NIMBREL_EXTERNAL_BACKEND?: boolean;
  NIMBREL_EXTERNAL_BACKEND_URL?: string;
  NIMBREL_EXTERNAL_BACKEND_SOURCE?: 'env' | 'settings' | '';
  /** Read it through `appConfig.get`, which asks for the language now in force. */
  NIMBREL_LOCALE?: string;
  NIMBREL_ALLOWLIST_WARNING?: boolean;
  /** The folder that was asked for when the window was opened. */
  REQUEST_DIR?: string;
  NIMBREL_VERSION?: string;
  /** Where the cloud service is; its web pages lie there too. */
  serviceOrigin?: string;
  /** The WeChat account of the service's staff. */
  customerServiceId?: string;
  recipeDeeplink?: string;
  recipeId?: string;
  recipeParameters?: Record<string, string>;
  scheduledJobId?: string;
  SECURITY_ML_MODEL_MAPPING?: string;
  SECURITY_PROMPT_ENABLED_OVERRIDE?: string;
  SECURITY_COMMAND_CLASSIFIER_ENABLED_OVERRIDE?: string;
}
