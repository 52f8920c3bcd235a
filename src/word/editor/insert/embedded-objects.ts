/*
 * Opens files that sit inside a document and inserts new ones. Opening reads the object from the
 * controller, then takes one of two ways: with a fitting editor it lands in `editedObject` for
 * in-place editing, otherwise its file is handed to the host as a copy. Failures on both
 * operations go to `reportFailure` instead of rejecting the promise.
 */
import { inject, shallowRef, type ShallowRef } from 'vue'
import { requestFileDelivery } from '@/core/host'
import type { FormatContribution } from '@/core/artifacts'
import { type EmbeddedObjectContent, unwrapPackageObject } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import { DOCX_EMBEDDED_OBJECT_EDITORS, hostObjectEditor } from './host-object-editors'

/** A file inside of the document, with the editor in which it is open. */
export interface OpenEmbeddedObject {
  readonly content: EmbeddedObjectContent
  readonly editor: Pick<FormatContribution, 'createBinding'>
}

export interface DocxEmbeddedObjects {
  /**
   * Nothing in this composable sets it back to undefined, so whoever shows the editor has to clear
   * it on closing.
   */
  readonly editedObject: ShallowRef<OpenEmbeddedObject | undefined>
  /** Workbooks and drawings are edited in place; other files open as copies beside the document, which keeps its own. */
  openEmbeddedObject(nodeId: string): Promise<void>
  /** Puts a file into the document at the caret, shown as an icon. */
  insertFileObject(file: File): Promise<void>
}

export function useDocxEmbeddedObjects(
  editor: Pick<
    DocxEditorController,
    | 'props'
    | 'controller'
    | 'tr'
    | 'reportFailure'
    | 'showClipboardStatus'
    | 'readonlySurface'
    | 'captureDocumentOperation'
    | 'withReviewActor'
  >,
): DocxEmbeddedObjects {
  const editedObject = shallowRef<OpenEmbeddedObject>()
  const hostEditors = inject(DOCX_EMBEDDED_OBJECT_EDITORS, {})
  // An editor provided by the host wins over one from `embeddedEditors` for the same format; with
  // neither, the result is undefined.
  const editorOf = (format: string) =>
    hostEditors[format] ? hostObjectEditor(hostEditors[format], format) : editor.props.embeddedEditors?.(format)
  return {
    editedObject,
    async insertFileObject(file) {
      try {
        await editor.controller.insertEmbeddedObject(file, { fileName: file.name }, editor.withReviewActor())
      } catch (error) {
        editor.reportFailure(error)
      }
    },
    async openEmbeddedObject(nodeId) {
      // Taken before the first await, so that a document operation that went stale while the
      // editor was loading ends silently below.
      const isCurrent = editor.captureDocumentOperation()
      try {
        const content = editor.controller.readEmbeddedObject(nodeId)
        const { data, fileName, packageType, editable } = content
        // On a read-only surface even a workbook with an editor takes the copy path.
        const isEdited = editable && packageType !== undefined && !editor.readonlySurface.value
        const contribution = isEdited ? await editorOf(packageType) : undefined
        if (!isCurrent()) return
        if (contribution) {
          editedObject.value = { content, editor: contribution }
          return
        }
        // The spread comes last, so what unwrapping yields replaces the outer `data` and
        // `fileName`.
        const file = { data, fileName, ...unwrapPackageObject(data) }
        await requestFileDelivery({ blob: new Blob([file.data]), fileName: file.fileName, intent: 'open' })
        editor.showClipboardStatus(editor.tr('docx.embedded.copyOpened', { name: file.fileName }))
      } catch (error) {
        editor.reportFailure(error)
      }
    },
  }
}
