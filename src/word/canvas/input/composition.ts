import type { TextRange } from '@/word/model'
import { recordDomMutations } from './dom-mutations'
import { diffText } from './text-difference'

export interface CompositionPorts {
  readonly isReadonly: () => boolean
  readonly editingRange: () => TextRange | undefined
  /** The equation that is selected, which takes the text then. */
  readonly selectedMathId: () => string | undefined
  readonly replaceSelection: (text: string, range: TextRange) => void
  readonly insertIntoMath: (mathId: string, text: string) => void
  /** While true, the browser may change the pages: they aren't drawn again. */
  readonly setNativeInputActive: (active: boolean) => void
  readonly restoreSelection: (range: TextRange) => void
  /** The browser's caret, where it stands in another paragraph than the range. */
  readonly caretBeside: (range: TextRange) => TextRange | undefined
  readonly select: (range: TextRange) => void
  /** The pages are as they were, which has moved the browser's own selection. */
  readonly onDomRestored: () => void
  /** Text that could not be put in: its place was changed meanwhile. */
  readonly onConflict: (text: string) => void
  /** The elements that the browser may change. */
  readonly nativeInputRoots: () => readonly HTMLElement[]
  /** The range that an input replaces, where the browser knows better than the model. */
  readonly nativeInputRange: (event: InputEvent) => TextRange | undefined
  readonly captureRange: (range: TextRange) => () => TextRange | undefined
}

export interface CompositionController {
  onCompositionStart(): void
  onCompositionEnd(event: Pick<CompositionEvent, 'data'>): void
  /** Whether the event is taken care of here. */
  handleBeforeInput(event: InputEvent): boolean
  onInput(event: Pick<InputEvent, 'data'>): void
  /** Before anything else that the person does. */
  finishForUserInput(): void
  /** Takes over what was composed when the browser gave up the composition without saying so. */
  finishAbandoned(): void
  isComposing(): boolean
  dispose(): void
}

interface PendingCommit {
  text: string
  readonly mathId: string | undefined
  readonly restoreDom: () => void
  readonly resolveRange: () => TextRange | undefined
  /** Where the person has gone on before the text was put in. */
  readonly next?: TextRange | undefined
}

interface NativeInput {
  readonly range: TextRange | undefined
  readonly roots: readonly HTMLElement[]
  readonly before: string
  readonly restoreDom: () => void
  /** It repeats what is in the text already. */
  readonly isRepeated: boolean
}

const INSERTIONS: readonly string[] = ['insertText', 'insertReplacementText', 'insertFromComposition']
const textOf = (roots: readonly HTMLElement[]) => roots.map(({ textContent }) => textContent ?? '').join('')

/**
 * Input methods and some soft keyboards write into the pages themselves. They may; when they are done, the pages are put
 * back as they were, and the text goes into the model once.
 */
