/*
 * Shows a dialog with the knowledge bases that the account can see, and saves the ticked ones as
 * the connections of a chat. The list is loaded for the scope of the location, and the ticks start
 * from what is connected now. Nothing is stored until the user confirms; then setKnowledgeBindings
 * gets the whole new choice at once and the dialog closes. An empty choice is valid and
 * disconnects what was there.
 */
import { useState } from 'react';
import { useLoaded } from '../../lib/useLoaded.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { DialogFooter } from '../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import {
  type KnowledgeBaseRef,
  type KnowledgeBindingTarget,
  mostKnowledgeBases,
  setKnowledgeBindings,
} from '../../team/knowledge/knowledgeBindings.ts';
import { listKnowledgeBases } from '../../team/knowledge/knowledgeBases.ts';

interface EnterpriseKnowledgeConnectProps {
  /**
   * Its scope decides which bases are listed. Without a project, the box for the project's default
   * is not offered.
   */
  location: KnowledgeBindingTarget;
  /** What is connected now. */
  selected: readonly KnowledgeBaseRef[];
  close: () => void;
}

/** Chooses the enterprise projects that the messages of a chat are looked up in. */
export function EnterpriseKnowledgeConnect({
  location,
  selected,
  close,
}: EnterpriseKnowledgeConnectProps) {
  const { value: bases, hasFailed } = useLoaded(location.scope, listKnowledgeBases);
  // Read once, when the dialog appears; a later change of selected does not touch the ticks. Ids
  // are kept here, and the bases themselves are looked up in the loaded list.
  const [chosenIds, setChosenIds] = useState(() => selected.map(({ id }) => id));
  const [isDefault, setDefault] = useState(false);
  const [problem, setProblem] = useState('');
  // What the account can no longer see is not connected again.
  const chosen = (bases ?? []).filter(({ id }) => chosenIds.includes(id));
  // Counts the bases found in the list, not the remembered ids. With a limit of 3, three old
  // connections of which one has vanished leave room for one more.
  const isFull = chosen.length >= mostKnowledgeBases;
  // With nothing ticked, confirming still makes sense if there is a connection to remove or a
  // default to set. Until the list has loaded, chosen is empty as well, which is why the button
  // also waits for bases: confirming then would drop the existing connections.
  const hasNothingToDo = chosen.length === 0 && selected.length === 0 && !isDefault;

  function confirm(): void {
    try {
      setKnowledgeBindings(location, chosen, isDefault);
    } catch {
      // The dialog stays open with its ticks, so the user can try again.
      setProblem('无法保存连接，请检查本机存储。');
      return;
    }
    close();
  }

  return (
    <DialogFrame
      title="连接企业知识库"
      description="最多选择 3 个库。发送消息时会检索相关片段并提供给当前模型。"
      className="sm:max-w-[440px]"
      onClose={close}
    >
      {!bases && !hasFailed && (
        <output className="flex items-center gap-2 text-text-secondary">
          <Spinner />
          正在读取可用知识库…
        </output>
      )}
      {bases?.length === 0 && (
        <p className="text-pretty text-text-secondary">
          请在资料库的「企业知识库」中创建项目，或联系企业管理员。
        </p>
      )}
      {bases && bases.length > 0 && (
        <ul className="-mx-2 max-h-64 overflow-y-auto">
          {bases.map(({ id, name }, index) => {
            // Only boxes without a tick are locked when the limit is reached; a ticked one can
            // still be cleared to make room for another.
            const isChosen = chosenIds.includes(id);
            return (
              <li key={id}>
                <Checkbox
                  // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog opens to choose here
                  autoFocus={index === 0}
                  className="rounded-md px-2 py-1.5 wrap-anywhere hover:bg-background-secondary has-disabled:opacity-50"
                  checked={isChosen}
                  disabled={!isChosen && isFull}
                  onChange={() =>
                    setChosenIds(
                      isChosen ? chosenIds.filter((other) => other !== id) : [...chosenIds, id],
                    )
                  }
                >
                  {name}
                </Checkbox>
              </li>
            );
          })}
        </ul>
      )}
      {bases && location.project !== undefined && (
        <Checkbox
          className="border-t pt-3"
          checked={isDefault}
          onChange={({ target }) => setDefault(target.checked)}
        >
          设为本机当前项目的默认知识库
        </Checkbox>
      )}
      <ErrorLine text={hasFailed ? '无法读取企业知识库，请核对当前账号和空间。' : problem} />
      <DialogFooter>
        <Button variant="outline" size="sm" onClick={close}>
          取消
        </Button>
        <Button size="sm" disabled={!bases || hasNothingToDo} onClick={confirm}>
          {chosen.length > 0 || !bases ? '连接' : '断开连接'}
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}
