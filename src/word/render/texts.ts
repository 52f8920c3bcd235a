/*
 * Holds the labels for drawn documents, each as an English and a Chinese wording under one key.
 * They cover content controls, embedded objects, pictures and the handles of tables; the title of
 * a tracked table change takes its last line from here as well. Words in braces are places for
 * values, so both wordings of a key need the same ones.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * The mark before the call lets bundlers drop these texts where nothing uses them.
 */
export const renderTexts = /* @__PURE__ */ defineTexts({
  'docx.inline.contentControl': ['Content control', '内容控件'],
  'docx.inline.selectContentControl': ['Select {label}', '选择{label}'],
  'docx.inline.convertAltChunk': ['Convert to editable text', '转换为可编辑文本'],
  'docx.references.tableOfContents': ['Table of contents', '目录'],
  'docx.inline.openEmbeddedObject': ['Open the embedded file', '打开嵌入的文件'],
  'docx.inline.embeddedObject': ['File', '文件'],
  'docx.inline.picture': ['Picture', '图片'],
  'docx.inline.pictureUnavailable': ['This picture can’t be shown', '无法显示此图片'],
  'docx.inline.resizePicture': ['Resize, {direction}', '调整大小（{direction}）'],
  'docx.inline.cropPicture': ['Crop, {direction}', '裁剪（{direction}）'],
  'docx.inline.direction.n': ['top', '上'],
  'docx.inline.direction.ne': ['top right', '右上'],
  'docx.inline.direction.e': ['right', '右'],
  'docx.inline.direction.se': ['bottom right', '右下'],
  'docx.inline.direction.s': ['bottom', '下'],
  'docx.inline.direction.sw': ['bottom left', '左下'],
  'docx.inline.direction.w': ['left', '左'],
  'docx.inline.direction.nw': ['top left', '左上'],
  'docx.table.insertedCells': ['Inserted cells', '插入的单元格'],
  'docx.table.deletedCells': ['Deleted cells', '删除的单元格'],
  'docx.table.select': ['Select the table', '选择表格'],
  'docx.table.selectRow': ['Select row {number}', '选择第 {number} 行'],
  'docx.table.selectColumn': ['Select column {number}', '选择第 {number} 列'],
  'docx.table.insertRow': ['Insert a row here', '在此插入行'],
  'docx.table.insertColumn': ['Insert a column here', '在此插入列'],
  'docx.table.resizeRow': ['Height of row {number}', '第 {number} 行的行高'],
  'docx.table.resizeColumn': ['Width of column {number}', '第 {number} 列的列宽'],
})

declare global {
  // Merges the keys above into the global interface through their inferred type, so a new entry
  // needs no second declaration.
  interface PageTexts extends TextsOf<typeof renderTexts> {}
}
