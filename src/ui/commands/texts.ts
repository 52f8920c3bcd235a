/*
 * Holds the wording of the command palette, an English and a Chinese text for each key, and adds
 * its keys to the global type of texts.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * The pure mark lets a bundler drop the call when nothing uses `paletteTexts`. `{reason}` has to
 * stay in both languages of its entry.
 */
export const paletteTexts = /* @__PURE__ */ defineTexts({
  'commandPalette.all': ['All commands', '所有命令'],
  'commandPalette.category.arrange': ['Arrange', '排列'],
  'commandPalette.category.data': ['Data', '数据'],
  'commandPalette.category.edit': ['Edit', '编辑'],
  'commandPalette.category.file': ['File', '文件'],
  'commandPalette.category.format': ['Format', '格式'],
  'commandPalette.category.insert': ['Insert', '插入'],
  'commandPalette.category.references': ['References', '引用'],
  'commandPalette.category.review': ['Review', '审阅'],
  'commandPalette.category.show': ['Slide show', '幻灯片放映'],
  'commandPalette.category.slides': ['Slides', '幻灯片'],
  'commandPalette.category.view': ['View', '视图'],
  'commandPalette.close': ['Close the command list', '关闭命令列表'],
  'commandPalette.description': ['Type a few letters to find a command.', '键入几个字母即可查找命令。'],
  'commandPalette.disabled': ['Not available: {reason}', '不可用：{reason}'],
  'commandPalette.noResults': ['No command matches.', '没有匹配的命令。'],
  'commandPalette.placeholder': ['Find a command', '查找命令'],
  'commandPalette.recent': ['Used last', '最近使用'],
  'commandPalette.runFailed': ['The command failed.', '命令执行失败。'],
  'commandPalette.title': ['Commands', '命令'],
})

/**
 * Merged by the compiler, nothing of it runs. A key added above needs no second entry here.
 */
declare global {
  interface PageTexts extends TextsOf<typeof paletteTexts> {}
}
