export { docxContribution } from './contribution'
export { default as DocxEditor } from './DocxEditor.vue'
export { DOCX_EMBEDDED_OBJECT_EDITORS, type HostObjectEditor } from './insert/host-object-editors'
/** The number of a participant's colour, by the id: `var(--qrn-kit-docx-presence-NUMBER)`. */
export { personSlot as docxPresenceColorSlot } from '@/ui/base'
export { default as DocxViewer } from './viewer/DocxViewer.vue'
export { loadCommentMargin } from './review/comments'
export type { ContentSelectorOptions } from './viewer/DocxViewer.vue'
export { WordCanvas as WordEditingCanvas } from '@/word/canvas'
