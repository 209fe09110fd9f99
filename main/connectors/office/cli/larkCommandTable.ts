/** Every operation of the Lark tool 1.0.101 that an agent may call. */

export interface LarkCommand {
  /**
   * Taken from descriptions if the key is there, otherwise made of the group's name and the
   * command: "drive files list" reads 飞书云空间 files list, and "drive +export" reads 飞书云空间 export.
   */
  description: string;
  /**
   * Given by the list in commands that holds the name, so moving a name to another list changes
   * its risk. The same name may differ between groups: +history-revert is a write in docs and
   * slides, but a high-risk-write in sheets.
   */
  risk: 'read' | 'write' | 'high-risk-write';
  /** What the tool takes, without hyphens; where nothing is noted, its own help tells. */
  flags?: readonly string[];
}

/**
 * The start of a generated description, and the source of the Group type. A group added here must
 * also get an entry in commands, which is a Record over Group; the type checker reports it if
 * either side lacks one.
 */
const groupNames = {
  docs: '飞书云文档',
  drive: '飞书云空间',
  wiki: '飞书知识库',
  sheets: '飞书电子表格',
  slides: '飞书幻灯片',
  base: '飞书多维表格',
  whiteboard: '飞书画板',
  mindnotes: '飞书思维笔记',
  markdown: '飞书 Markdown 文件',
  minutes: '飞书妙记',
  note: '飞书会议笔记',
};

type Group = keyof typeof groupNames;

