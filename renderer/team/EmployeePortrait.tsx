import { useEffect } from 'react';
import { createStore, useStore } from '../lib/store.ts';
import { classes } from '../shell/classes.ts';
import employeeSheetUrl from './employee-portraits.png';
import filmSheetUrl from './film-portraits.png';
import { portraitBackground, portraitCell } from './portraitCells.ts';

/** A picture of many faces, loaded when the first of them is shown. */
class PortraitSheet {
  readonly url: string;
  readonly isLoaded = createStore(false);
  /** The page would load the image again for the next face if nobody held it. */
  #image: HTMLImageElement | undefined;

  constructor(url: string) {
    this.url = url;
  }

  async load(): Promise<void> {
    if (this.#image) return;
    this.#image = new Image();
    this.#image.src = this.url;
    try {
      await this.#image.decode();
      this.isLoaded.set(true);
    } catch {
      // Names stand beside the faces; the next face tries again.
      this.#image = undefined;
    }
  }
}

const sheets = {
  employee: new PortraitSheet(employeeSheetUrl),
  film: new PortraitSheet(filmSheetUrl),
};

interface EmployeePortraitProps {
  role: string;
  employeeId?: string;
  /** In pixels. */
  size: number;
}

/** The face of a digital employee. Whoever shows it also gives the name. */
export function EmployeePortrait({ role, employeeId, size }: EmployeePortraitProps) {
  const place = portraitCell(role, employeeId);
  const sheet = sheets[place.sheet];
  const isLoaded = useStore(sheet.isLoaded);
  useEffect(() => void sheet.load(), [sheet]);
  return (
    <span
      aria-hidden
      data-portrait={place.sheet === 'film' ? `film-${place.cell}` : place.cell}
      className={classes(
        'inline-block shrink-0 bg-no-repeat align-middle inset-ring inset-ring-black/5',
        // The outline alone would flash as an empty square.
        !isLoaded && 'opacity-0',
      )}
      style={{
        width: size,
        height: size,
        borderRadius: Math.round(size * 0.21),
        backgroundImage: `url("${sheet.url}")`,
        ...portraitBackground(place),
      }}
    />
  );
}
