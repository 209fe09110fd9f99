/** Every operation of the KDocs tool 2.9.0 that an agent may call. */

export interface KdocsCommand {
  /**
   * Agents see this text in the tool list, after describeCommand has added the hint to app_help
   * and, for picture commands, a prefix. It is hand-written for a few commands and otherwise put
   * together from the service name and the words of the key.
   */
  description: string;
  /** The service and the name of the command, as the tool's command line has them. */
  argv: readonly [service: string, method: string];
  /** All others change something or send data out. */
  isRead: boolean;
  /** It does something that needs the user's word each time. */
  isRisky: boolean;
}

/**
 * The start of a generated description. The keys must equal the first segment of the prefixes in
 * methods: wpp covers wpp.slide.items and wpp.shape.texts alike. The Record type accepts any
 * string as a key, so a service added to methods but not here would get descriptions that begin
 * with the word undefined.
 */
const serviceNames: Record<string, string> = {
  drive: '金山云文档',
  sheet: '金山在线表格',
  otl: '金山智能文档',
  dbsheet: '金山多维表格',
  form: '金山智能表单',
  wpp: '金山在线演示',
  aippt: '金山智能生成演示',
  wps: '金山在线文字',
  pdf: '金山 PDF',
  kwiki: '金山个人知识库',
  auto_sheet: '金山自动化流程',
};

/**
 * Hand-written descriptions that replace the generated ones, for example to say that the file_path
 * of the picture command is a URL. Keys are the full dotted names without ? or !, just as rowOf
 * builds them. A key that fits no row is ignored without an error, and the generated text appears
 * instead.
 */
const descriptions = new Map([
  ['drive.read_file', '读取云文档正文为 Markdown/纯文本/结构化数据'],
  ['drive.search_files', '按关键词搜索云文档（文件/文件夹）'],
  ['drive.upload_replace_file', '通过上传本地文件全量覆盖已有云文档'],
  ['wps.comments.list', '查询批注列表'],
  ['wps.images.insert', '在文档、段落或区间插入图片（file_path 为图片 URL）'],
  ['otl.block_insert', '向智能文档插入一个或多个块'],
]);

