import { type ReactNode, useState } from 'react';
import type { MatrixAsset } from '../../../../shared/matrix.ts';
import { FilterButton } from '../../../shell/ui/FilterButton.tsx';
import { AssetFigures } from './AssetFigures.tsx';
import { MatrixAssetBrowser } from './MatrixAssetBrowser.tsx';
import { UploadCard } from './UploadCard.tsx';

/** Uploads and arranges what the space publishes. */
export function AssetsTab() {
  return (
    <div className="grid grid-cols-1 gap-4 text-sm">
      <UploadCard />
      <AssetPanel manage />
    </div>
  );
}

/** What came of the assets that were published. */
export function ReportsTab() {
  return (
    <AssetPanel
      hint="勾选素材后查看发布状态与带货表现。仅显示渠道回传的数据，缺失值不计为零。"
      drawSelected={(selected) => <AssetFigures selected={selected} />}
    />
  );
}

interface AssetPanelProps {
  manage?: boolean;
  hint?: string;
  drawSelected?: (selected: readonly MatrixAsset[]) => ReactNode;
}

function AssetPanel({ manage = false, hint, drawSelected }: AssetPanelProps) {
  const [image, setImage] = useState(false);
  const [selected, setSelected] = useState<readonly MatrixAsset[]>([]);
  const choose = (isImage: boolean) => {
    setImage(isImage);
    if (isImage !== image) setSelected([]);
  };
  return (
    <div className="grid grid-cols-1 gap-2 text-sm">
      <div className="flex gap-1">
        <FilterButton isPressed={!image} onClick={() => choose(false)}>
          视频
        </FilterButton>
        <FilterButton isPressed={image} onClick={() => choose(true)}>
          图片
        </FilterButton>
      </div>
      {hint && <p className="text-xs text-pretty text-text-tertiary">{hint}</p>}
      <MatrixAssetBrowser
        key={String(image)}
        image={image}
        selected={selected}
        onPick={setSelected}
        manage={manage}
      />
      {selected.length > 0 && drawSelected?.(selected)}
    </div>
  );
}
