/*
 * Holds the English and Chinese wording for the review panels and adds its keys to the global type
 * of page texts. Each entry gives English first, then Chinese, and a placeholder such as {name}
 * has to be spelled the same in both. The pure mark lets a bundler drop the table where nothing
 * uses it.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/** Texts of the panels for comments, notes and accessibility. */
export const reviewPanelTexts = /* @__PURE__ */ defineTexts({
  'xlsx.accessibility.chartTitle': ['The chart “{name}” has no title.', '图表“{name}”没有标题。'],
  'xlsx.accessibility.mergedCells': ['Merged cells within data: {name}', '数据区域中有合并单元格：{name}'],
  'xlsx.accessibility.none': ['Nothing was found that keeps people out.', '未发现辅助功能问题。'],
  'xlsx.accessibility.pictureText': ['“{name}” has no description.', '“{name}”缺少替换文字。'],
  'xlsx.accessibility.sheetName': ['The sheet’s name says nothing about it.', '工作表名称未说明其内容。'],
  'xlsx.accessibility.show': ['Show', '显示'],
  'xlsx.accessibility.tableHeader': ['The table “{name}” has no header row.', '表格“{name}”没有标题行。'],
  'xlsx.comments.cellGone': [
    'Somebody has deleted the cell that this is about. Send it again to have it at {address}.',
    '此内容所针对的单元格已被删除。再次发送可将其放在 {address}。',
  ],
  'xlsx.comments.deleteNote': ['Delete note', '删除备注'],
  'xlsx.comments.elsewhere': ['Other cells with comments', '其他带批注的单元格'],
  'xlsx.comments.notePlaceholder': ['A reminder for whoever reads this cell', '为阅读此单元格的人留下备注'],
  'xlsx.comments.saveNote': ['Save note', '保存备注'],
  'xlsx.comments.section.comments': ['Comments at {address}', '{address} 的批注'],
  'xlsx.comments.section.note': ['Note at {address}', '{address} 的备注'],
  'xlsx.comments.sections': ['Comments or note', '批注或备注'],
})

/**
 * Interfaces of one name merge, so these keys join those that other modules declare. The kinds of
 * accessibility issues return as key endings, so renaming one means renaming both.
 */
declare global {
  interface PageTexts extends TextsOf<typeof reviewPanelTexts> {}
}
