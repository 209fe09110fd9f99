/** What the portraits share: colours, and the parts of a face that every face has. */

export const ink = '#2b2f39';
export const paper = '#fbf8f2';
export const sealRed = '#bd4324';

interface Skin {
  base: string;
  shade: string;
  lips: string;
}

export const fair: Skin = { base: '#f3d2b8', shade: '#e0b093', lips: '#a9563f' };
export const light: Skin = { base: '#ebc19c', shade: '#d3a07a', lips: '#994b37' };
export const tan: Skin = { base: '#d5a37a', shade: '#b9825a', lips: '#83402e' };
export const brown: Skin = { base: '#ab7651', shade: '#8c5b3c', lips: '#5f2d21' };
export const deep: Skin = { base: '#7d523b', shade: '#613c2a', lips: '#3d1c16' };

let clips = 0;

/** The light comes from the left: `outline` keeps a shaded edge on the right and under the chin. */
export function face(skin: Skin, outline: string): string {
  const id = `face${(clips += 1)}`;
  return `<clipPath id="${id}"><path d="${outline}"/></clipPath>
    <path d="${outline}" fill="${skin.shade}"/>
    <g clip-path="url(#${id})"><path d="${outline}" transform="translate(-3.5 -2)" fill="${skin.base}"/></g>`;
}

export function shape(fill: string, d: string): string {
  return `<path d="${d}" fill="${fill}"/>`;
}

export function line(stroke: string, width: number, d: string): string {
  return `<path d="${d}" fill="none" stroke="${stroke}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;
}

export function dot(fill: string, x: number, y: number, rx: number, ry = rx): string {
  return `<ellipse cx="${x}" cy="${y}" rx="${rx}" ry="${ry}" fill="${fill}"/>`;
}

/** Across, down, and the turn in degrees. */
type Place = readonly [x: number, y: number, turn: number];

/** Everything is drawn on a square of 128; up to 4.5 of it are cut from each side. */
export function portrait(ground: string, ...parts: string[]): string {
  return `<rect width="128" height="128" fill="${ground}"/>${parts.join('')}`;
}

export function group([x, y, turn]: Place, ...parts: string[]): string {
  return `<g transform="translate(${x} ${y}) rotate(${turn})">${parts.join('')}</g>`;
}

/** The middle between the eyes is at `x`, `y`; the chin lies about 29 below, the ears 23 aside. */
export function head([x, y, turn]: Place, ...parts: string[]): string {
  return `<g transform="translate(${x} ${y}) rotate(${turn}) scale(1.14)">${parts.join('')}</g>`;
}

/** A closed hand, its knuckles to the left. */
export function fist(skin: Skin, [x, y, turn]: Place): string {
  return group(
    [x, y, turn],
    shape(skin.base, 'M-10 -5C-10 -9 5 -11 9 -7C12 -3 11 6 7 9C1 12 -8 10 -10 6Z'),
    line(skin.shade, 1.5, 'M-9 -1.5L1 -3M-9 3.5L2 2'),
  );
}

/** The thumb before a thing that the other fingers hold from behind. */
export function thumb(skin: Skin, [x, y, turn]: Place): string {
  return group(
    [x, y, turn],
    shape(skin.base, 'M-4 -7C-4 -12 4 -12 4.5 -7L6 6C8 14 5 18 -1 18C-7 18 -8 12 -6 6Z'),
    line(skin.shade, 1.3, 'M-2 -8C-1 -9.5 1 -9.5 2 -8'),
  );
}
