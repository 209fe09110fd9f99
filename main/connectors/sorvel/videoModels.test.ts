/*
 * Checks which models can serve a video request, in what order they are offered, and when choosing
 * or verifying is refused. A fake query answers for the account, the models and the prices, and
 * reads the price list anew at each call, so a test can change a price between two verifications.
 */
import { expect, test } from 'vitest';
import { renderModelChooserPage } from './chooserPage.ts';
import type { ModelChooserRequest, SorvelQuery } from './contracts.ts';
import { chooseSorvelVideoModel, isEligibleVideoModel } from './videoModels.ts';

const spec = {
  aspect_ratio: '16:9',
  resolution: '1080p',
  video_mode: 'text2video',
  queue_mode: 'realtime',
  duration: 5,
};

// Each case gives the expected answer, the model's fields and what is added to the request. The
// empty model passes, so a capability that is not told rules nothing out; `'5'` serves a duration
// of 5, and `1080P` serves `1080p`.
test.each<[boolean, object, object?]>([
  [true, {}],
  [false, { is_active: 'false' }],
  [false, { pricing_type: 'per_runtime_second' }],
  [false, { settings: { managedCompute: { required: true } } }],
  [true, { capabilities: { durations: [{ value: '5' }], resolutions: ['1080P'] } }],
  [false, { capabilities: { durations: [10] } }],
  // What is told of videos alone holds over the rest.
  [
    false,
    {
      capabilities: { aspectRatios: ['16:9'] },
      settings: { videoCapabilities: { aspectRatios: ['9:16'] } },
    },
  ],
  [false, {}, { audio: true }],
  [false, { capabilities: { maxReferenceImages: 1 } }, { reference_images: ['a', 'b'] }],
])('a model can serve the request: %s %j %j', (isEligible, model, more) => {
  expect(isEligibleVideoModel({ ...model }, { ...spec, ...more }, false)).toBe(isEligible);
});

/** A site with these models, by price. */
function site(prices: number[], balance = 100) {
  const query: SorvelQuery = async (name, { params }) => {
    if (name === 'sorvel_account') return { balance };
    if (name === 'sorvel_models') {
      // The 149 characters and an emoji of two UTF-16 units make 151, one more than a shown name
      // may have, so the cut would fall in the middle of the emoji.
      return { video: prices.map((_, at) => ({ id: at + 1, name: `${'长'.repeat(149)}🎬` })) };
    }
    const { config_id: id } = params as { config_id: number };
    // A price of -1 marks a model whose price is not known.
    const estimated_cost = prices[id - 1];
    return { config_id: String(id), price_known: estimated_cost !== -1, estimated_cost };
  };
  return query;
}

test('the cheapest comes first, and a price that changes after the choice stops the order', async () => {
  // Ids count from 1. Models 2 and 4 both cost 8, so the lower id goes first; model 3 has no known
  // price and drops out; model 1 at 30 comes last.
  const prices = [30, 8, -1, 8];
  let shown: ModelChooserRequest | undefined;
  const planning = {
    site: 'https://sorvel.invalid',
    query: site(prices),
    assertLive: () => undefined,
    chooser: async (request: ModelChooserRequest) => {
      shown = request;
      return 4;
    },
  };
  // The request names model 1, but the chooser answers 4, and the body must carry the 4.
  const plan = await chooseSorvelVideoModel({ ...spec, config_id: 1 }, false, planning);
  expect(shown!.options.map(({ id }) => id)).toEqual([2, 4, 1]);
  // A name is never cut within an emoji, so that the page can be loaded.
  expect(encodeURIComponent(renderModelChooserPage(shown!))).toContain('orvane-model');
  expect(plan.body).toMatchObject({ config_id: 4, generation_mode: 'text2video' });
  await plan.verify();
  // The first verification saw 8 again and passed; now 9 differs from the price that was agreed.
  prices[3] = 9;
  await expect(plan.verify()).rejects.toThrow('视频报价已变化，请重新选择并确认。');
});

test.each<[string, object]>([
  ['请先明确视频比例和分辨率。', { resolution: '' }],
  ['请先明确视频模式、时长与队列。', { queue_mode: 'soon' }],
  ['视频模式和计价模式不一致。', { generation_mode: 'image2video' }],
])('nothing is shown: %s', async (refusal, change) => {
  const planning = { site: '', query: site([1]), chooser: undefined, assertLive: () => undefined };
  // This chooser fails with a text of its own, so matching the refusal proves that the order
  // stopped before any window was asked for.
  const chooser = () => Promise.reject(new Error('shown'));
  const order = chooseSorvelVideoModel({ ...spec, ...change }, false, { ...planning, chooser });
  await expect(order).rejects.toThrow(refusal);
});
