/*
 * Shows the dialog that creates a schedule or changes the times of one. ScheduleModal picks the
 * dialog by whether a schedule was passed, and both dialogs fill the same Frame, which keeps the
 * cron text, its validity and the buttons. For a new schedule, the recipe lives in a ScheduleForm
 * whose store the field components read; the cron joins it at submit. Saving is left to the
 * caller, whose progress and error come back in as props.
 */
import { FolderOpen } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { ScheduledJob } from '../../agent/records/sessions.ts';
import { useStore } from '../../lib/store.ts';
import { StyledSelect } from '../../models/StyledSelect.tsx';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { DialogFooter } from '../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../shell/ui/Tabs.tsx';
import { CronPicker } from '../cron/CronPicker.tsx';
import { useTaskMetadata } from '../tasks/taskMetadata.ts';
import { type RecipeSource, ScheduleForm, type ScheduleSubmission } from './scheduleForm.ts';

/**
 * The words in braces are filled from the values given to formatMessage. A placeholder that is
 * renamed here has to be renamed at its call too, as with {path} in RecipeFields.
 */
const messages = defineMessages({
  editSchedule: { id: 'scheduleModal.editSchedule', defaultMessage: 'Edit Schedule' },
  createNewSchedule: {
    id: 'scheduleModal.createNewSchedule',
    defaultMessage: 'Create New Schedule',
  },
  nameLabel: { id: 'scheduleModal.nameLabel', defaultMessage: 'Name:' },
  namePlaceholder: {
    id: 'scheduleModal.namePlaceholder',
    defaultMessage: 'e.g., daily-summary-job',
  },
  sourceLabel: { id: 'scheduleModal.sourceLabel', defaultMessage: 'Source:' },
  browseYaml: { id: 'scheduleModal.browseYaml', defaultMessage: 'Browse for YAML file...' },
  selected: { id: 'scheduleModal.selected', defaultMessage: 'Selected: {path}' },
  deepLinkPlaceholder: {
    id: 'scheduleModal.deepLinkPlaceholder',
    defaultMessage: 'Paste orvane://recipe link here...',
  },
  selectRecipePlaceholder: {
    id: 'scheduleModal.selectRecipePlaceholder',
    defaultMessage: 'Select a saved recipe',
  },
  alreadyScheduledOption: {
    id: 'scheduleModal.alreadyScheduledOption',
    defaultMessage: '{title} (already scheduled)',
  },
  loadingRecipes: { id: 'scheduleModal.loadingRecipes', defaultMessage: 'Loading recipes...' },
  noSavedRecipes: { id: 'scheduleModal.noSavedRecipes', defaultMessage: 'No saved recipes found.' },
  failedLoadRecipes: {
    id: 'scheduleModal.failedLoadRecipes',
    defaultMessage: 'Failed to load recipes.',
  },
  recipeParsed: { id: 'scheduleModal.recipeParsed', defaultMessage: 'Recipe parsed successfully' },
  recipeTitle: { id: 'scheduleModal.recipeTitle', defaultMessage: 'Title: {title}' },
  recipeDescription: {
    id: 'scheduleModal.recipeDescription',
    defaultMessage: 'Description: {description}',
  },
  scheduleLabel: { id: 'scheduleModal.scheduleLabel', defaultMessage: 'Schedule:' },
  cancel: { id: 'scheduleModal.cancel', defaultMessage: 'Cancel' },
  updating: { id: 'scheduleModal.updating', defaultMessage: 'Updating...' },
  creating: { id: 'scheduleModal.creating', defaultMessage: 'Creating...' },
  updateSchedule: { id: 'scheduleModal.updateSchedule', defaultMessage: 'Update Schedule' },
  createSchedule: { id: 'scheduleModal.createSchedule', defaultMessage: 'Create Schedule' },
});

/**
 * Keyed by the values of RecipeSource, as the tabs look up their label with sources[value]. The
 * labels for links and saved recipes also name the input and the select below them, which have no
 * visible label of their own.
 */
const sources = defineMessages<RecipeSource>({
  file: { id: 'scheduleModal.yaml', defaultMessage: 'YAML' },
  deeplink: { id: 'scheduleModal.deepLink', defaultMessage: 'Deep link' },
  saved: { id: 'scheduleModal.savedRecipes', defaultMessage: 'Saved recipes' },
});

