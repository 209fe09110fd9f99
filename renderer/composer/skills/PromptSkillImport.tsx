/*
 * Reads a Markdown file that the user chooses, turns it into a skill and stores it for one
 * account. The component opens a panel with a notice and a file button; a chosen file goes through
 * `take`, which guards against double runs and shows errors, to `importPromptSkill`, which checks
 * size, content and account in that order before it writes.
 */
import { FileUp } from 'lucide-react';
import { useState } from 'react';
import { ownerIdOf } from '../../../shared/account.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { FileButton } from '../../shell/ui/FileButton.tsx';
import { PickItem } from '../PickList.tsx';
import { parseSkillMarkdown, writePromptSkills } from './promptSkills.ts';

/**
 * Counted in bytes, not characters: 16 × 1024. A text of 3,000 Chinese characters at three bytes
 * each in UTF-8 takes 9,000 and fits.
 */
const LARGEST_FILE = 16_384;

/** Fails without a change when another account has signed in since the menu was opened. */
async function importPromptSkill(owner: string, file: File): Promise<void> {
  // Checked before `text()`, so an oversized file is never read into memory. A file of exactly
  // 16,384 bytes still passes.
  if (file.size > LARGEST_FILE) {
    throw new Error('文件过大，请选择 16 KiB 以内的 Markdown 文件。');
  }
  const skill = parseSkillMarkdown(file.name, await file.text());
  // Asked after the file has been read, since the account may change during that wait. Nothing is
  // awaited between the comparison and the write, so keep these steps together. A missing profile
  // fails as well.
  const profile = await desktopBridge.orvaneGetProfile();
  if (!profile || ownerIdOf(profile) !== owner) {
    throw new Error('账号已变更，请重新打开技能菜单。');
  }
  writePromptSkills(owner, skill);
}

const NOTICE =
  '只导入 Markdown 正文，最多 3000 字，不执行脚本。内容以明文保存在本机，选中后插入对话。请勿包含密钥或隐私资料。';

interface PromptSkillImportProps {
  /** Nobody can import before the account is known. */
  owner: string | undefined;
  inMenu?: boolean;
}

/** Takes a Markdown file into the skills of an account. */
export function PromptSkillImport({ owner, inMenu = false }: PromptSkillImportProps) {
  const [isOpen, setOpen] = useState(false);
  const [isImporting, setImporting] = useState(false);
  const [error, setError] = useState('');

  async function take(file: File): Promise<void> {
    // A second file is ignored while the first is still being imported.
    if (!owner || isImporting) return;
    setImporting(true);
    setError('');
    try {
      await importPromptSkill(owner, file);
      // Reached only on success. After a failure the panel stays open, because the error line is
      // drawn inside it.
      setOpen(false);
    } catch (reason) {
      setError(getErrorMessage(reason) || '读取技能文件失败。');
    } finally {
      setImporting(false);
    }
  }

  // Shared by the menu item and the button, so both looks behave alike.
  const toggle = {
    disabled: !owner || isImporting,
    'aria-expanded': isOpen,
    onClick: () => {
      setError('');
      setOpen(!isOpen);
    },
    children: (
      <>
        <FileUp aria-hidden />
        从本地添加
      </>
    ),
  };
  return (
    <>
      {inMenu ? <PickItem {...toggle} /> : <Button size="sm" variant="outline" {...toggle} />}
      {isOpen && (
        <div
          className={classes(
            'grid w-full justify-items-start gap-2 text-xs',
            inMenu ? 'px-2 py-1.5' : 'rounded-lg border p-3',
          )}
        >
          <p className="max-w-[44em] text-pretty text-text-secondary">{NOTICE}</p>
          <ErrorLine text={error} />
          <FileButton
            size="sm"
            variant="outline"
            disabled={isImporting}
            accept=".md,text/markdown"
            chooserLabel="本机技能文件"
            onChoose={(file) => void take(file)}
          >
            选择 SKILL.md
          </FileButton>
        </div>
      )}
    </>
  );
}
