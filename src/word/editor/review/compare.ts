import { ref, type Ref } from 'vue'
import { requestFileDelivery } from '@/core/host'
import { WordEditorError } from '@/word/model'
import { type CompareOptions, createWordEditorController } from '@/word/session'
import type { DocxEditorController } from '../editor-context'

/** A file, a stored version of the open document, or that document as it stands. */
export type CompareSide =
  | { readonly kind: 'file'; readonly file: File }
  | { readonly kind: 'version'; readonly id: string }
  | { readonly kind: 'current' }

export interface CompareRequest extends Pick<
  CompareOptions,
  'originalAuthor' | 'revisedAuthor' | 'granularity' | 'comparisonScope'
> {
  readonly original: CompareSide
  readonly revised: CompareSide
  /** The name of the new document; without it the open one is marked, which has to be the revised one. */
  readonly outputName?: string
}

export interface DocxCompare {
  readonly compareDialogOpen: Ref<boolean>
  /** Marks what differs as tracked changes. Answers whether anything did. */
  generateTrackedComparison(request: CompareRequest): Promise<boolean>
  /** Brings the tracked changes of other copies into the open document, each by its author. */
  combineCopies(files: readonly File[]): Promise<void>
}

export function useDocxCompare(
  editor: Pick<
    DocxEditorController,
    | 'controller'
    | 'props'
    | 'editorFileName'
    | 'reviewPolicyInForce'
    | 'reviewUser'
    | 'tr'
    | 'reportFailure'
    | 'showClipboardStatus'
  >,
): DocxCompare {
  async function read(side: CompareSide): Promise<Blob> {
    if (side.kind === 'file') return side.file
    if (side.kind === 'current') return editor.controller.preview()
    const documentId = editor.props.documentId?.trim() || editor.editorFileName.value
    return editor.props.versionAdapter!.load({ documentId, versionId: side.id })
  }

  return {
    compareDialogOpen: ref(false),
    async generateTrackedComparison({ original, revised, outputName, ...options }) {
      if (outputName === undefined && editor.reviewPolicyInForce.value) {
        const details = { reason: 'reviewPolicy' }
        throw new WordEditorError('PermissionDenied', 'Controlled review allows no comparison in place.', details)
      }
      const older = await read(original)
      if (outputName === undefined) {
        return (await editor.controller.compareWith(older, options)).transaction !== undefined
      }
      const copy = createWordEditorController({ documentName: outputName })
      copy.setDefaultActor(editor.reviewUser.value)
      try {
        await copy.loadView(await read(revised), { documentName: outputName })
        const { transaction } = await copy.compareWith(older, { ...options, marksLocked: true })
        if (!transaction) return false
        const dropsComments = options.comparisonScope?.comments === false && copy.getDocument().comments.length > 0
        // Whoever works on is part of the review.
        copy.transact([
          { type: 'tracking.set', enabled: true },
          ...(dropsComments ? [{ type: 'comment.deleteAll' } as const] : []),
        ])
        await requestFileDelivery({ blob: await copy.save(), fileName: outputName, intent: 'open', isUnsaved: true })
        return true
      } finally {
        copy.dispose()
      }
    },
    async combineCopies(files) {
      let added = 0
      try {
        for (const file of files) if (await editor.controller.combineWith(file)) added++
        editor.showClipboardStatus(
          editor.tr(added > 0 ? 'docx.combine.done' : 'docx.combine.nothing', { count: added }),
        )
      } catch (error) {
        editor.reportFailure(error)
      }
    },
  }
}