/**
 * The keys are the problem codes that ScheduleForm puts into its state, and NewDialog looks a code
 * up here as it stands. A code that is added there needs its text here. A problem that comes with
 * its own text does not pass through this table.
 */
const problems = defineMessages({
  invalidDeepLink: {
    id: 'scheduleModal.invalidDeepLink',
    defaultMessage: 'Invalid deep link. Please use an orvane://recipe link.',
  },
  failedReadFile: {
    id: 'scheduleModal.failedReadFile',
    defaultMessage: 'Failed to read the selected file.',
  },
  failedParseRecipe: {
    id: 'scheduleModal.failedParseRecipe',
    defaultMessage: 'Failed to parse recipe from file.',
  },
  invalidFileType: {
    id: 'scheduleModal.invalidFileType',
    defaultMessage: 'Invalid file type: Please select a YAML file (.yaml or .yml)',
  },
  scheduleIdRequired: {
    id: 'scheduleModal.scheduleIdRequired',
    defaultMessage: 'Schedule ID is required.',
  },
  provideValidRecipe: {
    id: 'scheduleModal.provideValidRecipe',
    defaultMessage: 'Please provide a valid recipe source.',
  },
  recipeAlreadyScheduled: {
    id: 'scheduleModal.recipeAlreadyScheduled',
    defaultMessage: 'This recipe already has a schedule. Edit it from the Recipes list.',
  },
});

/**
 * Only the visible mark. The rule itself is kept elsewhere: ScheduleForm.submit refuses an empty
 * name or a recipe that is not there yet.
 */
const required = <span className="text-text-danger"> *</span>;

/**
 * Lets the user pick from the list that ScheduleForm began to fetch when the source became
 * 'saved'. It does not load anything itself, it only shows how far that fetch has come.
 */
function SavedRecipes({ form }: { form: ScheduleForm }) {
  const { formatMessage } = useIntl();
  const { saved, savedId } = useStore(form.state);
  if (saved === 'failed') return <ErrorLine text={formatMessage(messages.failedLoadRecipes)} />;
  // `saved` is either a list or a word, so the word has to be tested before the length: 'loading'
  // has a length of 7 and would otherwise go on to `map`, which a string does not have. Past this
  // line it is a list with at least one recipe.
  if (saved === 'loading' || saved.length === 0) {
    const text = saved === 'loading' ? messages.loadingRecipes : messages.noSavedRecipes;
    return <output className="text-sm text-text-secondary">{formatMessage(text)}</output>;
  }
  // Recipes that already have a cron stay in the list, marked as such: one titled 'Daily' reads
  // 'Daily (already scheduled)'. Picking one is refused by form.chooseSaved, which then reports
  // the problem instead of selecting it.
  const options = saved.map(({ id, recipe, schedule_cron: cron }) => {
    // An empty title falls back to the id as well, so that no option is blank.
    const title = recipe.title || id;
    return {
      value: id,
      label: cron ? formatMessage(messages.alreadyScheduledOption, { title }) : title,
    };
  });
  // The selection is derived from savedId and not kept here. When the form refuses a recipe,
  // savedId is undefined, no option matches and the select shows nothing chosen. Clearing it calls
  // chooseSaved with undefined, which drops the recipe as well.
  return (
    <StyledSelect
      aria-label={formatMessage(sources.saved)}
      placeholder={formatMessage(messages.selectRecipePlaceholder)}
      options={options}
      value={options.find(({ value }) => value === savedId) ?? null}
      isClearable
      onChange={(option) => form.chooseSaved(option?.value)}
    />
  );
}

/**
 * One summary serves the three sources, because each of them ends in the same `recipe` field. The
 * form empties that field as soon as a link is edited or another file is taken, so the summary
 * goes away until the new recipe has been read.
 */
function RecipeSummary({ form }: { form: ScheduleForm }) {
  const { formatMessage } = useIntl();
  const recipe = useStore(form.state, (state) => state.recipe);
  if (!recipe) return null;
  const { title, description } = recipe;
  return (
    <output className="block rounded-md bg-background-secondary px-3 py-2 text-sm wrap-anywhere">
      <span className="block text-text-success">✓ {formatMessage(messages.recipeParsed)}</span>
      <span className="block">{formatMessage(messages.recipeTitle, { title })}</span>
      <span className="line-clamp-3 text-text-secondary">
        {formatMessage(messages.recipeDescription, { description })}
      </span>
    </output>
  );
}

