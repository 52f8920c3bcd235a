/*
 * Holds the words of the document's frame as pairs, English first and Chinese second, under keys
 * that are looked up through `useEditorI18n`. Names in braces are filled by the caller:
 * `t('document.typingGone', { text })` puts the quoted words where `{text}` stands. The global
 * `PageTexts` takes its keys from the same table, so that there is no second list to keep in step.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * Both halves of a pair need the same names in braces, though they may stand elsewhere in the
 * sentence. The mark before the call lets bundlers drop the table where nothing uses it.
 */
export const documentTexts = /* @__PURE__ */ defineTexts({
  'document.ai.complete': ['AI has read the document', 'AI 已读取文档'],
  'document.ai.error': ['AI could not read the document', 'AI 无法读取文档'],
  'document.ai.reading': ['AI is reading the document…', 'AI 正在读取文档…'],
  'document.app.docx': ['Word document', 'Word 文档'],
  'document.app.pptx': ['Presentation', '演示文稿'],
  'document.app.vsdx': ['Visio drawing', 'Visio 绘图'],
  'document.app.xlsx': ['Workbook', '工作簿'],
  'document.cancel': ['Cancel', '取消'],
  'document.commands': ['Commands', '命令'],
  'document.commentKept': [
    'A comment wasn’t sent. It stands where the next one is written: “{text}”',
    '有批注尚未发送，已放回批注输入框：“{text}”',
  ],
  'document.exporting': ['Exporting…', '正在导出…'],
  'document.exportingPage': ['Page {done} of {all}', '第 {done} 页，共 {all} 页'],
  'document.unnamedAuthor': ['Author', '作者'],
  'document.notExported': ['No file was made.', '未生成文件。'],
  'document.notShared': [
    'This document is no longer shared. What you change from now on stays with you: save a copy to keep it.',
    '此文档已不再共享。此后所做的更改仅保留在本地，请另存副本。',
  ],
  'document.notSharedCopy': [
    'This document is no longer shared. What you had written without a connection is in a copy beside it.',
    '此文档已不再共享。您在断线期间所做的更改保存在旁边打开的副本中。',
  ],
  'document.fit': ['Fit', '适合'],
  'document.fitTitle': ['Fit the window', '适应窗口'],
  'document.opening.downloading': ['Loading {name}…', '正在加载 {name}…'],
  'document.opening.parsing': ['Parsing {name}…', '正在解析 {name}…'],
  'document.opening.preparing': ['Preparing {name}…', '正在准备 {name}…'],
  'document.opening.rendering': ['Rendering {name}…', '正在绘制 {name}…'],
  'document.preparingPages': ['Preparing the pages…', '正在准备页面…'],
  'document.readingPictures': ['Reading the pictures…', '正在读取图片…'],
  'document.ribbon.file': ['File', '文件'],
  'document.save': ['Save', '保存'],
  'document.saving': ['Saving…', '正在保存…'],
  'document.state.loading': ['Opening…', '正在打开…'],
  'document.state.readonly': ['Read-only', '只读'],
  'document.state.saved': ['All changes saved', '所有更改已保存'],
  'document.state.unsaved': ['Unsaved changes', '有未保存的更改'],
  'document.typingGone': [
    'Somebody else has deleted the place where you wrote “{text}”.',
    '您输入文字的位置已被其他人删除：“{text}”。',
  ],
  'document.typingWaits': [
    'Others are at work here. What you have typed follows when they pause.',
    '其他人正在此处工作。等他们停下后，您输入的文字会写入。',
  ],
  'document.versions': ['Version history', '版本历史'],
})

/**
 * With its import this is a module, where a plain interface would stay local instead of merging
 * with the global one.
 */
declare global {
  interface PageTexts extends TextsOf<typeof documentTexts> {}
}
