import {
  childrenOf,
  compileFindQuery,
  type ContentControl,
  type DocxCommand,
  type InlineNode,
  inlineNodeLength,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type WordDocument,
} from '@/word/model'
import { invalid } from '../errors'
import { fillControl } from './control-value'

/** A content control in the text of a paragraph, with the place of its content. */
interface HeldControl {
  readonly control: ContentControl
  readonly start: number
  readonly end: number
}

/** The outermost controls within a paragraph's text, from its beginning to its end. */
function controlsWithin({ contentControls }: WordDocument, { children }: ParagraphBlock): HeldControl[] {
  const known = new Map(contentControls.map((control) => [control.inlineNodeId, control]))
  const found: HeldControl[] = []
  const walk = (nodes: readonly InlineNode[], from: number) => {
    let start = from
    for (const node of nodes) {
      const end = start + inlineNodeLength(node)
      const control = node.type === 'inlineGroup' ? known.get(node.id) : undefined
      if (control) found.push({ control, start, end })
      else if (end > start) walk(childrenOf(node) ?? [], start)
      start = end
    }
  }
  if (contentControls.length > 0) walk(children, 0)
  return found
}

const escaped = (text: string) => text.replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`)

const nameOf = ({ title, tag, type }: ContentControl) => JSON.stringify(title || tag || type || 'text')

const takenApart = (type: string, { id: blockId }: ParagraphBlock, held: readonly HeldControl[]) =>
  invalid(
    `${type} would take content controls apart: ${held.map(({ control }) => nameOf(control)).join(', ')}. Fill them with contentControl.data.set, and tick check boxes with checkBox.update; context.get lists their ids when include names contentControls. The words around them can be changed by paragraph.setText with what the controls hold now; no command ran.`,
    { blockId },
  )

/** A stretch of old text, and what stands there in the new one. */
interface ChangedWords {
  readonly start: number
  readonly old: string
  readonly next: string
}

/**
 * What a new text for a paragraph with content controls means: other values for them, where the words around them stay, or
 * other words around them. Nothing for a paragraph without any.
 */
export function changesAroundControls(
  document: WordDocument,
  paragraph: ParagraphBlock,
  text: string,
): { readonly fills: readonly DocxCommand[]; readonly words: readonly ChangedWords[] } | undefined {
  const held = controlsWithin(document, paragraph)
  if (held.length === 0) return undefined
  const old = paragraphText(paragraph)
  const starts = [0, ...held.map(({ end }) => end)]
  const words = starts.map((start, index) => ({ start, old: old.slice(start, held[index]?.start) }))
  const values = held.map(({ start, end }) => old.slice(start, end))
  const signs = held.map(({ control: { checkBox } }) =>
    checkBox ? ['☐', '☒', '☑', checkBox.checkedSymbol?.char ?? '☒', checkBox.uncheckedSymbol?.char ?? '☐'] : undefined,
  )
  const anyOf = (texts: readonly string[]) => `(${texts.map(escaped).join('|')})`
  const match = (parts: readonly string[]) => new RegExp(`^${parts.join('')}$`).exec(text)?.slice(1)

  const isParted = words.slice(1, -1).every((piece) => piece.old !== '')
  const between = (pieces: readonly string[], valueAt: (index: number) => string) =>
    match(pieces.flatMap((piece, index) => [piece, ...(held[index] ? [valueAt(index)] : [])]))
  const same = words.map((piece) => escaped(piece.old))
  const filled = isParted ? between(same, (index) => (signs[index] ? anyOf(signs[index]) : '([^]*)')) : undefined
  const known = (index: number) => [
    values[index]!,
    ...(held[index]!.control.choices ?? []).map((choice) => choice.text),
  ]
  const others = between(
    words.map(() => '([^]*?)'),
    (index) => anyOf(signs[index] ?? known(index).filter(Boolean)),
  )
  const given = filled ?? others?.filter((_, index) => index % 2 === 1)
  if (!given) throw takenApart('This text', paragraph, held)
  const fills = held.flatMap(({ control }, index): DocxCommand[] => {
    const [value, { id, checkBox }] = [given[index]!, control]
    if (value === values[index]) return []
    if (!checkBox) {
      const values = [value === '' ? ({ kind: 'empty' } as const) : ({ kind: 'text', text: value } as const)]
      return [fillControl(document, { type: 'contentControl.data.set', id, values })]
    }
    const checked = value !== '☐' && value !== checkBox.uncheckedSymbol?.char
    return checked === (checkBox.checked ?? false)
      ? []
      : [{ type: 'checkBox.update', target: { kind: 'contentControl', id }, checked }]
  })
  const changed = filled ? [] : words.map((piece, index) => ({ ...piece, next: others![index * 2]! }))
  return { fills, words: changed.filter(({ old: before, next }) => next !== before) }
}

/**
 * The paragraphs in which replacing text everywhere would take a control apart, with what they are to say instead. Within a
 * control that holds a value text is replaced as anywhere.
 */
export function replacedAroundControls(
  document: WordDocument,
  { query, replacement, options, scope }: DocxCommand<'text.replaceAll'>,
  before: readonly DocxCommand[],
): readonly { readonly paragraph: ParagraphBlock; readonly text: string }[] {
  if (scope || document.contentControls.length === 0 || query.trim() === '') return []
  const expression = compileFindQuery(query, options)
  const isFilled = ({ id }: ContentControl) =>
    before.some((command) => command.type === 'contentControl.data.set' && command.id === id)
  return paragraphsOf(document).flatMap((paragraph) => {
    const held = controlsWithin(document, paragraph).filter(({ control }) => !isFilled(control))
    const old = held.length > 0 ? paragraphText(paragraph) : ''
    const isTakenApart = Array.from(old.matchAll(expression)).some(({ 0: found, index }) =>
      held.some(({ control, start, end }) => {
        const isWhole = index <= start && index + found.length >= end
        const isWithin = index >= start && index + found.length <= end
        const isBeside = index >= end || index + found.length <= start
        return !isBeside && (!isWithin || (isWhole && (control.checkBox ?? control.importedShowingPlaceholder)))
      }),
    )
    if (!isTakenApart) return []
    const text = options?.useRegExp ? old.replace(expression, replacement) : old.replace(expression, () => replacement)
    // What was written here would be found again.
    if (compileFindQuery(query, options).test(text)) throw takenApart('text.replaceAll', paragraph, held)
    return [{ paragraph, text }]
  })
}
