import { NameDialog } from '../shell/ui/NameDialog.tsx';

interface SidebarGroupDialogProps {
  /** Empty for a new group. */
  name: string;
  onSave: (name: string) => void;
  onClose: () => void;
}

export function SidebarGroupDialog({ name, onSave, onClose }: SidebarGroupDialogProps) {
  return (
    <NameDialog
      title={name ? '编辑分组' : '新建分组'}
      label="分组名称"
      placeholder="输入分组名称"
      initialName={name}
      cancelLabel="取消"
      saveLabel={name ? '保存' : '创建'}
      onSave={onSave}
      onClose={onClose}
    />
  );
}