/** Where the recipe of a new schedule comes from. */
function RecipeFields({ form }: { form: ScheduleForm }) {
  const { formatMessage } = useIntl();
  // These values come from the form's store, never from state of this component. That matters
  // because the form also changes them by itself: a recipe that was read sets the name from its
  // title, and a change of source empties the path and the link.
  const { source, name, filePath, deepLink } = useStore(form.state);
  // The name is asked for files and links only, where it becomes the id of the schedule. A saved
  // recipe is submitted by its recipeId, so a name would have no effect. A name typed earlier
  // survives a change of source and is there again when the user returns.
  return (
    <>
      {source !== 'saved' && (
        <Field
          label={
            <>
              {formatMessage(messages.nameLabel)}
              {required}
            </>
          }
        >
          <Input
            required
            placeholder={formatMessage(messages.namePlaceholder)}
            value={name}
            onChange={({ currentTarget }) => form.setName(currentTarget.value)}
          />
        </Field>
      )}
      <Tabs
        value={source}
        onValueChange={(value: RecipeSource) => form.setSource(value)}
        className="grid gap-2"
      >
        <span className="text-sm">
          {formatMessage(messages.sourceLabel)}
          {required}
        </span>
        <TabsList className="flex">
          {(['file', 'deeplink', 'saved'] as const).map((value) => (
            <TabsTrigger key={value} value={value}>
              {formatMessage(sources[value])}
            </TabsTrigger>
          ))}
        </TabsList>
        <TabsContent value="file" className="grid justify-items-start gap-1">
          <Button variant="outline" size="sm" onClick={() => void form.chooseFile()}>
            <FolderOpen aria-hidden />
            {formatMessage(messages.browseYaml)}
          </Button>
          {filePath && (
            <span className="text-xs wrap-anywhere text-text-secondary">
              {formatMessage(messages.selected, { path: filePath })}
            </span>
          )}
        </TabsContent>
        <TabsContent value="deeplink">
          <Input
            aria-label={formatMessage(sources.deeplink)}
            placeholder={formatMessage(messages.deepLinkPlaceholder)}
            spellCheck={false}
            value={deepLink}
            onChange={({ currentTarget }) => void form.setDeepLink(currentTarget.value)}
          />
        </TabsContent>
        <TabsContent value="saved">
          <SavedRecipes form={form} />
        </TabsContent>
        <RecipeSummary form={form} />
      </Tabs>
    </>
  );
}

/**
 * Frame knows nothing of recipes, so its onSubmit takes the cron alone. A plain string is also a
 * valid ScheduleSubmission, which is why EditDialog can hand the caller's onSubmit straight
 * through.
 */
type FrameProps = Omit<ScheduleModalProps, 'initialDeepLink' | 'onSubmit'> & {
  title: string;
  subtitle?: string;
  submitLabel: string;
  onSubmit: (cron: string) => void;
  children?: ReactNode;
};

/**
 * The part that both dialogs share. Its children are the fields that come before the times, and
 * only NewDialog has any.
 */
function Frame(props: FrameProps) {
  const { title, subtitle, schedule, submitLabel, onSubmit, onClose } = props;
  const { isLoadingExternally: isBusy, apiErrorExternally: error } = props;
  const { formatMessage } = useIntl();
  // Starts empty even when a schedule is being edited: the cron to submit is whatever CronPicker
  // last reported through onChange. The picker therefore has to report its starting value too, not
  // just later changes.
  const [cron, setCron] = useState('');
  // True until the picker says otherwise, so the submit button is not disabled by validity before
  // the first report.
  const [isValid, setValid] = useState(true);
  // The form's onSubmit tests validity and progress itself, besides the disabled button, so a
  // submit that comes another way cannot send a bad cron or save twice. The description is left
  // out altogether when there is no subtitle, instead of being passed as undefined. Only the
  // middle part scrolls, which keeps the footer with its buttons in view.
  return (
    <DialogFrame
      title={
        <span className="flex items-center gap-2">
          <kindIcons.schedule aria-hidden className="size-4" strokeWidth={1.75} />
          {title}
        </span>
      }
      {...(subtitle && { description: subtitle })}
      className="sm:max-w-[600px]"
      busy={isBusy}
      holdsInput
      onClose={onClose}
    >
      <Form
        className="flex min-h-0 flex-col gap-4"
        onSubmit={() => isValid && !isBusy && onSubmit(cron)}
      >
        <div className="-mx-6 grid gap-4 overflow-y-auto px-6 py-1">
          <ErrorLine text={error ?? ''} />
          {props.children}
          <fieldset className="min-w-0">
            <legend className="mb-2">{formatMessage(messages.scheduleLabel)}</legend>
            <CronPicker schedule={schedule} onChange={setCron} isValid={setValid} />
          </fieldset>
        </div>
        <DialogFooter>
          <Button variant="outline" disabled={isBusy} onClick={onClose}>
            {formatMessage(messages.cancel)}
          </Button>
          <Button type="submit" disabled={isBusy || !isValid}>
            {isBusy && <Spinner />}
            {submitLabel}
          </Button>
        </DialogFooter>
      </Form>
    </DialogFrame>
  );
}

