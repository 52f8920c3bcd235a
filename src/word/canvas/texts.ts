import { defineTexts } from '@/ui/base'

export const canvasTexts = /* @__PURE__ */ defineTexts({
  'docx.canvas.document': ['Document text', '文档正文'],
  'docx.canvas.footnotes': ['Footnotes', '脚注'],
})
