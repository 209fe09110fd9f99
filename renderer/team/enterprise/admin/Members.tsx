/*
 * Shows an enterprise's members and, when the team's role is owner, two forms below them: one
 * gives an existing account a role, the other creates an account with a first password. Every
 * change goes out through screen.mutateEnterprise with the team's id. No copy of the member list
 * is kept or edited here, so a row changes only when a new team is passed in. The rows and both
 * forms read the same lock from screen.state, which disables their buttons while it holds.
 */
import { useState } from 'react';
import type { EnterpriseMember, EnterpriseTeam } from '../../../../shared/enterprise.ts';
import { useStore } from '../../../lib/store.ts';
import { showConfirmDialog } from '../../../shell/dialogs/messageBox.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { enterpriseRoleLabels, formatPoints, memberRoles } from '../enterpriseTexts.ts';
import { KnowledgeForm } from '../KnowledgeForm.tsx';
import { isLocked, type KnowledgeScreen } from '../knowledgeScreen.ts';

interface TeamProps {
  screen: KnowledgeScreen;
  team: EnterpriseTeam;
}

/** Who belongs to an enterprise. Only its owner changes that. */
export function Members({ screen, team }: TeamProps) {
  const isOwner = team.role === 'owner';
  return (
    <>
      <ul aria-label="成员" className="py-1">
        {team.members.map((member) => (
          <MemberRow key={member.uid} screen={screen} team={team} member={member} />
        ))}
      </ul>
      {isOwner && (
        <div className="grid gap-6 border-t py-4 @xl:grid-cols-2">
          <AccountForm screen={screen} team={team} />
          <StaffForm screen={screen} team={team} />
        </div>
      )}
    </>
  );
}

/**
 * The remove button needs an owner's view and a member who is not an owner, so an owner's row
 * offers no removal. The points are tested by type and not by truthiness: a spent of 0 is still
 * printed, while a missing one leaves the cell blank.
 */
function MemberRow({ screen, team, member }: TeamProps & { member: EnterpriseMember }) {
  const locked = useStore(screen.state, isLocked);
  const { username, role, spent } = member;

  async function remove(): Promise<void> {
    // The question is answered before runExclusive is entered, so an open dialog does not occupy
    // the screen's exclusive run.
    const isConfirmed = await showConfirmDialog({
      title: '移出企业成员？',
      message: `「${username}」将从「${team.name}」移出。`,
      confirmLabel: '移出成员',
      tone: 'danger',
    });
    if (!isConfirmed) return;
    // Removal is the same 'member' action that AccountForm sends, with 'remove' in place of a
    // role. That value is not in memberRoles, so RoleField cannot offer it by accident.
    const parameters = { teamId: team.id, username, role: 'remove' };
    await screen.runExclusive(() => screen.mutateEnterprise('member', parameters, '成员已移出。'));
  }

  return (
    <li className="flex min-h-10 flex-wrap items-center gap-x-3 border-t py-1">
      <span className="min-w-0 truncate" title={username}>
        {username}
      </span>
      <Badge>{enterpriseRoleLabels[role]}</Badge>
      <span className="ml-auto text-xs text-text-tertiary tabular-nums">
        {typeof spent === 'number' && `已使用 ${formatPoints(spent)}`}
      </span>
      {team.role === 'owner' && role !== 'owner' && (
        <Button
          variant="ghost"
          size="xs"
          aria-label={`移出 ${username}`}
          disabled={locked}
          onClick={() => void remove()}
        >
          移出
        </Button>
      )}
    </li>
  );
}

/**
 * Taken from the list itself, which makes it 'reader' | 'editor'. A role added to memberRoles
 * becomes selectable in both forms without a change here.
 */
type MemberRole = (typeof memberRoles)[number]['value'];

interface RoleFieldProps {
  label: string;
  value: MemberRole;
  onChange: (role: MemberRole) => void;
}

function RoleField({ label, value, onChange }: RoleFieldProps) {
  return (
    <Field label={label}>
      <Select aria-label={label} options={memberRoles} value={value} onValueChange={onChange} />
    </Field>
  );
}

