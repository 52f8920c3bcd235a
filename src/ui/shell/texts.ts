/*
 * Defines the shell's wording as pairs of English and Chinese under dotted keys, and adds the
 * types drawn from it to the global PageTexts interface. The import makes the code a module, which
 * `declare global` needs.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * The mark tells bundlers that the call has no side effects, so a catalog nobody uses can be
 * dropped.
 */
export const shellTexts = /* @__PURE__ */ defineTexts({
  'history.quickAccess': ['Undo and redo', '撤销和重做'],
  'panel.close': ['Close panel', '关闭面板'],
  'panel.open': ['Open panel', '打开面板'],
  'panel.resize': ['Change the width of the panel', '调整面板宽度'],
  'search.clear': ['Clear the search', '清除搜索'],
  'search.find': ['Find', '查找'],
  'search.placeholder': ['Find in document', '在文档中查找'],
  'search.replace': ['Replace', '替换'],
  'search.replaceAll': ['Replace all', '全部替换'],
  'search.replaceWith': ['Replace with', '替换为'],
  'search.nextMatch': ['Next match', '下一个匹配项'],
  'search.previousMatch': ['Previous match', '上一个匹配项'],
  'search.replaceAllShort': ['All', '全部'],
  'search.results': ['Results', '结果'],
  'shell.loadingDocument': ['Opening the document', '正在打开文档'],
  'shell.openFailed': ['This file could not be opened', '无法打开此文件'],
  'shell.openFailedDescription': ['It may be damaged or still downloading.', '文件可能已损坏，或仍在下载。'],
  'shell.quickAccess': ['Quick access', '快速访问'],
  'shell.status': ['Status', '状态'],
  'shell.technicalDetails': ['Technical details', '技术详情'],
  'shell.titlebar': ['Title bar', '标题栏'],
  'shell.workspace': ['Document workspace', '文档工作区'],
  'status.views': ['Views', '视图'],
  'status.zoom': ['Zoom', '缩放'],
  'toast.dismiss': ['Dismiss notification', '关闭通知'],
  'versionInfo.appIcon': ['About {app}', '关于{app}'],
  'versionInfo.title': ['Version', '版本信息'],
})

declare global {
  // Must stay an interface: declarations of the same name merge, while a type alias would clash.
  interface PageTexts extends TextsOf<typeof shellTexts> {}
}
