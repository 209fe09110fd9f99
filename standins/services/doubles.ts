import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Double } from './contract.ts';
import { createDemoHub } from './modelHub/demoModels.ts';
import { createOfficeTool } from './officeTools/officeTool.ts';
import { createSorvel, sorvelProxySite } from './sorvel/sorvel.ts';
import { createTencentDocs } from './tencentDocs.ts';
import { createWeChat } from './weChat.ts';
import { createWeCom, createWeComFiles } from './weCom.ts';

/** What the demonstration's services keep, so that a restart needs no new login. */
const folder = join(
  process.env['XDG_CONFIG_HOME'] ?? join(homedir(), '.config'),
  'orvane-demo-services',
);

/** The services that `npm start -- --doubles` plays. */
export const doubles: readonly (() => Double | Promise<Double>)[] = [
  createTencentDocs,
  () => createSorvel(),
  () => createSorvel(sorvelProxySite),
  () => createOfficeTool('feishu', folder),
  () => createOfficeTool('kdocs', folder),
  () => createOfficeTool('wps365', folder),
  () => createWeChat(join(folder, 'weChat.json')),
  createWeCom,
  createWeComFiles,
  createDemoHub,
];
