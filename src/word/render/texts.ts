import { defineTexts } from '@/ui/base'

export const renderTexts = /* @__PURE__ */ defineTexts({
  'docx.inline.contentControl': ['Content control', '内容控件'],
  'docx.inline.selectContentControl': ['Select {label}', '选择{label}'],
  'docx.references.tableOfContents': ['Table of contents', '目录'],
  'docx.inline.openEmbeddedObject': ['Open the embedded file', '打开嵌入的文件'],
  'docx.inline.embeddedObject': ['File', '文件'],
  'docx.inline.pictureUnavailable': ['This picture can’t be shown', '无法显示此图片'],
  'docx.inline.resizePicture': ['Resize, {direction}', '调整大小（{direction}）'],
  'docx.inline.cropPicture': ['Crop, {direction}', '裁剪（{direction}）'],
})
