const SAMPLES = 24;

/**
 * The course of a critically damped spring as a timing function, with the time it needs to come to
 * rest. `frequency` is the square root of its stiffness.
 */
export function springTransition(frequency: number): { easing: string; durationMs: number } {
  const rest = 9.2;
  const points = Array.from({ length: SAMPLES + 1 }, (_, index) => {
    const time = (rest * index) / SAMPLES;
    return (1 - (1 + time) * Math.exp(-time)).toFixed(4);
  });
  points[SAMPLES] = '1';
  return {
    easing: `linear(${points.join(', ')})`,
    durationMs: Math.round((rest / frequency) * 1000),
  };
}
