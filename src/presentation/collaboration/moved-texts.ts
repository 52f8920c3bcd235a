import { isEqual } from '@/schema'
import { changeAfter, changesBetween, type TextChange } from '@/text/differences'
import { type EditorAction, type EditorActions, fittingActions, paragraphText, type PptxDocument } from '../model'

/*
 * Several people may type into one text and format its letters at once: what each of them does is carried over what the
 * others have done meanwhile.
 */

const FORMATS: ReadonlySet<string> = new Set([
  'updateTextRangeStyle',
  'updateTextStyle',
  'updateParagraphStyle',
  'updateTableCellStyle',
] satisfies EditorAction['type'][])

type TypingAction = { type: 'rewriteSlideText' | 'updateTableCell'; text: string; caret: number } & EditorAction

/** What people type comes with their caret. */
const isTyping = (action: EditorAction): action is TypingAction =>
  (action.type === 'rewriteSlideText' || action.type === 'updateTableCell') &&
  action.text !== undefined &&
  action.caret !== undefined

const textNamed = (action: TypingAction) => JSON.stringify({ ...action, text: undefined, caret: undefined })

const hasOnly = (record: object, ...fields: readonly string[]) =>
  Object.keys(record).every((field) => fields.includes(field))

/** The size of a text or its box, which follows from the letters. */
const isFit = (action: EditorAction): boolean =>
  action.type === 'updateTextBoxFormat'
    ? hasOnly(action, 'type', 'slideId', 'elementIds', 'autoFit')
    : action.type === 'updateElementGeometry' &&
      action.elements.every((one) => hasOnly(one, 'elementId', 'y', 'height'))

/** Whether a change only types letters, or formats some. */
export function letterChange(actions: readonly EditorAction[]): 'typing' | 'format' | undefined {
  const isOnLetters = actions.every((action) => isTyping(action) || FORMATS.has(action.type) || isFit(action))
  if (!isOnLetters || actions.every(isFit)) return undefined
  return actions.some(isTyping) ? 'typing' : 'format'
}

const hasTyped = (actions: readonly EditorAction[]) =>
  actions.some(isTyping) && actions.every((action) => isTyping(action) || isFit(action))

/**
 * Actions that follow on one another in one edit; nothing for all but typing, and moving the same things. Of a text that was
 * typed in several goes, only the last state counts.
 */
export function joinedActions(
  earlier: readonly EditorAction[],
  later: readonly EditorAction[],
): readonly EditorAction[] | undefined {
  const [last, next] = [earlier.at(-1), later[0]]
  if (last?.type === 'nudgeSelection' && next?.type === 'nudgeSelection' && earlier.length + later.length === 2) {
    const isSame = last.slideId === next.slideId && isEqual(last.elementIds, next.elementIds)
    return isSame ? [{ ...next, dx: last.dx + next.dx, dy: last.dy + next.dy }] : undefined
  }
  if (!hasTyped(earlier) || !hasTyped(later)) return undefined
  const places = new Set(later.filter(isTyping).map(textNamed))
  return [...earlier.filter((action) => !isTyping(action) || !places.has(textNamed(action))), ...later]
}

interface Place {
  readonly slideId: string
  readonly elementId: string
  readonly row?: number
  readonly column?: number
}

/** As typing gives it: a vertical tab breaks a line, a line feed ends a paragraph. */
function textAt(deck: PptxDocument, { slideId, elementId, row, column }: Place): string | undefined {
  const slide = deck.slides.find(({ id }) => id === slideId)
  const element = slide?.elements.find(({ id }) => id === elementId)
  const paragraphs =
    element?.type === 'text'
      ? element.paragraphs
      : element?.type === 'table' && row !== undefined
        ? element.rows[row]?.cells[column!]?.text
        : undefined
  return paragraphs?.map((one) => paragraphText(one).replaceAll('\n', '\v')).join('\n')
}

function placeOf(action: EditorAction): Place | undefined {
  switch (action.type) {
    case 'rewriteSlideText':
    case 'updateTextRangeStyle':
      return action
    case 'updateParagraphStyle':
      return action.ranges && { slideId: action.slideId, elementId: action.elementIds[0]! }
    case 'updateTableCell':
      return { ...action, row: action.rowIndex, column: action.columnIndex }
    case 'updateTableCellStyle':
      return action.ranges && { ...action, row: action.range!.startRow, column: action.range!.startColumn }
    default:
      return undefined
  }
}

