/*
 * Lets the user add, open, edit and delete the parameters of a recipe, and marks those that none
 * of its texts name. The parameters live in the form object: they are read with useField and
 * changed through its add, change and remove methods. Local state holds just the name being typed
 * and the names of the opened rows, so the handlers that add or delete a parameter must update
 * both places.
 */
import { useDeferredValue, useMemo, useState } from 'react';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { formMessages as texts } from './formMessages.ts';
import { ParameterInput } from './ParameterInput.tsx';
import type { RecipeForm } from './recipeForm.ts';
import { isParameterUsed } from './templateParameters.ts';
import { onEnter } from './TextField.tsx';
import { useField } from './useField.ts';

/** The parameters of a recipe: those that its texts name, and others added by hand. */
export function ParameterFields({ form }: { form: RecipeForm }) {
  const { formatMessage } = useIntl();
  const parameters = useField(form, 'parameters');
  // Typing goes first: the texts may be long.
  const instructions = useDeferredValue(useField(form, 'instructions'));
  const prompt = useDeferredValue(useField(form, 'prompt'));
  const activities = useField(form, 'activities');
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [added, setAdded] = useState('');
  // A name of blanks alone trims to an empty one, which disables the button and makes Enter do
  // nothing.
  const key = added.trim();
  const add = () => {
    if (!key) return;
    form.addParameter(key);
    // A new parameter starts opened. The set is copied because React skips a render when the state
    // is still the same object.
    setExpanded(new Set(expanded).add(key));
    setAdded('');
  };
  const without = (name: string) => new Set([...expanded].filter((other) => other !== name));
  const label = formatMessage(texts.parameterNamePlaceholder);
  // Holds parameter objects, not names. The lookup in the rows works because they map over the
  // same array that this memo was computed from.
  const used = useMemo(() => {
    const allTexts = [instructions, prompt, ...activities];
    return new Set(parameters.filter((parameter) => isParameterUsed(parameter.key, allTexts)));
  }, [parameters, instructions, prompt, activities]);
  return (
    <section className="grid gap-2">
      <div>
        <h3 className="text-md font-semibold">{formatMessage(texts.parametersLabel)}</h3>
        <p className="text-xs text-text-tertiary">{formatMessage(texts.parametersDescription)}</p>
      </div>
      <div className="flex gap-2">
        <Input
          aria-label={label}
          placeholder={label}
          value={added}
          onChange={({ target }) => setAdded(target.value)}
          onKeyDown={onEnter(add)}
        />
        <Button variant="outline" disabled={!key} onClick={add}>
          {formatMessage(texts.addParameter)}
        </Button>
      </div>
      <ul className="grid gap-2">
        {parameters.map((parameter, index) => {
          const name = parameter.key;
          // Returning null rather than filtering beforehand leaves the indexes in the row keys as
          // positions in the full list.
          if (!name.trim()) return null;
          return (
            <ParameterInput
              key={`${name} ${index}`}
              parameter={parameter}
              isUnused={!used.has(parameter)}
              isExpanded={expanded.has(name)}
              onToggleExpanded={() =>
                setExpanded(expanded.has(name) ? without(name) : new Set(expanded).add(name))
              }
              onDelete={() => {
                form.removeParameter(name);
                setExpanded(without(name));
              }}
              onChange={(changed, changes) => form.changeParameter(changed, changes)}
            />
          );
        })}
      </ul>
    </section>
  );
}
