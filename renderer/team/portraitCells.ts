/** Cells are numbered row by row from the top left. */
export interface PortraitCell {
  sheet: 'employee' | 'film';
  cell: number;
}

const employeePortraitCells = new Map([
  ['director', 0],
  ['xiaohongshu', 1],
  ['wechat', 2],
  ['douyin', 3],
  ['design', 4],
  ['video', 5],
  ['finance', 7],
  ['accounting', 8],
  ['operations', 10],
  ['hr', 11],
  ['sales', 13],
  ['analyst', 14],
  ['support', 16],
  ['quality', 17],
]);

/** The keys are member ids: every team's lead has the role `director`. */
const teamLeadPortraitCells = new Map([
  ['marketing-director', 0],
  ['finance-director', 6],
  ['admin-director', 9],
  ['sales-director', 12],
  ['service-director', 15],
]);

const filmPortraitCells = new Map([
  ['director', 0],
  ['adaptation', 1],
  ['showrunner', 2],
  ['screenwriter', 3],
  ['character', 4],
  ['art', 5],
  ['storyboard', 6],
  ['camera', 7],
  ['illustrator', 8],
  ['motion', 9],
  ['sound', 10],
  ['editor', 11],
]);

export function portraitCell(role: string, employeeId = ''): PortraitCell {
  const cell = employeePortraitCells.get(role);
  if (cell === undefined || employeeId === 'film-director') {
    return { sheet: 'film', cell: filmPortraitCells.get(role) ?? 0 };
  }
  return { sheet: 'employee', cell: teamLeadPortraitCells.get(employeeId) ?? cell };
}

const sheets = {
  employee: { columns: 5, rows: 4, zoom: 1.04 },
  film: { columns: 4, rows: 3, zoom: 1.07 },
};

/** Shows a cell a little enlarged, so that the same margin is cut from each of its sides. */
export function portraitBackground({ sheet, cell }: PortraitCell) {
  const { columns, rows, zoom } = sheets[sheet];
  const place = (index: number, count: number) =>
    ((index * zoom + (zoom - 1) / 2) / (count * zoom - 1)) * 100;
  const x = place(cell % columns, columns);
  const y = place(Math.floor(cell / columns), rows);
  return {
    backgroundSize: `${columns * zoom * 100}% ${rows * zoom * 100}%`,
    backgroundPosition: `${x}% ${y}%`,
  };
}
