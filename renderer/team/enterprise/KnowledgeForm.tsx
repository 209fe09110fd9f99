import type { ComponentProps } from 'react';
import { isComposing } from '../../shell/ui/keys.ts';
import type { KnowledgeScreen } from './knowledgeScreen.ts';

type FormProps = Omit<ComponentProps<'form'>, 'onSubmit'>;

/** A form that says itself what is missing. Enter submits nothing while a word is composed. */
export function Form({
  onSubmit,
  ...rest
}: FormProps & { onSubmit: (form: HTMLFormElement) => void }) {
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of its fields
    <form
      noValidate
      onKeyDown={(event) => {
        if (event.key === 'Enter' && isComposing(event)) event.preventDefault();
      }}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit(event.currentTarget);
      }}
      {...rest}
    />
  );
}

interface KnowledgeFormProps extends FormProps {
  screen: KnowledgeScreen;
  /** Runs as the screen's exclusive task. `read` gives a field's text as it was typed. */
  onSubmit: (read: (name: string) => string, form: HTMLFormElement) => unknown;
}

export function KnowledgeForm({ screen, onSubmit, ...rest }: KnowledgeFormProps) {
  return (
    <Form
      onSubmit={(form) => {
        // Read now: a field that the task disables is no longer among them.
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
