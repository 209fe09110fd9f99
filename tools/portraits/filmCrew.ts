import { employees } from './employees.ts';

export const filmCrew = Array.from({ length: 12 }, (_, index) => employees[(index + 3) % 6]!);
