/*
 * Offers dialogs for editing long texts, one for instructions and one for a JSON schema. Both are
 * thin wrappers around TextEditor, which they give their messages, placeholder, example and, for
 * the schema, a check. The text is copied when the dialog mounts and goes back through onChange
 * only on a save that passes the check; closing in another way discards it. The parent decides
 * when the dialog exists, so it has to unmount it on onClose.
 */
import { type ReactNode, useId, useRef, useState } from 'react';
import { type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { Textarea } from '../../shell/ui/Input.tsx';
import { isComposing } from '../../shell/ui/keys.ts';
import { isSchemaValid } from './recipeForm.ts';
import { instructionsMessages, schemaMessages } from './textEditorMessages.ts';

/**
 * What the two exported editors take from outside; the rest of TextEditor's props they supply
 * themselves.
 */
interface EditorProps {
  value: string;
  /** Gets the text when it is saved. */
  onChange: (text: string) => void;
  /**
   * Runs after a successful save as well as on cancelling, so it does not tell whether the text
   * was kept.
   */
  onClose: () => void;
}

interface TextEditorProps extends EditorProps {
  /**
   * Naming the keys makes the compiler check that both message sets have each of these five.
   */
  texts: Record<'title' | 'label' | 'insertExample' | 'cancel' | 'save', MessageDescriptor>;
  help: ReactNode;
  placeholder: string;
  example: string;
  /**
   * Returns the message to show, or undefined if the text may be saved. Left out, it accepts any
   * text.
   */
  findFault?: (text: string) => string | undefined;
}

/** A long text in a dialog of its own. It works on a copy until that is saved. */
function TextEditor({
  texts,
  help,
  placeholder,
  example,
  findFault = () => undefined,
  value,
  onChange,
  onClose,
}: TextEditorProps) {
  const { formatMessage } = useIntl();
  const id = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  // The value is taken as starting text on mount only; later changes of the prop do not overwrite
  // what is being typed. The prop still serves below to tell whether anything was edited.
  const [text, setText] = useState(value);
  const [fault, setFault] = useState<string>();
  // Typing and inserting the example both come through here. A fault belongs to the text that was
  // checked, so it disappears as soon as the text changes. The example replaces the whole text.
  const edit = (next: string) => {
    setText(next);
    setFault(undefined);
  };
  const save = () => {
    const found = findFault(text);
    setFault(found);
    // With a fault the dialog stays open and the cursor returns to the text; neither onChange nor
    // onClose is called.
    if (found) return field.current?.focus();
    onChange(text);
    onClose();
  };
  return (
    <Dialog
      open
      disablePointerDismissal={text !== value}
      onOpenChange={(_, { event, reason }) => {
        // A key pressed by mistake must not cost a long text.
        const isSlip = reason === 'escape-key' && text !== value;
        // Escape closes the dialog while the text equals the value it came with, but not once they
        // differ. A key press during input method composition is ignored too, since there Escape
        // cancels the composition. Leaving onClose uncalled is enough to stay open, because open
        // is fixed to true.
        if (!isSlip && !(event instanceof KeyboardEvent && isComposing(event))) onClose();
      }}
    >
      <DialogContent initialFocus={field} className="flex flex-col text-sm sm:max-w-3xl">
        <DialogTitle>{formatMessage(texts.title)}</DialogTitle>
        <div className="flex items-end justify-between gap-4">
          <div>
            <label htmlFor={id}>{formatMessage(texts.label)}</label>
            <p id={`${id}-help`} className="text-xs text-text-tertiary">
              {help}
            </p>
          </div>
          <Button variant="outline" size="xs" onClick={() => edit(example)}>
            {formatMessage(texts.insertExample)}
          </Button>
        </div>
        <div className="flex min-h-0 flex-col gap-1">
          <Textarea
            ref={field}
            id={id}
            aria-describedby={`${id}-help`}
            aria-invalid={fault !== undefined}
            className="h-[min(480px,calc(100vh-16rem))] resize-none font-mono text-sm"
            spellCheck={false}
            placeholder={placeholder}
            value={text}
            onChange={({ target }) => edit(target.value)}
          />
          {fault && (
            <p role="alert" className="text-xs text-text-danger">
              {fault}
            </p>
          )}
        </div>
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            {formatMessage(texts.cancel)}
          </Button>
          <Button onClick={save}>{formatMessage(texts.save)}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * The double braces are literal text: a template string fills in only what follows a dollar sign.
 */
const exampleInstructions = `You are preparing a report for: {{task_type}}

Material to work from:
{{input_data}}

Steps:
1. Read all of the material and note what it does not answer.
2. Analyse it by this method: {{methodology}}
3. Check every figure against its source.

Requirements:
- Keep facts and assumptions apart.
- Name the source of each statement.
- Say so when something cannot be answered.

The answer has these sections:
- Summary
- Findings
- Open questions
- Next steps

Use {{parameter_name}} syntax for values that the user provides.`;

export function InstructionsEditor(props: EditorProps) {
  const { formatMessage } = useIntl();
  // Handed to the message as a value, so translations can place it freely in the sentence. The
  // inner quotes keep JSX from reading the braces as an expression.
  const code = (
    <code key="code" className="font-mono">
      {'{{parameter_name}}'}
    </code>
  );
  return (
    <TextEditor
      {...props}
      texts={instructionsMessages}
      help={formatMessage(instructionsMessages.syntaxHelp, { code })}
      placeholder={formatMessage(instructionsMessages.placeholder)}
      example={exampleInstructions}
    />
  );
}

const result = { type: 'string', description: 'The main result' };
/**
 * Indents by two spaces, because the result is read by people in the editor. The description of
 * the main result is shared by both schemas built from it.
 */
const writeSchema = (properties: object, required: string[]) =>
  JSON.stringify({ type: 'object', properties, required }, null, 2);

/**
 * The placeholder: an object with the single property "result", which is required.
 */
const smallSchema = writeSchema({ result }, ['result']);
/**
 * Shows more than the placeholder does: a fixed set of values in "status", a nested array in
 * "data", and, as "data" is missing from the second argument, a property that may be left out.
 */
const exampleSchema = writeSchema(
  {
    result,
    status: { type: 'string', enum: ['success', 'error'], description: 'Operation status' },
    data: {
      type: 'object',
      properties: { items: { type: 'array', items: { type: 'string' } } },
    },
  },
  ['result', 'status'],
);

/**
 * Adds the check that InstructionsEditor goes without: a text that isSchemaValid rejects cannot be
 * saved, and the user sees the message for invalid JSON under the field.
 */
export function JsonSchemaEditor(props: EditorProps) {
  const { formatMessage } = useIntl();
  return (
    <TextEditor
      {...props}
      texts={schemaMessages}
      help={formatMessage(schemaMessages.description)}
      placeholder={smallSchema}
      example={exampleSchema}
      findFault={(text) =>
        isSchemaValid(text) ? undefined : formatMessage(schemaMessages.invalidJson)
      }
    />
  );
}
