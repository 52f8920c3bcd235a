/*
 * Holds the wordings of the presentation checks in two languages, English first and Chinese
 * second, under keys that begin with pptx.check. For the findings, the rest of the key is the name
 * of a rule in DECK_RULES or of a kind in the layout checks, and a .detail key adds a longer hint
 * to some of them, so a renamed rule needs its keys renamed too. Words in braces are places for
 * values: {word} and {suggestion}, for instance, match what spellingIssues puts into an issue.
 * Both wordings of an entry name the same places.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * The pure mark lets a bundler drop the call when nothing uses checkTexts. A single finding has a
 * key of its own, foundOnce, because the sentence with {count} would read "1 issues"; the number
 * of slides stays a value in both.
 */
export const checkTexts = /* @__PURE__ */ defineTexts({
  'pptx.check.accessibility': ['Accessibility', '辅助功能'],
  'pptx.check.again': ['Check again', '重新检查'],
  'pptx.check.all': ['Fix {count} automatically', '自动修复 {count} 项'],
  'pptx.check.belowMinFontSize': ['Text is small: {size} pt', '文字过小：{size} 磅'],
  'pptx.check.complete': ['Check complete', '检查完成'],
  'pptx.check.describe': ['Describe', '描述'],
  'pptx.check.duplicateTitle': ['Slide title is duplicated', '与其他幻灯片标题重复'],
  'pptx.check.duplicateTitle.detail': [
    'Use a unique title to make slide navigation clearer.',
    '使用不同的标题，便于在幻灯片间导航。',
  ],
  'pptx.check.error': ['Error', '错误'],
  'pptx.check.fix': ['Fix', '修复'],
  'pptx.check.found': ['{count} issues found in {slides} slides.', '在 {slides} 张幻灯片中发现 {count} 个问题。'],
  'pptx.check.foundOnce': ['1 issue found in {slides} slides.', '在 {slides} 张幻灯片中发现 1 个问题。'],
  'pptx.check.info': ['Tip', '提示'],
  'pptx.check.layout': ['Layout', '版面'],
  'pptx.check.linkText': ['Link text may not be descriptive', '链接文字可能不够明确'],
  'pptx.check.linkText.detail': [
    'Replace “{text}” with text that describes the destination.',
    '请将“{text}”换成能说明去向的文字。',
  ],
  'pptx.check.lowContrast': ['Text is hard to read on its background', '文字与背景对比度过低'],
  'pptx.check.misalignedEdge': ['Almost in line with something else', '几乎与其他对象对齐'],
  'pptx.check.missingAltText': ['Visual object is missing alternative text', '缺少替代文字'],
  'pptx.check.missingAltText.detail': [
    'Add an accessibility title or description in the Format pane.',
    '在格式窗格中添加标题或说明。',
  ],
  'pptx.check.missingTitle': ['Slide has no title', '幻灯片没有标题'],
  'pptx.check.missingTitle.detail': [
    'Add a title placeholder so screen-reader users can identify the slide.',
    '添加标题占位符，让使用屏幕阅读器的人能识别幻灯片。',
  ],
  'pptx.check.misspelling': ['Possible spelling error: “{word}”', '可能的拼写错误：“{word}”'],
  'pptx.check.misspelling.detail': ['Suggested spelling: “{suggestion}”.', '建议拼写：“{suggestion}”。'],
  'pptx.check.noAccessibility': ['No accessibility issues found.', '未发现辅助功能问题。'],
  'pptx.check.noLayout': ['Nothing stands out.', '未发现问题。'],
  'pptx.check.noSpelling': [
    'No spelling issues found. Browser spelling suggestions remain available while editing text.',
    '未发现拼写问题。编辑文本时仍可使用浏览器的拼写建议。',
  ],
  'pptx.check.outOfBounds': ['Reaches beyond the slide', '超出幻灯片'],
  'pptx.check.outsideSafeArea': ['Close to the edge of the slide', '过于靠近幻灯片边缘'],
  'pptx.check.overlap': ['Two things overlap', '两个对象重叠'],
  'pptx.check.proofingMark': ['Text is marked for spelling review', '文本被标记为待检查拼写'],
  'pptx.check.proofingMark.detail': ['Review “{text}”.', '请检查“{text}”。'],
  'pptx.check.slide': ['Slide {number}', '幻灯片 {number}'],
  'pptx.check.spelling': ['Spelling', '拼写'],
  'pptx.check.tableHeader': ['Table has no designated header row', '表格没有标题行'],
  'pptx.check.tableHeader.detail': [
    'Enable Header Row so assistive technology can identify column headings.',
    '启用标题行，让辅助技术能识别列标题。',
  ],
  'pptx.check.textOverflow': ['Text spills over its box', '文字超出文本框'],
  'pptx.check.unnamedLink': ['Linked object has no accessible name', '链接对象没有名称'],
  'pptx.check.unnamedLink.detail': [
    'Add a title or description that explains where the link goes.',
    '添加标题或说明，指出链接的去向。',
  ],
  'pptx.check.unevenSpacing': ['Unequal gaps in a row', '间距不均匀'],
  'pptx.check.views': ['Checks of the presentation', '演示文稿检查'],
  'pptx.check.warning': ['Warning', '警告'],
})

declare global {
  // Merging into the global interface makes these keys known to the type checker wherever
  // PageTexts is used. They are derived from checkTexts, so a new entry needs no second list.
  interface PageTexts extends TextsOf<typeof checkTexts> {}
}
