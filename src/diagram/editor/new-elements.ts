import { selectOnceAdded } from '@/ui/canvas'
import type { VsdxAction, VsdxElement, VsdxShape } from '../model'
import { vsdxTextBounds } from '../render'
import type { DrawingBinding } from './drawing-binding'
import type { DrawingSelection } from './drawing-selection'
import type { DiagramEditor, NewElementKind, TextBoxOptions } from './editor-context'
import { coveredNameActions } from './stage/covered-names'

/** What letters get whose size nobody has chosen. */
const USUAL = { fontSizePt: 12 }

/** A shape that says how large its letters are. */
export function withLetterSizes<T extends Pick<VsdxShape, 'textFormat' | 'textRuns'>>(shape: T): T {
  const { textFormat, textRuns } = shape
  return {
    ...shape,
    textFormat: { ...USUAL, ...textFormat },
    ...(textRuns && { textRuns: textRuns.map((run) => ({ ...run, format: { ...USUAL, ...run.format } })) }),
  }
}

const textBounds = (shape: VsdxShape) => vsdxTextBounds(withLetterSizes(shape))

/** As high as the shape is, or higher where its text needs that. */
export function heightForText(shape: VsdxShape): number {
  const overflow = shape.textDirection === 'vertical' ? 0 : (textBounds(shape)?.overflowY ?? 0)
  return shape.height + Math.ceil(overflow)
}

/** The height of a text box at another width, where it is as high as its text. */
export function heightAtWidth(box: VsdxElement, width: number): number | undefined {
  if (!isTextBox(box) || box.rotation || box.textDirection === 'vertical') return undefined
  const [own, next] = [box.width, width].map((one) => {
    const { content, margins: { top = 0, bottom = 0 } = {} } = textBounds({ ...box, width: one }) ?? {}
    return content && Math.ceil(content.height + top + bottom)
  })
  return own !== undefined && Math.abs(own - box.height) < 2 ? next : undefined
}

/** How wide the lines are that somebody broke. */
const lineWidth = (box: VsdxShape): number => textBounds({ ...box, width: 100_000 })?.content.width ?? 0

/**
 * What becomes of the box when its letters change: a title keeps its lines as far as the page has room, and all of the
 * text is seen.
 */
export function boxForLetters(before: VsdxShape, now: VsdxShape, pageWidth: number): Partial<VsdxShape> {
  const { x, width, textAlignment = 'center' } = now
  const { lineCount = 0, margins: { left = 0, right = 0 } = {} } = textBounds(before) ?? {}
  const isTitle = now.textDirection !== 'vertical' && lineCount > 0 && lineCount <= 2
  const middle = x + width / 2
  const room = { left: pageWidth - x, center: 2 * Math.min(middle, pageWidth - middle), right: x + width }[
    textAlignment
  ]
  const [was, is] = [lineWidth(before), lineWidth(now)]
  const inner = width - left - right
  const needed = Math.ceil(left + right + (was <= inner ? is : (inner * is) / was)) + 1
  const wide = isTitle ? Math.max(width, Math.min(needed, room)) : width
  const share = { left: 0, center: 0.5, right: 1 }[textAlignment]
  const widened = wide > width ? { x: x - (wide - width) * share, width: wide } : {}
  const height = heightForText({ ...now, ...widened })
  return { ...widened, ...(height > now.height && { height }) }
}

/** Nothing is seen of it but its text, with which it grows. Others stay as large as they were made. */
export const isTextBox = (element: VsdxElement): element is VsdxShape =>
  element.kind === 'shape' && element.fill === 'transparent' && element.stroke === 'transparent'

/** What every new text box has in common. */
export const TEXT_BOX = {
  kind: 'shape',
  shapeType: 'rect',
  name: 'Text Box',
  fill: 'transparent',
  stroke: 'transparent',
  strokeWidth: 1,
  textAlignment: 'left',
  verticalAlignment: 'middle',
} as const

const ADDING: readonly VsdxAction['type'][] = ['element.add', 'elements.duplicate', 'image.insert', 'text-box.insert']

/** Ids for new elements, the box for text, and how elements come into the drawing. */
export function useNewElements(
  drawing: DrawingBinding,
  selection: DrawingSelection,
  /** Gives a text the colour that its page has for texts. */
  dress: (textBox: VsdxShape) => VsdxShape = (textBox) => textBox,
): Pick<DiagramEditor, 'nextIdentity' | 'insertTextBox' | 'run'> {
  /** Given out, but perhaps not in the drawing yet. */
  const numbers = new Set<number>()
  let session = drawing.session.value

  function nextIdentity(kind: NewElementKind) {
    const { value: current } = drawing.session
    if (!current) throw new Error('VSDX editor has no open document')
    if (session !== current) numbers.clear()
    session = current
    const sourceShapeId = current.nextSourceShapeId(numbers)
    numbers.add(sourceShapeId)
    const id = current.sharedElementId(sourceShapeId) ?? `${kind}-${crypto.randomUUID()}`
    return { id, sourceShapeId }
  }

  function selectLater() {
    selectOnceAdded({
      subscribe: (listener) =>
        drawing.session.value!.subscribe((_, change) => listener(change?.source === 'collaboration')),
      elementIds: () => selection.page.value?.elements.map(({ id }) => id) ?? [],
      place: () => [drawing.ownSteps(), selection.page.value?.id, ...selection.elementIds.value].join(' '),
      select: (added) => selection.select(added),
    })
  }

  function run(actions: readonly VsdxAction[], { keepsSelection = false } = {}) {
    const { value: before } = selection.page
    const done = drawing.run(actions)
    const { value: after } = selection.page
    if (done && before && after?.id === before.id) {
      drawing.run(coveredNameActions(before, after), { continuesStep: true })
    }
    // What is typed next is meant for the new element, not for the one that was selected before.
    if (!keepsSelection && (!done || done.noop) && actions.some(({ type }) => ADDING.includes(type))) {
      selection.clear()
      if (done) selectLater()
    }
    return done
  }

  return {
    run,
    nextIdentity,
    insertTextBox({ text = 'Text box', textRuns, ...place }: TextBoxOptions = {}) {
      const { value: page } = selection.page
      if (!page || !drawing.isEditable.value) return undefined
      const width = Math.max(48, place.width ?? 220)
      const height = Math.max(28, place.height ?? 56)
      const { middle = { x: page.width / 2, y: page.height / 2 } } = place
      const { x = Math.max(20, middle.x - width / 2), y = Math.max(20, middle.y - height / 2) } = place
      const textBox = dress({
        ...nextIdentity('text-box'),
        ...TEXT_BOX,
        x,
        y,
        width,
        height,
        text,
        ...(textRuns && { textRuns }),
        zIndex: page.elements.reduce((highest, { zIndex }) => Math.max(highest, zIndex + 1), 0),
      })
      const needed = heightForText(textBox)
      // Near the edge of the page somebody has pointed to its beginning, not drawn it.
      const kept = (start: number, size: number, side: number) =>
        place.width !== undefined || start > side ? start : Math.min(start, Math.max(0, side - size))
      const corner = { x: kept(x, width, page.width), y: kept(y, needed, page.height) }
      const done = run([
        { type: 'text-box.insert', pageId: page.id, textBox: { ...textBox, ...corner, height: needed } },
      ])
      if (!done || done.noop) return undefined
      selection.select(done.createdIds)
      return done.createdIds[0]
    },
  }
}
