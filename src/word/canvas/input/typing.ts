import {
  beginsControl,
  childrenOf,
  collectCommentAnchors,
  type DocxCommand,
  endsWithPage,
  findParagraph,
  fittingFormText,
  formatAtOffset,
  formTextAt,
  headingLevelOf,
  type InlineNode,
  inlineLength,
  isFormOnly,
  isDeletion,
  isListItem,
  isTypedIn,
  isUnderlined,
  linkAt,
  numberingPresets,
  paragraphText,
  pastObjects,
  placeBehindControl,
  promptAt,
  selectionFormat,
  takesLines,
  takesWordsOnly,
  textReplacement,
  type TextFormat,
  type TextRemoval,
  type ParagraphBlock,
  type Patch,
  type TextRange,
  type WordPosition,
  withTypingChange,
  splittingOffset,
  typingOffset,
  writingOffset,
} from '@/word/model'
import { isEqual } from '@/schema'
import type { CanvasPorts } from '../canvas-props'
import { nextGraphemeBoundary, previousGraphemeBoundary } from '../mapping/character-boundaries'
import { caretAt, type DocumentRanges, isCollapsed } from '../selection/document-ranges'
import { beforeBreaks, breakBeside } from '../selection/page-breaks'
import { textDeleteCommands } from '../selection/selection-edits'
import { nextWordBoundary, previousWordBoundary } from '../selection/word-range'
import { autoCorrection, smartQuote, typedListMarkers } from './auto-correct'

export interface TypingPorts extends Pick<CanvasPorts, 'props'> {
  readonly ranges: DocumentRanges
  /** What typing and deletion act on. */
  readonly editingRange: () => TextRange | undefined
  /** Whether somebody chose the whole document by this range. */
  readonly isAll?: (range: TextRange) => boolean
  /** Sends the commands of one gesture. */
  readonly write: (commands: readonly DocxCommand[]) => void
}

export interface Typing {
  /** `isTyped`: it came from the keyboard, so that quotes and symbols are corrected. */
  replaceSelection(text: string, isTyped?: boolean, range?: TextRange): void
  deleteBackward(range: TextRange, unit?: DeletionUnit): void
  deleteForward(range: TextRange, unit?: DeletionUnit): void
  /** A list marker before the caret becomes a list, with the space that was typed behind it. Answers whether it did. */
  convertTypedMarkerToList(space: string): boolean
  /** Answers false when there is nothing to break. */
  insertEditingBreak(isLineBreak: boolean): boolean
}

export type DeletionUnit = 'character' | 'word' | 'paragraph'

/** Behind typed text. Before a page's end, it stays there. */
const after = ({ blockId, offset, breaks }: WordPosition, length: number): WordPosition => ({
  blockId,
  offset: offset + length,
  ...(breaks !== undefined && { breaks: 0 }),
})

/**
 * The lines of a form's field stay in its paragraph. Where only fields may be changed, each part comes before the later ones:
 * a place behind them would lie outside of the field that was there.
 */
function linesInField(at: WordPosition, text: string, isForm: boolean): DocxCommand[] {
  let length = 0
  const parts = text.split(/(\n)/).filter((part) => part !== '')
  return (isForm ? parts.toReversed() : parts).map((part): DocxCommand => {
    const place = isForm || length === 0 ? at : after(at, length)
    length += part.length
    return part === '\n'
      ? { type: 'break.insert', at: place, breakType: 'line' }
      : { type: 'text.insert', at: place, text: part }
  })
}

/** A page or column break that stands before all text, or behind it. */
function outerBreak(nodes: readonly InlineNode[], side: 'start' | 'end'): string | undefined {
  for (const node of side === 'start' ? nodes : nodes.toReversed()) {
    if (node.type === 'break' && node.breakType !== 'line') return node.id
    if (isDeletion(node)) continue
    if (inlineLength([node]) > 0) return undefined
    const inner = outerBreak(childrenOf(node) ?? [], side)
    if (inner !== undefined) return inner
  }
  return undefined
}

/** Joins two paragraphs. A page that ends between them goes on. */
function joining(first: ParagraphBlock, second: ParagraphBlock): DocxCommand[] {
  const breakId = outerBreak(first.children, 'end')
  return [
    ...(breakId === undefined ? [] : [{ type: 'break.delete', breakId } as const]),
    { type: 'paragraph.merge', firstBlockId: first.id, secondBlockId: second.id },
  ]
}

