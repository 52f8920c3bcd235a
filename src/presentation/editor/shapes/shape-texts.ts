/*
 * Defines the headings of the shape gallery and the labels for bending text, and adds their keys
 * to the global text type.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * English comes first, then Chinese. The mark before the call lets a bundler drop it when nothing
 * uses the texts.
 */
export const shapeTexts = /* @__PURE__ */ defineTexts({
  'pptx.shapes.lines': ['Lines', '线条'],
  'pptx.shapes.rectangles': ['Rectangles', '矩形'],
  'pptx.shapes.basic': ['Basic shapes', '基本形状'],
  'pptx.shapes.arrows': ['Block arrows', '箭头总汇'],
  'pptx.shapes.equation': ['Equation shapes', '公式形状'],
  'pptx.shapes.flowChart': ['Flowchart', '流程图'],
  'pptx.shapes.stars': ['Stars and banners', '星与旗帜'],
  'pptx.shapes.callouts': ['Callouts', '标注'],
  'pptx.warp.label': ['Transform', '文本转换'],
  'pptx.warp.title': ['Bend the text into a shape', '将文本弯曲成形状'],
  'pptx.warp.none': ['No transform', '无转换'],
  'pptx.warp.path': ['Follow path', '跟随路径'],
  'pptx.warp.bend': ['Warp', '弯曲'],
})

/**
 * The import makes this a module, so the interface can only be extended globally from within this
 * block.
 */
declare global {
  interface PageTexts extends TextsOf<typeof shapeTexts> {}
}
