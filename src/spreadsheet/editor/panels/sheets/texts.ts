/*
 * Holds the English and Chinese wording for moving, unhiding and counting sheets, and adds its
 * keys to the global type of page texts. The row ids that workbookStatistics gives are endings of
 * the “xlsx.stats” keys, so a new count needs an entry here as well.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/** Texts of the panels that move, show and count sheets. */
export const sheetPanelTexts = /* @__PURE__ */ defineTexts({
  'xlsx.moveCopy.before': ['Put it before', '放在以下工作表之前'],
  'xlsx.moveCopy.createCopy': ['Keep this sheet and move a copy', '建立副本'],
  'xlsx.moveCopy.end': ['(At the end)', '（移至最后）'],
  'xlsx.moveCopy.moving': ['Sheet “{name}”', '工作表“{name}”'],
  'xlsx.stats.cells': ['Cells with data', '包含数据的单元格'],
  'xlsx.stats.charts': ['Charts', '图表'],
  'xlsx.stats.comments': ['Comments', '批注'],
  'xlsx.stats.end': ['Last cell', '最后一个单元格'],
  'xlsx.stats.formulas': ['Formulas', '公式'],
  'xlsx.stats.images': ['Pictures', '图片'],
  'xlsx.stats.notes': ['Notes', '备注'],
  'xlsx.stats.pivotTables': ['Pivot tables', '数据透视表'],
  'xlsx.stats.sheets': ['Sheets', '工作表'],
  'xlsx.stats.tables': ['Tables', '表格'],
  'xlsx.stats.workbook': ['Workbook', '工作簿'],
  'xlsx.unhide.prompt': ['Sheets to show', '要显示的工作表'],
})

declare global {
  interface PageTexts extends TextsOf<typeof sheetPanelTexts> {}
}
