import { constants } from 'node:fs';
import { access, statfs } from 'node:fs/promises';
import { dataRoot } from '../config/dataRoot.ts';
import { messageOf } from '../contracts.ts';
import { recipeExtensions } from '../recipes/recipeExtension.ts';
import { mustGet } from '../sessions/sessionStore.ts';
import { availableSkills } from '../skills/skills.ts';
import { listOf, paragraphs, plain } from './markdown.ts';
import type { Asked, CommandReply } from './replies.ts';

const LEAST_FREE_BYTES = 1_000_000_000;

/** What is wrong when the work fails; undefined when all is well. */
async function faultOf(work: Promise<unknown>): Promise<string | undefined> {
  try {
    await work;
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}

async function requireSpace(): Promise<void> {
  const { bavail, bsize } = await statfs(dataRoot());
  const free = bavail * bsize;
  if (free >= LEAST_FREE_BYTES) return;
  throw new Error(`磁盘只剩 ${Math.floor(free / 1_000_000)} MB，请清理空间。`);
}

export async function diagnose({ services, session }: Asked): Promise<CommandReply> {
  const { store, providers } = services;
  const { provider, model, workingDir, extensions, recipe } = mustGet(store, session.id);
  const checkModel = async () => {
    await providers.choose(provider, model);
    await providers.check?.(provider);
  };
  const checkExtensions = async () => {
    const wanted = [...extensions, ...recipeExtensions(recipe)];
    const failed = (await session.extensions.load(wanted, workingDir)).filter(
      ({ success }) => !success,
    );
    const reasons = failed.map(({ name, error }) => `${name} 没有启动：${error}`);
    if (reasons.length > 0) throw new Error(reasons.join('；'));
  };
  const checkSkills = async () => {
    const { faults } = await availableSkills(workingDir);
    if (faults.length > 0) throw new Error(faults.join('；'));
  };
  const checks: [string, Promise<unknown>][] = [
    ['模型服务', checkModel()],
    ['扩展', checkExtensions()],
    ['工作文件夹', access(workingDir, constants.R_OK | constants.W_OK)],
    ['技能', checkSkills()],
    ['磁盘空间', requireSpace()],
  ];
  const faults = await Promise.all(checks.map(([, work]) => faultOf(work)));
  const rows = checks.map(([name], index) => {
    const fault = faults[index];
    return fault === undefined ? `${name}：正常` : `**${name}有问题**：${plain(fault)}`;
  });
  const isWell = faults.every((fault) => fault === undefined);
  return { answer: paragraphs(isWell ? '没有发现问题。' : '发现需要处理的问题：', listOf(rows)) };
}
