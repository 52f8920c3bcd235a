/*
 * Finds the check box that a pointer event or the selection means, and turns it into commands that
 * tick and select it. Content controls and form fields take one path: a lookup in the document
 * gives an inline control, `pressCheckBox` makes its commands, and `write` receives them. The
 * handlers keep no state of their own. A click asks for its box to be selected, and the space key
 * and the place to write on are later worked out from the selection in the props.
 */
import {
  checkBoxAround,
  collectInlineControls,
  type DocxCommand,
  findInlineControl,
  findParagraph,
  type InlineControl,
  isFormOnly,
  type WordDocument,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import { wordAttributes as marks } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { isCollapsed } from '../selection/document-ranges'

/**
 * A click inside one of these is left to that element, even where a box's mark lies around it.
 */
const FIELDS = 'button, input, select, textarea'

/**
 * The mark on the element or around it decides first. Without a usable one, the block of the
 * clicked text is asked for a content control around it. That block is sought only from an element
 * with an inline offset, so a click beside the letters finds nothing this way.
 */
export function checkBoxTargetFromElement(document: WordDocument, element: Element): InlineControl | undefined {
  const box = element.closest(`[${marks.checkBox}]`)
  const kind = box?.getAttribute(marks.checkBox)
  const controlId = box?.getAttribute(marks.contentControlId)
  const fieldId = box?.getAttribute(marks.nodeId)
  if (kind === 'content-control' && controlId)
    return findInlineControl(document, { kind: 'contentControl', id: controlId })
  if (kind === 'form-field' && fieldId) return findInlineControl(document, { kind: 'formField', fieldId })
  const blockId = element
    .closest(`[${marks.inlineOffsetStart}]`)
    ?.closest(`[${marks.blockId}]`)
    ?.getAttribute(marks.blockId)
  const around = blockId ? checkBoxAround(document, blockId) : undefined
  return around && findInlineControl(document, { kind: 'contentControl', id: around.id })
}

const selectionOf = ({ blockId, offset, length }: InlineControl): WordSelection => ({
  kind: 'text',
  anchor: { blockId, offset },
  focus: { blockId, offset: offset + length },
})

/** Of a form, boxes are ticked once it is protected. */
const isOnlySelected = (document: WordDocument, { kind }: InlineControl) =>
  kind === 'formField' && !isFormOnly(document)

/** What a click on a box does. */
export function pressCheckBox(document: WordDocument, control: InlineControl): DocxCommand[] {
  const { target, checked, locked } = control
  // When this is false, the selection is the one command left: the box can still be chosen, but
  // keeps its state.
  const isTicked = !locked && !isOnlySelected(document, control)
  return [
    ...(isTicked ? [{ type: 'checkBox.update', target, checked: !checked } as const] : []),
    { type: 'selection.set', selection: selectionOf(control) },
  ]
}

/** Ticks boxes in the text. Each handler answers whether it took the input. */
export function createCheckBoxes(
  { props, emit }: Pick<CanvasPorts, 'props' | 'emit'>,
  write: (commands: readonly DocxCommand[]) => void,
) {
  const found = (event: MouseEvent): InlineControl | undefined => {
    const { target } = event
    if (props.mode === 'readonly' || !props.document || !(target instanceof Element) || target.closest(FIELDS))
      return undefined
    return checkBoxTargetFromElement(props.document, target)
  }
  /** The one box that the selection covers, and nothing else. Signs that look like one are plain text. */
  function selected(): InlineControl | undefined {
    const { document, selection } = props
    if (!document || !selection || isCollapsed(selection)) return undefined
    const { anchor, focus } = selection
    const paragraph = anchor.blockId === focus.blockId ? findParagraph(document, anchor.blockId) : undefined
    if (!paragraph) return undefined
    // A selection may run backwards: anchor 5 and focus 4 give 4 and 5, which fits a box at offset
    // 4 of length 1. One from 4 to 6 covers more than the box and finds none.
    const [start, end] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
    return collectInlineControls(document, paragraph).find(
      ({ kind, offset, length }) => kind !== 'symbol' && offset === start && offset + length === end,
    )
  }
  const press = (control: InlineControl) => write(pressCheckBox(props.document!, control))

  return {
    isAt: (event: MouseEvent): boolean => found(event) !== undefined,
    onClick(event: MouseEvent): boolean {
      // A locked box counts as taken, too, though the click merely selects it.
      const control = event.button === 0 ? found(event) : undefined
      if (control) press(control)
      return control !== undefined
    },
    onDoubleClick(event: MouseEvent): boolean {
      const control = found(event)
      if (!control) return false
      event.preventDefault()
      // Options are for form fields while the form isn't protected. Other boxes take the double
      // click without a further step.
      if (isOnlySelected(props.document!, control) && control.nodeId) emit('formCheckBoxOptions', control.nodeId)
      return true
    },
    /** A space while exactly one box is selected. */
    onSpace(): boolean {
      const control = props.mode === 'readonly' ? undefined : selected()
      // Unlike a click, a space that can't tick is not taken, and nothing is written.
      if (!control || control.locked || isOnlySelected(props.document!, control)) return false
      press(control)
      return true
    },
    /** Where one writes on while exactly one box is selected, as it is after a click. */
    placeBehindSelected(): WordPosition | undefined {
      // For a box at offset 4 of length 1 this is offset 5 of the same block.
      const control = selected()
      return control && selectionOf(control).focus
    },
  }
}
