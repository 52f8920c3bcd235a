import { defineTexts, type TextsOf } from '@/ui/base'

export const paletteTexts = /* @__PURE__ */ defineTexts({
  'commandPalette.all': ['All commands', '所有命令'],
  'commandPalette.close': ['Close the command list', '关闭命令列表'],
  'commandPalette.description': ['Type a few letters to find a command.', '键入几个字母即可查找命令。'],
  'commandPalette.disabled': ['Not available: {reason}', '不可用：{reason}'],
  'commandPalette.noResults': ['No command matches.', '没有匹配的命令。'],
  'commandPalette.placeholder': ['Find a command', '查找命令'],
  'commandPalette.recent': ['Used last', '最近使用'],
  'commandPalette.runFailed': ['The command failed.', '命令执行失败。'],
  'commandPalette.title': ['Commands', '命令'],
})

declare global {
  interface PageTexts extends TextsOf<typeof paletteTexts> {}
}