interface ScheduleModalProps {
  /**
   * Cancel and the dialog frame use it. Nothing here calls it after a submit, so the caller has to
   * take the dialog away once saving has worked.
   */
  onClose: () => void;
  /**
   * Gets the bare cron string when a schedule was passed, and an object with the recipe and the
   * cron when not.
   */
  onSubmit: (submission: ScheduleSubmission) => void;
  /** The schedule to change, of which only the times can be; none for a new one. */
  schedule?: ScheduledJob | undefined;
  /** The caller is saving. */
  isLoadingExternally: boolean;
  /** Why the caller could not save. */
  apiErrorExternally?: string | undefined;
  /** The link of a recipe that a new schedule starts with. */
  initialDeepLink?: string | undefined;
}

/** Schedules a recipe, or changes when a schedule runs. The caller does it and says how it went. */
export function ScheduleModal({ schedule, initialDeepLink, ...rest }: ScheduleModalProps) {
  // The keys make React build a fresh dialog when the schedule or the link changes. The cron and
  // the ScheduleForm are created once per mounted dialog, so without a key, going from one
  // schedule to another would keep the cron of the first.
  return schedule ? (
    <EditDialog key={schedule.id} schedule={schedule} {...rest} />
  ) : (
    <NewDialog key={initialDeepLink} initialDeepLink={initialDeepLink} {...rest} />
  );
}

/**
 * Needs no ScheduleForm, as the recipe of an existing schedule stays as it is. onSubmit travels in
 * `rest` to Frame, so the caller receives just the new cron.
 */
function EditDialog({ schedule, ...rest }: ScheduleModalProps & { schedule: ScheduledJob }) {
  const { formatMessage } = useIntl();
  const metadata = useTaskMetadata();
  const label = rest.isLoadingExternally ? messages.updating : messages.updateSchedule;
  return (
    <Frame
      {...rest}
      title={formatMessage(messages.editSchedule)}
      subtitle={metadata.read(schedule.id)?.title || schedule.id}
      schedule={schedule}
      submitLabel={formatMessage(label)}
    />
  );
}

function NewDialog({ initialDeepLink, onSubmit, ...rest }: ScheduleModalProps) {
  const { formatMessage } = useIntl();
  // The function form of useState builds the form on the first render only. Building it directly
  // would make another one at every render, and with a link each of them would start to decode it.
  const [form] = useState(() => new ScheduleForm(initialDeepLink));
  const problem = useStore(form.state, (state) => state.problem);
  // When something is missing, form.submit returns undefined and has already put the reason into
  // its state. The caller is not called then, and the reason appears through `problem`.
  const submit = (cron: string) => {
    const submission = form.submit(cron);
    if (submission) onSubmit(submission);
  };
  const label = rest.isLoadingExternally ? messages.creating : messages.createSchedule;
  // `rest` holds no schedule here, so CronPicker starts without one. Two errors can show at once:
  // the caller's, drawn by Frame, and the form's problem below it. A problem that is a string is a
  // code to translate, while an object carries text that is shown unchanged.
  return (
    <Frame
      {...rest}
      title={formatMessage(messages.createNewSchedule)}
      submitLabel={formatMessage(label)}
      onSubmit={submit}
    >
      {problem && (
        <ErrorLine
          text={typeof problem === 'string' ? formatMessage(problems[problem]) : problem.text}
        />
      )}
      <RecipeFields form={form} />
    </Frame>
  );
}
