/*
 * Makes presentations a format of the workspace: a plugin for their sessions, a component with its
 * props for each binding, and an adapter around what that component exposes.
 */
import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import { tellingFailures, workspaceProps } from '@/ui/document'
import { createPptxArtifactPlugin, PPTX_FORMAT } from '../session'
import PptxEditor from './PptxEditor.vue'
import PptxViewer from './PptxViewer.vue'

/** Presentations in the workspace. */
export const pptxContribution: FormatContribution = {
  plugin: createPptxArtifactPlugin(),
  createBinding(context) {
    const { presentationHost } = context.services
    // Order counts here: where two spreads share a key, the later one wins.
    const props = {
      ...workspaceProps(context),
      comments: true,
      ...(presentationHost ? { presentationHost } : {}),
      ...tellingFailures(context),
    }
    // Only the role `viewer` gets the viewer.
    return { component: context.role === 'viewer' ? PptxViewer : PptxEditor, props }
  },
  adaptExposed: (exposed, { role, readonly }) =>
    createEditorAdapter(PPTX_FORMAT, exposed, {
      role,
      readonly,
      nativeExportFormat: 'pptx',
      supportsExecutionIdentity: true,
    }),
}
