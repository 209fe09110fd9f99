import { FileText } from 'lucide-react';
import type { CloudDocProvider } from '../../../shared/embeddedViews.ts';
import { classes } from '../classes.ts';

const colours: Readonly<Record<CloudDocProvider, string>> = {
  tencent: 'text-text-info',
  feishu: 'text-teal-600 dark:text-teal-400',
  wps: 'text-text-danger',
};

interface CloudDocIconProps {
  provider: CloudDocProvider;
  className?: string;
}

export const CloudDocIcon = ({ provider, className }: CloudDocIconProps) => (
  <FileText aria-hidden className={classes('size-4 shrink-0', colours[provider], className)} />
);