/** The methods of each service: "?" marks those that only read, "!" the risky ones. */
const methods: Record<string, string> = {
  drive: `
    create_empty_file list_document_comments? list_file_versions? create_document_comment
    create_file_with_content create_folder get_file_version_download? get_file_inline_comments?
    scrape_progress scrape_url list_my_files? upload_new_file find_folder_by_path? list_files?
    upload_replace_file! download_file upload_attachment download_attachment move_file rename_file
    share_file! set_share_permission! cancel_share! get_share_info! get_file_info?
    list_drive_roles read_file? list_document_collaborators? search_document_collaborators?
    search_files? get_file_link? search_high_value_documents? set_collaborator_permissions
    cancel_collaborator_permissions! list_labels? create_label get_label_meta? get_label_objects?
    batch_add_label_objects batch_remove_label_objects batch_update_label_objects
    batch_update_labels list_star_items? batch_create_star_items batch_delete_star_items!
    list_latest_items? copy_file check_file_name? list_deleted_files? restore_deleted_file
    save_as_file list_doclibs? get_doclib_meta?`,
  sheet: `
    get_sheets_info? add_sheet get_range_data? range_data_batch_update update_sheet delete_sheets!
    delete_range_data! add_row find_range_data? get_attachment_url list_protection_ranges?
    create_protection_ranges update_protection_ranges delete_protection_ranges!
    get_data_validations? create_data_validations update_data_validations delete_data_validations!
    get_conditional_format_rules? create_conditional_format_rules update_conditional_format_rules
    delete_conditional_format_rules! list_float_images? get_float_image? create_float_images
    update_float_images delete_float_images! get_filters? open_filters update_filters
    delete_filters! copy_worksheet update_worksheet add_chart range_auto_fill
    get_chart_information? update_chart create_pivot_table merge_range range_sort
    update_pivot_table update_pivot_field delete_pivot_table! get_pivot_tables? auto_fit
    get_typed_value? update_range_data insert_rows_cols set_range_width_height clear_range_styles
    freeze get_merged_cells? get_sheet_objects? insert_cells move_rows_cols set_hyperlink!
    unmerge_range`,
  otl: 'insert_content block_insert block_delete! block_query? convert block_update',
  dbsheet: `
    get_schema? create_sheet update_sheet delete_sheet! create_view update_view delete_view!
    create_fields update_fields delete_fields! create_records update_records list_records?
    get_record? delete_records! list_webhooks? create_webhook delete_webhook share_open_view!
    share_view_status! share_get_link_info! share_close_view! share_get_repeatable
    share_set_repeatable share_update_permission! parent_disable parent_enable parent_status
    parent_bind_children parent_list_children parent_unbind_children form_list_fields
    form_update_field form_get_meta form_update_meta dashboard_copy dashboard_list?
    dashboard_create sheet_batch_create dashboard_update sheet_batch_delete! dashboard_delete!
    views_list? dashboard_clear! views_get dashboard_component_list? dashboard_web_extension_list?
    records_list? dashboard_component_create dashboard_web_extension_create records_search
    dashboard_component_update dashboard_web_extension_update permission_list_roles
    dashboard_component_delete! dashboard_web_extension_delete! permission_query_task
    dashboard_chart_list? permission_create_roles_async dashboard_chart_data
    permission_update_roles_async get_schema_detail? permission_delete_roles_async!
    create_innerdoc_flexpaper permission_list_subjects innerdoc_block_create innerdoc_block_query?
    innerdoc_block_list? innerdoc_block_update innerdoc_block_batch_update innerdoc_block_delete!
    innerdoc_block_batch_delete! innerdoc_block_convert`,
  form: 'create_draft update_draft publish_draft! get_form_info?',
  wpp: 'set_font_presentation set_font_slide set_color_presentation set_color_slide',
  'wpp.export.export': 'image pdf',
  'wpp.master.properties': `
    background color_scheme custom_layouts delete! design headers_footers hyperlinks name shapes
    size text_styles theme timeline transition`,
  'wpp.presentation.properties': `
    builtin_properties close color_scheme custom_properties designs display_comments extra_colors
    fonts line_break page_setup read_only remarks saved section_properties template_name`,
  'wpp.presentation.sections': 'count data! list name order slide_ids',
  'wpp.presentation.tags': 'add delete! tags',
  'wpp.shape.charts': `
    axis chart_type data data_labels gridlines legend series_style title trendline`,
  'wpp.shape.items': `
    delete! duplicate fill geometry group group_children item line lines list name picture
    reorder_in_group shapes tables textboxes ungroup update_group_props z_order`,
  'wpp.shape.tables': 'cell_merge cell_text cell_unmerge cells column dimensions merged_ranges row',
  'wpp.shape.tags': 'add delete! tags',
  'wpp.shape.texts': 'append find_replace font font_paragraph paragraph text',
  'wpp.shape.webshapes': 'content',
  'wpp.slide.animations': 'data! effects order timeline timing trigger types',
  'wpp.slide.comments': 'count data! list reply thread',
  'wpp.slide.items': `
    background batch_slides count datetime delete! duplicate footer insert layout list master move
    name page_number slide_id transition`,
  'wpp.slide.notes': 'append create notes set',
  'wpp.slide.tags': 'add delete! tags',
  aippt: 'execute_round',
  wps: 'export export_image query_export create_empty_document',
  'wps.bookmarks': 'content count delete! exists goto insert list rename',
  'wps.breaks': 'data',
  'wps.captions': 'data label',
  'wps.comments': `
    add author count data delete! delete_all! list modify_text paragraph_insert range_insert reply
    resolve set_done`,
  'wps.content_controls': `
    all! checkbox count data! date_picker dropdown dropdown_add dropdown_remove list plain_text
    props rich_text tag! title value value_by_tag`,
  'wps.fields': 'all by_paragraph by_range count data! list toggle_code unlink',
  'wps.footnote_endnotes': `
    endnote_all! endnote_by_paragraph endnote_by_range endnote_count? endnote_data! endnote_list?
    endnote_text footnote_all! footnote_by_paragraph footnote_by_range footnote_count?
    footnote_data! footnote_font footnote_list? footnote_text`,
  'wps.formulas': 'math',
  'wps.header_footers': `
    content different_first different_odd_even footer_alignment footer_content footer_font
    footer_link_previous footer_page_number footer_page_number_custom footer_remove
    header_alignment header_content header_font header_footer_full header_link_previous
    header_page_number header_page_number_custom header_remove page_number_style shape_alignment`,
  'wps.headings': 'heading_table heading_delete! heading_meta heading_text heading_text_batch',
  'wps.hyperlinks': 'address all! count data! insert list',
  'wps.images': `
    all! alternative_text border count crop crop_to_shape data! info insert list locate_paragraph
    lock_aspect_ratio move_to_paragraph resize scale title wrap`,
  'wps.indexes': 'entry',
  'wps.lists': `
    apply_with_level blocks custom_bullet data level_style multilevel number_format remove!
    restart`,
  'wps.ole': 'list text_after',
  'wps.protection': 'disable enable type',
  'wps.references': 'insert',
  'wps.revisions': `
    accept accept_all accept_by_author all by_author reject reject_all reject_by_author status`,
  'wps.sections': `
    background_color border! border_art border_data border_distance break! columns! count
    grid_layout gutter line_numbering page_setup section_full`,
  'wps.shapes': `
    align all! anchor basic count data! delete_by_type! distribute fill_color find_by_text font
    group info line line_color line_dash line_width list paragraph_font picture props
    subrange_font text text_box text_box_auto_size text_box_link text_box_margins text_replace
    ungroup wrap_type z_order`,
  'wps.styles': 'data definition! list',
  'wps.tables': `
    alignment all! auto_fit borders cell_alignment cell_background cell_border cell_content!
    cell_content_append cell_font cell_margins cell_merge cell_split cell_split_to_cols
    cell_split_to_rows cell_vertical_alignment column! column_alignment column_background
    column_content column_font column_insert column_merge column_vertical_alignment column_width
    convert_from_text convert_to_text count create data! dimensions range repeat_header_row row!
    row_alignment row_background row_break_across_pages row_content row_content_batch row_font
    row_height row_height_rule row_insert row_merge row_vertical_alignment sort split table_full`,
  'wps.texts': `
    alignment border builtin_properties char_border char_case char_spacing clear_format content!
    count effect emphasis_mark enclosed_char font font_batch font_color font_gradient format
    format_batch format_copy heading highlight indent info line_spacing page_count? page_number
    range replace search shading structure style tab_stops tab_stops_clear theme_color
    two_lines_in_one underline_color word_count?`,
  'wps.tocs': 'all! count data! figures format update update_all',
  'wps.watermarks': 'data! image query text text_italic',
  'wps.xmls': 'insert',
  pdf: `
    get_pdf_page_count? extract_pdf_pages split split_query? merge merge_query? convert
    convert_query? translate_full_file get_translate_progress? cancel_translate`,
  kwiki: `
    create_knowledge_view list_knowledge_views? get_knowledge_view? update_knowledge_view
    close_knowledge_view! list_items? import_cloud_doc create_item delete_item!`,
  auto_sheet: `
    list_flows list_actions get_context get_flow validate_flow save_flow set_trigger_status
    delete_flow! list_runs`,
};

