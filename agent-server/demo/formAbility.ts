import type { Ability } from './ability.ts';

const asked = /^[^`]*(?:用表单问|表单提问|\bask me\b.*\bform\b)/i;

export const formAbility: Ability = {
  example: '用表单提问，例如：用表单问我',
  recognise(text) {
    if (!asked.test(text)) return;
    const fields = [
      { label: '称呼' },
      { label: '想先试什么', options: ['文档', '表格', '演示文稿'] },
    ];
    return { tool: 'todo__ask_user', input: { message: '这是一张演示表单，请填写。', fields } };
  },
};
