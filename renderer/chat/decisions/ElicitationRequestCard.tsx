import { CircleCheck, Clock } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { showHiddenInText } from '../../../shared/hiddenCharacters.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import type { ActionRequiredPart, ElicitationData } from '../../agent/message.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import type { ElicitationAnswer } from '../chatActions.ts';
import { readFormFields } from './jsonSchemaForm.ts';
import { JsonSchemaForm } from './JsonSchemaForm.tsx';
import { NumberedChoices } from './NumberedChoices.tsx';

const elicitationRequestMessages = defineMessages({
  requestedBy: {
    id: 'elicitationRequest.requestedBy',
    defaultMessage: 'Requested by: {requester}',
  },
  unknownRequester: {
    id: 'elicitationRequest.unknownRequester',
    defaultMessage: 'Unknown ACP server',
  },
  cancelled: {
    id: 'elicitationRequest.cancelled',
    defaultMessage: 'Information request was cancelled.',
  },
  submitted: { id: 'elicitationRequest.submitted', defaultMessage: 'Information submitted' },
  expired: {
    id: 'elicitationRequest.expired',
    defaultMessage: 'This request has expired. The requester will need to ask again.',
  },
  defaultMessage: {
    id: 'elicitationRequest.defaultMessage',
    defaultMessage: 'More information is needed.',
  },
  submit: { id: 'elicitationRequest.submit', defaultMessage: 'Submit' },
  accept: { id: 'elicitationRequest.accept', defaultMessage: 'Accept' },
  waitingForResponse: {
    id: 'elicitationRequest.waitingForResponse',
    defaultMessage: 'Waiting for your response ({timeRemaining} remaining)',
  },
  submitError: {
    id: 'elicitationRequest.submitError',
    defaultMessage: 'This request is no longer active. The requester will need to ask again.',
  },
});

/** The agent's side waits as long. */
const elicitationTimeoutSeconds = 300;
const LAST_MINUTE = 60;
/** The agent names itself so when it asks. No extension gets this name. */
const OWN_NAME = 'Orvane';

function formatCountdown(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** Seconds left since the first drawing, down to 0. */
function useCountdown(isRunning: boolean): number {
  const [shownAt] = useState(() => Date.now());
  const [left, setLeft] = useState(elicitationTimeoutSeconds);
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => {
      const passed = Math.floor((Date.now() - shownAt) / 1000);
      setLeft(Math.max(0, elicitationTimeoutSeconds - passed));
      if (passed >= elicitationTimeoutSeconds) clearInterval(timer);
    }, 1000);
    return () => clearInterval(timer);
  }, [isRunning, shownAt]);
  return left;
}

interface ElicitationRequestCardProps {
  actionRequiredContent: ActionRequiredPart<ElicitationData>;
  /** Set in the composer's card, which names who asks only when it is not the application. */
  compact?: boolean;
  isCancelledMessage: boolean;
  /** The request was answered. */
  isClicked: boolean;
  /** False when nobody waits for the answer any more. */
  onSubmit: (id: string, content: ElicitationAnswer) => Promise<boolean>;
}

