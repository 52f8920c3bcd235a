/*
 * Holds the wording for setting up a slide show and its custom shows, as pairs with English first
 * and Chinese second, and adds the keys to the global type of page texts.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * The key has to stay the same when the wording changes, as it is what the type is built from.
 * Names in braces must match in both languages: number 2 gives “Custom Show 2”.
 */
export const showTexts = /* @__PURE__ */ defineTexts({
  'pptx.setup.mode': ['Show type', '放映类型'],
  'pptx.setup.mode.present': ['Presented by a speaker (full screen)', '演讲者放映（全屏幕）'],
  'pptx.setup.mode.browse': ['Browsed by an individual (window)', '观众自行浏览（窗口）'],
  'pptx.setup.mode.kiosk': ['Browsed at a kiosk (full screen)', '在展台浏览（全屏幕）'],
  'pptx.setup.loop': ['Loop until Escape is pressed', '循环放映，按 Esc 键终止'],
  'pptx.setup.slides': ['Slides', '幻灯片'],
  'pptx.setup.slides.all': ['All slides', '全部幻灯片'],
  'pptx.setup.slides.range': ['From – to', '从 – 到'],
  'pptx.setup.slides.customShow': ['Custom show', '自定义放映'],
  'pptx.setup.first': ['First slide', '第一张'],
  'pptx.setup.last': ['Last slide', '最后一张'],
  'pptx.setup.customShows': ['Custom shows', '自定义放映'],
  'pptx.setup.new': ['New custom show', '新建自定义放映'],
  'pptx.setup.remove': ['Remove custom show', '删除自定义放映'],
  'pptx.setup.name': ['Name', '名称'],
  'pptx.setup.numbered': ['Custom Show {number}', '自定义放映 {number}'],
  'pptx.setup.slide': ['Slide {number}', '幻灯片 {number}'],
  'pptx.setup.all': ['Slides of the presentation', '演示文稿中的幻灯片'],
  'pptx.setup.members': ['Slides of the show', '放映中的幻灯片'],
  'pptx.setup.add': ['Add {name}', '添加 {name}'],
  'pptx.setup.up': ['Move up', '上移'],
  'pptx.setup.down': ['Move down', '下移'],
  'pptx.setup.take': ['Take out', '移除'],
  'pptx.setup.apply': ['Apply', '应用'],
})

/**
 * Merges with the other declarations of PageTexts.
 */
declare global {
  interface PageTexts extends TextsOf<typeof showTexts> {}
}
