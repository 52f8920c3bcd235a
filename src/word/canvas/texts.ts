/*
 * Gives the wording of the canvas and its ruler in two languages, English first and Chinese
 * second, under keys that share the prefix "docx.". The declaration below adds the same keys to
 * the global PageTexts interface, so a key that is put in here is known to the type checker as
 * well.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * Names in braces, such as {count}, must be the same in both languages, since they are what gets
 * replaced.
 */
export const canvasTexts = /* @__PURE__ */ defineTexts({
  'docx.canvas.document': ['Document text', '文档正文'],
  'docx.canvas.comment': ['Comment', '批注'],
  'docx.canvas.selected': ['{name} selected', '已选择{name}'],
  'docx.canvas.selectedMany': ['{count} objects selected', '已选择 {count} 个对象'],
  'docx.canvas.picture': ['Picture', '图片'],
  'docx.canvas.object': ['Object', '对象'],
  'docx.canvas.footnotes': ['Footnotes', '脚注'],
  'docx.canvas.endnotes': ['Endnotes', '尾注'],
  'docx.canvas.pasteOptions': ['Paste options', '粘贴选项'],
  'docx.canvas.keepSourceFormatting': ['Keep formatting', '保留格式'],
  'docx.canvas.matchFormatting': ['Match the text around it', '匹配目标格式'],
  'docx.canvas.pastePicture': ['Paste as picture', '粘贴为图片'],
  'docx.canvas.keepTextOnly': ['Keep text only', '只保留文本'],
  'docx.canvas.chooseEntry': ['Choose an entry', '选择列表项'],
  'docx.canvas.chooseDate': ['Choose a date', '选择日期'],
  'docx.canvas.folded.one': ['1 paragraph', '1 段'],
  'docx.canvas.folded.other': ['{count} paragraphs', '{count} 段'],
  'docx.canvas.balloon.deleted': ['Deleted', '已删除'],
  'docx.canvas.balloon.moved': ['Moved from here', '已从此处移走'],
  'docx.canvas.balloon.formatted': ['Formatted', '已设置格式'],
  'docx.ruler.first': ['First-line indent', '首行缩进'],
  'docx.ruler.left': ['Left indent', '左缩进'],
  'docx.ruler.right': ['Right indent', '右缩进'],
})

declare global {
  interface PageTexts extends TextsOf<typeof canvasTexts> {}
}
