/*
 * Inserts check boxes, finds those that a selection or press is about, and ticks or restyles them.
 * Every edit leaves as commands: insertion goes to the `target`, the other changes to the editor
 * itself. Ticking respects the locks that come from the box or from the document's protection. The
 * dialog for boxes in forms works on a draft, which opening fills and saving writes back and
 * clears.
 */
import { shallowRef, type ShallowRef } from 'vue'
import { checkBoxTargetFromElement } from '@/word/canvas'
import {
  collectInlineControls,
  type ContentControl,
  type DocxCommand,
  findInlineNode,
  findParagraph,
  hasLockedContents,
  type InlineControl,
  isEmptyInlines,
  paragraphsOf,
  type WordDocument,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { selectionParagraphs } from '../formatting/paragraph-formatting'
import { isCollapsed } from '../formatting/text-formatting'

export type CheckBoxKind = InlineControl['kind']

/** What the dialog of a check box in a form shows. */
export interface FormCheckBoxDraft {
  readonly fieldId: string
  /**
   * When false, the typed size is ignored on saving.
   */
  readonly isExact: boolean
  /** In points, as typed. */
  readonly size: string
  readonly defaultChecked: boolean
  readonly enabled: boolean
}

type Symbols = NonNullable<ContentControl['checkBox']>
type CheckBoxSymbol = NonNullable<Symbols['checkedSymbol']>

/** What a check box can look like; the first is the usual one. */
export const CHECK_BOX_SYMBOLS: Readonly<Record<'checked' | 'unchecked', readonly CheckBoxSymbol[]>> = {
  checked: [
    { char: '☒', font: 'MS Gothic' },
    { char: '☑', font: 'Segoe UI Symbol' },
    { char: '✓', font: 'Segoe UI Symbol' },
    { char: '✔', font: 'Segoe UI Symbol' },
    { char: '■', font: 'MS Gothic' },
    { char: '●', font: 'MS Gothic' },
  ],
  unchecked: [
    { char: '☐', font: 'MS Gothic' },
    { char: '□', font: 'MS Gothic' },
    { char: '○', font: 'MS Gothic' },
  ],
}

/** Boxes that can be ticked: in forms, as content controls, or plain symbols. */
export interface DocxCheckBoxes {
  /** At the beginning of the selection, or of each selected cell or line. */
  insertCheckBox(kind?: CheckBoxKind): void
  /** All in the selected text, else the one that was pressed. */
  checkBoxesFor(event: MouseEvent): readonly InlineControl[]
  isCheckBoxLocked(box: InlineControl): boolean
  /** Locked ones stay as they are. */
  tickCheckBoxes(boxes: readonly InlineControl[], checked: boolean): void
  setCheckBoxSymbol(control: ContentControl, state: 'checked' | 'unchecked', character: string): void

  /**
   * Undefined while no box is being edited.
   */
  readonly formCheckBox: ShallowRef<FormCheckBoxDraft | undefined>
  openFormCheckBox(fieldId: string): void
  saveFormCheckBox(): void
}

/** Protection leaves some boxes alone: in forms, symbols count only inside of controls that can be filled in. */
export function isLockedIn({ documentProtection, contentControls }: WordDocument, box: InlineControl): boolean {
  if (box.locked) return true
  // Only an explicit false lifts the protection; one without the flag counts as in force.
  if (!documentProtection || documentProtection.enforcement === false) return false
  const { mode } = documentProtection
  if (mode === 'readOnly' || mode === 'comments') return true
  // Content controls and form fields can still be ticked in a form, unless they are locked
  // themselves.
  if (mode !== 'forms' || box.kind !== 'symbol') return false
  // One control around the symbol's block whose contents aren't locked is enough to free it.
  return !contentControls.some((control) => control.blockIds?.includes(box.blockId) && !hasLockedContents(control))
}

/** Half points between 1 and 1584 points. */
export function checkBoxHalfPoints(text: string): number {
  // Rounds to the nearest half point, then limits the result: "10.3" becomes 10.5 points and
  // returns 21, and "2000" is held at 1584 and returns 3168. Text that isn't a number counts as 1
  // point and returns 2.
  const points = Math.round(Number(text) * 2) / 2
  return 2 * Math.min(1584, Math.max(1, points || 1))
}

/** New boxes stand in the `target`, which is the note or text box that is typed in, or the document. */
export function useDocxCheckBoxes(
  editor: DocxEditorController,
  target: Pick<DocxEditorController, 'snapshot' | 'applyChanges'>,
): DocxCheckBoxes {
  // Read anew at each call, since the snapshot is replaced while these functions live on.
  const document = () => editor.snapshot.value.document
  const formCheckBox = shallowRef<FormCheckBoxDraft>()
  const isCheckBoxLocked = (box: InlineControl) => isLockedIn(document(), box)

  function selectedBoxes(): readonly InlineControl[] {
    const { selection } = editor.snapshot.value
    if (!selection || (selection.kind ?? 'text') !== 'text' || isCollapsed(selection)) return []
    const paragraphs = paragraphsOf(document())
    // Put in document order, so a selection made backwards gives the same boxes.
    const ends = [selection.anchor, selection.focus]
      .map(({ blockId, offset }) => ({ index: paragraphs.findIndex(({ id }) => id === blockId), offset }))
      .sort((a, b) => a.index - b.index || a.offset - b.offset)
    const [from, to] = ends as [(typeof ends)[0], (typeof ends)[0]]
    // A paragraph that isn't found has index -1 and sorts first, so checking this end covers both.
    if (from.index < 0) return []
    return paragraphs.slice(from.index, to.index + 1).flatMap((paragraph, index) =>
      collectInlineControls(document(), paragraph).filter(({ offset, length }) => {
        // Offsets matter only in the first and last paragraphs; those between count whole. A box
        // has to lie entirely inside: with 3 to 8 selected in one paragraph, a box of length 1 at
        // 7 counts and one at 8 doesn't.
        const isAfterStart = index > 0 || offset >= from.offset
        return isAfterStart && (index < to.index - from.index || offset + length <= to.offset)
      }),
    )
  }

  return {
    insertCheckBox(kind = 'contentControl') {
      const { selection } = target.snapshot.value
      // While a note or text box is typed in, selected cells aren't what the box is meant for.
      const isInCells = selection?.kind === 'table' && !editor.textRegion.value
      if (!selection || editor.readonlySurface.value || ((selection.kind ?? 'text') !== 'text' && !isInCells)) return
      const { anchor, focus } = selection
      // The earlier end within one paragraph. Selections over several paragraphs don't use it, as
      // their boxes go to the start of each line.
      const { blockId, offset } = anchor.blockId === focus.blockId && focus.offset < anchor.offset ? focus : anchor
      const isOneLine = !isInCells && anchor.blockId === focus.blockId
      // Each selected cell gets one box, in its first paragraph.
      const all = isInCells
        ? editor.selectedCells.value.flatMap(({ cell }) => paragraphsOf(cell).slice(0, 1))
        : selectionParagraphs(target.snapshot.value.document, selection)
      // Empty lines are passed over when others have text: of three lines with an empty one
      // between, the first and third get boxes. If all are empty, each gets one.
      const written = isInCells ? [] : all.filter(({ children }) => !isEmptyInlines(children))
      const lines = written.length > 0 ? written : all
      const places = isOneLine ? [{ blockId, offset }] : lines.map(({ id }) => ({ blockId: id, offset: 0 }))
      // One can't type on behind each of them.
      const hasSpace = !isOneLine && !isInCells && written.length > 0
      // The space goes in ahead of the box at the same offset, so the box ends up before the
      // space. Sending all commands together makes a single change of them.
      target.applyChanges(
        places.flatMap((at): DocxCommand[] => [
          ...(hasSpace ? [{ type: 'text.insert', at, text: ' ' } as const] : []),
          { type: 'checkBox.insert', at, kind },
        ]),
      )
    },
    checkBoxesFor(event) {
      // The selection wins over the pressed box, so that a menu can act on all selected boxes at
      // once.
      const inSelection = selectedBoxes()
      if (inSelection.length) return inSelection
      const pressed = event.target instanceof Element && checkBoxTargetFromElement(document(), event.target)
      if (pressed) return [pressed]
      // A press has put the caret beside the symbol.
      const caret = editor.snapshot.value.selection?.focus
      const paragraph = caret && findParagraph(document(), caret.blockId)
      // Both edges count: a symbol of length 1 at offset 4 is found with the caret at 4 or 5.
      const symbol =
        paragraph &&
        collectInlineControls(document(), paragraph).find(
          ({ kind, offset, length }) => kind === 'symbol' && offset <= caret.offset && caret.offset <= offset + length,
        )
      return symbol ? [symbol] : []
    },
    isCheckBoxLocked,
    tickCheckBoxes(boxes, checked) {
      // Boxes that already have the wanted state are left out, and if none remain no change is
      // made.
      const commands = boxes
        .filter((box) => !isCheckBoxLocked(box) && box.checked !== checked)
        .map(({ target }): DocxCommand => ({ type: 'checkBox.update', target, checked }))
      if (commands.length) editor.applyChanges(commands)
    },
    setCheckBoxSymbol({ id }, state, character) {
      // The character has to be among those offered for this state, since the font comes from that
      // entry. An unknown one is ignored.
      const symbol = CHECK_BOX_SYMBOLS[state].find(({ char }) => char === character)
      if (!symbol || editor.readonlySurface.value) return
      // The computed key becomes `checkedSymbol` or `uncheckedSymbol`, so the symbol of the other
      // state isn't touched. TypeScript can't follow such a key, hence the cast.
      editor.applyChange({
        type: 'checkBox.update',
        target: { kind: 'contentControl', id },
        [`${state}Symbol`]: symbol,
      } as DocxCommand)
    },

    formCheckBox,
    openFormCheckBox(fieldId) {
      const node = findInlineNode(document(), fieldId)?.node
      const form = node?.type === 'field' ? node.formField : undefined
      // Fields without a check box don't open the dialog.
      if (!form?.checkBox || editor.readonlySurface.value) return
      const { sizeHalfPoints, defaultChecked = false } = form.checkBox
      // The file counts in half points and the dialog in points. A box without a size of its own
      // shows 10, from the 20 half points assumed here, but isn't marked as exact.
      formCheckBox.value = {
        fieldId,
        isExact: sizeHalfPoints !== undefined,
        size: String((sizeHalfPoints ?? 20) / 2),
        defaultChecked,
        enabled: form.enabled !== false,
      }
    },
    saveFormCheckBox() {
      if (!formCheckBox.value) return
      const { fieldId, isExact, size, defaultChecked, enabled } = formCheckBox.value
      // The default becomes the current state as well, so saving also resets a box that was ticked
      // differently. A size of null stands for a box without an exact one.
      editor.applyChange({
        type: 'checkBox.update',
        target: { kind: 'formField', fieldId },
        checked: defaultChecked,
        defaultChecked,
        sizeHalfPoints: isExact ? checkBoxHalfPoints(size) : null,
        enabled,
      })
      formCheckBox.value = undefined
    },
  }
}