const listLevelOf = ({ listLevel, numbering, format }: ParagraphBlock): number =>
  listLevel ?? numbering?.level ?? format.listLevel ?? 0

/** One level up, and out of the list from the first. Numbers that come with a style go at once. */
const leaveList = (paragraph: ParagraphBlock, keepsIndent = false): DocxCommand => {
  const blockIds = [paragraph.id]
  const { leftIndentPt } = paragraph.format
  const indent = keepsIndent && leftIndentPt !== undefined && paragraph.listId !== undefined && { leftIndentPt }
  return listLevelOf(paragraph) > 0 && paragraph.listId !== undefined
    ? { type: 'paragraph.list', blockIds, action: 'promote' }
    : { type: 'paragraph.format', blockIds, format: { listType: null, ...indent } }
}

/** Turns what is typed into commands. Each gesture is one write; it keeps nothing itself. */
export function createTyping({ props, ranges, editingRange, isAll, write }: TypingPorts): Typing {
  const paragraphAt = (blockId: string) => props.document && findParagraph(props.document, blockId)
  const textDeletion = (range: TextRange): DocxCommand[] => {
    if (isAll?.(range)) return [{ type: 'text.delete', range }]
    return props.document ? textDeleteCommands(props.document, range) : []
  }
  /** Moves a place over the objects beside the text there, as far as `place` tells for its paragraph. */
  function moved(at: WordPosition, place: (paragraph: ParagraphBlock) => number): WordPosition {
    const paragraph = paragraphAt(at.blockId)
    const offset = paragraph ? place(paragraph) : at.offset
    return offset === at.offset ? at : { blockId: at.blockId, offset }
  }
  /** Where the next letter on one side is. */
  const besideLetter = (at: WordPosition, step: 1 | -1) => moved(at, (one) => pastObjects(one, at.offset, step))
  const writingPlace = (at: WordPosition) => moved(at, (one) => writingOffset(one, at.offset))
  const typingPlace = (at: WordPosition) =>
    at.isInControl ? writingPlace(at) : moved(at, (one) => typingOffset(one, at.offset))
  const splittingPlace = (at: WordPosition) => moved(at, (one) => splittingOffset(one, at.offset))
  /** What gives way to other text, and where this goes. */
  function replaced(range: TextRange): Pick<TextRemoval, 'commands' | 'at'> {
    const at = ranges.startOfRange(range)
    if (isCollapsed(range)) return { commands: [], at }
    return !props.document || isAll?.(range)
      ? { commands: [{ type: 'text.delete', range }], at }
      : textReplacement(props.document, range)
  }
  /** What was chosen for the next text. It may wait since bold text far above: what a place lacks isn't switched off. */
  function chosenFormat(at: WordPosition): TextFormat {
    const { document, typingFormat } = props
    if (!document || !typingFormat || Object.keys(typingFormat).length === 0) return {}
    return withTypingChange(typingFormat, {}, selectionFormat(document, { anchor: at, focus: at }))
  }
  /** How the text looked that was deleted last, and where it stood: who writes it anew wants it to look like that. */
  let lost: (WordPosition & { readonly format: TextFormat }) | undefined
  function noteLook({ blockId, offset }: WordPosition, focus: WordPosition) {
    const paragraph = blockId === focus.blockId ? paragraphAt(blockId) : undefined
    const start = Math.min(offset, focus.offset)
    lost = paragraph && { blockId, offset: start, format: formatAtOffset(paragraph, start + 1, true) }
  }
  /** What text that is typed there would lack of it. */
  function lostFormat({ blockId, offset }: WordPosition, at: WordPosition): Patch<TextFormat> {
    const paragraph = lost?.blockId === blockId && lost.offset === offset ? paragraphAt(blockId) : undefined
    const { characterStyleId: _, ...format }: TextFormat = (paragraph && lost?.format) ?? {}
    lost = undefined
    const here = paragraph ? formatAtOffset(paragraph, at.offset) : {}
    // What stood before a blank to fill in has no line.
    const own = isUnderlined(here) && !isUnderlined(format) ? { ...format, underline: null } : format
    return Object.fromEntries(
      Object.entries(own).filter(([name, value]) => !isEqual(here[name as keyof TextFormat], value)),
    )
  }
  /** `caret`: where one goes on, unless it is the usual place. */
  function remove(anchor: WordPosition, focus: WordPosition, caret?: WordPosition) {
    const deletion = textDeletion({ anchor, focus })
    // Nothing but objects beside the text.
    if (deletion.length === 0) return
    noteLook(anchor, focus)
    write([
      ...deletion,
      ...(caret ? [{ type: 'selection.set', selection: { kind: 'text', ...caretAt(caret) } } as const] : []),
    ])
  }

  /** Where a page ends with the paragraph, one writes before that end, and new lines begin there too. */
  function beforeLastBreaks(at: WordPosition): WordPosition {
    const paragraph = at.breaks === undefined ? paragraphAt(at.blockId) : undefined
    const isAtEnd = paragraph && at.offset === inlineLength(paragraph.children) && endsWithPage(paragraph)
    return isAtEnd ? beforeBreaks(paragraph, at) : at
  }

  function neighbour(blockId: string, step: 1 | -1) {
    const container = ranges.paragraphContainer(blockId)
    const block = container?.blocks[container.index + step]
    return block?.type === 'paragraph' ? block : undefined
  }

  /** Takes back a section break beside a paragraph, with the line that nobody sees and that only holds it. */
  function joiningSections(blockId: string, step: 1 | -1): DocxCommand[] | undefined {
    const { blocks = [], index = 0 } = ranges.paragraphContainer(blockId) ?? {}
    const holds = (block = blocks[index + 1]) => block?.type === 'paragraph' && block.sectionBreakCarrier === true
    const at = step < 0 ? index - 1 : holds() ? index + 2 : index + 1
    const found = blocks[at]
    if (found?.type !== 'sectionBreak') return undefined
    const carrier = blocks[at - 1]
    return [
      { type: 'break.delete', breakId: found.id },
      ...(carrier && at > 1 && carrier.id !== blockId && holds(carrier)
        ? [{ type: 'paragraph.delete', blockIds: [carrier.id] } as const]
        : []),
    ]
  }

  /** What auto-correction makes of a key; nothing where the text goes in as it is. */
  function corrected(text: string, at: WordPosition, isCaret: boolean): string | DocxCommand[] {
    const paragraph = paragraphAt(at.blockId)
    if (!paragraph) return text
    const before = paragraphText(paragraph).slice(0, at.offset)
    const found = isCaret && text === ' ' ? autoCorrection(before) : undefined
    if (!found) return smartQuote(text, before)
    const start = after(at, -found.length)
    return [
      { type: 'text.delete', range: { anchor: start, focus: at } },
      { type: 'text.insert', at: start, text: `${found.symbol} ` },
    ]
  }

  /** Whether a paragraph counts as joined with the next one, though both still stand. */
  const isJoined = ({ markRevision }: ParagraphBlock) => markRevision?.type === 'delete'
  /** Whether nothing of a paragraph will stay: who deletes beside it doesn't mean its list. */
  const isStruck = (paragraph: ParagraphBlock) => isJoined(paragraph) && inlineLength(paragraph.children) === 0

  /** The comment whose words are being written anew. */
  let rewritten: string | undefined

  /** What typed text belongs to besides its place: the comment whose last words it replaces, while one types on there. */
  function commentOf({ anchor, focus }: TextRange): string | undefined {
    const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
    if (from === to && rewritten === undefined) return undefined
    const paragraph = anchor.blockId === focus.blockId ? paragraphAt(anchor.blockId) : undefined
    const places = [...collectCommentAnchors(paragraph ? [paragraph] : [])]
    rewritten = places.findLast(([id, { range }]) =>
      from === to
        ? id === rewritten && range.focus.offset === to
        : Math.max(from, range.anchor.offset) < range.focus.offset && range.focus.offset <= to,
    )?.[0]
    return rewritten
  }

  /** The same for the link of whose words it replaces some. */
  let linkId: string | undefined
  function linkOf(range: TextRange): string | undefined {
    const isCaret = isCollapsed(range)
    if (isCaret && linkId === undefined) return undefined
    const found = props.document && linkAt(props.document, range)?.linkId
    linkId = isCaret && found !== linkId ? undefined : found
    return linkId
  }

  const typing: Typing = {
    replaceSelection(wanted, isTyped = false, range = editingRange()) {
      if (!range) return
      const { document } = props
      const isForm = document !== undefined && isFormOnly(document)
      const hasLines = document !== undefined && wanted.includes('\n') && takesWordsOnly(document, range)
      const given = hasLines && !takesLines(document, range) ? wanted.trim().replace(/\s*\n\s*/g, ' ') : wanted
      const prompt = given === '' || !props.document ? undefined : promptAt(props.document, range)
      if (prompt?.control) {
        const { control, range: asked } = prompt
        // Its text is chosen from a list.
        if (!isTypedIn(control)) return
        const end = after(ranges.startOfRange(asked), given.length)
        return write([
          { type: 'contentControl.data.set', id: control.id, values: [{ kind: 'text', text: given }] },
          { type: 'selection.set', selection: { kind: 'text', ...caretAt(end) } },
        ])
      }
      if (prompt) range = prompt.range
      const fitting = isForm ? fittingFormText(document, range, given) : given
      if (fitting === '' && given !== '') return
      const isCaret = isCollapsed(range)
      const gone = replaced(range)
      const at = !isCaret ? gone.at : isForm ? writingPlace(gone.at) : typingPlace(gone.at)
      const text =
        isTyped && props.autoCorrect ? corrected(fitting, isCaret ? at : ranges.startOfRange(range), isCaret) : fitting
      if (typeof text !== 'string') return write(text)
      const commands: DocxCommand[] = [...gone.commands]
      const [commentId, link] = text === '' ? [] : [commentOf(range), linkOf(range)]
      if (isForm && !isCaret && text !== '' && formTextAt(document, range)) {
        // Where two fields touch, what is typed into an emptied one would go on in the one before it.
        const caret = caretAt(after(at, text.length))
        commands.unshift(...linesInField(ranges.endOfRange(range), text, isForm))
        commands.push({ type: 'selection.set', selection: { kind: 'text', ...caret } })
      } else if (isForm || hasLines) {
        const caret = caretAt(after(at, text.length))
        commands.push(...linesInField(at, text, isForm))
        if (text.includes('\n')) commands.push({ type: 'selection.set', selection: { kind: 'text', ...caret } })
      } else if (text !== '') {
        const around = { ...(commentId !== undefined && { commentId }), ...(link !== undefined && { linkId: link }) }
        commands.push({ type: 'text.insert', at, text, ...around })
      }
      const rewrittenLook = isCaret && !isForm && !hasLines && text !== '' ? lostFormat(range.anchor, at) : {}
      const format = text === '' ? {} : { ...rewrittenLook, ...chosenFormat(at) }
      if (Object.keys(format).length > 0) {
        const end = after(at, text.length)
        commands.push(
          { type: 'text.format', range: { anchor: at, focus: end }, format },
          { type: 'selection.set', selection: { kind: 'text', ...caretAt(end) } },
        )
      }
      if (commands.length > 0) write(commands)
    },

    deleteBackward(range, unit = 'character') {
      if (!isCollapsed(range)) return remove(range.anchor, range.focus)
      const caret = besideLetter(range.anchor, -1)
      const paragraph = paragraphAt(caret.blockId)
      const pageBreak = paragraph && breakBeside(paragraph, caret, -1)
      if (pageBreak !== undefined) return write([{ type: 'break.delete', breakId: pageBreak }])
      // Who writes in a field takes nothing out of what stands before it. In a form, its line stays as well.
      if (caret.isInControl && (caret.offset > 0 || (props.document && isFormOnly(props.document)))) return
      if (caret.offset > 0) {
        const text = paragraph ? paragraphText(paragraph) : ''
        const start =
          unit === 'paragraph'
            ? 0
            : unit === 'word'
              ? previousWordBoundary(text, caret.offset)
              : paragraph
                ? previousGraphemeBoundary(text, caret.offset)
                : caret.offset - 1
        const place = { blockId: caret.blockId, offset: start }
        // What stood behind a content control is written anew behind it, and what it began with in it.
        const isInControl = props.document && paragraph && beginsControl(props.document, paragraph, start, caret.offset)
        const next = isInControl ? ({ ...place, isInControl } as const) : undefined
        return remove(place, caret, next ?? (props.document && placeBehindControl(props.document, place)))
      }
      if (!paragraph) return
      const breakId = outerBreak(paragraph.children, 'start')
      if (breakId !== undefined) return write([{ type: 'break.delete', breakId }])
      if (isListItem(paragraph) && !isStruck(paragraph)) return write([leaveList(paragraph, true)])
      const sections = joiningSections(paragraph.id, -1)
      if (sections) return write(sections)
      const previous = neighbour(paragraph.id, -1)
      if (!previous) return
      if (!isJoined(previous)) return write(joining(previous, paragraph))
      const end = { blockId: previous.id, offset: inlineLength(previous.children) }
      typing.deleteBackward(caretAt(end), unit)
    },

    deleteForward(range, unit = 'character') {
      if (!isCollapsed(range)) return remove(range.anchor, range.focus)
      const caret = besideLetter(range.anchor, 1)
      const paragraph = paragraphAt(caret.blockId)
      if (!paragraph) return
      const text = paragraphText(paragraph)
      const pageBreak = caret.offset < text.length ? breakBeside(paragraph, caret, 1) : undefined
      if (pageBreak !== undefined) return write([{ type: 'break.delete', breakId: pageBreak }])
      if (caret.offset < text.length) {
        const end =
          unit === 'paragraph'
            ? text.length
            : unit === 'word'
              ? nextWordBoundary(text, caret.offset)
              : nextGraphemeBoundary(text, caret.offset)
        return remove(caret, { blockId: caret.blockId, offset: end }, caret.isBehindControl ? caret : undefined)
      }
      const sections = joiningSections(paragraph.id, 1)
      if (sections) return write(sections)
      const next = neighbour(paragraph.id, 1)
      if (!next) return
      if (!isJoined(paragraph)) return write(joining(paragraph, next))
      typing.deleteForward(caretAt({ blockId: next.id, offset: 0 }), unit)
    },

    convertTypedMarkerToList(space) {
      const range = editingRange()
      if (!range || !isCollapsed(range)) return false
      const { blockId, offset } = range.anchor
      const paragraph = offset > 0 && offset <= 2 ? paragraphAt(blockId) : undefined
      if (!paragraph || isListItem(paragraph)) return false
      // Input methods write wide letters.
      const preset = typedListMarkers[paragraphText(paragraph).slice(0, offset).normalize('NFKC')]
      const definition = preset && numberingPresets().find(({ id }) => id === preset)
      if (!definition) return false
      // A step of its own, so that undoing it leaves what was typed: a line may begin with a date.
      write([{ type: 'text.insert', at: range.anchor, text: space }])
      write([
        { type: 'text.delete', range: { anchor: { blockId, offset: 0 }, focus: after(range.anchor, 1) } },
        {
          type: 'paragraph.list',
          blockIds: [blockId],
          action: 'apply',
          definition,
          // Who types the first number doesn't mean that an earlier list goes on.
          ...(definition.kind === 'numbering' && { startAt: 1 }),
        },
      ])
      return true
    },

    insertEditingBreak(isLineBreak) {
      const range = editingRange()
      if (!range) return false
      const gone = replaced(range)
      const start = !isCollapsed(range) ? gone.at : isLineBreak ? writingPlace(gone.at) : splittingPlace(gone.at)
      const at = beforeLastBreaks(start)
      const paragraph = isCollapsed(range) && !isLineBreak ? paragraphAt(at.blockId) : undefined
      const isOwnItem = paragraph?.listId !== undefined
      // Headings that are numbered by their style go on so.
      const isItem =
        paragraph && isListItem(paragraph) && (isOwnItem || headingLevelOf(props.document!, paragraph) === undefined)
      // An item that stays empty ends its list; behind one that is struck, a new one begins.
      if (isItem && !isJoined(paragraph) && pastObjects(paragraph, 0, 1) === inlineLength(paragraph.children)) {
        write([leaveList(paragraph)])
        return true
      }
      const table = paragraph && at.offset === 0 ? props.document?.blocks[0] : undefined
      // Nothing else leads above a table with which a document begins.
      if (table?.type === 'table' && table.rows[0]?.cells[0]?.blocks[0]?.id === paragraph?.id) {
        write([{ type: 'paragraph.insert', before: table.id, inheritTypography: false }])
        return true
      }
      write([
        ...gone.commands,
        isLineBreak ? { type: 'break.insert', at, breakType: 'line' } : { type: 'paragraph.split', at },
      ])
      return true
    },
  }
  return typing
}
