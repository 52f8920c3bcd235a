import { defineTexts } from './editor-i18n'

/** Texts that every editor may count on. */
export const baseTexts = /* @__PURE__ */ defineTexts({
  'colorPicker.automatic': ['Automatic', '自动'],
  'common.cancel': ['Cancel', '取消'],
  'common.confirm': ['OK', '确定'],
  'common.export': ['Export', '导出'],
  'common.more': ['More', '更多'],
  'common.new': ['New', '新建'],
  'common.next': ['Next', '下一个'],
  'common.open': ['Open', '打开'],
  'common.previous': ['Previous', '上一个'],
  'common.print': ['Print', '打印'],
  'common.retry': ['Try again', '重试'],
  'common.save': ['Save', '保存'],
  'common.saveAs': ['Save as', '另存为'],
  'dialog.alertTitle': ['Notice', '提示'],
  'dialog.close': ['Close', '关闭'],
  'dialog.closeConfirmation': ['Close without answering', '关闭确认窗口'],
  'dialog.confirmTitle': ['Please confirm', '请确认'],
  'dialog.discardAccept': ['Discard changes', '放弃更改'],
  'dialog.discardCancel': ['Keep editing', '继续编辑'],
  'dialog.discardDescription': [
    'This document has changes that are not saved. They are lost if you go on.',
    '此文档有尚未保存的更改。继续操作将丢失这些更改。',
  ],
  'dialog.discardTitle': ['Discard unsaved changes?', '放弃未保存的更改？'],
  'dialog.inputTitle': ['Enter a value', '请输入'],
  'menu.back': ['Back to {title}', '返回{title}'],
  'menu.title': ['Menu', '菜单'],
})
