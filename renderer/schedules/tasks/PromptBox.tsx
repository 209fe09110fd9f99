/*
 * Shows the prompt, the referenced paths and the model as one framed box. All parts receive the
 * same `task`, read its form and send changes back through it. The only state kept here is whether
 * the settings dialog is open. Adding a reference is left to the task, removing one is done here
 * by passing on a shorter list.
 */
import { Paperclip, X } from 'lucide-react';
import { useState } from 'react';
import { setCloudModelSettings } from '../../models/cloud/cloudModelCatalog.ts';
import { CloudModelPicker } from '../../models/cloud/CloudModelPicker.tsx';
import { CloudModelSettingsDialog } from '../../models/cloud/CloudModelSettingsDialog.tsx';
import { dirDisplayName } from '../../sessions/sidebarState.ts';
import { pickClass } from '../../shell/ui/pickClass.ts';
import { Select } from '../../shell/ui/Select.tsx';
import type { NewTask } from './useNewTask.ts';

interface PartProps {
  task: NewTask;
}

/** What the task is told: its words, the files they are about, and the model that reads them. */
export function PromptBox({ task }: PartProps) {
  const { form, change, activity } = task;
  const busy = activity !== undefined;
  return (
    <div className="rounded-lg border border-border-tertiary has-[textarea:focus]:border-ring-primary">
      <textarea
        aria-label="提示词"
        placeholder="添加提示词"
        className="block field-sizing-content max-h-60 min-h-24 w-full resize-none bg-transparent px-3 py-2 text-md caret-accent-ink outline-none disabled:opacity-50"
        disabled={busy}
        value={form.prompt}
        onChange={({ target }) => change({ prompt: target.value })}
      />
      {form.references.length > 0 && <References task={task} />}
      <div className="flex items-center justify-between gap-2 px-1 pb-1">
        <button
          type="button"
          className={pickClass}
          disabled={busy}
          onClick={() => void task.addReference()}
        >
          <Paperclip aria-hidden className="size-3.5" strokeWidth={2} />
          引用本机文件或文件夹
        </button>
        <ModelControl task={task} />
      </div>
    </div>
  );
}

function References({ task: { form, change, activity } }: PartProps) {
  const { references } = form;
  return (
    <ul className="flex flex-wrap gap-1.5 px-3 pb-2">
      {references.map((path) => {
        // The short name is for reading only. Two files in different folders may share it, so the
        // key, the tooltip and the removal go by the full path.
        const name = dirDisplayName(path);
        return (
          <li key={path} className="max-w-full">
            <button
              type="button"
              title={path}
              aria-label={`移除 ${name}`}
              disabled={activity !== undefined}
              className="flex h-6 max-w-full items-center gap-1 rounded-sm border px-2 text-xs text-text-secondary hover:bg-background-secondary disabled:opacity-50"
              onClick={() => change({ references: references.filter((other) => other !== path) })}
            >
              <span className="truncate">{name}</span>
              <X aria-hidden className="size-3 shrink-0" strokeWidth={2} />
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * The control has three forms: a line of text until the choices are there, a plain select for
 * models that are not from the cloud, and the cloud picker with its settings.
 */
function ModelControl({ task: { form, change, choices, activity, error } }: PartProps) {
  // Stays above the early returns, because React needs the same hooks in the same order on each
  // render, and the choices arrive only after the first ones.
  const [isConfiguring, setConfiguring] = useState(false);
  const busy = activity !== undefined;
  // Missing choices alone do not tell a failed read from one still going on; the task's error
  // does.
  if (!choices) {
    return (
      <span className="px-2 text-xs text-text-tertiary">
        {error ? '暂不可用' : '正在读取模型…'}
      </span>
    );
  }
  // Here the model ids serve as labels too, and there is nothing to configure.
  if (!choices.cloud) {
    return (
      <Select
        aria-label="对话模型"
        inBar
        className="max-w-64"
        disabled={busy}
        options={choices.models.map((id) => ({ value: id, label: id }))}
        value={form.model}
        onValueChange={(model) => change({ model })}
      />
    );
  }
  // The settings dialog is mounted only while it is open, so each opening starts from fresh state
  // and with the model chosen at that time.
  return (
    <>
      <CloudModelPicker
        models={choices.models}
        model={form.model}
        disabled={busy}
        onChange={(model) => change({ model })}
        onConfigure={() => setConfiguring(true)}
      />
      {isConfiguring && (
        <CloudModelSettingsDialog
          current
          model={form.model}
          onClose={() => setConfiguring(false)}
          onSaved={setCloudModelSettings}
        />
      )}
    </>
  );
}
