/*
 * Holds the text editor's interface words in English and Chinese under dotted keys, and hands the
 * embedded code editor its own phrases from the same table. Code elsewhere asks for a text by its
 * key; the global PageTexts interface is extended from the table, so the keys exist for the type
 * checker too. Keys that begin with 'text.phrase.' serve a second purpose: codeEditorPhrases
 * strips that prefix and looks up the current wording through the i18n object it is given.
 */
import { defineTexts, type EditorI18n, type TextsOf } from '@/ui/base'

/**
 * Each entry is a pair, English first and Chinese second. Placeholders such as {count}, {start} or
 * $ are filled in later, so both languages must carry the same ones. The PURE mark lets a bundler
 * drop the call when nothing uses the result.
 */
export const textEditorTexts = /* @__PURE__ */ defineTexts({
  'text.copyOriginal': [
    'This file is open in read-only range mode. Copy the original file using the file manager.',
    '此文件以只读分段方式打开。请在文件管理器中复制原文件。',
  ],
  'text.display': ['Display', '显示'],
  'text.encoding': ['Encoding', '编码'],
  'text.encoding.arabic': ['Arabic', '阿拉伯文'],
  'text.encoding.baltic': ['Baltic', '波罗的海文'],
  'text.encoding.central': ['Central European', '中欧文'],
  'text.encoding.cyrillic': ['Cyrillic', '西里尔文'],
  'text.encoding.greek': ['Greek', '希腊文'],
  'text.encoding.hebrew': ['Hebrew', '希伯来文'],
  'text.encoding.japanese': ['Japanese', '日文'],
  'text.encoding.korean': ['Korean', '韩文'],
  'text.encoding.simplified': ['Simplified Chinese', '简体中文'],
  'text.encoding.thai': ['Thai', '泰文'],
  'text.encoding.traditional': ['Traditional Chinese', '繁体中文'],
  'text.encoding.turkish': ['Turkish', '土耳其文'],
  'text.encoding.unicode': ['Unicode', 'Unicode'],
  'text.encoding.vietnamese': ['Vietnamese', '越南文'],
  'text.encoding.western': ['Western European', '西欧文'],
  'text.failure.LimitExceeded': [
    'The text would become too long to be edited here. Keep this part in a second file.',
    '文本将超出可编辑的长度。请将这部分内容放入另一个文件。',
  ],
  'text.file': ['File', '文件'],
  'text.find': ['Find', '查找'],
  'text.findReplace': ['Find / Replace', '查找和替换'],
  'text.foldAll': ['Fold all', '全部折叠'],
  'text.folding': ['Code folding', '代码折叠'],
  'text.goToLine': ['Go to line', '转到行'],
  'text.history': ['History', '历史'],
  'text.home': ['Home', '开始'],
  'text.lineNumbers': ['Line numbers', '行号'],
  'text.lines.one': ['{count} line', '{count} 行'],
  'text.lines.other': ['{count} lines', '{count} 行'],
  'text.position': ['Ln {line}, Col {column}', '第 {line} 行，第 {column} 列'],
  'text.readDamaged': ['Read what can be read', '以只读方式显示可读内容'],
  'text.readOnly': ['Read only', '只读'],
  'text.redo': ['Redo', '重做'],
  'text.ribbon': ['Text editor ribbon', '文本编辑器功能区'],
  'text.saveInUnicode': ['Save in UTF-8', '以 UTF-8 编码保存'],
  'text.saved': ['Saved', '已保存'],
  'text.undo': ['Undo', '撤销'],
  'text.unfoldAll': ['Unfold all', '全部展开'],
  'text.unsaved': ['Unsaved changes', '有未保存的更改'],
  'text.view': ['View', '视图'],
  'text.workspace': ['Text editor workspace', '文本编辑器工作区'],
  'text.wrap': ['Word wrap', '自动换行'],

  'text.pages.file': ['Large file', '大文件'],
  'text.pages.navigation': ['Large file navigation', '大文件导航'],
  'text.pages.next': ['Next', '下一段'],
  'text.pages.note': [
    'Bytes {start}–{end}. Line numbers and search apply to this segment; saving is disabled.',
    '字节 {start}–{end}。行号和查找仅针对此段；无法保存。',
  ],
  'text.pages.position': ['File position (%)', '文件位置 (%)'],
  'text.pages.previous': ['Previous', '上一段'],
  'text.pages.reading': ['Reading a file segment…', '正在读取文件段…'],

  // What the code editor itself says, by its own phrases.
  'text.phrase.all': ['Select all', '全选'],
  'text.phrase.by word': ['Whole words', '全字匹配'],
  'text.phrase.close': ['Close', '关闭'],
  'text.phrase.Control character': ['Control character', '控制字符'],
  'text.phrase.current match': ['current match', '当前匹配项'],
  'text.phrase.Find': ['Find', '查找'],
  'text.phrase.Fold line': ['Fold line', '折叠此行'],
  'text.phrase.folded code': ['folded code', '已折叠的代码'],
  'text.phrase.Folded lines': ['Folded lines', '已折叠行'],
  'text.phrase.go': ['Go', '转到'],
  'text.phrase.Go to line': ['Go to line', '转到行'],
  'text.phrase.Invalid find expression': ['Invalid find expression', '查找表达式无效'],
  'text.phrase.match case': ['Match case', '区分大小写'],
  'text.phrase.next': ['Next', '下一个'],
  'text.phrase.No results': ['No results', '无结果'],
  'text.phrase.on line': ['on line', '位于行'],
  'text.phrase.previous': ['Previous', '上一个'],
  'text.phrase.regexp': ['Regular expression', '正则表达式'],
  'text.phrase.replace all': ['Replace all', '全部替换'],
  'text.phrase.Replace': ['Replace', '替换'],
  'text.phrase.replace': ['Replace', '替换'],
  'text.phrase.replaced $ matches': ['$ replaced', '已替换 $ 处'],
  'text.phrase.replaced match on line $': ['replaced match on line $', '已替换第 $ 行的匹配项'],
  'text.phrase.Searching…': ['Searching…', '正在搜索…'],
  'text.phrase.to': ['to', '至'],
  'text.phrase.Too many to select': ['Too many matches to select', '匹配项过多，无法全选'],
  'text.phrase.unfold': ['unfold', '展开'],
  'text.phrase.Unfold line': ['Unfold line', '展开此行'],
  'text.phrase.Unfolded lines': ['Unfolded lines', '已展开行'],
})

/**
 * What follows this prefix is the code editor's own phrase, letter for letter, with its spaces and
 * its case. That is why 'Replace' and 'replace' are two entries: changing either key would break
 * the match with the phrase it translates.
 */
const phrasePrefix = 'text.phrase.'

/** The code editor's phrases in the language of the moment. */
export function codeEditorPhrases(i18n: EditorI18n): Readonly<Record<string, string>> {
  // The English table is read for its keys alone; the wording comes from textFor below. A new
  // phrase therefore needs nothing more than an entry in the table.
  const keys = Object.keys(textEditorTexts['en-US']!).filter((key) => key.startsWith(phrasePrefix))
  // The prefix has 12 characters, so 'text.phrase.by word' becomes 'by word'. The words are fixed
  // at the time of the call: after a change of language the function has to be called again.
  return Object.fromEntries(keys.map((key) => [key.slice(phrasePrefix.length), i18n.textFor(key)]))
}

/**
 * Merges this table's keys into the interface shared by the whole program. It has no effect at run
 * time, but renaming a key here changes the type for whoever uses the old one.
 */
declare global {
  interface PageTexts extends TextsOf<typeof textEditorTexts> {}
}
