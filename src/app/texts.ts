/** All texts of the workspace, in English and Chinese. */
export const appTexts = {
  'host.prepareFailed': ['The file could not be prepared for this.', '无法准备文件操作。'],
  'host.transferFailed': ['The file could not be transferred. Please try again.', '文件传输失败，请重试。'],
  'host.resultUnclear': [
    'It is not certain that the file has arrived. Please check it and save again.',
    '无法确认文件操作的结果，请检查后重新保存。',
  ],
  'host.tooOldToSave': [
    'Update the app to save over files, to share and to print.',
    '请更新应用以使用保存原文件、分享和打印。',
  ],
  'host.cannotWriteBack': [
    'This file can’t be written back. Save a copy instead.',
    '当前文件无法直接写回，请另存副本。',
  ],
  'host.cannotShare': [
    'This browser can’t share files. Save the file and share it from there.',
    '此浏览器不支持文件分享，请另存后分享。',
  ],
  'host.cannotShareSeveral': ['This browser can’t share several files at once.', '此浏览器不支持批量文件分享。'],
  'host.tooOldToShareSeveral': ['Update the app to share several files at once.', '请更新应用以使用批量分享。'],
  'host.nothingToShare': ['Choose files first.', '请先选择文件。'],
  'host.prepareShareFailed': ['The files could not be prepared for sharing.', '无法准备分享文件。'],
  'host.shareTransferFailed': ['The files could not be transferred for sharing.', '分享文件传输失败。'],
  'host.printNeedsPdf': ['Convert the document to PDF before printing.', '请先转换为 PDF 再打印。'],
  'host.printPreviewFailed': ['The print preview could not be loaded.', '打印预览加载失败。'],
  'host.cannotReadDocument': [
    'This app can’t read documents that the system hands over.',
    '当前原生容器不能读取系统传入的文档。',
  ],
  'host.documentIncomplete': ['The document that the system handed over is incomplete.', '系统传入的文档读取不完整。'],
  'host.noNotes': ['The notes screen is not available.', '原生笔记不可用。'],
  'host.notesTransferFailed': ['The notebook could not be transferred.', '无法传输笔记内容。'],
  'host.noWindows': ['Document windows are not available.', '原生文档窗口不可用'],
  'drafts.noDatabase': ['This browser can’t keep drafts on the device.', '当前 WebView 不支持本地自动保存。'],
  'drafts.databaseFailed': ['The drafts on this device could not be opened.', '无法打开 HarmonyOS 自动保存数据库。'],
  'services.unavailable': [
    'This app doesn’t offer that. Install a newer version.',
    '当前客户端未提供此服务，请安装新版应用',
  ],
  'services.busy': ['Another request is under way. Try again later.', '请求正在进行，请稍后重试'],
  'services.failed': ['The request failed. Try again later.', '请求失败，请稍后重试'],
  'services.timeout': ['No answer came. Check the network and try again.', '请求超时，请检查网络后重试'],
  'services.feedbackUnclear': [
    'It isn’t certain that your feedback has arrived. Keep your text and look again later, so as not to send it twice.',
    '提交结果暂未确认，请保留内容并稍后确认，避免重复提交',
  ],
  'services.invalidRelease': ['The update is not valid. Try again later.', '更新信息无效，请稍后重试'],
} satisfies Readonly<Record<string, readonly [english: string, chinese: string]>>

/**
 * The union of the exact keys, since `satisfies` checks the table without widening its keys to
 * `string`; a misspelt key therefore fails to compile where an `AppText` is expected. The same
 * check demands two strings for each key, English first and Chinese second, so a text can't be
 * added in one language only. Renaming a key changes this type, and typed uses of the old name
 * stop compiling.
 */
export type AppText = keyof typeof appTexts
