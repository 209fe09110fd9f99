/*
 * Offers the expert roles as a labelled select, for both the new task form and the task detail.
 */
import { Field } from '../../shell/ui/Field.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { type ExpertRoleKey, expertRoles } from '../../../shared/expertRoles.ts';
import { expertRoleKeys } from './roleTasks.ts';

/**
 * Built once when the module loads, in the order of `expertRoleKeys`.
 */
const options = expertRoleKeys.map((role) => ({ value: role, label: expertRoles[role].name }));

interface RoleSelectProps {
  value: ExpertRoleKey;
  disabled?: boolean;
  onValueChange: (role: ExpertRoleKey) => void;
}

export const RoleSelect = (props: RoleSelectProps) => (
  <Field label="负责岗位">
    <Select options={options} {...props} />
  </Field>
);
