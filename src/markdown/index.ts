export { createMarkdownArtifactPlugin, MARKDOWN_FORMAT_MANIFEST } from './artifact-plugin'
export { MARKDOWN_FORMAT_CONTRIBUTION } from './contribution'
export { default as MarkdownEditor } from './editor/MarkdownEditor.vue'
export { default as MarkdownViewer } from './MarkdownViewer.vue'
