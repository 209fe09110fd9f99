/*
 * Guards the wording of the templates and what is made of them: the recipe, the prompt, the test
 * for an unchanged copy and the search. The weekly report serves as the worked example, with its
 * texts spelled out.
 */
import { expect, test } from 'vitest';
import {
  findTaskTemplates,
  isTemplateSaved,
  taskTemplates,
  templateToPrompt,
  templateToRecipe,
} from './taskTemplates.ts';

/**
 * Taken by position, so a template put in before it breaks the expected texts below.
 */
const weekly = taskTemplates[1]!;

test('every text fits where the templates are written into a prompt', () => {
  const titles = new Set(taskTemplates.map(({ title }) => title));
  // Fails when two templates share a title, and has to be raised when one is added.
  expect(titles.size).toBe(16);
  for (const { steps, input, output } of taskTemplates) {
    // Sentences are made of them, and an agent would fill in what looks like a mark.
    for (const text of [...steps, input, output])
      expect(text).toMatch(/^[^\s{][^\n{]*[^\s。；，]$/);
  }
});

test('a template becomes a recipe that asks for the materials, and a prompt that cannot ask', () => {
  const recipe = templateToRecipe(weekly);
  const lines = recipe.instructions?.split('\n') ?? [];
  // One line of rules, one for the materials, three steps and one for the result.
  expect(lines).toHaveLength(6);
  expect(lines[1]).toBe('需要的资料为本周记录、目标和需要协调的问题。');
  expect(lines[3]).toBe(`2. ${weekly.steps[1]}。`);
  expect(lines[5]).toBe('最终交付一页周报和下周行动表。');
  expect(recipe.activities).toEqual([
    'message:请提供本周记录、目标和需要协调的问题。我会整理出一页周报和下周行动表。',
  ]);
  expect(templateToPrompt(weekly).split('\n')).toEqual([
    '把零散的工作记录整理成可汇报的进展和待办。',
    '所需资料：本周记录、目标和需要协调的问题',
    ...weekly.steps.map((step, index) => `${index + 1}. ${step}`),
    '交付内容：一页周报和下周行动表',
    '缺少资料时列出待补项，不编造数据，不自动发布。',
  ]);
});

test('a workflow that the user has changed is no longer the template', () => {
  const recipe = templateToRecipe(weekly);
  // A single line break at the end is enough to make the instructions count as changed.
  const changed = [{ title: '周报' }, { instructions: `${recipe.instructions}\n` }];
  const answers = [{}, ...changed].map((change) =>
    isTemplateSaved({ ...recipe, ...change }, weekly),
  );
  expect(answers).toEqual([true, false, false]);
});

// Blanks around the search and its case do not matter, and `裁切` stands only in a step. A category
// narrows the search, and with nothing searched for it gives all its templates in list order.
test.each([
  [undefined, ' excel ', ['Excel 数据分析']],
  [undefined, '裁切', ['品牌海报设计']],
  ['数据财务', '对账', ['收支对账']],
  ['设计创意', '对账', []],
  ['调研分析', '', ['竞品对比报告', '行业动态简报']],
] as const)('in %s, "%s" finds %j', (category, search, titles) => {
  expect(findTaskTemplates(category, search).map(({ title }) => title)).toEqual(titles);
});
