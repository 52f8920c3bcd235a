import type { DrawingBinding } from './drawing-binding'
import type { DrawingSelection } from './drawing-selection'
import type { DiagramEditor, NewElementKind, TextBoxOptions } from './editor-context'

/** Ids for new elements, and the box for text. */
export function useNewElements(
  drawing: DrawingBinding,
  selection: DrawingSelection,
): Pick<DiagramEditor, 'nextIdentity' | 'insertTextBox'> {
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

  return {
    nextIdentity,
    insertTextBox({ text = 'Text box', ...place }: TextBoxOptions = {}) {
      const { value: page } = selection.page
      if (!page || !drawing.isEditable.value) return undefined
      const width = Math.max(48, place.width ?? 220)
      const height = Math.max(28, place.height ?? 56)
      const { x = Math.max(20, (page.width - width) / 2), y = Math.max(20, (page.height - height) / 2) } = place
      const done = drawing.run([
        {
          type: 'text-box.insert',
          pageId: page.id,
          textBox: {
            ...nextIdentity('text-box'),
            kind: 'shape',
            shapeType: 'rect',
            name: 'Text Box',
            x,
            y,
            width,
            height,
            text,
            fill: 'transparent',
            stroke: 'transparent',
            strokeWidth: 1,
            textAlignment: 'left',
            verticalAlignment: 'middle',
            zIndex: page.elements.reduce((highest, { zIndex }) => Math.max(highest, zIndex + 1), 0),
          },
        },
      ])
      if (!done || done.noop) return undefined
      selection.select(done.createdIds)
      return done.createdIds[0]
    },
  }
}
