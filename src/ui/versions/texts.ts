/*
 * Holds the wording of the version history, of the conflict between two versions and of the offer
 * to restore unsaved work, in English and Chinese. One call to `defineTexts` takes the whole
 * table, and the type of its result is then merged into the global `PageTexts`, so the table is
 * the single source for both the wording and the names known to the compiler. Nothing here picks a
 * language or fills a gap; the table only supplies the material for that.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

export const versionTexts = /* @__PURE__ */ defineTexts({
  'common.close': ['Close', '关闭'],
  'recovery.description': [
    'This document was closed before its last changes were saved.',
    '此文档在保存最后的更改之前已关闭。',
  ],
  'recovery.discard': ['Discard changes', '放弃更改'],
  'recovery.failure.corrupt-record': [
    'The kept changes were damaged and had to be removed.',
    '保留的更改已损坏，因此已被移除。',
  ],
  'recovery.failure.indexeddb-unavailable': [
    'This browser can’t keep unsaved changes. Save the document often.',
    '此浏览器无法保留未保存的更改。请经常保存文档。',
  ],
  'recovery.failure.migration-failed': [
    'Unsaved changes can’t be kept while another window shows an older version of this page. Close that window.',
    '另一个窗口正在使用旧版页面，暂时无法保留未保存的更改。请关闭该窗口。',
  ],
  'recovery.failure.quota-exceeded': [
    'There is no room left on this device to keep unsaved changes. Save the document now.',
    '此设备空间不足，无法保留未保存的更改。请立即保存文档。',
  ],
  'recovery.failure.store-failed': [
    'The unsaved changes could not be kept on this device. Save the document now.',
    '无法在此设备上保留未保存的更改。请立即保存文档。',
  ],
  'recovery.foreign': [
    'These changes were made in another file of this name, or in another state of it.',
    '这些更改来自另一个同名文件，或此文件的另一状态。',
  ],
  'recovery.next': [
    'There are more changes that were never saved, made at another time or in another window.',
    '还有其他未保存的更改，它们来自另一时间或另一个窗口。',
  ],
  'recovery.replaced': [
    'The restored changes have taken the place of these, which you made since the document was opened. Both are kept.',
    '恢复的更改已取代您在打开文档后所做的这些更改。两者均已保留。',
  ],
  'recovery.restore': ['Restore', '恢复'],
  'recovery.snapshot': ['Kept on {date}, {size}', '保留于 {date}，{size}'],
  'recovery.title': ['Restore unsaved changes?', '恢复未保存的更改？'],
  'versions.compare': ['Compare', '比较'],
  'versions.conflictDescription': [
    'Someone saved a newer version while you were working. Your own changes are still here.',
    '在您编辑期间，有人保存了更新的版本。您的更改仍保留在此处。',
  ],
  'versions.conflictTitle': ['There is a newer version', '存在更新的版本'],
  'versions.createdBy': ['{date} by {author}', '{date}，{author}'],
  'versions.description': ['Earlier states of this document.', '此文档的早期状态。'],
  'versions.empty': ['No versions yet', '尚无版本'],
  'versions.emptyDescription': [
    'Save a version to be able to return to what the document is now.',
    '保存一个版本，以便日后返回文档的当前状态。',
  ],
  'versions.failure.invalid-response': [
    'The service that keeps the versions answered in a way that can’t be used. Try again later.',
    '保存版本的服务返回了无法使用的结果。请稍后重试。',
  ],
  'versions.failure.not-found': ['This version is no longer there. Refresh the list.', '此版本已不存在。请刷新列表。'],
  'versions.failure.offline': [
    'Versions can’t be reached without a network. Connect, then try again.',
    '离线时无法访问版本。请连接网络后重试。',
  ],
  'versions.failure.permission-denied': [
    'You may not use the versions of this document. Ask its owner for access.',
    '您无权使用此文档的版本。请向所有者申请权限。',
  ],
  'versions.failure.unknown': ['The versions could not be reached. Try again.', '无法访问版本。请重试。'],
  'versions.keepLocal': ['Keep my version', '保留我的版本'],
  'versions.loading': ['Loading versions…', '正在加载版本…'],
  'versions.merge': ['Merge', '合并'],
  'versions.moreOptions': ['More options', '更多选项'],
  'versions.none': ['This document has no version history.', '此文档没有版本历史。'],
  'versions.openCopy': ['Open as copy', '作为副本打开'],
  'versions.openRemote': ['Open the newer version', '打开较新的版本'],
  'versions.refresh': ['Refresh', '刷新'],
  'versions.restore': ['Restore', '恢复'],
  'versions.saveCopy': ['Save mine as a copy', '将我的版本另存为副本'],
  'versions.saveLabel': ['Name of the new version', '新版本的名称'],
  'versions.savePlaceholder': ['For example: sent to the printer', '例如：已送印'],
  'versions.saveVersion': ['Save version', '保存版本'],
  'versions.select': ['Version “{label}”', '版本“{label}”'],
  'versions.title': ['Version history', '版本历史'],
  'versions.unknownAuthor': ['unknown', '未知'],
})

/**
 * `declare global` is allowed because the imports and exports make this a module. It exists for
 * the compiler alone and leaves nothing in the running program.
 */
declare global {
  // The body is empty because the names come from `typeof versionTexts`: a key added to the table
  // is added here by itself, and a renamed one changes here too. Interfaces of one name merge, so
  // other modules can add their own texts to `PageTexts` in the same way.
  interface PageTexts extends TextsOf<typeof versionTexts> {}
}
