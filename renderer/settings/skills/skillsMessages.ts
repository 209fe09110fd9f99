/*
 * Declares the texts of the skills page, each an id with an English default, for `formatMessage`
 * to turn into what is shown.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * `{shortcut}` in `skillsDescription` is filled from the value of that name which `SkillsView`
 * passes to `formatMessage`, so the two names must change together.
 */
export const skillsMessages = defineMessages({
  errorLoadingSkills: {
    id: 'skillsView.errorLoadingSkills',
    defaultMessage: 'Error Loading Skills',
  },
  tryAgain: { id: 'skillsView.tryAgain', defaultMessage: 'Try Again' },
  noSkillsInstalled: { id: 'skillsView.noSkillsInstalled', defaultMessage: 'No skills installed' },
  noSkillsDescription: {
    id: 'skillsView.noSkillsDescription',
    defaultMessage:
      'Skills are loaded from SKILL.md files in ~/.config/agents/skills/, .nimbrel/skills/, or other supported directories.',
  },
  noMatchingSkills: {
    id: 'skillsView.noMatchingSkills',
    defaultMessage: 'No matching skills found',
  },
  adjustSearchTerms: {
    id: 'skillsView.adjustSearchTerms',
    defaultMessage: 'Try adjusting your search terms',
  },
  skillsTitle: { id: 'skillsView.skillsTitle', defaultMessage: 'Skills' },
  skillsDescription: {
    id: 'skillsView.skillsDescription',
    defaultMessage: 'View installed skills that extend Nimbrel capabilities. {shortcut} to search.',
  },
  searchSkillsPlaceholder: {
    id: 'skillsView.searchSkillsPlaceholder',
    defaultMessage: 'Search skills...',
  },
});
