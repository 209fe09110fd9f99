/*
 * Asks for the name, description and body of a new skill and hands them to `createSkill`. The form
 * closes itself through `onClose` after success; after a failure it stays open with the error and
 * the text typed so far.
 */
import { useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { Field } from '../../shell/ui/Field.tsx';
import { FormDialog } from '../../shell/ui/FormDialog.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { LongTextField } from '../../shell/ui/LongTextField.tsx';
import { createSkill } from './skillDocuments.ts';

/**
 * Limits typing through `maxLength`, which counts UTF-16 units, so an emoji takes two or more. The
 * body has no such limit.
 */
const LONGEST_NAME = 100;
const LONGEST_DESCRIPTION = 1_024;

/** Writes a new `SKILL.md`, for all projects. */
export function NewSkillDialog({ onClose }: { onClose: (wasCreated: boolean) => void }) {
  const [text, setText] = useState({ name: '', description: '', content: '' });
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const change = (part: Partial<typeof text>) => setText({ ...text, ...part });

  async function create(): Promise<void> {
    setBusy(true);
    setError('');
    try {
      await createSkill(text);
      // The form stays busy here, so it can't be submitted again before the caller takes it away.
      // Just a failure frees it for another try.
      onClose(true);
    } catch (failure) {
      setError(getErrorMessage(failure));
      setBusy(false);
    }
  }

  // Saving needs all three fields to hold more than blanks. The trimming is for this test alone;
  // `createSkill` gets the text as typed.
  return (
    <FormDialog
      title="新建技能"
      description="技能保存在本机，所有项目都可以使用。智能体先看名称和说明，需要时再读取正文。"
      busy={isBusy}
      error={error}
      submitLabel={isBusy ? '正在保存…' : '保存'}
      canSubmit={Object.values(text).every((part) => part.trim() !== '')}
      submit={() => void create()}
      close={() => onClose(false)}
    >
      <Field label="名称">
        <Input
          maxLength={LONGEST_NAME}
          value={text.name}
          onChange={({ target }) => change({ name: target.value })}
        />
      </Field>
      <Field label="说明" hint="写明它能做什么、什么时候用。">
        <Input
          maxLength={LONGEST_DESCRIPTION}
          value={text.description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </Field>
      <LongTextField
        label="正文（Markdown）"
        rows={10}
        className="text-sm"
        value={text.content}
        onChange={({ target }) => change({ content: target.value })}
      />
    </FormDialog>
  );
}
