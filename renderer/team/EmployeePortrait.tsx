import employeeSheetUrl from './employee-portraits.png';
import filmSheetUrl from './film-portraits.png';
import { portraitBackground, portraitCell } from './portraitCells.ts';

interface EmployeePortraitProps {
  role: string;
  employeeId?: string;
  /** In pixels. */
  size: number;
}

/** The face of a digital employee. Whoever shows it also gives the name. */
export function EmployeePortrait({ role, employeeId, size }: EmployeePortraitProps) {
  const place = portraitCell(role, employeeId);
  const isFilm = place.sheet === 'film';
  return (
    <span
      aria-hidden
      data-portrait={isFilm ? `film-${place.cell}` : place.cell}
      className="inline-block shrink-0 bg-no-repeat align-middle inset-ring inset-ring-black/5"
      style={{
        width: size,
        height: size,
        borderRadius: Math.round(size * 0.21),
        backgroundImage: `url("${isFilm ? filmSheetUrl : employeeSheetUrl}")`,
        ...portraitBackground(place),
      }}
    />
  );
}
