import { Form, type FormProps } from '../../shell/ui/Form.tsx';
import type { KnowledgeScreen } from './knowledgeScreen.ts';

interface KnowledgeFormProps extends FormProps {
  screen: KnowledgeScreen;
  /** Runs as the screen's exclusive task. `read` gives a field's text as it was typed. */
  onSubmit: (read: (name: string) => string, form: HTMLFormElement) => unknown;
}

export function KnowledgeForm({ screen, onSubmit, ...rest }: KnowledgeFormProps) {
  return (
    <Form
      onSubmit={(form) => {
        // The fields are read now: one that the task disables is no longer among them.
        const fields = new FormData(form);
        const read = (name: string) => {
          const typed = fields.get(name);
          return typeof typed === 'string' ? typed : '';
        };
        void screen.runExclusive(() => onSubmit(read, form));
      }}
      {...rest}
    />
  );
}
