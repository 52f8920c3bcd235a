/*
 * Holds the reader's wording in Chinese and English and turns keys into finished strings.
 * epubTexts settles the language once and returns a function that looks up a pair by key and fills
 * its placeholders. Messages for failures take another way: they go through defineTexts under
 * their codes, and their type joins the global PageTexts. The two tables order their languages
 * differently, English coming first for failures, so entries can't be moved between them
 * unchanged.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/** The reader's texts: Chinese first, then English. */
const texts = {
  reader: ['EPUB 阅读器', 'EPUB reader'],
  back: ['返回', 'Back'],
  contents: ['目录', 'Contents'],
  bookmarks: ['书签', 'Bookmarks'],
  notes: ['笔记', 'Notes'],
  search: ['搜索', 'Search'],
  appearance: ['外观', 'Appearance'],
  close: ['关闭', 'Close'],
  addBookmark: ['添加书签', 'Add bookmark'],
  removeBookmark: ['移除书签', 'Remove bookmark'],
  previousPage: ['上一页', 'Previous page'],
  nextPage: ['下一页', 'Next page'],
  previousChapter: ['上一章', 'Previous chapter'],
  nextChapter: ['下一章', 'Next chapter'],
  toggleSidebar: ['显示或隐藏侧栏', 'Show or hide sidebar'],
  nightMode: ['夜间', 'Night'],
  dayMode: ['日间', 'Day'],
  opening: ['正在打开图书…', 'Opening book…'],
  openFailed: ['无法打开这本书', "This book can't be opened"],
  openFailedHint: ['文件可能已损坏，或使用了 DRM 加密。', 'The file may be damaged or protected by DRM.'],
  incomplete: [
    '此文件不完整，书中有部分内容缺失。',
    'This file is incomplete: parts of the book are missing. Ask for another copy of it.',
  ],
  pageOf: ['第 {page} / {pages} 页', 'Page {page} of {pages}'],
  pagesLeft: ['本章剩余 {count} 页', '{count} pages left in chapter'],
  onePageLeft: ['本章剩余 1 页', '1 page left in chapter'],
  lastPage: ['本章最后一页', 'Last page in chapter'],
  progress: ['阅读进度', 'Reading progress'],
  returnTo: ['返回 {label}', 'Back to {label}'],
  searchPlaceholder: ['在书中搜索', 'Search this book'],
  searching: ['正在搜索… {done}/{total}', 'Searching… {done}/{total}'],
  results: ['{count} 个结果', '{count} results'],
  oneResult: ['1 个结果', '1 result'],
  resultsLimited: ['已显示接下来的 {count} 个结果', 'Showing the next {count} results'],
  noResults: ['没有找到匹配的内容', 'No matches found'],
  searchHint: ['输入关键词，在整本书中查找', 'Type a word or phrase to search the whole book'],
  noBookmarks: ['还没有书签', 'No bookmarks yet'],
  noBookmarksHint: [
    '阅读时点右上角的书签图标，记下当前位置。',
    'Tap the bookmark icon while reading to save your place.',
  ],
  noNotes: ['还没有笔记', 'No notes yet'],
  noNotesHint: ['选中文字即可划线或写想法。', 'Select text to highlight it or add a note.'],
  theme: ['主题', 'Theme'],
  themeAuto: ['跟随系统', 'Auto'],
  themeLight: ['白色', 'White'],
  themeSepia: ['纸张', 'Paper'],
  themeGreen: ['护眼', 'Green'],
  themeDark: ['深色', 'Dark'],
  themeBlack: ['纯黑', 'Black'],
  fontSize: ['字号', 'Text size'],
  smaller: ['减小字号', 'Smaller text'],
  larger: ['增大字号', 'Larger text'],
  font: ['字体', 'Font'],
  fontPublisher: ['原版', 'Original'],
  fontSerif: ['宋体', 'Serif'],
  fontSans: ['黑体', 'Sans'],
  fontKai: ['楷体', 'Kai'],
  lineHeight: ['行距', 'Line spacing'],
  margins: ['页边距', 'Margins'],
  marginNarrow: ['窄', 'Narrow'],
  marginNormal: ['适中', 'Normal'],
  marginWide: ['宽', 'Wide'],
  layout: ['排版', 'Layout'],
  paginated: ['翻页', 'Pages'],
  scrolled: ['滚动', 'Scroll'],
  columns: ['分栏', 'Columns'],
  columnsAuto: ['自动', 'Auto'],
  columnsSingle: ['单栏', 'One'],
  columnsDouble: ['双栏', 'Two'],
  justify: ['两端对齐', 'Justify text'],
  publisherStyles: ['保留原书样式', 'Keep publisher styles'],
  pageAnimation: ['翻页动画', 'Page-turn animation'],
  highlight: ['划线', 'Highlight'],
  note: ['写想法', 'Add note'],
  editNote: ['编辑想法', 'Edit note'],
  copy: ['复制', 'Copy'],
  copied: ['已复制', 'Copied'],
  copyDenied: ['浏览器不允许复制。', "The browser doesn't allow copying."],
  searchSelection: ['搜索', 'Search'],
  delete: ['删除', 'Delete'],
  save: ['保存', 'Save'],
  cancel: ['取消', 'Cancel'],
  notePlaceholder: ['写下你的想法…', 'Write your thoughts…'],
  footnote: ['注释', 'Footnote'],
  goToNote: ['跳转到注释', 'Go to note'],
  by: ['{author}', '{author}'],
  untitledChapter: ['正文', 'Text'],
  fixedLayoutHint: [
    '固定版式图书不支持调整字号和排版。',
    "Text size and layout can't be changed in fixed-layout books.",
  ],
  readOnly: ['只读', 'Read only'],
  finished: ['已读完', 'Finished'],
} as const

