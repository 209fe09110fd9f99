/*
 * Changes the asset library: makes a folder, and moves or deletes the selected assets. Each
 * control hands an operation and a payload to the function from useChange, which runs them through
 * the workspace's perform. onChanged follows only a truthy answer, so after a failure the typed
 * name and the selection stay as they were. The workspace's busy flag disables the buttons
 * meanwhile.
 */
import { type Ref, useState } from 'react';
import type { MatrixAsset } from '../../../../shared/matrix.ts';
import { showConfirmDialog } from '../../../shell/dialogs/messageBox.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Form } from '../../../shell/ui/Form.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { matrixAssetIds } from '../matrixRecords.ts';
import type { ProviderOperation } from '../matrixRequest.ts';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';

const LONGEST_NAME = 255;

/**
 * perform gets a function and not a call already under way, so it decides when the request starts.
 */
function useChange(onChanged: () => void) {
  const { provider, perform } = useMatrixWorkspace();
  return async (operation: ProviderOperation, payload: object): Promise<void> => {
    const hasChanged = await perform(
      () => provider(operation, payload),
      '操作已提交，列表可能稍后更新。',
    );
    if (hasChanged) onChanged();
  };
}

interface FolderFormProps {
  assetType: 1 | 2;
  /** Where the new folder is made. */
  folderId: string;
  onChanged: () => void;
  nameField: Ref<HTMLInputElement> | undefined;
}

export function FolderForm({ assetType, folderId, onChanged, nameField }: FolderFormProps) {
  const { busy } = useMatrixWorkspace();
  const [folderName, setFolderName] = useState('');
  // Runs only after success, so a name that was refused is still in the field to be sent again.
  const change = useChange(() => {
    setFolderName('');
    onChanged();
  });
  return (
    <Form
      className="flex gap-2"
      onSubmit={() => {
        // trim only tells whether the name is blank; the name itself is sent as typed.
        if (busy || !folderName.trim()) return;
        const place = { assetType, sourceType: 2, parentFolderId: folderId };
        void change('folder_create', { ...place, folderName });
      }}
    >
      <Input
        ref={nameField}
        aria-label="文件夹名称"
        placeholder="文件夹名称"
        maxLength={LONGEST_NAME}
        className="h-8 flex-1 text-sm"
        value={folderName}
        onChange={({ target }) => setFolderName(target.value)}
      />
      <Button type="submit" size="sm" variant="outline" disabled={busy || !folderName.trim()}>
        新建文件夹
      </Button>
    </Form>
  );
}

interface SelectionToolsProps {
  selected: readonly MatrixAsset[];
  onChanged: () => void;
}

export function SelectionTools({ selected, onChanged }: SelectionToolsProps) {
  const { busy } = useMatrixWorkspace();
  const [target, setTarget] = useState('');
  // Digits only: '0' passes and stands for the root, while '' and '12a' do not. The field is
  // trimmed on each change, so a pasted ' 12 ' passes too.
  const canMove = !busy && /^\d+$/.test(target);
  const change = useChange(onChanged);

  async function remove(): Promise<void> {
    // The count in the question and the ids that are sent come from the same render, so what was
    // confirmed is what gets deleted.
    const isConfirmed = await showConfirmDialog({
      title: '删除所选素材？',
      message: `将从当前空间的素材库删除所选的 ${selected.length} 项素材。`,
      confirmLabel: '删除素材',
      tone: 'danger',
      icon: 'trash',
    });
    if (isConfirmed) await change('asset_delete', matrixAssetIds(selected));
  }

  return (
    <div className="flex basis-full gap-2">
      <Form
        className="flex flex-1 gap-2"
        onSubmit={() => {
          if (!canMove) return;
          void change('asset_move', { ...matrixAssetIds(selected), targetFolderId: target });
        }}
      >
        <Input
          aria-label="目标文件夹 ID，根目录为 0"
          placeholder="目标文件夹 ID，根目录为 0"
          inputMode="numeric"
          className="h-8 flex-1 text-sm"
          value={target}
          onChange={({ target: field }) => setTarget(field.value.trim())}
        />
        <Button type="submit" size="sm" variant="outline" disabled={!canMove}>
          移动
        </Button>
      </Form>
      <Button size="sm" variant="outline" disabled={busy} onClick={() => void remove()}>
        删除所选
      </Button>
    </div>
  );
}
