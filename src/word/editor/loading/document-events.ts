import { ref, shallowRef, triggerRef, type Ref, type ShallowRef } from 'vue'
import type { WordDocument } from '@/word/model'
import type { WordEditorController, WordEditorEvent, WordEditorSnapshot } from '@/word/session'

/** The open document as the editor's components see it. */
export interface DocumentState {
  readonly snapshot: Readonly<ShallowRef<WordEditorSnapshot>>
  readonly analyzedDocument: Readonly<ShallowRef<WordDocument>>
  readonly canvasDocumentKey: Readonly<Ref<number>>
  /** No further events, and no waiting analysis. */
  releaseDocumentState(): void
}

export interface DocumentStatePorts {
  readonly controller: WordEditorController
  /** The canvas stays when another document comes. */
  readonly keepsCanvas: () => boolean
  /** After the snapshot is in place. */
  readonly onEvent: (event: WordEditorEvent) => void
}

/** Outline and lists follow typing when it pauses. */
const ANALYSIS_DELAY = 300

export function useDocxDocumentState({ controller, keepsCanvas, onEvent }: DocumentStatePorts): DocumentState {
  const snapshot = shallowRef(controller.getSnapshot())
  const analyzedDocument = shallowRef(snapshot.value.document)
  const canvasDocumentKey = ref(0)
  let timer: ReturnType<typeof setTimeout> | undefined

  function analyse() {
    clearTimeout(timer)
    timer = undefined
    analyzedDocument.value = snapshot.value.document
  }

  const unsubscribe = controller.subscribeView((event) => {
    const { type } = event
    if (type === 'loaded' && !keepsCanvas()) canvasDocumentKey.value++
    const isSame = snapshot.value === event.snapshot
    snapshot.value = event.snapshot
    if (isSame) triggerRef(snapshot)
    if (type === 'transaction') timer ??= setTimeout(analyse, ANALYSIS_DELAY)
    else if (type !== 'selection') analyse()
    onEvent(event)
  })

  return {
    snapshot,
    analyzedDocument,
    canvasDocumentKey,
    releaseDocumentState() {
      unsubscribe()
      clearTimeout(timer)
    },
  }
}
