import { type Component, defineComponent, h, type InjectionKey, shallowRef } from 'vue'
import type { FormatContribution } from '@/core/artifacts'
import { useDocxEditor } from '../editor-context'

/** What an editor of the host hands over with its event `ready`. */
export interface HostObjectEditor {
  exportFile(format: string): Promise<Blob>
  /** Its `revision` counts the changes. */
  getSnapshot?(): { readonly revision: number }
  getState?(): { readonly revision: number }
}

/**
 * A host's own editors for files inside of documents, by the kind of file: "xlsx" or "vsdx". Each gets the file's bytes as
 * `data`, `fileName` and `readonly`, and emits `ready` with itself, or `error`. Those of `embeddedEditors` do the rest.
 */
export const DOCX_EMBEDDED_OBJECT_EDITORS: InjectionKey<Readonly<Record<string, Component>>> = Symbol(
  'quarnel-docx-embedded-object-editors',
)

const revisionOf = (editor: HostObjectEditor) => (editor.getSnapshot?.() ?? editor.getState?.())?.revision

/** The host's editor as one of the suite's own. */
export const hostObjectEditor = (component: Component, format: string): Pick<FormatContribution, 'createBinding'> => ({
  createBinding: ({ source, fileName, readonly }) => ({
    component: defineComponent({
      setup(_, { expose }) {
        const { reportFailure } = useDocxEditor('HostObjectEditor')
        const editor = shallowRef<HostObjectEditor>()
        const data = shallowRef<Uint8Array>()
        let opened: number | undefined
        void (source as Blob).arrayBuffer().then((bytes) => (data.value = new Uint8Array(bytes)), reportFailure)
        expose({
          isDirty: () => editor.value !== undefined && revisionOf(editor.value) !== opened,
          exportFile: () => editor.value!.exportFile(format),
        })
        const onReady = (ready: HostObjectEditor) => {
          editor.value = ready
          opened = revisionOf(ready)
        }
        return () =>
          data.value && h(component, { data: data.value, fileName, readonly, onReady, onError: reportFailure })
      },
    }),
    props: {},
  }),
})
