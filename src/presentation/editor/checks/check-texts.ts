import { defineTexts } from '@/ui/base'

export const checkTexts = /* @__PURE__ */ defineTexts({
  'pptx.check.again': ['Check again', '重新检查'],
  'pptx.check.all': ['Fix all', '全部修复'],
  'pptx.check.belowMinFontSize': ['Text is small: {size} pt', '文字过小：{size} 磅'],
  'pptx.check.fix': ['Fix', '修复'],
  'pptx.check.lowContrast': ['Text is hard to read on its background', '文字与背景对比度过低'],
  'pptx.check.misalignedEdge': ['Almost in line, {distance} pixels off', '几乎对齐，相差 {distance} 像素'],
  'pptx.check.none': ['Nothing stands out.', '未发现问题。'],
  'pptx.check.outOfBounds': ['Reaches beyond the slide', '超出幻灯片'],
  'pptx.check.outsideSafeArea': ['Close to the edge of the slide', '过于靠近幻灯片边缘'],
  'pptx.check.overlap': ['Two things overlap', '两个对象重叠'],
  'pptx.check.slide': ['Slide {number}', '幻灯片 {number}'],
  'pptx.check.textOverflow': ['Text spills over its box', '文字超出文本框'],
  'pptx.check.unevenSpacing': ['Unequal gaps in a row', '间距不均匀'],
})
