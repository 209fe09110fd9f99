/*
 * Renders an icon for each name and looks for the class that lucide puts on the svg of the
 * expected glyph.
 */
import { expect, test } from 'vitest';
import { renderScreen } from '../../../tests/screen.tsx';
import { ExtensionIcon, FeatureArt, SkillIcon } from './OrvaneFeatureIcon.tsx';

// A name counts as a clock only where no letter touches the word, so alarm-Clock2 passes and
// clockwork does not. The constructor rows show that a property every plain object inherits is not
// taken for an entry.
test.each([
  ['chevrons-down', <FeatureArt key="" name="Orvane-Remote-Vue_Studio" />],
  ['file-text', <FeatureArt key="" name="vue studio" />],
  ['clock', <FeatureArt key="" name="alarm-Clock2" local />],
  ['wrench', <FeatureArt key="" name="clockwork" local />],
  ['database', <FeatureArt key="" name="sql-review" icon="data:image/png,broken" />],
  ['files', <ExtensionIcon key="" name="orvane-office" />],
  ['search', <ExtensionIcon key="" name="Chat Recall" />],
  ['plug', <ExtensionIcon key="" name="orvane-channels" />],
  ['clapperboard', <ExtensionIcon key="" name="orvane-sorvel" />],
  ['puzzle', <ExtensionIcon key="" name="constructor" />],
  ['blocks', <SkillIcon key="" name="constructor" />],
])('the picture is %s', async (glyph, icon) => {
  const { container } = await renderScreen(icon);
  // The broken picture gives way to its glyph only after the error event, hence the polling.
  await expect.poll(() => container.querySelector(`.lucide-${glyph}`)).not.toBeNull();
});
