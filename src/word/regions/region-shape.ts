import { computed, shallowRef, watch } from 'vue'
import { findInlineNode, type CommandControls, type DocxCommand, type WordBlock } from '@/word/model'
import { wordAttributes as marks } from '@/word/render'
import type { RegionSession } from './region-session'
import { textFrame } from './text-frame'
import type { TextRegion } from './text-region'
import { textBoxChanges } from './texts-beside'

export interface RegionShapePorts {
  readonly session: RegionSession
  /** Holds the drawn region, and the editor that lies over a shape. */
  readonly host: () => HTMLElement | null
  readonly zoom: () => number
  /** Commands for text go to the shape's text from now on, or with nothing to the region again. */
  readonly open: (text: TextRegion | undefined) => void
}

const SHAPE = `[${marks.drawingElementId}]`

/** Where a shape stands in what holds the drawn region. */
function placeIn(outer: HTMLElement, shape: Element) {
  const [own, around] = [shape.getBoundingClientRect(), outer.getBoundingClientRect()]
  return {
    left: `${own.left - around.left - outer.clientLeft}px`,
    top: `${own.top - around.top - outer.clientTop}px`,
    width: `${own.width}px`,
    minHeight: `${own.height}px`,
  }
}

/** The text of a shape in a header or footer, while it is typed. */
export function useRegionShape({ session, host, zoom, open }: RegionShapePorts) {
  const { snapshot, write } = session
  const place = shallowRef<{ readonly drawingId: string; readonly elementId: string }>()
  const box = shallowRef<ReturnType<typeof placeIn>>()
  const text = shallowRef<TextRegion>()

  function elementAt(at: typeof place.value) {
    const node = at && snapshot.value && findInlineNode(snapshot.value.document, at.drawingId)?.node
    return node && node.type === 'inlineDrawing' ? node.elements.find(({ id }) => id === at!.elementId) : undefined
  }
  const element = computed(() => elementAt(place.value))
  const frame = computed(() => {
    if (!element.value) return undefined
    const { widthPx, style } = textFrame(element.value, snapshot.value!.document.styles)
    return { widthPx, style: { ...box.value, ...style(element.value, zoom()) } }
  })

  function close() {
    if (!place.value) return
    text.value?.handOver()
    place.value = undefined
    text.value = undefined
    open(undefined)
  }
  // Whoever goes on elsewhere has ended it.
  watch(
    () => snapshot.value?.selection?.objectIds?.[0],
    (id) => id !== place.value?.drawingId && close(),
  )

  return {
    element,
    frame,
    text,
    close,
    /** Opens the text of the selected shape where it was pressed. Most shapes lie behind the lines. */
    press({ clientX, clientY }: MouseEvent) {
      const outer = host()
      const isPressed = (one: Element) => {
        const { left, top, right, bottom } = one.getBoundingClientRect()
        return left <= clientX && clientX <= right && top <= clientY && clientY <= bottom
      }
      const drawn = [...(outer?.querySelectorAll(SHAPE) ?? [])].findLast(isPressed)
      const drawing = drawn?.closest(`[${marks.nodeId}]`)
      if (!outer || !drawn || !drawing) return
      const [drawingId, elementId] = [drawing.getAttribute(marks.nodeId)!, drawn.getAttribute(marks.drawingElementId)!]
      const shape = elementAt({ drawingId, elementId })
      if (shape?.text === undefined || snapshot.value?.selection?.objectIds?.[0] !== drawingId) return
      box.value = placeIn(outer, drawn)
      place.value = { drawingId, elementId }
    },
    opened(region: TextRegion) {
      text.value = region
      open(region)
    },
    change(blocks: readonly WordBlock[], made: CommandControls, ticked: readonly DocxCommand[]) {
      if (!place.value) return
      const changes = textBoxChanges(snapshot.value!.document, element.value, blocks)
      write([{ type: 'drawing.element.update', ...place.value, changes, ...made }, ...ticked])
    },
  }
}
