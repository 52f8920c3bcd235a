/*
 * Registers pictures with the workspace: what may be converted into them, which component shows
 * them, and how that component is driven from outside. Both hooks look at the ribbon mode first
 * and hand the whole context to the phone contribution in mobile mode, so a binding and its
 * adapter come from the same side. Otherwise a viewer gets the plain viewer, and any other role
 * the editor with recovery on.
 */
import { createAiFileStore } from '@/core/ai'
import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import { IMAGE_ARTIFACT_PLUGIN, IMAGE_FORMAT_MANIFEST } from './artifact-plugin'
import ImageEditor from './editor/ImageEditor.vue'
import ImageViewer from './ImageViewer.vue'
import { IMAGE_IMPORT_CONVERTERS, METAFILE_TO_IMAGE_CONVERTER } from './import'
import { MOBILE_IMAGE_CONTRIBUTION } from './phone/contribution'

function aiOptions({ services: { aiResourceOptions } }: EditorBindingContext) {
  const responseDelivery = createAiFileStore(aiResourceOptions)
  // A key without a value is left out rather than passed as undefined; a limit of 0 is left out
  // too.
  return {
    ...(aiResourceOptions?.maxResponseBytes && { maxResponseBytes: aiResourceOptions.maxResponseBytes }),
    ...(responseDelivery && { responseDelivery }),
  }
}

/** Pictures in the workspace; other kinds of pictures become PNG on their way in. */
export const IMAGE_FORMAT_CONTRIBUTION: FormatContribution = {
  plugin: IMAGE_ARTIFACT_PLUGIN,
  converters: [METAFILE_TO_IMAGE_CONVERTER, ...IMAGE_IMPORT_CONVERTERS],
  createBinding(context) {
    if (context.ribbonMode === 'mobile') return MOBILE_IMAGE_CONTRIBUTION.createBinding(context)
    const { source, fileName, role, readonly, headerMode, ribbonMode, services } = context
    if (role === 'viewer') return { component: ImageViewer, props: { source, fileName } }
    const props = {
      source,
      fileName,
      readonly,
      headerMode,
      ribbonMode,
      recoveryEnabled: true,
      recoveryStore: services.recoveryStore,
    }
    // The editor's `named` event arrives here, since Vue takes an `onNamed` prop as its listener.
    const { updateFileName: onNamed } = services
    return { component: ImageEditor, props: { ...props, aiOptions: aiOptions(context), ...(onNamed && { onNamed }) } }
  },
  adaptExposed(exposed, context) {
    const { role, readonly, ribbonMode } = context
    if (ribbonMode === 'mobile') return MOBILE_IMAGE_CONTRIBUTION.adaptExposed(exposed, context)
    return createEditorAdapter(IMAGE_FORMAT_MANIFEST, exposed, { nativeExportFormat: 'image', role, readonly })
  },
}
