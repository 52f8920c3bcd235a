/*
 * Holds the viewer's wording as pairs of English and Chinese under `docx.viewer` keys, and adds
 * those keys to the global `PageTexts` type.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * Names in braces, such as `{selected}` and `{shown}`, are placeholders: they must be spelled
 * alike in both languages, though their place in the sentence may differ.
 */
export const viewerTexts = /* @__PURE__ */ defineTexts({
  'docx.viewer.select': ['Choose content', '选择内容'],
  'docx.viewer.kind': ['Content type', '内容类型'],
  'docx.viewer.outline': ['Outline', '大纲'],
  'docx.viewer.table': ['Tables', '表格'],
  'docx.viewer.image': ['Images', '图片'],
  'docx.viewer.search': ['Search document content', '搜索文档内容'],
  'docx.viewer.summary': ['{selected} selected · {shown} shown', '已选 {selected} 项 · 显示 {shown} 项'],
  'docx.viewer.empty': ['No selectable content', '没有可选内容'],
  'docx.viewer.emptyDescription': [
    'This document has no outline items, tables, or images for the enabled filters.',
    '此文档没有符合所启用筛选条件的大纲项、表格或图片。',
  ],
  'docx.viewer.noMatch': ['No matching content', '没有匹配的内容'],
  'docx.viewer.noMatchDescription': [
    'Clear the search or choose another content type.',
    '请清除搜索或选择其他内容类型。',
  ],
  'docx.viewer.locate': ['Locate in document', '在文档中定位'],
  'docx.viewer.use': ['Use selected content', '使用所选内容'],
  'docx.viewer.preparing': ['Preparing…', '正在准备…'],
})

declare global {
  interface PageTexts extends TextsOf<typeof viewerTexts> {}
}
