import { filmPicture } from './filmPicture.ts';
import { filmStory } from './filmStory.ts';

export const filmCrew = [...filmStory, ...filmPicture];
