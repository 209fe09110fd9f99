/*
 * Draws one skill as a list item with the title and description that `describeSkill` gives, while
 * the icon goes by the record's own `name`. Long texts are cut to fit, so the `title` attributes
 * keep the full wording within reach.
 */
import type { SourceRecord } from '../../agent/records/sources.ts';
import { SkillIcon } from '../icons/OrvaneFeatureIcon.tsx';
import { describeSkill } from './skillDocuments.ts';

export function SkillRow({ skill }: { skill: SourceRecord }) {
  const { title, description } = describeSkill(skill);
  return (
    <li className="flex items-start gap-3 rounded-lg border px-4 py-3">
      <SkillIcon name={skill.name} className="mt-0.5 size-5" />
      <div className="min-w-0 flex-1 text-sm">
        <h3 className="truncate text-md font-semibold" title={title}>
          {title}
        </h3>
        <p
          className="line-clamp-2 text-pretty wrap-anywhere text-text-secondary"
          title={description}
        >
          {description}
        </p>
      </div>
    </li>
  );
}
