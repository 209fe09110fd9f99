/** The question before a link of an unusual kind is opened, by language. */
export interface ExternalLinkTexts {
  /**
   * The dialog's heading. It is used as it stands, without a placeholder.
   */
  title: string;
  /** `{protocol}` stands for the link's scheme. */
  message: string;
  /** `{href}` stands for the link. */
  detail: string;
  /**
   * Label of the button that confirms. `confirmLink` puts it second, so that a response of 1 means
   * consent.
   */
  open: string;
  /**
   * Label of the first button, which is also the default and the answer when the dialog is
   * dismissed.
   */
  cancel: string;
}

/**
 * `linkDialogLocale` picks the key: first the tag exactly as spelled here, then its lower-case
 * language alone. A plain language key must therefore be in lower case, and a regional key such as
 * `pt-BR` would serve only that exact spelling, while `pt-br` would still get `pt`. The two
 * Chinese entries are also reached by script and region, and `en` must stay because every unknown
 * language ends there.
 */
export const externalLinkTexts: Readonly<Record<string, ExternalLinkTexts>> = {
  en: {
    title: 'Open External Link',
    message: 'Open {protocol} link?',
    detail: 'This will open: {href}',
    open: 'Open',
    cancel: 'Cancel',
  },
  de: {
    title: 'Externen Link öffnen',
    message: '{protocol}-Link öffnen?',
    detail: 'Dies öffnet: {href}',
    open: 'Öffnen',
    cancel: 'Abbrechen',
  },
  es: {
    title: 'Abrir enlace externo',
    message: '¿Abrir enlace {protocol}?',
    detail: 'Esto abrirá: {href}',
    open: 'Abrir',
    cancel: 'Cancelar',
  },
  fr: {
    title: 'Ouvrir le lien externe',
    message: 'Ouvrir le lien {protocol} ?',
    detail: 'Cela ouvrira : {href}',
    open: 'Ouvrir',
    cancel: 'Annuler',
  },
  hi: {
    title: 'बाहरी लिंक खोलें',
    message: '{protocol} लिंक खोलें?',
    detail: 'यह खुलेगा: {href}',
    open: 'खुला',
    cancel: 'रद्द करें',
  },
  id: {
    title: 'Buka Tautan Eksternal',
    message: 'Buka tautan {protocol}?',
    detail: 'Ini akan membuka: {href}',
    open: 'Buka',
    cancel: 'Batal',
  },
  it: {
    title: 'Apri link esterno',
    message: 'Aprire il link {protocol}?',
    detail: 'Questo aprirà: {href}',
    open: 'Apri',
    cancel: 'Annulla',
  },
  ja: {
    title: '外部リンクを開く',
    message: '{protocol}リンクを開きますか？',
    detail: '次を開きます: {href}',
    open: '開く',
    cancel: 'キャンセル',
  },
  ko: {
    title: '외부 링크 열기',
    message: '{protocol} 링크를 열까요?',
    detail: '열립니다: {href}',
    open: '열기',
    cancel: '취소',
  },
  ms: {
    title: 'Buka Pautan Luaran',
    message: 'Buka pautan {protocol}?',
    detail: 'Ini akan membuka: {href}',
    open: 'Buka',
    cancel: 'Batal',
  },
  nl: {
    title: 'Externe link openen',
    message: '{protocol}-link openen?',
    detail: 'Dit opent: {href}',
    open: 'Openen',
    cancel: 'Annuleren',
  },
  pt: {
    title: 'Abrir Link Externo',
    message: 'Abrir link {protocol}?',
    detail: 'Isto abrirá: {href}',
    open: 'Abrir',
    cancel: 'Cancelar',
  },
  ru: {
    title: 'Открыть внешнюю ссылку',
    message: 'Открыть ссылку {protocol}?',
    detail: 'Будет открыто: {href}',
    open: 'Открыть',
    cancel: 'Отмена',
  },
  tr: {
    title: 'Dış Bağlantıyı Aç',
    message: '{protocol} bağlantısı açılsın mı?',
    detail: 'Bu açılacak: {href}',
    open: 'Açık',
    cancel: 'İptal',
  },
  vi: {
    title: 'Mở liên kết bên ngoài',
    message: 'Mở liên kết {protocol}?',
    detail: 'Thao tác này sẽ mở: {href}',
    open: 'Mở',
    cancel: 'Hủy',
  },
  'zh-CN': {
    title: '打开外部链接',
    message: '打开 {protocol} 链接？',
    detail: '这将打开：{href}',
    open: '打开',
    cancel: '取消',
  },
  'zh-TW': {
    title: '開啟外部連結',
    message: '要開啟 {protocol} 連結嗎？',
    detail: '這會開啟：{href}',
    open: '開啟',
    cancel: '取消',
  },
};
