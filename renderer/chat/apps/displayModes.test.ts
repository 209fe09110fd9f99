import { expect, test } from 'vitest';
import { changeDisplayMode, firstDisplay, hearApp } from './displayModes.ts';
import {
  clampPipGeometry,
  defaultPipGeometry,
  movePipGeometry,
  resizePipGeometry,
} from './pipGeometry.ts';

test.each([
  ['inline', undefined, ['pip'], 'pip'],
  ['inline', undefined, ['standalone'], 'inline'],
  ['inline', ['fullscreen'], ['pip', 'fullscreen', 'inline'], 'fullscreen'],
  ['standalone', ['fullscreen'], ['fullscreen'], 'standalone'],
] as const)(
  'an app that is %s, declares %j and asks for %j is %s',
  (first, declared, asked, expected) => {
    const appCapabilities = { availableDisplayModes: declared };
    let display = hearApp(firstDisplay(first), 'ui/initialize', { appCapabilities }, 0);
    for (const mode of asked) display = hearApp(display, 'ui/request-display-mode', { mode }, 0);
    expect(display.activeMode).toBe(expected);
  },
);

test('the height in the conversation is not that of another mode', () => {
  const sized = 'ui/notifications/size-changed';
  let display = hearApp(firstDisplay('inline'), sized, { height: 250 }, 0);
  display = hearApp(changeDisplayMode(display, 'fullscreen', 0), sized, { height: 700 }, 500);
  display = hearApp(changeDisplayMode(display, 'inline', 1_000), sized, { height: 700 }, 1_299);
  expect(display.inlineHeight).toBe(250);
  expect(hearApp(display, sized, { height: 260 }, 1_300).inlineHeight).toBe(260);
});

const size = { innerWidth: 1_000, innerHeight: 800 };
const start = defaultPipGeometry;
const wide = { ...start, x: -50, width: 900 };

test.each([
  [movePipGeometry(start, -9_000, -9_000, size), { x: -572, y: -316 }],
  [movePipGeometry(start, 9_000, 9_000, size), { x: 4, y: 128 }],
  [clampPipGeometry(wide, { ...size, innerWidth: 600 }), { x: 4, width: 576 }],
  [clampPipGeometry(wide, { ...size, innerWidth: 420 }), { x: 0, width: 400 }],
  [resizePipGeometry(start, -9_000, -9_000, size, 'top-left'), { width: 972, height: 616 }],
  [
    resizePipGeometry(start, 9_000, 50, size, 'bottom-right'),
    { x: 4, y: 50, width: 404, height: 350 },
  ],
  [resizePipGeometry(start, 50, 50, size, 'left'), {}],
])('the floating panel stays in the window: %j', (geometry, changes) => {
  expect(geometry).toEqual({ ...start, ...changes });
});
