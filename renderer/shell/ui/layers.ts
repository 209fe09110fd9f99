/**
 * Stacking levels, where the higher number lies on top: 10001 puts a dropdown over the overlay at
 * 10000.
 */
export const zIndexLayers = {
  HEADER: 100,
  TOOLTIP: 200,
  POPOVER: 9999,
  OVERLAY: 10000,
  DROPDOWN_ABOVE_OVERLAY: 10001,
} as const;
