/*
 * Supplies the labels of the slide show and presenter view in two languages. One object holds them
 * as pairs, English first and Chinese second, and goes through defineTexts once, when the module
 * loads. The type of the result then flows into the global PageTexts interface, so that keys are
 * known to the compiler wherever that interface is used.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * Words in braces, such as {number}, {count} and {title}, must be spelled alike in both languages
 * of a pair. The PURE mark lets a bundler drop the call when nothing uses its result.
 */
export const playerTexts = /* @__PURE__ */ defineTexts({
  'presentation.slideShow': ['Slide show', '幻灯片放映'],
  'presentation.presenterView': ['Presenter view', '演示者视图'],
  'presentation.audienceWindow': ['Slide show for the audience', '观众幻灯片放映'],
  'presentation.end': ['End show', '结束放映'],
  'presentation.endOfShow': ['End of the slide show. Click to leave.', '放映结束，单击即可退出。'],
  'presentation.noSlides': ['There are no slides to show.', '没有可放映的幻灯片。'],
  'presentation.next': ['Next', '下一步'],
  'presentation.previous': ['Back', '上一步'],
  'presentation.overview': ['All slides', '所有幻灯片'],
  'presentation.pen': ['Pen', '笔'],
  'presentation.highlighter': ['Highlighter', '荧光笔'],
  'presentation.laser': ['Laser pointer', '激光笔'],
  'presentation.zoom': ['Enlarge the slide', '放大幻灯片'],
  'presentation.timed': ['Slides go on by themselves', '自动切换幻灯片'],
  'presentation.erase': ['Erase drawings on this slide', '擦除此幻灯片上的墨迹'],
  'presentation.black': ['Black screen', '黑屏'],
  'presentation.nextSlide': ['Next slide', '下一张幻灯片'],
  'presentation.notes': ['Notes', '备注'],
  'presentation.noNotes': ['This slide has no notes.', '此幻灯片没有备注。'],
  'presentation.slideOf': ['Slide {number} of {count}', '第 {number} 张，共 {count} 张'],
  'presentation.titledSlideOf': ['Slide {number} of {count}: {title}', '第 {number} 张，共 {count} 张：{title}'],
  'presentation.elapsed': ['Time since the start', '已用时间'],
  'presentation.restartTimer': ['Restart the clock', '重新计时'],
  'presentation.audienceClosed': ['The audience’s window is closed.', '观众窗口已关闭。'],
  'presentation.moveAudience': ['Show the slides on the next screen', '在下一个屏幕上放映'],
  'presentation.openAudience': ['Open it again', '重新打开'],
})

declare global {
  // Merges with other declarations of PageTexts and leaves nothing at run time.
  interface PageTexts extends TextsOf<typeof playerTexts> {}
}