/**
 * Turns a dotted key into two arguments: the service, and all the rest joined by dots.
 * drive.read_file becomes drive and read-file, wps.comments.delete_all becomes wps and
 * comments.delete_all, and wpp.slide.items.page_number becomes wpp and slide.items.page-number.
 * They stand before --args or --file when the command runs, and after help when its usage is read.
 */
function argvOf(key: string): KdocsCommand['argv'] {
  // The service is split off first, so its own underscore survives: auto_sheet.list_flows gives
  // auto_sheet and list-flows. parts then holds one segment for a plain method, two for a method
  // in a wps group and three for one in a wpp group.
  const [service = '', ...parts] = key.split('.');
  // Only methods in a group of the text documents keep their underscores.
  const last = parts.length === 2 ? parts.pop() : parts.pop()?.replaceAll('_', '-');
  // pop has already taken the last segment out of parts, so it isn't repeated here. Group names go
  // back in as they stand, which keeps the underscore in content_controls.tag. For a plain method
  // parts is now empty and last stands alone.
  return [service, [...parts, last].join('.')];
}

/**
 * Makes the table row for one method. rowOf('wps.tables', 'row_insert') gives the key
 * wps.tables.row_insert, the argv wps and tables.row_insert, and the description 金山在线文字 tables row
 * insert. Without a mark both flags are false: kdocsCommandTools then lists the command as a
 * write, but it isn't a risky one. As only the final character is tested, a method can't be both a
 * read and risky.
 */
function rowOf(prefix: string, marked: string): [string, KdocsCommand] {
  // Takes off one mark at the very end. This has to happen before the key is built, because the
  // key is the tool's name for the agent and also the source of argv; a mark left in it would
  // reach the command line. The flags below are therefore read from marked, not from name.
  const name = marked.replace(/[?!]$/, '');
  // The prefix keeps methods apart that share a name, such as list in wps.comments and wps.images.
  // The number of dots matters too, as argvOf tells from it which methods keep their underscores.
  const key = `${prefix}.${name}`;
  const [service = ''] = prefix.split('.');
  // Cuts the service and its dot from the front and turns the other dots and underscores into
  // spaces. For wpp.slide.items.page_number, slice(4) leaves slide.items.page_number, and the
  // words are "slide items page number". The group thus stays in the description, although service
  // holds the first segment alone.
  const words = key.slice(service.length + 1).replaceAll(/[._]/g, ' ');
  return [
    key,
    {
      description: descriptions.get(key) ?? `${serviceNames[service]} ${words}`,
      argv: argvOf(key),
      isRead: marked.endsWith('?'),
      isRisky: marked.endsWith('!'),
    },
  ];
}

/**
 * Runs once, when the module loads. trim comes before split because the longer lists start with a
 * line break; without it their first name would be empty and give a row without a method. Rows
 * keep the order of methods, which is also the order in which kdocsCommandTools lists the tools.
 * If a key came up twice, the later row would replace the earlier one.
 */
export const kdocsCommandTable: ReadonlyMap<string, KdocsCommand> = new Map(
  Object.entries(methods).flatMap(([prefix, names]) =>
    names
      .trim()
      .split(/\s+/)
      .map((marked) => rowOf(prefix, marked)),
  ),
);
