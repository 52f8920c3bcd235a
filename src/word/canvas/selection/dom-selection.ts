import type { TextRange } from '@/word/model'
import { applySelectionToDom, domPointToPosition } from '../mapping/dom-positions'
import type { CanvasPorts } from '../canvas-props'
import { isSamePosition, isTextSelection } from './document-ranges'

export interface DomSelection {
  /** Takes over what the browser selected, if that isn't what it was given. */
  read(): void
  /** Gives the browser the model's selection while the pages have the keyboard. */
  write(): void
  /** What the browser does until then isn't what the person means. */
  suppress(milliseconds?: number): void
}

type Points = readonly [Node | null, number, Node | null, number]

const pointsOf = ({ anchorNode, anchorOffset, focusNode, focusOffset }: Selection): Points => [
  anchorNode,
  anchorOffset,
  focusNode,
  focusOffset,
]
const isSame = (a: Points | undefined, b: Points) => a !== undefined && a.every((one, index) => one === b[index])

/**
 * Keeps the browser's selection and the model's in step. Drawing pages moves the browser's selection as well; what counts
 * as a person's choice is only a selection other than the one that it was given last.
 */
export function createDomSelection({ props, host, emit }: CanvasPorts, isBusy: () => boolean): DomSelection {
  let given: Points | undefined
  let quietUntil = 0

  function selected(native: Selection): TextRange | undefined {
    const pages = host()
    const anchor = pages && domPointToPosition(pages, native.anchorNode, native.anchorOffset)
    const focus = pages && domPointToPosition(pages, native.focusNode, native.focusOffset)
    return anchor && focus ? { anchor, focus } : undefined
  }
  const isModels = (range: TextRange | undefined) =>
    range !== undefined &&
    isTextSelection(props.selection) &&
    isSamePosition(range.anchor, props.selection.anchor) &&
    isSamePosition(range.focus, props.selection.focus)

  return {
    suppress: (milliseconds = 300) => (quietUntil = performance.now() + milliseconds),
    read() {
      const native = getSelection()
      if (!native?.anchorNode || isBusy() || performance.now() < quietUntil) return
      const points = pointsOf(native)
      if (isSame(given, points)) return
      const range = selected(native)
      if (!range) return
      given = points
      if (!isModels(range)) emit('selectionChange', { kind: 'text', ...range })
    },
    write() {
      const pages = host()
      const native = getSelection()
      if (!pages || !native || isBusy() || !pages.contains(document.activeElement)) return
      // A selection that means the same place stays, so that a drag with the pointer isn't disturbed.
      if (!isModels(selected(native))) {
        const { selection } = props
        const shown =
          selection && !isTextSelection(selection) ? { anchor: selection.anchor, focus: selection.anchor } : selection
        if (!applySelectionToDom(pages, shown)) return
      }
      given = pointsOf(native)
    },
  }
}