export function createCompositionController(ports: CompositionPorts): CompositionController {
  let phase: 'idle' | 'composing' | 'reconciling' | 'disposed' = 'idle'
  let composing: (Omit<PendingCommit, 'text'> & { readonly before: string; readonly drawnIn?: TextRange }) | undefined
  let pending: PendingCommit | undefined
  let native: NativeInput | undefined
  /** What was put in last, in case the browser sends it again. */
  let committed: string | undefined

  const repeats = ({ data }: InputEvent) => committed !== undefined && committed !== '' && data === committed

  function recordDom(roots: readonly HTMLElement[]): () => void {
    const restore = recordDomMutations(roots)
    return () => {
      restore()
      ports.onDomRestored()
    }
  }

  function beginNativeInput(event: InputEvent, isRepeated = false) {
    const roots = ports.nativeInputRoots()
    ports.setNativeInputActive(true)
    native = {
      range: ports.nativeInputRange(event) ?? ports.editingRange(),
      roots,
      before: textOf(roots),
      restoreDom: recordDom(roots),
      isRepeated,
    }
  }

  function finishNativeInput(data?: string | null) {
    if (!native) return
    const { range, roots, before, restoreDom, isRepeated } = native
    native = undefined
    const { removed, inserted } = diffText(before, textOf(roots))
    restoreDom()
    ports.setNativeInputActive(false)
    if (isRepeated || ports.isReadonly() || !range || (removed === '' && inserted === '')) return
    ports.replaceSelection(data ?? inserted, range)
  }

  function applyPending() {
    if (!pending) return
    const { text, mathId, restoreDom, resolveRange, next } = pending
    pending = undefined
    restoreDom()
    phase = 'idle'
    const range = resolveRange()
    ports.setNativeInputActive(false)
    if (text === '') {
      if (range) ports.restoreSelection(range)
    } else if (ports.isReadonly()) ports.onConflict(text)
    else if (mathId !== undefined) ports.insertIntoMath(mathId, text)
    else if (range) {
      ports.replaceSelection(text, range)
      if (next) ports.select(next)
    } else ports.onConflict(text)
  }

  function finishAbandoned() {
    if (phase !== 'composing' || !composing) return
    const { before, ...commit } = composing
    composing = undefined
    phase = 'reconciling'
    pending = { ...commit, text: diffText(before, textOf(ports.nativeInputRoots())).inserted }
    applyPending()
  }

  const applySoon = (commit: PendingCommit) => queueMicrotask(() => pending === commit && applyPending())

  return {
    onCompositionStart() {
      if (ports.isReadonly() || phase === 'composing' || phase === 'disposed') return
      finishNativeInput()
      applyPending()
      committed = undefined
      const mathId = ports.selectedMathId()
      const range = mathId === undefined ? ports.editingRange() : undefined
      const roots = ports.nativeInputRoots()
      ports.setNativeInputActive(true)
      // Until a new paragraph is drawn, browsers compose in the one before.
      const drawnIn = range && ports.caretBeside(range)
      composing = {
        ...(drawnIn && { drawnIn }),
        mathId,
        resolveRange: range ? ports.captureRange(range) : () => undefined,
        restoreDom: recordDom(roots),
        before: textOf(roots),
      }
      phase = 'composing'
    },
    onCompositionEnd({ data }) {
      if (phase !== 'composing' || !composing) return
      const range = composing.resolveRange()
      // A tap may have put the caret elsewhere: soft keyboards end their word only then.
      const caret = range && ports.caretBeside(range)
      const hasMoved = caret?.focus.blockId !== composing.drawnIn?.focus.blockId
      const commit: PendingCommit = { ...composing, text: data, next: hasMoved ? caret : undefined }
      composing = undefined
      pending = commit
      committed = data
      phase = 'reconciling'
      applySoon(commit)
    },
    handleBeforeInput(event) {
      finishNativeInput()
      const { inputType } = event
      // What the composition gave may come after its end, and still count as a part of it.
      const isOver = phase !== 'composing' && inputType === 'insertFromComposition'
      const isComposing = event.isComposing && !isOver
      if (isComposing || inputType === 'insertCompositionText' || inputType === 'deleteCompositionText') return true
      if (phase === 'composing') {
        if (inputType === 'insertFromComposition') return true
        finishAbandoned()
      }
      const isInsertion = INSERTIONS.includes(inputType)
      const isAgain = isInsertion && (inputType === 'insertFromComposition' || repeats(event))
      if (pending && isAgain) {
        event.preventDefault()
        pending.text = event.data ?? pending.text
        committed = undefined
        applySoon(pending)
        return true
      }
      applyPending()
      if (committed && isAgain) {
        committed = undefined
        if (event.cancelable) event.preventDefault()
        else beginNativeInput(event, true)
        return true
      }
      committed = undefined
      if (!isInsertion || event.cancelable) return false
      beginNativeInput(event)
      return true
    },
    onInput: ({ data }) => finishNativeInput(data),
    finishForUserInput() {
      if (phase === 'composing') return
      finishNativeInput()
      applyPending()
      committed = undefined
    },
    finishAbandoned,
    isComposing: () => phase === 'composing',
    dispose() {
      for (const commit of [composing, pending, native]) commit?.restoreDom()
      if (composing || pending || native) ports.setNativeInputActive(false)
      composing = pending = native = undefined
      committed = undefined
      phase = 'disposed'
    },
  }
}
