/*
 * Pairs text keys with an English and a Chinese wording, in that order, for the words and failure
 * messages that editors share. defineTexts turns the table into catalogs by locale, which
 * EditorI18n searches by key. Placeholders such as {encoding} are filled by name, not by position,
 * so the two wordings may order them differently, as failure.UnstorableCharacter does, but must
 * spell them alike: an unmatched one stays visible in the text. The endings .one and .other are
 * plural forms: a lookup of failure.damagedPictures with a count picks between them. The table's
 * type also feeds the global PageTexts, so keys and types come from one place.
 */
import { defineTexts, type TextsOf } from './texts'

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
  'failure.BinaryData': ['This file is no text, or parts of it are damaged.', '此文件不是文本文件，或部分内容已损坏。'],
  'failure.BrokenCharacter': [
    'This file is not valid {encoding}: byte {offset} is no part of a character.',
    '此文件不是有效的 {encoding} 文本：第 {offset} 字节不属于任何字符。',
  ],
  'failure.coauthoring.changedSince': [
    "Others have changed this part since. It can't be undone.",
    '其他人已更改此部分，无法撤销。',
  ],
  'failure.coauthoring.ended': [
    'The shared session has ended. What hadn’t been shared yet was taken back.',
    '共享会话已结束。尚未共享的更改已撤回。',
  ],
  'failure.coauthoring.held': [
    '{name} is working on this part. Try again in a moment.',
    '{name} 正在编辑此部分，请稍后再试。',
  ],
  'failure.coauthoring.refused': [
    'The shared document didn’t accept this change, so it was taken back.',
    '共享文档未接受此更改，因此已撤回。',
  ],
  'failure.coauthoring.taken': [
    'Somebody else is working on this part. Try again in a moment.',
    '其他人正在编辑此部分，请稍后再试。',
  ],
  'failure.conversionFailed': ['The picture could not be converted.', '图片转换失败。'],
  'failure.damaged': [
    'This file is damaged. Ask for another copy of it, or open an earlier version.',
    '此文件已损坏。请重新获取一份副本，或打开较早的版本。',
  ],
  'failure.damagedParts': [
    'Parts of this file were damaged. You see what could be read: check it before you save over the original.',
    '此文件的部分内容已损坏。当前显示的是可以读取的内容，请在覆盖原文件之前仔细检查。',
  ],
  'failure.damagedPicture': [
    'This picture is empty or damaged. Get another copy of it.',
    '此图片为空或已损坏。请重新获取一份副本。',
  ],
  'failure.damagedPictures.one': [
    'A picture in this file was damaged. You see what could be read of it; everything else is as it was.',
    '此文件中有 1 张图片已损坏。当前显示的是可以读取的部分，其他内容保持不变。',
  ],
  'failure.damagedPictures.other': [
    '{count} pictures in this file were damaged. You see what could be read of them; everything else is as it was.',
    '此文件中有 {count} 张图片已损坏。当前显示的是可以读取的部分，其他内容保持不变。',
  ],
  'failure.encrypted': [
    'This document is protected by a password. Remove the password in the program that set it, then open it again.',
    '此文档受密码保护。请在设置密码的程序中取消密码，然后重新打开。',
  ],
  'failure.foreign': [
    'This file is in an older format, or it is not what its name says. Save it in a current format, then open it again.',
    '此文件为旧格式，或其内容与文件名不符。请另存为当前格式，然后重新打开。',
  ],
  'failure.heic': ['This device can’t decode HEIC photos.', '这台设备无法解码 HEIC 照片。'],
  'failure.inner': [
    'That didn’t work. Try again; if it fails again, save your work and open the document anew.',
    '操作未能完成。请重试；如仍然失败，请先保存，然后重新打开文档。',
  ],
  'failure.InvalidEncoding': ['This file is not valid {encoding} text.', '此文件不是有效的 {encoding} 文本。'],
  'failure.KernelFetchError': [
    'A part of the editor could not be loaded. Check your connection and try again. If that doesn’t help, save your work, then reload the page.',
    '无法加载编辑器的一部分。请检查网络连接后重试；如仍未解决，请先保存，然后重新加载页面。',
  ],
  'failure.limit': [
    'This document would need more memory than is safe. Split it into smaller documents, then open them.',
    '此文档所需内存过大。请将其拆分为较小的文档后再打开。',
  ],
  'failure.LoadTimeout': ['Loading the file took too long. Open it again.', '文件加载超时，请重新打开。'],
  'failure.NotReadableError': [
    'The file can no longer be read: it was changed, moved or deleted meanwhile. Open it again.',
    '无法继续读取此文件：文件可能已被更改、移动或删除。请重新打开。',
  ],
  'failure.mainPartMissing': [
    'This file has lost its content: the part “{part}” is missing. Ask for another copy of it, or open an earlier version.',
    '此文件已丢失其内容：缺少部件“{part}”。请重新获取一份副本，或打开较早的版本。',
  ],
  'failure.MissingGlyphs': [
    'No available font has the character “{character}”. Take it out of the text, and try again.',
    '没有可用字体能显示字符“{character}”，请删除该字符后重试。',
  ],
  'failure.noSize': ['The picture has no size that could be used.', '图片没有可用的尺寸。'],
  'failure.notSaved': [
    'The file could not be saved. Your changes are still available.',
    '无法保存文件。您的更改仍然保留。',
  ],
  'failure.tableTooLarge': [
    'Text files above 64 MB can’t become a workbook. Split the file, or rename it to .txt to read it.',
    '文本文件超过 64 MB，无法转换为工作簿。请拆分文件，或将其扩展名改为 .txt 后阅读。',
  ],
  'failure.UnsoundFile': [
    'The file was not saved, because other programs could not open it. Your work is still here: undo your last steps, then save again.',
    '文件未保存，因为其他程序将无法打开它。您的内容仍在这里：请撤销最近的操作，然后重新保存。',
  ],
  'failure.offline': [
    'There is no connection, and this part of the editor isn’t on the device yet. Connect, then try again.',
    '当前没有网络连接，且此设备尚未下载编辑器的这一部分。请连接网络后重试。',
  ],
  'failure.pictureTooLarge': ['Pictures above 128 MB can’t be opened.', '图片超过 128 MB，无法打开。'],
  'failure.QuotaExceededError': [
    'This device has no room left to keep drafts. Save your work as a file, then delete documents that you no longer need from the recent list.',
    '此设备已没有空间保存草稿。请将文档另存为文件，并从最近列表中删除不再需要的文档。',
  ],
  'failure.StockSeries': [
    'A chart of stock prices needs three or four series: the highest, the lowest and the last price, with the first one before them if you like. Change the data, then choose this type again.',
    '股价图需要三个或四个系列：最高价、最低价和收盘价，前面还可以加上开盘价。请先修改数据，然后重新选择此类型。',
  ],
  'failure.UnstorableCharacter': [
    "Line {line} holds the character {character}, which {encoding} can't store. Remove or replace it, then save again.",
    '第 {line} 行包含 {encoding} 无法保存的字符“{character}”。请删除或替换该字符，然后重新保存。',
  ],
  'failure.tooComplex': [
    'This drawing repeats its shapes too often to be shown.',
    '此图形重复引用的次数过多，无法显示。',
  ],
  'failure.unsupported': [
    "This file is packed in a way that can't be read here. Save it again in the program it comes from.",
    '无法读取此文件的压缩方式。请在原程序中重新保存。',
  ],
  'menu.back': ['Back to {title}', '返回{title}'],
  'menu.title': ['Menu', '菜单'],
})

/**
 * The import and the export make this a module, so an interface declared here without this block
 * would stay local to it. Inside the block the declaration reaches the global scope, and code can
 * name PageTexts without importing it. TypeScript merges global interfaces of one name, so another
 * module can add its own texts to PageTexts in the same way, with no change here. The block holds
 * types only and leaves nothing at run time: it tells the compiler about the texts, while the
 * wordings still have to reach an EditorI18n as catalogs.
 */
declare global {
  // The body stays empty because the members come from the table: typeof baseTexts reads the type
  // that defineTexts gave it, and TextsOf derives the members from that. A change to the table's
  // type therefore reaches PageTexts with no second edit here. This has to be an interface: a type
  // alias of the same name would clash with other declarations instead of merging with them. Where
  // merged declarations inherit the same key, its types must be identical, or the compiler rejects
  // the interface.
  interface PageTexts extends TextsOf<typeof baseTexts> {}
}