function AccountForm({ screen, team }: TeamProps) {
  const locked = useStore(screen.state, isLocked);
  // The role is React state and not a field that the form resets, which is why the submit handler
  // sets it back separately.
  const [role, setRole] = useState<MemberRole>('reader');
  return (
    <KnowledgeForm
      screen={screen}
      className="grid content-start gap-3"
      onSubmit={async (read, form) => {
        // Trimming comes before the test because a name of spaces alone satisfies the input's
        // required attribute.
        const username = read('username').trim();
        if (!username) throw new Error('请填写 Orvane 账号名。');
        const parameters = { teamId: team.id, username, role };
        await screen.mutateEnterprise('member', parameters, '成员权限已更新。');
        // Reached only once the change went through. If mutateEnterprise rejects, the typed name
        // and the chosen role stay for another try.
        form.reset();
        setRole('reader');
      }}
    >
      <FormHeading title="添加现有账号">
        成员加入后，可在自己的计费账户中选择使用该企业积分。
      </FormHeading>
      <Field label="Orvane 账号名">
        <Input name="username" required maxLength={100} autoComplete="off" spellCheck={false} />
      </Field>
      <RoleField label="角色" value={role} onChange={setRole} />
      <Button type="submit" size="sm" className="justify-self-start" disabled={locked}>
        添加或更新
      </Button>
    </KnowledgeForm>
  );
}

/**
 * Anchored at both ends, so one foreign character anywhere refuses the whole name. The upper bound
 * of 40 matches the maxLength of the input below.
 */
const STAFF_NAME = /^[A-Za-z0-9_-]{3,40}$/;

/**
 * Returns nothing and throws a text meant for the user. The name is tested first, so when both
 * values are wrong only the name is reported.
 */
function checkStaff(username: string, password: string): void {
  if (!STAFF_NAME.test(username)) {
    throw new Error('员工账号须为 3–40 位英文、数字、短横线或下划线。');
  }
  // Array.from splits by code point, where password.length would count UTF-16 units. Six emoji
  // outside the basic plane have a length of 12 but count as 6 here, which just passes.
  const { length } = Array.from(password);
  if (length < 6 || length > 72) throw new Error('初始密码须为 6–72 个字符。');
}

function StaffForm({ screen, team }: TeamProps) {
  const locked = useStore(screen.state, isLocked);
  const [role, setRole] = useState<MemberRole>('reader');
  return (
    <KnowledgeForm
      screen={screen}
      className="grid content-start gap-3"
      onSubmit={async (read, form) => {
        const username = read('staffUsername').trim();
        // Left untrimmed, unlike the name: spaces at either end are part of the password and count
        // towards its length.
        const password = read('staffPassword');
        // Has to run before the reset, so that a refused name or password leaves the fields filled
        // for correction. After the reset a failed request finds the form already empty.
        checkStaff(username, password);
        // The password leaves the screen before it is sent.
        form.reset();
        setRole('reader');
        // These are the values read before the reset. The role is the one this render closed over,
        // so a chosen 'editor' is still sent although setRole('reader') has been called.
        const parameters = { teamId: team.id, username, password, role };
        await screen.mutateEnterprise('staff', parameters, '员工账号已创建。');
      }}
    >
      <FormHeading title="创建员工账号">新员工默认使用「{team.name}」的共享积分。</FormHeading>
      <Field label="员工账号">
        <Input name="staffUsername" required maxLength={40} autoComplete="off" spellCheck={false} />
      </Field>
      <Field label="初始密码">
        <Input name="staffPassword" type="password" required autoComplete="new-password" />
      </Field>
      <RoleField label="员工权限" value={role} onChange={setRole} />
      <Button type="submit" size="sm" className="justify-self-start" disabled={locked}>
        创建员工
      </Button>
    </KnowledgeForm>
  );
}

function FormHeading({ title, children }: { title: string; children: React.ReactNode }) {
  return (
    <div>
      <h3 className="font-semibold">{title}</h3>
      <p className="text-xs text-pretty text-text-secondary">{children}</p>
    </div>
  );
}