/**
 * Follows the table: a new entry extends the type, and a misspelled key fails to compile. Since
 * the table is const, each entry is a pair of exact length, which lets the lookup below index it
 * with 0 or 1.
 */
export type EpubTextKey = keyof typeof texts

/** Looks up a text and fills the places in braces; a value that is missing leaves nothing. */
export type EpubTexts = (key: EpubTextKey, values?: Readonly<Record<string, string | number>>) => string

/** The reader speaks Chinese or English, by the language it's given, else by the web view's. */
export function epubTexts(locale?: string): EpubTexts {
  // An empty locale counts as none given, because || passes over it. The choice is made here and
  // kept by the returned function, so a change of language needs a new call.
  const language = locale || navigator.language || 'zh-CN'
  // Only the start of the tag counts, in either case: 'zh-TW' and 'ZH-Hans' give column 0, while
  // 'fr' gives column 1, English.
  const column = /^zh/i.test(language) ? 0 : 1
  // pageOf with page 3 and pages 12 gives 'Page 3 of 12'. A value of 0 is shown as '0', since ??
  // replaces only null and undefined. The replacement is a function, so a '$&' in a book's title
  // or an author's name is inserted as it stands, and braces within an inserted value aren't
  // filled again.
  return (key, values = {}) =>
    texts[key][column].replace(/\{(\w+)\}/g, (_place, name: string) => String(values[name] ?? ''))
}

/** Why a book or a part of it can't be shown, by the codes of failures. */
export const epubFailures = /* @__PURE__ */ defineTexts({
  'epub.failure.DamagedChapter': ['This part of the book is damaged.', '图书的这一部分已损坏。'],
  'epub.failure.Encrypted': ['The book is protected against copying.', '这本书有复制保护。'],
  'epub.failure.InvalidPackage': ['There are no readable chapters in the file.', '文件中没有可以阅读的章节。'],
  'epub.failure.LimitExceeded': ['The book is too large.', '这本书太大。'],
})

/**
 * Adds the failure codes to the interface shared across the program by declaration merging, with
 * no effect at run time. Its keys derive from epubFailures, so a code added there needs no second
 * entry here.
 */
declare global {
  interface PageTexts extends TextsOf<typeof epubFailures> {}
}