type Stretch = EditorActions['updateTextRangeStyle']['ranges'][number]

/** The same letters in the text after the changes, with those that were put between them. */
function movedStretches(
  stretches: readonly Partial<Stretch>[],
  before: string,
  now: string,
  changes: readonly TextChange[],
): readonly Stretch[] {
  const [lines, linesNow] = [before.split('\n'), now.split('\n')]
  return stretches.flatMap(
    ({ paragraphIndex = 0, startOffset = 0, endOffset = lines[paragraphIndex]?.length ?? 0 }) => {
      const begin = lines.slice(0, paragraphIndex).reduce((sum, line) => sum + line.length + 1, 0)
      const own = { start: begin + startOffset, end: begin + endOffset, text: '' }
      const { start, end } = changeAfter(own, changes)
      if (start === end && own.start < own.end) return []
      let lineStart = 0
      return linesNow.flatMap((line, index) => {
        const [from, to] = [Math.max(0, start - lineStart), Math.min(line.length, end - lineStart)]
        lineStart += line.length + 1
        const isWithin = from < to || (start === end && from === to)
        return isWithin ? [{ paragraphIndex: index, startOffset: from, endOffset: to }] : []
      })
    },
  )
}

/**
 * What people have typed and formatted in texts of the deck `before`, as it is to be done in those of the deck `now`.
 * Nothing when the letters are gone. `follow` finds the cells of tables again.
 */
export function movedTexts(
  actions: readonly EditorAction[],
  before: PptxDocument,
  now: PptxDocument,
  follow: (action: EditorAction) => EditorAction | undefined,
): readonly EditorAction[] | undefined {
  if (before === now) return actions
  const following = actions.map(follow)
  if (!following.every((action) => action !== undefined)) return undefined
  const isOvertaken = (action: EditorAction, at: number) =>
    action.type === 'updateTableCell' && textAt(before, placeOf(action)!) !== textAt(now, placeOf(following[at]!)!)
  if (actions.some(isOvertaken)) return undefined
  const same = following.every((action, at) => action === actions[at]) ? actions : following
  if (!letterChange(actions)) return same
  const texts = new Map<string, readonly [before: string, now: string]>()
  const touched = new Map<string, Place>()
  const moved = actions.flatMap((made, at): readonly EditorAction[] => {
    const action = following[at]!
    const [place, placeNow] = [placeOf(made), placeOf(action)]
    if (!place || !placeNow) return [action]
    const { slideId, elementId, row, column } = place
    const key = JSON.stringify([slideId, elementId, row, column])
    const [old, present] = texts.get(key) ?? [textAt(before, place), textAt(now, placeNow)]
    if (old === undefined || present === undefined) return [action]
    if (isTyping(action)) {
      // Letters that were typed without knowing others' are typed again by whoever did.
      texts.set(key, [action.text, action.text])
      return [action]
    }
    const changes = changesBetween(old, present)
    if (changes.length === 0) return [action]
    touched.set(elementId, place)
    const { ranges = [] } = action as { readonly ranges?: readonly Partial<Stretch>[] }
    const next = movedStretches(ranges, old, present, changes)
    const isOfParagraphs = action.type === 'updateParagraphStyle'
    const given = isOfParagraphs ? next.map(({ paragraphIndex }) => ({ paragraphIndex })) : next
    return next.length > 0 ? [{ ...action, ranges: given } as EditorAction] : []
  })
  if (touched.size === 0) return same
  const changed = moved.filter((action) => !isFit(action))
  if (changed.length === 0) return undefined
  // The sizes were those of the other letters.
  const fits = Array.from(touched.values(), ({ slideId, elementId }) => {
    const element = now.slides.find(({ id }) => id === slideId)?.elements.find(({ id }) => id === elementId)
    return element?.type === 'text' ? fittingActions(slideId, element) : []
  })
  return [...changed, ...fits.flat()]
}
