/*
 * Holds the wording of the dialogs for element descriptions and for file properties, as pairs with
 * English first and Chinese second. The global declaration at the end adds the same keys to the
 * type of all page texts, so a key added to the table is known to the type checker too.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * Names in braces are filled in later and have to be the same in both languages: a count of 12
 * with 3 hidden reads “12, 3 of them hidden”. The pure mark lets a bundler drop the table where
 * nothing uses it.
 */
export const descriptionTexts = /* @__PURE__ */ defineTexts({
  'pptx.describe.title': ['Title', '标题'],
  'pptx.describe.text': ['Description', '说明'],
  'pptx.describe.hint': [
    'What it shows, in one or two sentences, for people who can’t see it.',
    '用一两句话为看不到它的人描述其内容。',
  ],
  'pptx.describe.decorative': ['Mark as decorative', '标记为装饰性'],
  'pptx.describe.decorativeHint': [
    'Screen readers pass over it, and nobody misses a description.',
    '屏幕阅读器会跳过它，也不会提示缺少说明。',
  ],

  'pptx.properties.title': ['Properties', '属性'],
  'pptx.properties.save': ['Apply', '应用'],
  'pptx.properties.field.title': ['Title', '标题'],
  'pptx.properties.field.subject': ['Subject', '主题'],
  'pptx.properties.field.creator': ['Author', '作者'],
  'pptx.properties.field.keywords': ['Keywords', '关键词'],
  'pptx.properties.field.category': ['Category', '类别'],
  'pptx.properties.field.description': ['Comments', '备注'],
  'pptx.properties.facts': ['About the file', '文件信息'],
  'pptx.properties.slides': ['Slides', '幻灯片'],
  'pptx.properties.hiddenSlides': ['{count}, {hidden} of them hidden', '{count} 张，其中 {hidden} 张隐藏'],
  'pptx.properties.size': ['Slide size', '幻灯片大小'],
  'pptx.properties.centimetres': ['{width} × {height} cm', '{width} × {height} 厘米'],
  'pptx.properties.layouts': ['Masters and layouts', '母版和版式'],
  'pptx.properties.layoutCount': ['{masters} and {layouts}', '{masters} 个母版，{layouts} 个版式'],
  'pptx.properties.sections': ['Sections', '节'],
  'pptx.properties.customShows': ['Custom shows', '自定义放映'],
  'pptx.properties.fonts': ['Embedded fonts', '嵌入的字体'],
  'pptx.properties.macros': ['Macros', '宏'],
  'pptx.properties.yes': ['Yes', '有'],
  'pptx.properties.created': ['Created', '创建时间'],
  'pptx.properties.modified': ['Last saved', '上次保存'],
  'pptx.properties.lastModifiedBy': ['Last saved by', '上次保存者'],
  'pptx.properties.application': ['Written by', '创建程序'],
  'pptx.properties.company': ['Company', '公司'],
  'pptx.properties.manager': ['Manager', '经理'],
})

/**
 * Interfaces of one name merge, so this adds to PageTexts and doesn't replace it.
 */
declare global {
  interface PageTexts extends TextsOf<typeof descriptionTexts> {}
}
