import { splitScriptRuns } from '@/text/scripts'
import type { TextRange, WordPosition } from '@/word/model'
import { wordAttributes as marks } from '@/word/render'
import { elementOf } from '../mapping/inline-places'
import { caretAt, isCollapsed, isSamePosition } from '../selection/document-ranges'
import { type BrowserCaret, browserCaret, isSameCaret, offsetOutside } from './browser-caret'
import { recordDomMutations } from './dom-mutations'
import { changeOfWord, removeObjects, type TakenWord, takenWord } from './taken-word'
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
  readonly positionAt: (node: Node, offset: number) => WordPosition | undefined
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
  /** Nothing where the pages were left as they are. */
  text: string | undefined
  /** The word in the text that it replaces, and not what was selected. */
  readonly word?: TakenWord
  readonly mathId: string | undefined
  readonly restoreDom: () => void
  readonly resolveRange: () => TextRange | undefined
  /** The caret, where a tap may have put it elsewhere: soft keyboards end their word only then. */
  readonly caret?: BrowserCaret | undefined
}

interface Composition extends Omit<PendingCommit, 'text'> {
  /** The text of the pages. */
  readonly before: string
  /** What the browser has last written there. */
  readonly latest?: string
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

/** Whether a word stands in the caret's paragraph. Some keyboards correct the one before once they know the next. */
const isBeside = (range: TextRange, { anchor, focus }: TextRange): boolean =>
  isCollapsed(range) &&
  [anchor, focus].every(({ blockId }) => blockId === range.anchor.blockId) &&
  anchor.offset < focus.offset

/** Where a place outside of a range is once that has given way to a text. */
function placeBeside(place: WordPosition, { anchor, focus }: TextRange, text: string): WordPosition {
  const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
  const isBehind = [anchor, focus].every(({ blockId }) => blockId === place.blockId) && place.offset >= to
  return isBehind ? { blockId: place.blockId, offset: place.offset - to + from + text.length } : place
}

const SLOTS = { ascii: 'ascii', hAnsi: 'hAnsi', eastAsia: 'eastAsia', cs: 'cs' }

/** In an empty paragraph letters have no run yet, which would give them the font of their script. */
function giveFont({ startContainer }: AbstractRange, text: string): void {
  const element = elementOf(startContainer)
  if (!(element instanceof HTMLParagraphElement) || element.querySelector(`[${marks.inlineOffsetStart}]`)) return
  const [run] = splitScriptRuns(text, SLOTS)
  if (run) element.style.fontFamily = `var(--qrn-kit-docx-font-${run.family})`
}

const textOf = (roots: readonly HTMLElement[]) => roots.map(({ textContent }) => textContent ?? '').join('')

/**
 * Input methods and some soft keyboards write into the pages themselves. They may; when they are done, the pages are put
 * back as they were, and the text goes into the model once.
 */
export function createCompositionController(ports: CompositionPorts): CompositionController {
  let phase: 'idle' | 'composing' | 'reconciling' | 'disposed' = 'idle'
  let composing: Composition | undefined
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
    const { text, word, mathId, restoreDom, resolveRange, caret } = pending
    pending = undefined
    restoreDom()
    phase = 'idle'
    const range = resolveRange()
    const offset = caret && offsetOutside(caret)
    const next = offset === undefined ? undefined : ports.positionAt(caret!.node!, offset)
    ports.setNativeInputActive(false)
    if (text === undefined || (text === '' && !word)) {
      const stands = ports.editingRange()
      if (next && stands && !isSamePosition(next, stands.focus)) ports.select(caretAt(next))
      else if (range) ports.restoreSelection(range)
    } else if (ports.isReadonly()) ports.onConflict(text)
    else if (mathId !== undefined) ports.insertIntoMath(mathId, text)
    else if (range) {
      const change = word ? changeOfWord(word, range, text) : { range, text }
      ports.replaceSelection(change.text, change.range)
      if (next) ports.select(caretAt(placeBeside(next, change.range, change.text)))
    } else ports.onConflict(text)
  }

  /** `text`: what the browser says, if it does. */
  function finish(text?: string) {
    const { before, latest, caret, ...commit } = composing!
    const now = textOf(ports.nativeInputRoots())
    const isUntouched = before === now && (latest === undefined || commit.word !== undefined)
    const stands = browserCaret()
    composing = undefined
    phase = 'reconciling'
    pending = {
      ...commit,
      text: isUntouched ? undefined : (text ?? latest ?? diffText(before, now).inserted),
      caret: !isUntouched && isSameCaret(caret, stands) ? undefined : stands,
    }
    return pending
  }

  function finishAbandoned() {
    if (phase !== 'composing' || !composing) return
    finish()
    applyPending()
  }

  function begin() {
    if (ports.isReadonly() || phase === 'composing' || phase === 'disposed') return
    finishNativeInput()
    applyPending()
    committed = undefined
    const mathId = ports.selectedMathId()
    const range = mathId === undefined ? ports.editingRange() : undefined
    const roots = ports.nativeInputRoots()
    ports.setNativeInputActive(true)
    composing = {
      mathId,
      resolveRange: range ? ports.captureRange(range) : () => undefined,
      restoreDom: recordDom(roots),
      before: textOf(roots),
    }
    phase = 'composing'
  }

  /** Keyboards take back a word that stands in the text to correct it, and some don't say that this begins a composition. */
  function follow(event: InputEvent) {
    if (phase === 'idle') begin()
    if (!composing) return
    const range = composing.latest === undefined ? composing.resolveRange() : undefined
    const taken = range && ports.nativeInputRange(event)
    const [target] = event.getTargetRanges()
    const isWord = taken && target && isBeside(range, taken)
    composing = {
      ...composing,
      ...(isWord && {
        word: takenWord(target, taken, ports.positionAt),
        resolveRange: ports.captureRange(taken),
      }),
      latest: event.data ?? '',
    }
    if (!target) return
    // All of it comes back with the rest of the pages.
    if (range) removeObjects(target)
    giveFont(target, event.data ?? '')
  }

  const applySoon = (commit: PendingCommit) => queueMicrotask(() => pending === commit && applyPending())

  return {
    onCompositionStart: begin,
    onCompositionEnd({ data }) {
      if (phase !== 'composing' || !composing) return
      const commit = finish(data)
      committed = commit.text
      applySoon(commit)
    },
    handleBeforeInput(event) {
      finishNativeInput()
      const { inputType } = event
      // What the composition gave may come after its end, and still count as a part of it.
      const isOver = phase !== 'composing' && inputType === 'insertFromComposition'
      const isComposing = event.isComposing && !isOver
      if (inputType === 'insertCompositionText') follow(event)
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
    onInput({ data }) {
      if (composing) composing = { ...composing, caret: browserCaret() }
      finishNativeInput(data)
    },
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
