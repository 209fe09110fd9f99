/*
 * Turns the service's GPU catalog into options for the chooser, each with a cost rounded up from
 * its hourly rate and the expected time. Entries for another workflow or without a usable rate are
 * skipped, while sold-out ones stay visible but disabled.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { type ModelChooserOption, SorvelError, type SorvelQuery } from './contracts.ts';
import { isPositiveId } from './humanRules.ts';
import { cleanSorvelText } from './texts.ts';

/** How long a GPU takes to start, which is paid as well. */
const START_SECONDS = 900;
const soldOutStates = ['sold_out', 'unavailable', 'out_of_stock'];

export interface GpuOffer extends ModelChooserOption {
  priceLabel: string;
  disabled: string;
  rate: number;
}

interface GpuUse {
  workflowId: number;
  /** How long the job itself will take; 0 for a session that only starts. */
  seconds: number;
  costName: string;
}

function readOffer(item: unknown, { workflowId, seconds, costName }: GpuUse): GpuOffer[] {
  if (!isObject(item) || item['workflow_config_id'] !== workflowId) return [];
  const { gpu_sku_id: sku = null, price_points_per_hour: rate, inventory_available: stock } = item;
  // A missing or null number means the default GPU and becomes id 0. An explicit 0 is rejected, so
  // it cannot be confused with that one.
  const isSku = sku === null || isPositiveId(sku);
  if (!isSku || typeof rate !== 'number' || !Number.isFinite(rate) || rate <= 0) return [];
  const name = [
    cleanSorvelText(item['gpu_model']) || '默认显卡',
    cleanSorvelText(item['memory']),
    cleanSorvelText(item['region']),
  ];
  // At 36 points an hour, a job of 600 seconds costs 36 × 1,500 / 3,600 = 15 points; a mere start
  // costs 9.
  const cost = Math.ceil((rate * (START_SECONDS + seconds)) / 3_600);
  const count = typeof stock === 'number' ? String(stock) : cleanSorvelText(stock);
  const isSoldOut = stock === 0 || soldOutStates.includes(String(item['availability']));
  return [
    {
      id: sku ?? 0,
      name: name.filter(Boolean).join(' · '),
      description: `${count ? `库存 ${count}` : '启动时核实库存'} · ${costName} ${cost} Sorvel点`,
      cost,
      priceLabel: `${rate} Sorvel点/小时`,
      disabled: isSoldOut ? '暂无库存' : '',
      rate,
    },
  ];
}

export async function listGpuOffers(query: SorvelQuery, use: GpuUse): Promise<GpuOffer[]> {
  const catalog = await query('sorvel_human_catalog', {});
  const items = isObject(catalog) ? catalog['items'] : null;
  // An unreadable catalog is an error, whereas a readable one without matching entries gives an
  // empty list.
  if (!Array.isArray(items)) throw new SorvelError('显卡库存不可用。');
  return items.flatMap((item: JsonObject) => readOffer(item, use));
}