/** The rest of each command behind its group. */
const commands: Record<Group, Partial<Record<LarkCommand['risk'], string>>> = {
  docs: {
    read: `
      +fetch, +history-list, +history-revert-status, +media-download, +media-preview,
      +resource-download, +script, +search`,
    write: `
      +create, +history-revert, +media-insert, +media-upload, +resource-delete, +resource-update,
      +update, +whiteboard-update`,
  },
  drive: {
    read: `
      +batch-query-comments, +cover, +download, +export, +export-download, +inspect,
      +list-comments, +list-replies, +member-list, +permission-get-setting, +preview, +search,
      +secure-label-list, +status, +task_result, +version-get, +version-history,
      file.comment.replys list, file.comments batch_query, file.comments list,
      file.statistics get, file.view_records list, files list, metas batch_query,
      permission.members auth, permission.public get, quota_details get, user subscription_status`,
    write: `
      +add-comment, +add-reply, +apply-permission, +copy, +create-folder, +create-shortcut,
      +import, +move, +pull, +push, +react-reply, +resolve-comment, +restore-comment,
      +secure-label-update, +sync, +update-reply, +update-title, +upload, +version-revert,
      file.comment.reply.reactions update_reaction, file.comment.replys create,
      file.comment.replys update, file.comments create_v2, file.comments patch, files copy,
      files create_folder, files patch, user remove_subscription, user subscription`,
    'high-risk-write': `
      +delete, +delete-reply, +member-add, +member-remove, +version-delete,
      file.comment.replys delete, permission.members create, permission.members transfer_owner,
      permission.public patch`,
  },
  wiki: {
    read: `
      +member-list, +node-get, +node-list, +space-list, members list, nodes list, spaces get,
      spaces get_node, spaces list`,
    write: `
      +member-add, +member-remove, +move, +move-to-drive, +node-create, +space-create, nodes copy,
      nodes create`,
    'high-risk-write': `
      +delete-space, +node-copy, +node-delete, members create, members delete, spaces create`,
  },
  sheets: {
    read: `
      +cells-get, +cells-search, +changeset-get, +chart-list, +cond-format-list,
      +cond-format-result-get, +csv-get, +dropdown-get, +filter-list, +filter-view-list,
      +float-image-list, +formula-verify, +history-list, +history-revert-status, +pivot-list,
      +revision-get, +sheet-info, +sparkline-list, +table-get, +workbook-export, +workbook-info`,
    write: `
      +batch-chart-create, +batch-chart-update, +cells-batch-set-style, +cells-merge,
      +cells-replace, +cells-set, +cells-set-image, +cells-set-style, +cells-unmerge,
      +chart-config-update, +chart-create, +chart-create-basic, +chart-data-update, +chart-update,
      +cols-resize, +cond-format-create, +cond-format-update, +csv-put, +dim-freeze, +dim-group,
      +dim-hide, +dim-insert, +dim-move, +dim-ungroup, +dim-unhide, +dropdown-set,
      +dropdown-update, +filter-create, +filter-update, +filter-view-create, +filter-view-update,
      +float-image-create, +float-image-update, +pivot-create, +pivot-update, +range-copy,
      +range-fill, +range-move, +range-sort, +rows-resize, +sheet-copy, +sheet-create,
      +sheet-hide, +sheet-hide-gridline, +sheet-move, +sheet-rename, +sheet-set-tab-color,
      +sheet-show-gridline, +sheet-unhide, +sparkline-create, +sparkline-update, +styles-put,
      +table-put, +workbook-create, +workbook-import`,
    'high-risk-write': `
      +batch-update, +cells-batch-clear, +cells-clear, +chart-delete, +cond-format-delete,
      +dim-delete, +dropdown-delete, +filter-delete, +filter-view-delete, +float-image-delete,
      +history-revert, +pivot-delete, +sheet-delete, +sparkline-delete`,
  },
  slides: {
    read: `
      +history-list, +history-revert-status, +media-download, +screenshot, +xml-get,
      xml_presentation.history list, xml_presentation.history revert_status,
      xml_presentation.slide get, xml_presentation.slide_image list, xml_presentations get`,
    write: `
      +add-slide, +create, +delete-slide, +history-revert, +media-upload, +replace-pages,
      +replace-slide, +update-slide, xml_presentation.history revert,
      xml_presentation.slide create, xml_presentation.slide delete,
      xml_presentation.slide replace, xml_presentation.slide_image render,
      xml_presentations create`,
  },
  base: {
    read: `
      +app-block-get, +app-block-get-data, +app-block-list, +app-get, +app-page-get,
      +app-page-list, +base-block-list, +base-get, +button-rule-get, +dashboard-block-get,
      +dashboard-block-get-data, +dashboard-block-list, +dashboard-get, +dashboard-list,
      +dashboard-share-get, +data-query, +field-extension-get, +field-get, +field-list,
      +field-search-options, +form-detail, +form-get, +form-list, +form-questions-list,
      +form-share-get, +record-download-attachment, +record-get, +record-history-list,
      +record-list, +record-search, +record-share-link-create, +role-get, +role-list,
      +table-copy-status, +table-get, +table-list, +template-categories, +template-list,
      +template-search, +title-resolve, +url-resolve, +view-get, +view-get-card, +view-get-filter,
      +view-get-group, +view-get-sort, +view-get-timebar, +view-get-visible-fields, +view-list,
      +workflow-get, +workflow-list, +workspace-entity-list`,
    write: `
      +advperm-enable, +app-block-create, +app-block-update, +app-create, +app-page-create,
      +app-page-update, +base-block-create, +base-block-move, +base-block-rename, +base-copy,
      +base-create, +button-rule-bind, +button-rule-unbind, +dashboard-arrange,
      +dashboard-block-create, +dashboard-block-update, +dashboard-create,
      +dashboard-share-update, +dashboard-update, +field-create, +form-create,
      +form-questions-create, +form-questions-update, +form-share-update, +form-update,
      +record-batch-create, +record-batch-update, +record-upload-attachment, +record-upsert,
      +role-create, +table-copy, +table-create, +table-update, +view-create, +view-rename,
      +view-set-card, +view-set-filter, +view-set-group, +view-set-sort, +view-set-timebar,
      +view-set-visible-fields, +workflow-create, +workflow-disable, +workflow-enable,
      +workflow-update, +workspace-create, +workspace-move-in`,
    'high-risk-write': `
      +advperm-disable, +app-page-delete, +base-block-delete, +dashboard-block-delete,
      +dashboard-delete, +field-delete, +field-extension-update, +field-extension-update-cells,
      +field-update, +form-delete, +form-questions-delete, +form-submit, +record-delete,
      +record-remove-attachment, +role-delete, +role-update, +table-delete, +view-delete`,
  },
  whiteboard: {
    read: `
      +export`,
    write: `
      +update`,
  },
  mindnotes: {
    read: `
      nodes list`,
    write: `
      nodes create`,
  },
  markdown: {
    read: `
      +diff, +fetch`,
    write: `
      +create, +overwrite, +patch`,
  },
  minutes: {
    read: `
      +detail, +download, +search, minutes get`,
    write: `
      +apply-permission, +speaker-replace, +summary, +todo, +update, +upload, +word-replace`,
  },
  note: {
    read: `
      +detail, +transcript`,
  },
};

