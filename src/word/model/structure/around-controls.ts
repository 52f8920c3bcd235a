import type { ContentControl } from '../records/annotation'
import type { ParagraphBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { childrenOf, type InlineNode } from '../records/inline'
import { inlineLength, inlineNodeLength, paragraphText } from '../text/text'

/** A content control in the text of a paragraph, with the place of its content. */
export interface HeldControl {
  readonly control: ContentControl
  readonly start: number
  readonly end: number
}

/** The controls within a paragraph's text that hold no others, or the one round all of it, from its beginning to its end. */
export function controlsWithin(
  { contentControls }: Pick<WordDocument, 'contentControls'>,
  { id, children }: ParagraphBlock,
): HeldControl[] {
  if (contentControls.length === 0) return []
  const known = new Map(contentControls.map((control) => [control.inlineNodeId, control]))
  const walk = (nodes: readonly InlineNode[], from: number): HeldControl[] => {
    let start = from
    return nodes.flatMap((node) => {
      const at = start
      start += inlineNodeLength(node)
      const inner = start > at ? walk(childrenOf(node) ?? [], at) : []
      const control = node.type === 'inlineGroup' ? known.get(node.id) : undefined
      return inner.length > 0 || !control ? inner : [{ control, start: at, end: start }]
    })
  }
  const within = walk(children, 0)
  if (within.length > 0) return within
  const around = contentControls.findLast(
    ({ inlineNodeId, blockIds, rowIds }) => !inlineNodeId && !rowIds && blockIds?.length === 1 && blockIds[0] === id,
  )
  // Beside a box there may be words in its paragraph.
  const length = inlineLength(children)
  return around ? [{ control: around, start: 0, end: around.checkBox ? Math.min(1, length) : length }] : []
}

/** What a control holds, or words beside controls, and what stands there in a new text. */
export interface ChangedStretch {
  /** Nothing for words beside controls. */
  readonly control?: ContentControl
  readonly start: number
  readonly old: string
  readonly next: string
}

const escaped = (text: string) => text.replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`)

const anyOf = (texts: readonly string[]) => `(${texts.map(escaped).join('|')})`

/** What a check box may show, ticked or not. */
const signsOf = ({ checkBox }: ContentControl) =>
  checkBox && ['☐', '☒', '☑', checkBox.checkedSymbol?.char ?? '☒', checkBox.uncheckedSymbol?.char ?? '☐']

/** Whether a check box that shows a text is ticked; nothing where that isn't one of its signs. */
export const tickedBy = (text: string, control: ContentControl): boolean | undefined =>
  signsOf(control)?.includes(text) ? text !== '☐' && text !== control.checkBox?.uncheckedSymbol?.char : undefined

/**
 * What a new text in the place of another means where this holds controls: other values for them, if the words around
 * them stay, or other words around them. Nothing where it would take a control apart. `old` begins at `from`, and `controls` are
 * those that it reaches into.
 */
export function changesAroundControls(
  controls: readonly HeldControl[],
  from: number,
  old: string,
  text: string,
): readonly ChangedStretch[] | undefined {
  const to = from + old.length
  const held = controls.map(({ control, start, end }) => ({
    control,
    start: Math.max(start, from),
    end: Math.min(end, to),
    isWhole: start >= from && end <= to,
  }))
  const slice = (start: number, end = to) => old.slice(start - from, end - from)
  const starts = [from, ...held.map(({ end }) => end)]
  const words = starts.map((start, index) => ({ start, old: slice(start, held[index]?.start) }))
  const values = held.map(({ start, end }) => slice(start, end))
  const signs = held.map(({ control }) => signsOf(control))
  const between = (pieces: readonly string[], valueAt: (index: number) => string) =>
    new RegExp(
      `^${pieces.flatMap((piece, index) => [piece, ...(held[index] ? [valueAt(index)] : [])]).join('')}$`,
    ).exec(text)

  const isParted = words.slice(1, -1).every((piece) => piece.old !== '')
  const same = words.map((piece) => escaped(piece.old))
  const filled = isParted
    ? between(same, (index) => (signs[index] ? anyOf(signs[index]) : '([^]*)'))?.slice(1)
    : undefined
  const known = (index: number) => {
    const { control, isWhole } = held[index]!
    return [values[index]!, ...(isWhole ? (control.choices ?? []).map((choice) => choice.text) : [])]
  }
  const others = between(
    words.map(() => '([^]*?)'),
    (index) => anyOf(signs[index] ?? known(index).filter(Boolean)),
  )?.slice(1)
  if (!filled && !others) return undefined
  return words
    .flatMap((piece, index): ChangedStretch[] => {
      const { control, start } = held[index] ?? {}
      const value = filled ? filled[index] : others![index * 2 + 1]
      return [
        { ...piece, next: filled ? piece.old : others![index * 2]! },
        ...(control ? [{ control, start: start!, old: values[index]!, next: value! }] : []),
      ]
    })
    .filter(({ old: before, next }) => next !== before)
}

/**
 * The list that another text in a paragraph would give a choice that it doesn't offer. One that still asks may ask
 * otherwise.
 */
export function listRefusing(
  document: Pick<WordDocument, 'contentControls'>,
  paragraph: ParagraphBlock,
  { from, to, text }: { readonly from: number; readonly to: number; readonly text: string },
): ContentControl | undefined {
  const isList = ({ type, importedShowingPlaceholder: isAsking }: ContentControl) =>
    type === 'dropDownList' && !isAsking
  if (!document.contentControls.some(isList)) return undefined
  const held = controlsWithin(document, paragraph).filter(({ start, end }) => start < to && end > from)
  if (!held.some(({ control }) => isList(control))) return undefined
  const before = paragraphText(paragraph)
  return changesAroundControls(held, from, before.slice(from, to), text)?.find(({ control, start, old, next }) => {
    const place = control && isList(control) && held.find((one) => one.control === control)
    if (!place) return false
    const value = before.slice(place.start, start) + next + before.slice(start + old.length, place.end)
    return !control.choices?.some((choice) => choice.text === value)
  })?.control
}
