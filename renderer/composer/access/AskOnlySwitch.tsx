/*
 * Draws a labelled switch for answering without tools. The owner holds the value, so the switch
 * moves only when `checked` comes back changed.
 */
import { useId } from 'react';
import { Switch } from '../../shell/ui/Switch.tsx';

interface AskOnlySwitchProps {
  checked: boolean;
  disabled: boolean;
  onChange: (isOn: boolean) => void;
}

/** Lets the agent answer only, without any tool. */
export function AskOnlySwitch({ checked, disabled, onChange }: AskOnlySwitchProps) {
  // Ties the label to the switch, so that a click on the text of the row also turns it; the id
  // must differ for each switch on the page.
  const id = useId();
  return (
    <fieldset aria-label="模式">
      <p className="px-2 py-1 text-xs text-text-tertiary">只回答问题，不执行任务</p>
      <hr className="-mx-1 my-1" />
      <label
        htmlFor={id}
        className="flex min-h-[30px] items-center gap-1.5 rounded-sm px-2 py-1 text-sm hover:bg-background-secondary"
      >
        仅问答
        <small className="flex-1 text-xs text-text-tertiary">Ask</small>
        <Switch
          id={id}
          aria-label="仅问答 Ask"
          checked={checked}
          disabled={disabled}
          onCheckedChange={onChange}
        />
      </label>
    </fieldset>
  );
}
