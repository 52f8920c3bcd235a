/*
 * Holds the English and Chinese wording of general workbook commands, their categories and the
 * reasons why one is unavailable, and makes the keys known to the type of the page's texts. In
 * each pair, English comes first.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * The pure mark lets a bundler drop the call, and the texts with it, where nothing uses the
 * result.
 */
export const commandTexts = /* @__PURE__ */ defineTexts({
  'xlsx.commands.accessibility': ['Check accessibility', '检查辅助功能'],
  'xlsx.commands.category.data': ['Data', '数据'],
  'xlsx.commands.category.edit': ['Edit', '编辑'],
  'xlsx.commands.category.file': ['File', '文件'],
  'xlsx.commands.category.view': ['View', '视图'],
  'xlsx.commands.closeDock': ['Close', '关闭'],
  'xlsx.commands.comments': ['Comments and notes', '批注和备注'],
  'xlsx.commands.download': ['Save workbook', '保存工作簿'],
  'xlsx.commands.find': ['Find in workbook', '在工作簿中查找'],
  'xlsx.commands.names': ['Names', '名称管理器'],
  'xlsx.commands.palette': ['Commands (Ctrl+Shift+P)', '命令 (Ctrl+Shift+P)'],
  'xlsx.commands.print': ['Print', '打印'],
  'xlsx.commands.printWorkbook': ['Print all sheets', '打印所有工作表'],
  'xlsx.commands.redo': ['Redo', '恢复'],
  'xlsx.commands.unavailable.loading': ['The workbook is still being opened.', '工作簿仍在打开中。'],
  'xlsx.commands.unavailable.noRedo': ['There is nothing to redo.', '没有可恢复的操作。'],
  'xlsx.commands.unavailable.noUndo': ['There is nothing to undo.', '没有可撤销的操作。'],
  'xlsx.commands.unavailable.readonly': ['This workbook is open for reading only.', '此工作簿以只读方式打开。'],
  'xlsx.commands.unavailable.search': ['Finding is switched off here.', '此处已关闭查找功能。'],
  'xlsx.commands.regionalFormat': ['Regional format', '区域格式'],
  'xlsx.commands.undo': ['Undo', '撤销'],
  'xlsx.commands.versionHistory': ['Version history', '版本历史'],
})

declare global {
  // The interface merges with its other declarations, so a key added above is known to the type
  // checker without being listed again here.
  interface PageTexts extends TextsOf<typeof commandTexts> {}
}
