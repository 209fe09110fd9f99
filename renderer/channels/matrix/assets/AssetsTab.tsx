/*
 * Draws two tabs over the same asset browser: one to upload and manage assets, one to read the
 * figures of those that are ticked. Both take the kind and the selection from useAssetChoice and
 * spread them into MatrixAssetBrowser, which answers through onPick. The selection lives here and
 * not in the browser, so the tools and the figures work on the same list as the checkboxes.
 */
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { MatrixAsset } from '../../../../shared/matrix.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { FilterButton } from '../../../shell/ui/FilterButton.tsx';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { AssetFigures } from './AssetFigures.tsx';
import { SelectionTools } from './AssetTools.tsx';
import { MatrixAssetBrowser } from './MatrixAssetBrowser.tsx';
import { UploadCard } from './UploadCard.tsx';

function useAssetChoice() {
  const [image, setImage] = useState(false);
  const [selected, setSelected] = useState<readonly MatrixAsset[]>([]);
  // Videos must not stay selected while images are listed, so a real switch empties the selection.
  // A click on the kind already shown keeps it.
  const choose = (isImage: boolean) => {
    setImage(isImage);
    if (isImage !== image) setSelected([]);
  };
  const kinds = (
    <>
      <FilterButton isPressed={!image} onClick={() => choose(false)}>
        视频
      </FilterButton>
      <FilterButton isPressed={image} onClick={() => choose(true)}>
        图片
      </FilterButton>
    </>
  );
  return { kinds, image, selected, onPick: setSelected };
}

export function AssetsTab() {
  const { info, busy } = useMatrixWorkspace();
  // choice carries image, selected and onPick, named like the browser's props. The kind is also
  // the browser's key, so a switch mounts it anew, back at the root folder.
  const { kinds, ...choice } = useAssetChoice();
  const [isUploading, setUploading] = useState(false);
  const [makesFolder, setMakesFolder] = useState(false);
  const folderName = useRef<HTMLInputElement>(null);
  return (
    <div className="grid grid-cols-1 gap-2 text-sm">
      <div className="flex items-center gap-1">
        {kinds}
        <span className="flex-1" />
        {info.canManage && (
          <Button
            size="xs"
            variant="outline"
            aria-expanded={makesFolder}
            onClick={() => {
              // A hidden field cannot take focus, so flushSync brings the change into the page
              // before focus is asked for. On closing, the field is already hidden and focus does
              // nothing.
              flushSync(() => setMakesFolder(!makesFolder));
              folderName.current?.focus();
            }}
          >
            {makesFolder ? '收起新建' : '新建文件夹'}
          </Button>
        )}
        <Button
          size="xs"
          variant="outline"
          aria-expanded={isUploading}
          disabled={busy}
          onClick={() => setUploading(!isUploading)}
        >
          {isUploading ? '收起上传' : '上传素材'}
        </Button>
      </div>
      {/* Hidden, it keeps the chosen files. */}
      <div hidden={!isUploading}>
        <UploadCard />
      </div>
      <MatrixAssetBrowser
        key={String(choice.image)}
        {...choice}
        manage
        makesFolder={makesFolder}
        folderNameField={folderName}
        drawTools={
          info.canManage
            ? (onChanged) => <SelectionTools selected={choice.selected} onChanged={onChanged} />
            : undefined
        }
      />
    </div>
  );
}

/** What came of the assets that were published. */
export function ReportsTab() {
  const { kinds, ...choice } = useAssetChoice();
  const figures = useRef<HTMLDivElement>(null);
  const showFigures = () => {
    // Focus moves without scrolling, which leaves the position to scrollIntoView. The block is
    // there only with a selection, and so is the button that calls this.
    figures.current?.focus({ preventScroll: true });
    figures.current?.scrollIntoView();
  };
  return (
    <div className="grid grid-cols-1 gap-2 text-sm">
      <div className="flex gap-1">{kinds}</div>
      <p className="text-xs text-pretty text-text-tertiary">
        勾选素材后查看发布状态与带货表现。仅显示渠道回传的数据，缺失值不计为零。
      </p>
      <MatrixAssetBrowser
        key={String(choice.image)}
        {...choice}
        drawTools={() => (
          <Button size="xs" variant="outline" onClick={showFigures}>
            查看表现
          </Button>
        )}
      />
      {choice.selected.length > 0 && (
        <div ref={figures} tabIndex={-1} className="scroll-mt-2 outline-none">
          <AssetFigures selected={choice.selected} />
        </div>
      )}
    </div>
  );
}
