import { onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import { stepsAfter } from '@/core/host'
import {
  caretAfter,
  changeAfter,
  changesBetween,
  isWrittenAnew,
  mergeTexts,
  placeAfter,
  type TextChange,
  withChange,
} from '@/text/differences'
import { withoutTypedMarks } from '@/text/numerals'
import { splitGraphemes, wholeWordAt } from '@/text/scripts'
import { followSelection, keepDragStart, selectAnew } from '@/ui/base'
import { isOnLetters } from '@/ui/canvas'
import type { LiveText } from '@/ui/document'
import {
  type EditorAction,
  isLinked,
  paragraphText,
  type PptxParagraph,
  type PptxRun,
  type PptxRunStyle,
} from '../../model'
import { growColumns, placeTabs } from '../../render'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import {
  changedStretch,
  isCollapsed,
  leaveBullet,
  markWholePieces,
  passBullet,
  rangeInPage,
  readParagraphs,
  replaceInPage,
  replaceStretch,
  selectedRange,
  selectFromBullet,
  selectInPage,
  takeOutInPage,
  TEXT_HOST,
  type TextPoint,
  textPointAt,
  type TextRange,
  wholeText,
  withoutNext,
} from './text-dom'
import { directionActions } from './first-letter'
import { placeOnLine, selectBesideLines, showCaret, stayOnLine, uncoveredPlace } from './near-line'
import { type ListItem, markedRanges, type MarkedText } from './pasted-text'
import { offsetOfPoint, pointAtOffset } from './text-offsets'
import { type DeckTexts, paragraphsAt, type TextPlace } from './typed-texts'

export type CaretPlace = 'all' | 'end' | TextRange | { readonly clientX: number; readonly clientY: number }

/** Where the text being typed is drawn. */
export interface TextStage {
  /** Lies over the slide and has its coordinates. */
  readonly layer: HTMLElement
  elementNode(id: string): HTMLElement | undefined
  /** What a screen reader calls the text. */
  nameOf(place: TextPlace): string
  focus(): void
}

/** Typing on the slide. */
export interface TextEditing {
  /** Nothing while no text has the caret. */
  readonly place: Readonly<ShallowRef<TextPlace | undefined>>
  /** What is selected in that text. It stays when a ribbon takes the focus. */
  readonly range: Readonly<ShallowRef<TextRange | undefined>>
  attach(stage: TextStage | undefined): void
  /** False when the element holds no text that can be typed into. */
  begin(place: TextPlace, caret: CaretPlace): boolean
  /** Writes what was typed into the deck. */
  flush(): void
  /** Writes it, and takes the caret out of the text. */
  end(): void
  /** Parts of the slide have moved: tells where the text stands now, if it is still there. */
  relocate(placeNow: (place: TextPlace) => TextPlace | undefined): void
  /** The slide was drawn anew. */
  follow(): void
  /** Shows the element itself in place of what is typed in, until the next `follow`. The caret stays. */
  showElement(): void
  /** In place of what is selected. Line feeds make paragraphs, vertical tabs break lines. */
  insert(text: string | MarkedText): void
  /** Changes the text otherwise than by typing, and takes the caret to a place in the new one. */
  change(actions: readonly EditorAction[], caret: TextRange, step?: { readonly continuesStep: boolean }): boolean
  selectedText(): string
  /** The same with its formats. */
  selectedParagraphs(): readonly PptxParagraph[]
  /** The whole text as the deck has it. */
  paragraphs(): readonly PptxParagraph[]
  /** Selects from the caret to a place on the screen. */
  extendTo(place: { readonly clientX: number; readonly clientY: number }): void
  /** True while the caret, or the end of what is selected, stands in the first (-1) or last (1) line of the text. */
  isInEndLine(end: 1 | -1): boolean
  /** The word that was pressed, or the one at the caret, unless letters are selected already. */
  selectWord(pressed?: { readonly clientX: number; readonly clientY: number }): void
  /** Takes the caret behind what is selected. */
  leaveSelection(): void
  /** The next letters get this style. */
  styleNext(fields: Readonly<Record<string, unknown>>): void
  readonly nextStyle: Readonly<ShallowRef<PptxRunStyle>>
  /** Gives the keyboard back to the text, as it was selected. */
  focus(): void
}

/** Whoever pauses for so long begins a step of its own to undo, in milliseconds. */
export const STEP_PAUSE = 700

const MOST_OVERWRITTEN = 50

const textsOfWhole = (text: string): string[] => text.split('\n').map((line) => line.replaceAll('\v', '\n'))

export interface Stretch {
  readonly paragraphIndex: number
  readonly startOffset: number
  readonly endOffset: number
}

export function styleAction(
  { slideId, elementId, cell }: TextPlace,
  ranges: readonly Stretch[],
  fields: object,
): EditorAction {
  if (!cell) return { type: 'updateTextRangeStyle', slideId, elementId, ranges, ...fields } as EditorAction
  const { row, column } = cell
  const range = { startRow: row, endRow: row, startColumn: column, endColumn: column }
  return { type: 'updateTableCellStyle', slideId, elementId, range, ranges, textStyle: fields } as EditorAction
}

function paragraphAction(
  { slideId, elementId, cell }: TextPlace,
  paragraphIndex: number,
  fields: object,
): EditorAction {
  if (!cell) {
    const ranges = [{ paragraphIndex }]
    return { type: 'updateParagraphStyle', slideId, elementIds: [elementId], ranges, ...fields } as EditorAction
  }
  const { row, column } = cell
  const range = { startRow: row, endRow: row, startColumn: column, endColumn: column }
  const ranges = [{ paragraphIndex, startOffset: 0, endOffset: 0 }]
  return { type: 'updateTableCellStyle', slideId, elementId, range, ranges, paragraphStyle: fields } as EditorAction
}

export function useTextEditing(
  deck: DeckBinding,
  selection: DeckSelection,
  typed: DeckTexts,
  onTyped: () => void,
): TextEditing {
  const place = shallowRef<TextPlace>()
  const range = shallowRef<TextRange>()
  const nextStyle = shallowRef<PptxRunStyle>({})
  let stage: TextStage | undefined
  /** The copy of the element that is typed into, and its paragraphs' container. */
  let copy: HTMLElement | undefined
  let host: HTMLElement | undefined
  let linesBreak = true
  /** Elements that are drawn over the copy instead of on the slide, with the opacity that they have there. */
  const covering = new Map<HTMLElement, string>()
  let isComposing = false
  let isWriting = false
  let pause: ReturnType<typeof setTimeout> | undefined
  const beginsStep = stepsAfter(STEP_PAUSE)
  /** How many steps the person had made when the text was drawn last. */
  let steps = typed.ownSteps()
  /** Behind the letter that was typed last, until that is written: the caret may have gone on. */
  let typedTo: TextPoint | undefined
  /** The caret has gone on by a press. What was typed waits for a second one, which would meet other letters once all fits anew. */
  let isPressed = false
  /** The next letter replaces others. */
  let isTypedOver = false
  /** Where the caret goes once the text is drawn anew. */
  let wanted: TextRange | undefined
  /** Whole texts in which selected letters were replaced or deleted last: undone, they are selected again. */
  let overwritten: readonly { readonly text: string; readonly range: TextRange }[] = []
  let listening = new AbortController()
  /** What the deck and the host have of the text. */
  let live: LiveText<TextPlace> | undefined
  let unfollow = () => {}

  const element = () => {
    const { value: at } = place
    const slide = at && deck.document.value?.slides.find(({ id }) => id === at.slideId)
    return slide?.elements.find(({ id }) => id === at!.elementId)
  }
  const paragraphs = () => place.value && paragraphsAt(element(), place.value.cell)

  function hostIn(node: HTMLElement): HTMLElement | undefined {
    const cell = place.value?.cell
    const scope = cell ? node.querySelector(`td[data-row="${cell.row}"][data-column="${cell.column}"]`) : node
    return scope?.querySelector<HTMLElement>(TEXT_HOST) ?? undefined
  }

  /** A copy of what is drawn, ready to be typed into. */
  function copyOf(node: HTMLElement): readonly [HTMLElement, HTMLElement] | undefined {
    const made = node.cloneNode(true) as HTMLElement
    made.classList.remove('qrn-kit-pptx-has-prompt')
    made.style.visibility = ''
    const found = hostIn(made)
    if (!found) return undefined
    markWholePieces(found, paragraphs() ?? [])
    return [made, found]
  }

  function write(given: readonly string[], caret?: TextRange, pasted: readonly EditorAction[] = []): boolean {
    const { value: at } = place
    if (!at || !live || !element()) return false
    const mine = wholeText(given)
    const now = typed.current(at)
    if (now === undefined) return false
    // Others may have changed the text since it was drawn.
    const text = typed.merge({ place: at, from: live.base, to: mine }, now)
    const shown = live.text()
    if (text === now) {
      live.base = shown
      return true
    }
    const texts = text === mine ? given : textsOfWhole(text)
    const more = directionActions(at, paragraphs() ?? [], textsOfWhole(now), texts)
    const typedAt = caret?.to ?? typedTo ?? ((host && selectedRange(host)) ?? range.value)?.to
    const styled = Object.keys(nextStyle.value).length ? changedStretch(textsOfWhole(now), texts) : undefined
    if (styled && !isCollapsed(styled)) {
      const { paragraph: paragraphIndex, offset } = styled.from
      // A letter before its like is the one that the caret stands behind.
      const isSame = text === mine && typedAt?.paragraph === paragraphIndex
      const endOffset = isSame ? Math.min(styled.to.offset, typedAt.offset) : styled.to.offset
      const startOffset = Math.max(0, endOffset - (styled.to.offset - offset))
      more.push(styleAction(at, [{ paragraphIndex, startOffset, endOffset }], nextStyle.value))
    }
    more.push(...pasted)
    // What is typed over a link's end stays in the link, letter by letter.
    if (!isLinked(nextStyle.value)) nextStyle.value = {}
    isWriting = true
    try {
      const isDone = typed.write(at, text, {
        more,
        isAhead: mine !== shown,
        ...(typedAt && { caret: placeAfter(offsetOfPoint(given, typedAt), changesBetween(mine, text)) }),
      })
      if (isDone) {
        wanted = caret && movedRange(caret, given, mine, text)
        typedTo = undefined
      }
      // Where nobody else is at work, text that is refused can't come in later either.
      if (isDone || !typed.isShared) live.base = shown
      steps = typed.ownSteps()
      return isDone
    } finally {
      isWriting = false
    }
  }

  const movedRange = (
    { from, to }: TextRange,
    texts: readonly string[],
    before: string,
    after: string,
    isOwn = false,
  ): TextRange => {
    const move = (point: TextPoint) =>
      pointAtOffset(textsOfWhole(after), caretAfter(offsetOfPoint(texts, point), before, after, isOwn))
    return before !== after ? { from: move(from), to: move(to) } : { from, to }
  }

  /** Letters that an input method still puts together wait until they are ready, unless it is now or never. */
  function flush(isLast = false) {
    if (!host || isWriting || typed.isWriting || (isComposing && !isLast)) return
    const isDone = (live!.text() === live!.base || typed.isFree(live!.place)) && write(readParagraphs(host))
    if (!isDone && typed.isShared) typed.offerLater()
  }

  function rest() {
    flush()
    typed.rest()
  }

  /** Shows what others have changed, as far as that touches nothing else of a text that is being typed. */
  function showChanges(now: string) {
    typedTo = undefined
    const mine = wholeText(readParagraphs(host!))
    if (isWrittenAnew(live!.base, mine, now) && mine !== now) {
      // Both texts stay whole, and apart.
      const end = pointAtOffset(readParagraphs(host!), mine.length)
      const added = mergeTexts(live!.base, mine, now).slice(mine.length)
      if (replaceInPage(host!, { from: end, to: end }, added)) live!.base = now
      return
    }
    const goesOn = !typed.begins({ place: live!.place, from: live!.base, to: mine })
    for (const change of changesBetween(live!.base, now).toReversed()) {
      const texts = readParagraphs(host!)
      const own = changesBetween(live!.base, wholeText(texts))
      const { start, end, text } = changeAfter(change, own)
      // Nobody else's words come between the letters of one.
      const isBeside = (one: TextChange) => [one.start, one.end, change.end].every((at) => at === change.start)
      const behind = (goesOn && own.find(isBeside)?.text.length) || 0
      const stretch = { from: pointAtOffset(texts, start + behind), to: pointAtOffset(texts, end + behind) }
      if (replaceInPage(host!, stretch, text)) live!.base = withChange(live!.base, change)
    }
  }

  function noteOverwritten(selected: TextRange) {
    if (isCollapsed(selected)) return
    overwritten = [
      { text: wholeText(readParagraphs(host!)), range: selected },
      ...overwritten.slice(0, MOST_OVERWRITTEN),
    ]
  }

  /** Whatever changes paragraphs goes through the deck at once, so that bullets and numbers are right. */
  function replace(stretch: TextRange, given: string | MarkedText, goesOn = false) {
    if (!host) return
    const marked = typeof given === 'string' ? { text: given, marks: [] } : given
    // Together with this, what was typed elsewhere in the text might be taken for more than that.
    flush()
    noteOverwritten(stretch)
    const { paragraphs: texts, end } = replaceStretch(readParagraphs(host), stretch, marked.text)
    const styles = markedRanges(marked, stretch.from).flatMap(({ ranges, fields }) =>
      ranges.length ? [styleAction(place.value!, ranges, fields)] : [],
    )
    const caret = { from: end, to: end }
    clearTimeout(pause)
    typed.rest()
    // Levels first: letters keep a size of their own only where their level has another.
    const isDone = write(texts, caret, [...listActions(marked, stretch), ...styles])
    if (!goesOn) typed.rest()
    if (isDone) range.value = caret
  }

  /** In a list, tabs before the lines of plain text tell their levels. */
  function withLevels(given: string, { paragraph }: TextPoint): string | MarkedText {
    const { autoNumber, bullet, bulletChar, level: own = 0 } = paragraphs()?.[paragraph] ?? {}
    if (!(bullet || bulletChar || autoNumber)) return given
    const typed = withoutTypedMarks(given)
    if (!/\n\t/.test(typed)) return typed
    const lines = typed.split('\n').map((line) => /^(\t*)(.*)/s.exec(line)!)
    const listItems = lines.map(([, tabs], paragraphIndex) => ({
      paragraphIndex,
      level: Math.min(8, own + tabs!.length),
      isNumbered: Boolean(autoNumber),
    }))
    return { text: lines.map(([, , words]) => words).join('\n'), marks: [], listItems }
  }

  /** Items come on their levels; one that is put into a line joins that. */
  function listActions({ text, listItems = [], paragraphFormats = [] }: MarkedText, { from, to }: TextRange) {
    const { value: at } = place
    const before = paragraphs() ?? []
    const target = before[from.paragraph]
    if (!at || !target) return []
    const isJoined =
      from.offset > 0 || (!text.includes('\n') && to.offset < paragraphText(before[to.paragraph]!).length)
    const isList = target.bullet || target.bulletChar || target.autoNumber
    const fieldsOf = ({ level, isNumbered, start, scheme = 'arabicPeriod' }: ListItem) => {
      const isSame = isList && isNumbered === Boolean(target.autoNumber)
      const mark = isNumbered
        ? { autoNumber: scheme, ...(start !== undefined && { autoNumberStart: start }) }
        : { bullet: true, bulletChar: '•' }
      return { level, ...(!isSame && mark), ...(!isList && { marginLeft: 24 * (level + 1), indent: -24 }) }
    }
    const formats = paragraphFormats.length
      ? paragraphFormats.map((fields, paragraphIndex) => ({ paragraphIndex, fields }))
      : listItems.map((item) => ({ paragraphIndex: item.paragraphIndex, fields: fieldsOf(item) }))
    return formats
      .filter(({ paragraphIndex }) => paragraphIndex > 0 || !isJoined)
      .map(({ paragraphIndex, fields }) => paragraphAction(at, from.paragraph + paragraphIndex, fields))
  }

  /** What lies over the text on the slide lies over its copy, too, and so does what lies over that. */
  function cover(node: HTMLElement) {
    uncover()
    const boxes = [node.getBoundingClientRect()]
    for (let next = node.nextElementSibling; next; next = next.nextElementSibling) {
      const box = next.getBoundingClientRect()
      const isOver = boxes.some(
        ({ left, right, top, bottom }) => box.left < right && box.right > left && box.top < bottom && box.bottom > top,
      )
      if (!isOver || !(next instanceof HTMLElement)) continue
      covering.set(next, next.style.opacity)
      boxes.push(box)
    }
    for (const one of covering.keys()) {
      const over = one.cloneNode(true) as HTMLElement
      over.inert = true
      stage!.layer.append(over)
      // Not by visibility: copies use arrowheads and gradients of what they are copied from.
      one.style.opacity = '0'
    }
  }
  function uncover() {
    for (const [one, opacity] of covering) one.style.opacity = opacity
    covering.clear()
    for (const over of Array.from(stage?.layer.children ?? [])) if (over !== copy) over.remove()
  }

  /**
   * A box as high as one line is drawn without breaks, for fonts that are a hair wider here. What fits into the box is typed
   * with them: it would run out of the box until it is in the deck.
   */
  function letLinesBreak(isNew: boolean) {
    const target = element()
    if (isNew) linesBreak = true
    if (host?.style.whiteSpace !== 'pre' || (target?.type === 'text' && target.wrap === 'none')) return
    const { offsetHeight } = host
    const { whiteSpace, inlineSize } = host.style
    Object.assign(host.style, { whiteSpace: '', inlineSize: '' })
    if (isNew) linesBreak = host.offsetHeight <= offsetHeight
    if (!linesBreak) Object.assign(host.style, { whiteSpace, inlineSize })
  }

  function draw(isNew: boolean) {
    const node = place.value && stage?.elementNode(place.value.elementId)
    const made = node && copyOf(node)
    if (!made) return false
    node.style.visibility = 'hidden'
    stage!.layer.style.opacity = ''
    const [nextCopy, nextHost] = made
    if (isNew || !copy || !host) {
      copy = nextCopy
      host = nextHost
      overwritten = []
      host.contentEditable = 'true'
      host.dataset.editorEditing = 'true'
      host.spellcheck = false
      host.setAttribute('role', 'textbox')
      host.setAttribute('aria-multiline', 'true')
      host.setAttribute('aria-label', stage!.nameOf(place.value!))
      stage!.layer.replaceChildren(copy)
      letLinesBreak(true)
      listen(host)
      const text = () => wholeText(readParagraphs(nextHost))
      live = {
        get place() {
          return place.value!
        },
        base: text(),
        text,
        flush,
        hasCaret: true,
      }
      unfollow = typed.follow(live)
      cover(node)
      return true
    }
    const now = typed.current(live!.place) ?? ''
    // Undone or redone: the caret goes behind what comes back at its place.
    const isOwn = typed.ownSteps() !== steps
    const isMoved = wanted !== undefined
    steps = typed.ownSteps()
    if (isComposing || live!.text() !== live!.base) {
      // What was typed since isn't in the deck yet.
      // What others have changed comes when that is written, if it can't come now.
      if (!isComposing) showChanges(now)
    } else if (host.innerHTML !== nextHost.innerHTML) {
      // Taken before the nodes go: the page's selection goes with them.
      const selected = selectedRange(host) ?? range.value
      const texts = readParagraphs(host)
      const isStep = isOwn && live!.base !== now
      const again = isStep ? overwritten.find(({ text }) => text === now)?.range : undefined
      const moved = selected && movedRange(selected, texts, live!.base, now, isOwn)
      // Done again, what took their place has the caret behind it.
      const isRedone = isStep && overwritten.some(({ text }) => text === live!.base)
      const caret = wanted ?? again ?? (moved && isRedone ? { from: moved.to, to: moved.to } : moved)
      // A look chosen for the next letters stays with a caret that others have moved.
      if (range.value && !isOwn && live!.base !== now) range.value = movedRange(range.value, texts, live!.base, now)
      const hadFocus = document.activeElement === host
      host.replaceChildren(...nextHost.childNodes)
      if (caret && (hadFocus || wanted)) selectInPage(host, caret)
      live!.base = live!.text()
    } else if (wanted) selectInPage(host, wanted)
    typed.noteShown(live!)
    wanted = undefined
    renewAround(copy, nextCopy, host, nextHost)
    letLinesBreak(false)
    cover(node)
    if (isMoved && document.activeElement === host) showCaret(host)
    return true
  }

  /** Whether what was just typed begins a line. */
  function isFirstOfLine(length = 1): boolean {
    const now = host && selectedRange(host)
    const before = paragraphs()?.[now?.from.paragraph ?? 0]
    if (!now || !before || length === 0) return false
    const text = paragraphText(before)
    return (now.from.offset === length && text === '') || text[now.from.offset - length - 1] === '\n'
  }

  /** Browsers put what is typed at the end of a link behind it, where it looks like nothing in the text. */
  function isBehindLink(): boolean {
    const node = document.getSelection()?.anchorNode
    return node instanceof Text && node.parentElement?.localName === 'p'
  }

  /** What stands behind a tab stays at its stop while words before it grow or shrink, and columns in their box. */
  function settle() {
    const node = document.getSelection()?.anchorNode
    const paragraph = (node instanceof Element ? node : node?.parentElement)?.closest('p')
    if (paragraph && host?.contains(paragraph)) placeTabs(paragraph)
    if (host) growColumns(host)
  }

  /** Letters typed where a link lost its last ones would otherwise count as their replacement, and so join the link. */
  function hasShortenedLink({ inputType }: InputEvent): boolean {
    const at = host && selectedRange(host)
    const runs = at && paragraphs()?.[at.from.paragraph]?.runs
    return inputType.startsWith('delete') && !!runs?.some(isLinked)
  }

  function listen(target: HTMLElement) {
    listening.abort()
    listening = new AbortController()
    const { signal } = listening
    const on = <Name extends keyof HTMLElementEventMap>(name: Name, run: (event: HTMLElementEventMap[Name]) => void) =>
      target.addEventListener(name, run, { signal })
    on('beforeinput', beforeInput)
    on('pointerdown', keepDragStart)
    on('input', (event) => {
      onTyped()
      typedTo = selectedRange(target)?.to
      settle()
      if (isComposing) return
      clearTimeout(pause)
      // A style that was chosen for the next letters shows with the first of them, and so does the look of a new line.
      // Once more letters have come, those that the new word shares with the old one would seem to have stayed.
      const isFirst = Object.keys(nextStyle.value).length > 0 || isTypedOver || isFirstOfLine()
      if (isFirst || isBehindLink() || hasShortenedLink(event as InputEvent)) flush()
      pause = setTimeout(flush, STEP_PAUSE)
    })
    // Browsers would go before the first bullet.
    on('keydown', (event) => {
      if (isPressed) {
        isPressed = false
        writeElsewhere()
      }
      if (!isComposing) leaveBullet(target, event.key)
      if (event.key === 'End' && !isComposing && !event.ctrlKey && !event.metaKey && !event.altKey) {
        event.preventDefault()
        document.getSelection()?.modify(event.shiftKey ? 'extend' : 'move', 'forward', 'lineboundary')
        stayOnLine(target)
        showCaret(target)
        return noteSelection()
      }
      if (event.key !== 'Home' || !(event.ctrlKey || event.metaKey) || event.altKey) return
      const start = { paragraph: 0, offset: 0 }
      const { anchorNode, anchorOffset } = document.getSelection() ?? {}
      const anchor = event.shiftKey && anchorNode ? textPointAt(target, anchorNode, anchorOffset!) : undefined
      event.preventDefault()
      selectInPage(target, { from: anchor ?? start, to: start })
      showCaret(target)
      noteSelection()
    })
    on('click', ({ clientY, detail }) => {
      if (detail === 2 || (detail === 1 && document.getSelection()?.isCollapsed)) {
        stayOnLine(target, clientY, detail === 2)
      }
    })
    on('compositionstart', () => {
      leaveNextParagraph()
      const now = selectedRange(target)
      const isOverParagraphs = now && now.from.paragraph !== now.to.paragraph
      if (isOverParagraphs) rest()
      if (now) noteOverwritten(now)
      // Browsers may leave the first letter behind in the last paragraph.
      if (isOverParagraphs) takeOutInPage(target, now)
      isComposing = true
    })
    on('compositionend', ({ data }) => {
      isComposing = false
      clearTimeout(pause)
      if (isFirstOfLine(data.length)) flush()
      pause = setTimeout(flush, STEP_PAUSE)
    })
    // A dialog that gives the keyboard back would leave the caret before the text.
    on('focus', () => range.value && selectInPage(target, range.value))
    on('blur', () => flush())
    on('dragstart', (event) => event.preventDefault())
    on('mousedown', (event) => {
      isPressed = true
      selectAnew(event)
      selectFromBullet(target, event)
      selectBesideLines(target, event)
    })
    followSelection(noteSelection, signal)
  }

  function noteSelection() {
    if (host && !isComposing) passBullet(host)
    const now = host && document.activeElement === host ? selectedRange(host) : undefined
    if (!now || JSON.stringify(now) === JSON.stringify(range.value)) return
    if (!isWriting && Object.keys(nextStyle.value).length) {
      const last = range.value?.from
      const isElsewhere = last?.paragraph !== now.to.paragraph || Math.abs(last.offset - now.to.offset) > 1
      // Selected letters show and change their own look. An input method selects what it writes.
      if (isCollapsed(now) ? isElsewhere : !isComposing) nextStyle.value = {}
    }
    range.value = now
    writeElsewhere()
  }

  /** What is typed at the next place would be taken for a part of what was typed here, look like that and leave with it. */
  function writeElsewhere() {
    if (!typedTo || JSON.stringify(range.value?.to) === JSON.stringify(typedTo)) return
    clearTimeout(pause)
    if (isPressed) pause = setTimeout(flush, STEP_PAUSE)
    else rest()
  }

  /** What is typed over whole paragraphs doesn't become the beginning of the next one. */
  function leaveNextParagraph() {
    const now = host && selectedRange(host)
    if (now && now.from.paragraph !== now.to.paragraph) selectInPage(host!, withoutNext(readParagraphs(host!), now))
  }

  /** What stays within a paragraph is the browser's; the rest is done in the deck. */
  function beforeInput(event: InputEvent) {
    if (beginsStep(event)) rest()
    if (event.inputType === 'insertText') leaveNextParagraph()
    const now = host && selectedRange(host)
    if (!now || !host) return
    const { inputType } = event
    isTypedOver = inputType === 'insertText' && !isCollapsed(now)
    if (/^(?:format|history)/.test(inputType)) return event.preventDefault()
    // What an input method changes of its own word was never there.
    if (!isComposing) noteOverwritten(now)
    if (inputType === 'insertParagraph' && isLinked(nextStyle.value)) nextStyle.value = {}
    else if (/^insert(?:Text|CompositionText)$/.test(inputType) && !isCollapsed(now)) {
      nextStyle.value = { ...linkTypedOver(now), ...nextStyle.value }
    }
    if (event.isComposing || isComposing) return
    const act = (stretch: TextRange, text: string, goesOn = false) => {
      event.preventDefault()
      onTyped()
      replace(stretch, text, goesOn)
    }
    if (inputType === 'insertParagraph') {
      const chosen = nextStyle.value
      act(now, '\n')
      // It waits for the new line's first letter.
      nextStyle.value = chosen
      return
    }
    if (inputType === 'insertLineBreak') return act(now, '\v')
    if (inputType === 'insertFromPaste' || inputType === 'insertFromDrop') return event.preventDefault()
    const isOverParagraphs = now.from.paragraph !== now.to.paragraph
    if (inputType.startsWith('insert')) {
      if (isOverParagraphs) act(now, event.data ?? '', true)
      return
    }
    if (!inputType.startsWith('delete')) return
    if (isOverParagraphs) return act(now, '')
    if (!isCollapsed(now)) return
    const texts = readParagraphs(host)
    const { paragraph, offset } = now.from
    if (inputType.endsWith('Backward') && offset === 0) {
      if (dropBullet(paragraph)) return event.preventDefault()
      if (paragraph === 0) return event.preventDefault()
      return act({ from: endOf(texts, paragraph - 1), to: now.from }, '')
    }
    if (inputType.endsWith('Forward') && offset === texts[paragraph]!.length) {
      if (paragraph === texts.length - 1) return event.preventDefault()
      act({ from: now.from, to: { paragraph: paragraph + 1, offset: 0 } }, '')
    }
  }

  /** The link whose end is selected, with its look, if what replaces the selection joins it. */
  function linkTypedOver({ from, to }: TextRange): PptxRunStyle | undefined {
    const texts = paragraphs() ?? []
    const [first] = runsBetween(texts[from.paragraph]?.runs ?? [], from.offset, from.offset + 1)
    if (!first || !isLinked(first)) return undefined
    const [next] = runsBetween(texts[to.paragraph]?.runs ?? [], to.offset, to.offset + 1)
    if (next?.hyperlink === first.hyperlink && next?.hyperlinkAction === first.hyperlinkAction) return undefined
    const { hyperlink, hyperlinkAction, hyperlinkTooltip, underline, underlineStyle } = first
    const color = first.themeRefs?.color ?? first.color
    const fields = { hyperlink, hyperlinkAction, hyperlinkTooltip, underline, underlineStyle, color }
    return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
  }

  const endOf = (texts: readonly string[], paragraph: number): TextPoint => ({
    paragraph,
    offset: texts[paragraph]!.length,
  })

  /** At the beginning of a list's line, the first press takes the bullet. */
  function dropBullet(paragraph: number): boolean {
    const { value: at } = place
    if (!at) return false
    flush()
    const found = paragraphs()?.[paragraph]
    if (!found || !(found.bullet || found.bulletChar || found.autoNumber)) return false
    return deck.run([paragraphAction(at, paragraph, { bullet: false })]) !== undefined
  }

  function setCaret(caret: CaretPlace) {
    if (!host) return
    host.focus({ preventScroll: true })
    const texts = readParagraphs(host)
    const end = endOf(texts, texts.length - 1)
    if (typeof caret === 'object' && 'clientX' in caret) {
      const { x, y } = placeOnLine(host, caret)
      const [node, offset] = uncoveredPlace(host, x, y) ?? []
      const inside = node && host.contains(node)
      if (inside) {
        document.getSelection()?.collapse(node, offset)
        stayOnLine(host, y)
      } else selectInPage(host, { from: end, to: end })
    } else if (caret === 'all') selectInPage(host, { from: { paragraph: 0, offset: 0 }, to: end })
    else selectInPage(host, caret === 'end' ? { from: end, to: end } : caret)
    range.value = selectedRange(host)
  }

  function close() {
    clearTimeout(pause)
    listening.abort()
    const node = place.value && stage?.elementNode(place.value.elementId)
    if (node) node.style.visibility = ''
    uncover()
    if (stage) stage.layer.style.opacity = ''
    stage?.layer.replaceChildren()
    unfollow()
    unfollow = () => {}
    copy = host = live = typedTo = undefined
    isComposing = false
    nextStyle.value = {}
    range.value = undefined
    place.value = undefined
  }

  const editing: TextEditing = {
    place,
    range,
    nextStyle,
    attach(next) {
      if (!next) editing.end()
      stage = next
    },
    begin(next, caret) {
      if (!deck.isEditable.value || !stage) return false
      editing.end()
      place.value = next
      if (!paragraphs() || !draw(true)) {
        close()
        return false
      }
      setCaret(caret)
      return true
    },
    flush() {
      // The page tells of a new selection only after the key that follows it.
      if (!isWriting) noteSelection()
      flush()
    },
    end() {
      if (!place.value) return
      flush(true)
      close()
    },
    relocate(placeNow) {
      if (!place.value) return
      const next = placeNow(place.value)
      if (next) {
        place.value = next
        return
      }
      close()
    },
    follow() {
      if (!place.value) return
      const isGone = !paragraphs() || selection.slide.value?.id !== place.value.slideId
      if (isGone || !draw(false)) close()
    },
    showElement() {
      const node = place.value && stage?.elementNode(place.value.elementId)
      if (!node) return
      uncover()
      node.style.visibility = ''
      // What isn't visible would lose the caret.
      stage!.layer.style.opacity = '0'
    },
    insert(text) {
      const chosen = host && (selectedRange(host) ?? range.value)
      if (!host || !chosen) return
      // What is cut goes with the end of its last paragraph.
      const isWhole = /(?:^|\n)$/.test(typeof text === 'string' ? text : text.text)
      const now = isWhole ? chosen : withoutNext(readParagraphs(host), chosen)
      replace(now, typeof text === 'string' ? withLevels(text, now.from) : text)
    },
    change(actions, caret, step) {
      clearTimeout(pause)
      wanted = caret
      isWriting = true
      try {
        if (deck.run(actions, step) === undefined) return false
        range.value = caret
        return true
      } finally {
        isWriting = false
      }
    },
    selectedText() {
      const { value: now } = range
      if (!host || !now) return ''
      const texts = readParagraphs(host).slice(now.from.paragraph, now.to.paragraph + 1)
      texts[texts.length - 1] = texts.at(-1)!.slice(0, now.to.offset)
      texts[0] = texts[0]!.slice(now.from.offset)
      return texts.join('\n')
    },
    selectedParagraphs() {
      const { value: now } = range
      if (!now || isCollapsed(now)) return []
      const { from, to } = now
      return (paragraphs() ?? []).slice(from.paragraph, to.paragraph + 1).map((one, index, { length }) => {
        const end = index === length - 1 ? to.offset : Infinity
        return { ...one, runs: runsBetween(one.runs, index === 0 ? from.offset : 0, end) }
      })
    },
    paragraphs: () => paragraphs() ?? [],
    extendTo({ clientX, clientY }) {
      if (!host) return
      const { top, bottom } = host.getBoundingClientRect()
      const { x, y } = placeOnLine(host, { clientX, clientY: Math.max(top + 1, Math.min(clientY, bottom - 1)) })
      const [node, offset = 0] = uncoveredPlace(host, x, y) ?? []
      if (!node || !host.contains(node)) return
      document.getSelection()?.extend(node, offset)
      noteSelection()
    },
    isInEndLine(end) {
      const now = host && selectedRange(host)
      if (!host || !now) return false
      const texts = readParagraphs(host)
      const last = end > 0 ? endOf(texts, texts.length - 1) : { paragraph: 0, offset: 0 }
      const from = end > 0 ? now.to : now.from
      if (isCollapsed({ from, to: last })) return true
      const [caret, other] = [from, last].map((at) => rangeInPage(host!, { from: at, to: at }).getBoundingClientRect())
      // Lines without letters have no box.
      const height = Math.min(caret!.height, other!.height)
      return height > 0 && Math.abs(caret!.bottom - other!.bottom) < height / 2
    },
    selectWord(pressed) {
      const near = host && pressed && placeOnLine(host, pressed)
      if (near?.isMoved) setCaret(pressed!)
      noteSelection()
      const { value: now } = range
      if (!host || !now) return
      const { paragraph, offset } = now.from
      const line = readParagraphs(host)[paragraph]!
      const before = { from: { paragraph, offset: offset - 1 }, to: now.from }
      const isBefore = near !== undefined && offset > 0 && isOnLetters(rangeInPage(host, before), near)
      // Beside a short line browsers select its end: what is typed then would join it with the next one.
      const isLineEnd = offset === line.length && now.to.paragraph === paragraph + 1 && now.to.offset === 0
      if (isLineEnd && !isBefore) {
        selectInPage(host, { from: now.from, to: now.from })
        return noteSelection()
      }
      // Between two words browsers select the blank: the word before it is meant.
      const isBlank = now.to.paragraph === paragraph && !line.slice(offset, now.to.offset).trim()
      const choose = (from: number, to: number) => {
        selectInPage(host!, { from: { paragraph, offset: from }, to: { paragraph, offset: to } })
        noteSelection()
      }
      if (!isBlank && !isBefore) {
        // Of a Japanese loanword they select a piece.
        const word = wholeWordAt(line, offset)
        if (word && (word.start < offset || word.end > now.to.offset)) choose(word.start, word.end)
        return
      }
      const pressedSign = isBefore ? splitGraphemes(line.slice(0, offset)).at(-1)! : ''
      if (/^[^\p{L}\p{M}\p{N}_'’\s-]/u.test(pressedSign)) return choose(offset - pressedSign.length, offset)
      const letter = isBefore ? offset - 1 : offset
      // Behind a dash or another sign stands the word that comes next.
      const { start, end } = wholeWordAt(line, letter) ??
        wholeWordAt(line, letter - 1) ??
        wholeWordAt(line, letter + 1) ?? { start: offset, end: offset }
      choose(start, end)
    },
    leaveSelection() {
      const { value: now } = range
      if (now) range.value = { from: now.to, to: now.to }
      editing.focus()
    },
    styleNext(fields) {
      nextStyle.value = { ...nextStyle.value, ...fields }
    },
    focus() {
      if (!host) {
        stage?.focus()
        return
      }
      const { value: now } = range
      host.focus({ preventScroll: true })
      if (now) selectInPage(host, now)
    },
  }
  // Something else was chosen, such as a picture that was put beside the text.
  watch(selection.elementIds, (ids) => place.value && !ids.includes(place.value.elementId) && editing.end())
  onScopeDispose(close)
  return editing
}

function runsBetween(runs: readonly PptxRun[], start: number, end: number): PptxRun[] {
  let at = 0
  return runs.flatMap((run) => {
    const from = at
    at += run.text.length
    const text = run.text.slice(Math.max(0, start - from), Math.max(0, end - from))
    return text ? [{ ...run, text }] : []
  })
}

/** Takes over how the element looks around the text that is being typed, whose nodes stay. */
function renewAround(live: HTMLElement, fresh: HTMLElement, host: HTMLElement, freshHost: HTMLElement): void {
  live.style.cssText = fresh.style.cssText
  if (live === host) return
  // Cells know their places, and how many they cover.
  Object.assign(live.dataset, fresh.dataset)
  if (live instanceof HTMLTableCellElement && fresh instanceof HTMLTableCellElement) {
    live.colSpan = fresh.colSpan
    live.rowSpan = fresh.rowSpan
  }
  const [kept, freshKept] = [live, fresh].map((node, index) =>
    Array.from(node.children).find((child) => child.contains(index === 0 ? host : freshHost)),
  ) as HTMLElement[]
  if (!kept || !freshKept) return
  const before: Node[] = []
  const after: Node[] = []
  for (const node of Array.from(fresh.childNodes)) {
    if (node !== freshKept) (after.length || freshKept.compareDocumentPosition(node) & 4 ? after : before).push(node)
  }
  for (const node of Array.from(live.childNodes)) if (node !== kept) node.remove()
  kept.before(...before)
  kept.after(...after)
  renewAround(kept, freshKept, host, freshHost)
}