/**
 * Texts that replace the generated description. The key is the group, one space and the command
 * with its plus sign, exactly as rowsOf builds it. The Map takes any string, so a key that fits no
 * command is neither reported nor used.
 */
const descriptions = new Map([
  ['docs +fetch', 'Fetch Lark document content'],
  ['docs +create', 'Create a Lark document'],
  ['drive +delete', 'Delete a file or folder in Drive'],
  [
    'docs +media-insert',
    'Insert a local image or file at the end of a Lark document (4-step orchestration + auto-rollback)',
  ],
]);

/**
 * One text per command, which rowsOf splits at single spaces; a double space would add an empty
 * flag name. Hyphens inside a name stay, as in doc-format. Both high-risk commands listed here,
 * drive +delete and sheets +batch-update, have yes among their flags. A command left out gets no
 * flags field, which means that nothing is noted, not that it takes none.
 */
const flags = new Map([
  [
    'docs +fetch',
    'as context-after context-before detail doc doc-format end-block-id keyword lang max-depth revision-id scope start-block-id',
  ],
  ['docs +create', 'as content doc-format parent-position parent-token reference-map title'],
  [
    'docs +update',
    'as block-id command content doc doc-format end-block-id pattern reference-map revision-id src-block-ids start-block-id',
  ],
  [
    'docs +media-insert',
    'align as caption doc file file-view format from-clipboard height type width',
  ],
  ['drive +upload', 'as file file-token folder-token format name wiki-token'],
  ['drive +delete', 'as file-token format type yes'],
  [
    'sheets +batch-update',
    'as continue-on-error flag-name format operations print-schema spreadsheet-token url yes',
  ],
  ['minutes +download', 'as format minute-tokens output output-dir overwrite url-only'],
]);

/**
 * Makes the rows of one group, one risk after the other. In docs, the write list holds
 * +media-insert, which becomes the key "docs +media-insert" with the risk write, its own
 * description and 11 flags. +search from the read list is in neither Map, so its description is
 * 飞书云文档 search and it has no flags field.
 */
function rowsOf(group: Group): [string, LarkCommand][] {
  // A risk that a group lacks is not among its entries, as with note, which has a read list alone.
  // Object.entries widens the risk to string, hence the cast below; it holds because the type of
  // commands admits no other keys.
  return Object.entries(commands[group]).flatMap(([risk, names]) =>
    names.split(',').map((text): [string, LarkCommand] => {
      // Names are separated by commas, not by spaces, because some have two words, such as "files
      // list". trim removes the line breaks and indents around a name, and the replacement turns a
      // break between its two words into one space. A comma after the last name of a list would
      // add a command with an empty name.
      const name = text.trim().replaceAll(/\s+/g, ' ');
      // The group belongs to the key because names recur: docs, slides and sheets each have
      // +history-revert. The plus sign stays in the key, while the generated description drops it.
      const key = `${group} ${name}`;
      // Undefined for a command without noted flags; the spread below then adds nothing, so the
      // field is missing rather than set to undefined.
      const known = flags.get(key)?.split(' ');
      return [
        key,
        {
          description: descriptions.get(key) ?? `${groupNames[group]} ${name.replace('+', '')}`,
          risk: risk as LarkCommand['risk'],
          ...(known && { flags: known }),
        },
      ];
    }),
  );
}

/**
 * Built once, when the module loads. Object.keys returns string[], hence the cast. flatMap also
 * passes an index and the array, which rowsOf ignores as it takes one parameter; a second one
 * added to it would receive the index. If a name stood in two risk lists of one group, the later
 * row would win, and with it the risk of the later list.
 */
export const larkCommandTable: ReadonlyMap<string, LarkCommand> = new Map(
  (Object.keys(commands) as Group[]).flatMap(rowsOf),
);
