/*
 * Holds the words shown around the slide, such as those of the format pane, the notes, the slide
 * navigation and the status line, as pairs with English first and Chinese second. Names in braces,
 * such as {count} or {total}, are places for values, so both texts of a pair must keep the same
 * ones. One object and one other person have keys of their own, because English needs another form
 * there. The table's type is then added to a global interface.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/** Of what stands around the slide. */
export const stageTexts = /* @__PURE__ */ defineTexts({
  'pptx.dock.label': ['Format pane', '格式窗格'],
  'pptx.dock.about.comments': ['Comments', '批注'],
  'pptx.dock.about.comments.more': ['Presentation review', '演示文稿审阅'],
  'pptx.dock.about.metadata': ['Deck Metadata', '演示文稿元数据'],
  'pptx.dock.about.metadata.more': ['Presentation properties', '演示文稿属性'],
  'pptx.dock.about.inspect': ['Slide Inspect', '幻灯片检查'],
  'pptx.dock.about.inspect.more': ['Slide diagnostics', '幻灯片诊断'],
  'pptx.dock.about.effects': ['Slide Effects', '幻灯片效果'],
  'pptx.dock.about.effects.more': ['Visual effects', '视觉效果'],
  'pptx.dock.resize': ['Resize format pane', '调整格式窗格大小'],
  'pptx.rail.resize': ['Resize slide thumbnails', '调整幻灯片缩略图大小'],
  'pptx.notes.empty': ['No speaker notes.', '没有演讲者备注。'],
  'pptx.notes.hide': ['Hide notes', '隐藏备注'],
  'pptx.notes.resize': ['Resize speaker notes', '调整演讲者备注大小'],
  'pptx.slideMenu.close': ['Hide slides', '隐藏幻灯片列表'],
  'pptx.slideMenu.label': ['Slide actions', '幻灯片操作'],
  'pptx.slideNav.ariaLabel': ['Slide navigation', '幻灯片导航'],
  'pptx.slideNav.previous': ['Previous slide', '上一张幻灯片'],
  'pptx.slideNav.next': ['Next slide', '下一张幻灯片'],
  'pptx.slideNav.position': ['Slide number, 1 to {total}', '幻灯片编号，1 到 {total}'],
  'pptx.status.slides': ['{count} slides selected', '已选择 {count} 张幻灯片'],
  'pptx.status.objects': ['{count} objects', '{count} 个对象'],
  'pptx.status.object': ['1 object', '1 个对象'],
  'pptx.status.cells': ['{rows} × {columns} cells selected', '已选择 {rows} × {columns} 个单元格'],
  'pptx.status.nothing': ['No selection', '未选择任何内容'],
  'pptx.status.shared': ['Shared', '已共享'],
  'pptx.status.sharedWithOne': ['Shared · 1 other here', '已共享 · 另有 1 人在此'],
  'pptx.status.sharedWith': ['Shared · {count} others here', '已共享 · 另有 {count} 人在此'],
  'pptx.status.syncErrors': ['Sync errors: {count}', '同步错误：{count}'],
  'pptx.status.syncUnavailable': ['Sync unavailable', '同步不可用'],
  'pptx.status.noDeck': ['No deck loaded', '未打开演示文稿'],
  'pptx.status.painter': ['Format Painter active', '格式刷已启用'],
  'pptx.status.painterLocked': ['Format Painter locked · Esc to cancel', '格式刷已锁定 · 按 Esc 取消'],
  'pptx.table.selectColumn': [
    'Select column {column}; drag to select multiple columns',
    '选择第 {column} 列；拖动可选择多列',
  ],
  'pptx.table.selectRow': ['Select row {row}; drag to select multiple rows', '选择第 {row} 行；拖动可选择多行'],
})

/**
 * Merges with any other declaration of this interface and leaves nothing behind at run time.
 * Because it is derived from the table above, a key added or removed there changes the type too,
 * with no second list to keep.
 */
declare global {
  interface PageTexts extends TextsOf<typeof stageTexts> {}
}
