import { administration } from './administration.ts';
import { finance } from './finance.ts';
import { marketing } from './marketing.ts';
import { sales } from './sales.ts';
import { service } from './service.ts';

export const employees = [...marketing, ...finance, ...administration, ...sales, ...service];
