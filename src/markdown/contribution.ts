/*
 * Connects Markdown to the workspace: the plugin for work without a screen, the editor component
 * with its props, and an adapter that gives the mounted editor the common artifact interface. The
 * context of a binding supplies the props, and its role and services decide about read-only use,
 * recovery and AI.
 */
import { createAiFileStore } from '@/core/ai'
import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import { recoveryUseOf } from '@/ui/versions'
import { createMarkdownArtifactPlugin, MARKDOWN_FORMAT_MANIFEST } from './artifact-plugin'
import MarkdownEditor from './editor/MarkdownEditor.vue'
import type { MarkdownAiSettings } from './editor/view-props'

/**
 * Used for both the component and the adapter, so that the two can't disagree on whether writing
 * is allowed.
 */
const isRead = ({ readonly, role }: EditorBindingContext) => readonly || role === 'viewer'

/** Markdown in the workspace. */
export const MARKDOWN_FORMAT_CONTRIBUTION: FormatContribution = {
  plugin: createMarkdownArtifactPlugin(),
  createBinding(context) {
    const { source, fileName, headerMode, ribbonMode, fontResolver } = context
    return {
      component: MarkdownEditor,
      props: {
        source,
        fileName,
        headerMode,
        ribbonMode,
        fontResolver,
        allowHtml: true,
        // People stay where they are while applications read.
        aiAutoScroll: false,
        readonly: isRead(context),
        recoveryEnabled: recoveryUseOf(context),
        recoveryStore: context.services.recoveryStore,
        aiOptions: aiSettings(context),
      },
    }
  },
  adaptExposed: (exposed, context) =>
    createEditorAdapter(MARKDOWN_FORMAT_MANIFEST, exposed, {
      nativeExportFormat: 'md',
      role: context.role,
      readonly: isRead(context),
    }),
}

/**
 * Settings that the host doesn't provide are left out altogether. A maxResponseBytes of 0 counts
 * as not given, so it isn't passed on as a limit.
 */
function aiSettings({ services: { aiResourceOptions, aiContentTransfer } }: EditorBindingContext): MarkdownAiSettings {
  const responseDelivery = createAiFileStore(aiResourceOptions)
  return {
    ...(aiResourceOptions?.maxResponseBytes && { maxResponseBytes: aiResourceOptions.maxResponseBytes }),
    ...(responseDelivery && { responseDelivery }),
    ...(aiContentTransfer && { contentTransfer: aiContentTransfer }),
  }
}
