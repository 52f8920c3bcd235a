/*
 * Carries a selection from the start of a drag to its drop and turns the drop into commands for
 * the document. What is dragged is kept in one variable: onDragStart fills it, current() renews it
 * when the document has become another, and onDrop and onDragEnd empty it. On a drop, the model's
 * move or copy commands pass through intoField, which may rewrite them for a field, and go to
 * write in one call. Pictures from outside are emitted as imagePaste instead.
 */
import { carriesPictures, dataTransferImages, writeClipboardContentToTransfer } from '@/ui/canvas'
import {
  blockPlainText,
  type ClipboardFragment,
  copyDraggedText,
  createParagraph,
  type DocxCommand,
  holdsOnlyObjects,
  isTypedIn,
  lettersOf,
  moveDraggedText,
  placeOfBlocks,
  promptAt,
  takesLines,
  takesWordsOnly,
  type TextRange,
  withinColumns,
  withLastEnd,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import { wordAttributes as marks } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import type { ChosenParagraph } from '../selection/chosen-paragraph'
import { caretAt, type DocumentRanges, isCollapsed, isTextSelection } from '../selection/document-ranges'
import { buildClipboardPayload } from './clipboard-payload'

export interface DragPorts extends Pick<CanvasPorts, 'props' | 'emit'> {
  readonly chosenParagraph: ChosenParagraph
  readonly ranges: DocumentRanges
  /** Whether somebody puts pictures into the document. */
  readonly takesPictures: () => boolean
  readonly positionAt: (x: number, y: number) => WordPosition | undefined
  /** Marks where it would land; nothing when it wouldn't. */
  readonly showPlace: (place?: WordPosition) => void
  readonly write: (commands: readonly DocxCommand[]) => void
}

interface Dragged {
  readonly document: WordDocument
  readonly range: TextRange
  readonly fragment: ClipboardFragment
}

/** What is dropped on a field to fill in answers its question. Where that takes only words, it comes as such. */
function intoField(
  document: WordDocument,
  position: WordPosition,
  commands: readonly DocxCommand[],
  fragment: ClipboardFragment,
): readonly DocxCommand[] {
  const at = caretAt(position)
  const { control: asking, range } = promptAt(document, at) ?? {}
  // The offsets below are reckoned within one paragraph, so a question that spans several doesn't
  // count as one.
  const hasQuestion = asking !== undefined && isTypedIn(asking) && range!.anchor.blockId === range!.focus.blockId
  // Within a line there is no room for paragraphs.
  const isInLine = hasQuestion && asking.inlineNodeId !== undefined
  const areWords = takesWordsOnly(document, at) || (isInLine && fragment.blocks.length > 1)
  // Pictures come to stand beside it.
  if (!(areWords || hasQuestion) || holdsOnlyObjects(fragment)) return commands
  // U+FFFC stands for objects in plain text and must not get into an answer. The trim also drops
  // the break that an empty last paragraph adds: 'two eggs', 'end' and '' give just two lines.
  const text = fragment.blocks
    .map((block) => blockPlainText(block).replaceAll('\uFFFC', ''))
    .join(asking && takesLines(document, at) ? '\n' : ' ')
    .trim()
  // Where it goes once what is dragged has left its place.
  const place = commands.find((one) => one.type === 'fragment.insert' || one.type === 'text.insert')?.at
  return commands.flatMap((command): DocxCommand[] => {
    if (command.type === 'fragment.insert') {
      if (!asking || !range || !place) return [{ type: 'text.insert', at: command.at, text }]
      const { blockId } = place
      const [from, to] = [range.anchor.offset, range.focus.offset].toSorted((a, b) => a - b) as [number, number]
      // The question moves along when letters ahead of it in its paragraph are dragged away. With
      // a question from 7, a drop at 9 and four letters gone, place is at 5 and the question
      // starts at 7 + 5 - 9 = 3.
      const start = { blockId, offset: from + place.offset - position.offset }
      const behind = (length: number) => ({ blockId, offset: start.offset + length })
      if (!areWords) {
        const question = { anchor: start, focus: behind(to - from) }
        // The question goes first: once the fragment stood at its start, the same range would
        // cover the new content.
        return [
          { type: 'text.delete', range: question },
          { ...command, at: start },
        ]
      }
      return [
        { type: 'contentControl.data.set', id: asking.id, values: [{ kind: 'text', text }] },
        { type: 'selection.set', selection: { kind: 'text', ...caretAt(behind(text.length)) } },
      ]
    }
    // In a field the answer replaces separate text insertions, so they fall away; commands of
    // other types stay in their order.
    return asking && command.type === 'text.insert' ? [] : [command]
  })
}

/** Moves or copies what is selected by dragging it to another place of the document, and takes pictures from outside. */
export function createDragController(ports: DragPorts) {
  // Document, selection and mode are read from props anew at each event, so it must be the live
  // object and not a snapshot.
  const { props, emit, chosenParagraph, ranges, positionAt, showPlace, takesPictures, write } = ports
  let dragged: Dragged | undefined
  const isCopy = ({ altKey, ctrlKey }: DragEvent) => altKey || ctrlKey

  function chosen(): Dragged | undefined {
    const { document, selection } = props
    if (!document || !selection || isCollapsed(selection)) return undefined
    const whole = chosenParagraph.withEnd(document, selection)
    const isText = whole === selection && isTextSelection(selection)
    const text = isText ? lettersOf(document, withinColumns(document, selection)) : whole
    const { anchor, focus } = isText ? withLastEnd(document, text) : text
    const found = chosenParagraph.fragment(document, { anchor, focus })
    // The last paragraphs of a text have none behind them to end at.
    const isLast = isText && found?.isWhole && !found.hasEnd
    // With the empty paragraph added, the fragment closes with a paragraph end, so the last one
    // dragged doesn't run into the text at the drop. It also makes a single paragraph count as
    // several blocks in onDrop.
    const fragment = isLast
      ? { ...found, blocks: [...found.blocks, createParagraph('dragged-end')], hasEnd: true }
      : found
    return fragment?.blocks.length ? { document, range: { anchor, focus }, fragment } : undefined
  }

  /** What is dragged, as it stands by now: others may write while it is on its way, and the selection follows them. */
  function current(): Dragged | undefined {
    // Compared by identity, so a change is noticed only when it brings a new document object. If
    // the selection has collapsed meanwhile, nothing is dragged any longer.
    if (dragged && dragged.document !== props.document) dragged = chosen()
    return dragged
  }

  return {
    onDragStart(event: DragEvent) {
      const { selection, mode } = props
      const { dataTransfer: data, target } = event
      dragged = undefined
      const isObject = selection?.kind === 'object'
      const id = target instanceof Element ? target.closest(`[${marks.nodeId}]`)?.getAttribute(marks.nodeId) : undefined
      // With objects chosen, a drag that starts on anything else is refused rather than moving the
      // chosen ones.
      const isOther = isObject && !(id && selection.objectIds?.includes(id))
      if (mode !== 'readonly' && data && !isOther) dragged = chosen()
      if (!dragged || !data) return event.preventDefault()
      data.effectAllowed = 'copyMove'
      const { customFormats: _, ...formats } = buildClipboardPayload(dragged.fragment).formats
      writeClipboardContentToTransfer(data, formats)
    },

    onDragOver(event: DragEvent) {
      // This branch needs no return: dragged is empty here, so current() gives nothing and the
      // handler ends below.
      if (!dragged && takesPictures() && carriesPictures(event)) {
        event.preventDefault()
        event.dataTransfer!.dropEffect = 'copy'
        showPlace(positionAt(event.clientX, event.clientY))
      }
      const drag = current()
      if (!drag || props.mode === 'readonly' || !event.dataTransfer) return
      event.preventDefault()
      const position = positionAt(event.clientX, event.clientY)
      // A move into the dragged range itself is refused; a copy may land there.
      const isInside = position && !isCopy(event) && ranges.positionInsideRange(drag.range, position)
      event.dataTransfer.dropEffect = !position || isInside ? 'none' : isCopy(event) ? 'copy' : 'move'
      showPlace(isInside ? undefined : position)
    },

    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      // The event also comes when the pointer passes onto a child, where the mark must stay. When
      // the pointer leaves the window, relatedTarget is null and the mark goes.
      const isWithin = relatedTarget instanceof Node && (currentTarget as Element).contains(relatedTarget)
      if (!isWithin) showPlace()
    },

    onDrop(event: DragEvent) {
      const drag = current()
      dragged = undefined
      showPlace()
      if (!drag && takesPictures() && carriesPictures(event)) {
        event.preventDefault()
        const at = positionAt(event.clientX, event.clientY)
        return at && emit('imagePaste', { files: dataTransferImages(event.dataTransfer), at })
      }
      if (!drag || props.mode === 'readonly' || !props.document) return
      // Prevented before the place is looked up, so the browser doesn't handle the drop itself
      // where no place is found.
      event.preventDefault()
      const found = positionAt(event.clientX, event.clientY)
      if (!found) return
      const { range, fragment } = drag
      const position = fragment.blocks.length > 1 ? placeOfBlocks(props.document, found) : found
      const commands = (isCopy(event) ? copyDraggedText : moveDraggedText)(props.document, range, fragment, position)
      if (commands) write(intoField(props.document, position, commands, fragment))
    },

    onDragEnd() {
      dragged = undefined
      showPlace()
    },
  }
}
