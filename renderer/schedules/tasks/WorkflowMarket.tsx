/*
 * Lists task templates as cards that can be searched and filtered, opens one in a dialog, and lets
 * the user keep it as a recipe or start a task from it. The shown list is worked out on each
 * render from the category and search text held here. Whether a template is kept is not stored
 * either but read from `saved`, so after an add the button changes only once `refresh` has led to
 * a new `saved`. Cards and dialog draw the same pair of buttons, and one add at a time runs for
 * them all.
 */
import { ArrowRight, Check, ChevronRight, Plus, SearchX } from 'lucide-react';
import { useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { saveOwnRecipe } from '../../agent/recipes/ownRecipes.ts';
import type { SavedRecipe } from '../../agent/recipes/savedRecipes.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { SearchField } from '../../shell/ui/SearchField.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { FilterButton } from '../../shell/ui/FilterButton.tsx';
import {
  findTaskTemplates,
  isTemplateSaved,
  type TaskTemplate,
  taskTemplateCategories,
  type TaskTemplateCategory,
  templateToRecipe,
} from './taskTemplates.ts';

interface WorkflowMarketProps {
  saved: readonly SavedRecipe[];
  refresh: () => Promise<void>;
  /**
   * Taken as `startTask` by the component: a name that begins with `use` counts as a hook to
   * React's lint rules, and hooks may not be called from an event handler.
   */
  useTemplate: (template: TaskTemplate) => void;
  /**
   * While true nothing can be added or started, in the list or in the dialog.
   */
  busy: boolean;
}

/** The templates that the product brings along: to read, to keep as workflows, to start at once. */
export function WorkflowMarket({
  saved,
  refresh,
  useTemplate: startTask,
  busy,
}: WorkflowMarketProps) {
  const [search, setSearch] = useState('');
  // Undefined stands for all categories, which is also what the first filter button sets.
  const [category, setCategory] = useState<TaskTemplateCategory>();
  const [opened, setOpened] = useState<TaskTemplate>();
  // The title of the template being saved, empty when none is. A title is enough to tell which
  // one, since no two templates share it.
  const [adding, setAdding] = useState('');
  // Stands beside `adding` because state changes only with the next render: two quick clicks would
  // both see the old value, while the ref blocks the second at once.
  const isAdding = useRef(false);
  const templates = findTaskTemplates(category, search);

  // Compares title and instructions, so a kept recipe that the user has since edited no longer
  // counts, and its template can be added again.
  const isSaved = (template: TaskTemplate) =>
    saved.some(({ recipe }) => isTemplateSaved(recipe, template));

  async function add(template: TaskTemplate): Promise<void> {
    // The add button still sends clicks when it looks disabled, so this line is what really stops
    // a second save.
    if (isAdding.current || busy || isSaved(template)) return;
    isAdding.current = true;
    setAdding(template.title);
    try {
      await saveOwnRecipe(templateToRecipe(template));
      // Awaited before the success toast, and while `adding` is still set, so the buttons stay off
      // until the list of kept recipes has been asked for again.
      await refresh();
      showSuccessToast({ title: template.title, msg: '已添加到「我的工作流」' });
    } catch (error) {
      // A message that is blank after trimming gives way to the general advice to try again later.
      const msg = getErrorMessage(error, ' ').trim() || '请稍后再试';
      showErrorToast({ title: '工作流未保存', msg });
    } finally {
      // Reset after a failure too, otherwise no template could be added until the component is
      // mounted anew.
      isAdding.current = false;
      setAdding('');
    }
  }

  // Being saved wins over being added: when the new `saved` arrives while `adding` is still set,
  // the button goes straight to the check mark.
  const actions = (template: TaskTemplate, isMain = false) => (
    <TemplateActions
      isMain={isMain}
      state={isSaved(template) ? 'saved' : adding === template.title ? 'adding' : 'new'}
      disabled={busy || adding !== ''}
      add={() => void add(template)}
      start={() => {
        // Closes the dialog when the start came from there; from a card nothing is open and this
        // changes nothing.
        setOpened(undefined);
        startTask(template);
      }}
    />
  );

  return (
    <div className="grid gap-4">
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <fieldset aria-label="分类" className="flex flex-wrap gap-1">
          {[undefined, ...taskTemplateCategories].map((name) => (
            <FilterButton
              key={name ?? ''}
              isPressed={name === category}
              onClick={() => setCategory(name)}
            >
              {name ?? '全部'}
            </FilterButton>
          ))}
        </fieldset>
        <SearchField
          label="搜索市场工作流"
          placeholder="搜索工作流"
          className="ml-auto"
          value={search}
          onChange={setSearch}
        />
      </div>
      {templates.length > 0 ? (
        <ul className="grid grid-cols-[repeat(auto-fill,minmax(264px,1fr))] gap-3">
          {templates.map((template) => (
            <li
              key={template.title}
              className="flex flex-col rounded-lg border bg-background-primary"
            >
              <button
                type="button"
                className="group flex flex-1 flex-col rounded-lg px-4 pt-3.5 pb-2 text-left"
                onClick={() => setOpened(template)}
              >
                <span className="flex items-center gap-1.5 text-xs text-text-secondary">
                  <template.icon aria-hidden className="size-4" strokeWidth={1.75} />
                  {template.category}
                  <ChevronRight aria-hidden className="size-3" strokeWidth={2} />
                </span>
                <b className="mt-2 text-md group-hover:underline">{template.title}</b>
                <span className="mt-0.5 text-sm text-pretty text-text-secondary">
                  {template.description}
                </span>
              </button>
              <div className="px-2 pb-2">{actions(template)}</div>
            </li>
          ))}
        </ul>
      ) : (
        <EmptyState
          icon={SearchX}
          title="没找到匹配的工作流"
          className="py-16"
          actions={
            <Button
              variant="outline"
              size="xs"
              onClick={() => {
                // Both are cleared, as either one alone may be what leaves the list empty.
                setCategory(undefined);
                setSearch('');
              }}
            >
              清除筛选
            </Button>
          }
        />
      )}
      {opened && (
        <DialogFrame
          title={opened.title}
          description={opened.description}
          className="sm:max-w-[560px]"
          onClose={() => setOpened(undefined)}
        >
          <TemplateDetails template={opened} />
          {actions(opened, true)}
        </DialogFrame>
      )}
    </div>
  );
}

/**
 * The step texts serve as React keys, so the steps of one template must differ from each other.
 */
function TemplateDetails({ template: { input, steps, output } }: { template: TaskTemplate }) {
  return (
    <div className="-mx-6 grid gap-4 overflow-y-auto px-6 leading-relaxed [&_h3]:font-semibold">
      <section>
        <h3>需要提供</h3>
        <p>{input}</p>
      </section>
      <section>
        <h3>执行步骤</h3>
        <ol className="list-decimal space-y-1 pl-5 marker:text-text-tertiary">
          {steps.map((step) => (
            <li key={step}>{step}</li>
          ))}
        </ol>
      </section>
      <section>
        <h3>交付内容</h3>
        <p>{output}</p>
      </section>
    </div>
  );
}

/**
 * The keys are the states that the add button can have. `as const` keeps each pair a tuple, so
 * that icon and label come out with their own types.
 */
const addLabels = {
  saved: [Check, '已添加'],
  adding: [Spinner, '添加中…'],
  new: [Plus, '添加到我的'],
} as const;

interface TemplateActionsProps {
  /** The template stands alone, and starting it is what one came for. */
  isMain: boolean;
  state: keyof typeof addLabels;
  /**
   * Turns both buttons off. The state, in contrast, concerns adding alone: a template already kept
   * can still be started.
   */
  disabled: boolean;
  add: () => void;
  start: () => void;
}

/**
 * The two buttons are turned off in different ways: starting is really disabled, adding only says
 * so through `aria-disabled` and relies on its handler to ignore the click.
 */
function TemplateActions({ isMain, state, disabled, add, start }: TemplateActionsProps) {
  const [Icon, label] = addLabels[state];
  return (
    <div className={isMain ? '-ml-2 flex justify-between gap-2' : 'flex justify-between gap-2'}>
      {/* Not `disabled`: whoever pressed it by key would lose the focus. */}
      <Button
        variant="ghost"
        size="sm"
        className="px-2 aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
        aria-disabled={disabled || state !== 'new'}
        onClick={add}
      >
        <Icon aria-hidden />
        {label}
      </Button>
      <Button
        variant={isMain ? 'default' : 'outline'}
        size="sm"
        disabled={disabled}
        onClick={start}
      >
        立即使用
        <ArrowRight aria-hidden />
      </Button>
    </div>
  );
}
