import { editorTexts } from './texts'

export { pptxPictureMediaPath } from '../model'
export { pptxContribution } from './contribution'
export { default as PptxEditor } from './PptxEditor.vue'
export { default as PptxViewer } from './PptxViewer.vue'

/** For hosts that show the editor's texts elsewhere, or translate them. */
export const PPTX_EDITOR_MESSAGE_CATALOGS = editorTexts
export const { 'en-US': PPTX_EDITOR_EN_US_MESSAGES, 'zh-CN': PPTX_EDITOR_ZH_CN_MESSAGES } = editorTexts
