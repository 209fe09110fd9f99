import { lazy, Suspense, useEffect, useState } from 'react';

const InstallQuestion = lazy(async () => ({
  default: (await import('./InstallQuestion.tsx')).InstallQuestion,
}));

/** Asks about the install link that came last; one that is being asked about is not asked twice. */
export function ExtensionInstallModal() {
  const [link, setLink] = useState<string>();
  useEffect(() => window.desktopBridge?.on('add-extension', (_event, text) => setLink(text)), []);
  if (!link) return null;
  return (
    <Suspense>
      <InstallQuestion
        key={link}
        text={link}
        onClose={() => setLink((current) => (current === link ? undefined : current))}
      />
    </Suspense>
  );
}