/** A question of the agent or of one of its extensions, with its form. */
export function ElicitationRequestCard({
  actionRequiredContent: { data },
  compact = false,
  isCancelledMessage,
  isClicked,
  onSubmit,
}: ElicitationRequestCardProps) {
  const { formatMessage } = useIntl();
  const [state, setState] = useState<'open' | 'refused' | 'submitting' | 'submitted'>('open');
  const isSubmitted = isClicked || state === 'submitting' || state === 'submitted';
  const secondsLeft = useCountdown(!isSubmitted && !isCancelledMessage);

  const submit = async (content: ElicitationAnswer) => {
    setState('submitting');
    try {
      setState((await onSubmit(data.id, content)) ? 'submitted' : 'refused');
    } catch (error) {
      console.error('Error submitting elicitation response:', error);
      setState('refused');
    }
  };

  const requester = (
    <Requester
      name={data.requester ?? formatMessage(elicitationRequestMessages.unknownRequester)}
    />
  );
  if (isCancelledMessage) {
    return (
      <Outcome requester={requester}>{formatMessage(elicitationRequestMessages.cancelled)}</Outcome>
    );
  }
  if (isSubmitted) {
    return (
      <Outcome requester={requester}>
        <CircleCheck aria-hidden className="size-3.5 shrink-0 text-text-success" />
        {formatMessage(elicitationRequestMessages.submitted)}
      </Outcome>
    );
  }
  if (secondsLeft === 0) {
    return (
      <Outcome requester={requester}>
        <Clock aria-hidden className="size-3.5 shrink-0" />
        {formatMessage(elicitationRequestMessages.expired)}
      </Outcome>
    );
  }

  // No server may ask for the application's password in the application's name.
  const isForeign = data.requester !== undefined && data.requester !== OWN_NAME;
  const question =
    showHiddenInText(data.message) || formatMessage(elicitationRequestMessages.defaultMessage);
  return (
    <section
      aria-label={question}
      className={classes(
        'grid gap-2.5 bg-attention px-3 py-2.5 text-sm',
        !compact && 'rounded-lg border',
      )}
    >
      <header>
        {(!compact || isForeign) && requester}
        <b className="whitespace-pre-wrap">{question}</b>
      </header>
      <AnswerArea data={data} label={question} onSubmit={(content) => void submit(content)} />
      {state === 'refused' && (
        <p role="alert" className="text-text-danger">
          {formatMessage(elicitationRequestMessages.submitError)}
        </p>
      )}
      <footer
        className={classes(
          'flex items-center gap-1.5 text-xs tabular-nums',
          secondsLeft <= LAST_MINUTE ? 'text-text-danger' : 'text-text-tertiary',
        )}
      >
        <Clock
          aria-hidden
          className="size-3 shrink-0 animate-[ov-pulse_1.6s_ease-in-out_infinite]"
        />
        {formatMessage(elicitationRequestMessages.waitingForResponse, {
          timeRemaining: formatCountdown(secondsLeft),
        })}
      </footer>
    </section>
  );
}

function Requester({ name }: { name: string }) {
  const { formatMessage } = useIntl();
  // `bdi` keeps a name in another script from turning the words around it.
  const requester = <bdi>{showHiddenInText(name)}</bdi>;
  return (
    <div className="text-xs text-text-secondary">
      {formatMessage(elicitationRequestMessages.requestedBy, { requester })}
    </div>
  );
}

function Outcome({ requester, children }: { requester: ReactNode; children: ReactNode }) {
  return (
    <div className="rounded-lg border px-3 py-2 text-sm text-text-secondary">
      {requester}
      <div className="flex items-center gap-1.5">{children}</div>
    </div>
  );
}

interface AnswerAreaProps {
  data: ElicitationData;
  label: string;
  onSubmit: (content: ElicitationAnswer) => void;
}

function AnswerArea({ data, label, onSubmit }: AnswerAreaProps) {
  const { formatMessage } = useIntl();
  const schema = isObject(data.requested_schema) ? data.requested_schema : {};
  const fields = readFormFields(schema);
  const [only] = fields;
  if (!only) {
    return (
      <div>
        <Button size="sm" onClick={() => onSubmit({})}>
          {formatMessage(elicitationRequestMessages.accept)}
        </Button>
      </div>
    );
  }
  if (fields.length === 1 && only.options.length > 0) {
    return (
      <NumberedChoices
        label={label}
        choices={only.options.map((option) => ({ label: String(option) }))}
        onChoose={(index) => {
          const option = only.options[index];
          if (option !== undefined) onSubmit({ [only.key]: option });
        }}
      />
    );
  }
  return (
    <JsonSchemaForm
      schema={schema}
      submitLabel={formatMessage(elicitationRequestMessages.submit)}
      onSubmit={onSubmit}
    />
  );
}
