import { onScopeDispose, ref, type Ref, shallowRef, type ShallowRef, watch } from 'vue'
import { paragraphsOf, paragraphText } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

/** Something that a host's checker of spelling and grammar has found. */
export interface ProofingIssue {
  readonly id: string
  /** "spelling"; everything else counts as grammar. */
  readonly type: string
  readonly message: string
  readonly blockId: string
  /** UTF-16 places in the paragraph's text. */
  readonly start: number
  readonly end: number
  /** What could stand there instead. */
  readonly suggestions?: readonly string[]
}

export interface SpellcheckRequest {
  readonly revision: number
  readonly documentName: string | undefined
  readonly language: string | undefined
  /** All of the body, those in tables too. */
  readonly paragraphs: readonly { readonly id: string; readonly text: string }[]
  /** Aborts when the document has changed since. */
  readonly signal: AbortSignal
}

export interface SpellcheckProvider {
  check(request: SpellcheckRequest): Promise<readonly ProofingIssue[]>
}

export interface DocxProofing {
  /** Those of the text as it stands; none while it is being changed. */
  readonly proofingIssues: Readonly<ShallowRef<readonly ProofingIssue[]>>
  readonly isProofing: Readonly<Ref<boolean>>
  readonly proofingError: Readonly<Ref<string>>
  checkProofing(): void
}

/** Milliseconds after the last change. */
const PAUSE = 350
const MOST = 1000

/** Has the host check the text whenever people pause. */
export function useDocxProofing(
  editor: Pick<DocxEditorController, 'snapshot' | 'props' | 'tr' | 'reportFailure'>,
): DocxProofing {
  const proofingIssues = shallowRef<readonly ProofingIssue[]>([])
  const isProofing = ref(false)
  const proofingError = ref('')
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: AbortController | undefined
  const stop = () => {
    clearTimeout(timer)
    running?.abort()
    running = undefined
  }

  async function check(provider: SpellcheckProvider) {
    const { signal } = (running = new AbortController())
    const { document, revision } = editor.snapshot.value
    const { documentName, language } = document.metadata
    const paragraphs = paragraphsOf(document).map((paragraph) => ({ id: paragraph.id, text: paragraphText(paragraph) }))
    try {
      const found = await provider.check({ revision, documentName, language, paragraphs, signal })
      if (!signal.aborted && editor.snapshot.value.revision === revision) proofingIssues.value = found.slice(0, MOST)
    } catch (error) {
      if (signal.aborted) return
      proofingError.value = (error instanceof Error && error.message) || editor.tr('issues.failed')
      editor.reportFailure(error)
    } finally {
      if (!signal.aborted) isProofing.value = false
    }
  }
  function schedule() {
    stop()
    proofingIssues.value = []
    proofingError.value = ''
    const { spellcheckProvider: provider } = editor.props
    isProofing.value = provider !== undefined
    if (provider) timer = setTimeout(() => void check(provider), PAUSE)
  }

  watch([() => editor.snapshot.value.document, () => editor.props.spellcheckProvider], schedule, { immediate: true })
  onScopeDispose(stop)
  return { proofingIssues, isProofing, proofingError, checkProofing: schedule }
}
