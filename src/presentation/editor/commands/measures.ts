/*
 * Reads and sets the numbers for place, size and turn of a selection. Elements are first gathered
 * into units, a group or an element on its own, and both reading and setting work on these units.
 * Setting turns the typed value into a direct geometry change for one element, or into a shift,
 * turn or scale relative to the present frame for several.
 */
import { commonLength, frameOf, outerBox, selectionBounds } from '@/graphics/shapes'
import { type EditorAction, fittingSizes, type PptxElement } from '../../model'
import { groupOf } from '../deck-selection'

/** Place, size and turn of what is selected, as numbers that can be typed. Lengths are in pixels. */
export type Measure = 'x' | 'y' | 'width' | 'height' | 'rotation'

type Measured = Readonly<Record<Measure, number>> & { readonly members: readonly PptxElement[] }

/** A group is measured as a whole. */
function measured(elements: readonly PptxElement[]): Measured[] {
  // The prefix keeps the id of a lone element apart from group ids. Units stay in the order in
  // which their first members come.
  const units = new Map<string, PptxElement[]>()
  for (const element of elements) {
    const key = groupOf(element) ?? `element ${element.id}`
    units.set(key, [...(units.get(key) ?? []), element])
  }
  return [...units.values()].map((members) => {
    const frames = members.map(frameOf)
    const [only, another] = frames
    // Members that are turned differently count as 0, so a typed angle is then added to the turn
    // of each.
    const turn = commonLength(frames.map(({ rotation }) => rotation)) ?? 0
    return another ? { ...selectionBounds(frames.map(outerBox))!, rotation: turn, members } : { ...only!, members }
  })
}

/** Nothing while the elements differ in it. */
export const commonMeasure = (elements: readonly PptxElement[], measure: Measure): number | undefined =>
  commonLength(measured(elements).map((one) => one[measure]))

/** Gives it to each element and group. Those that keep their proportions grow both ways. */
export function measureActions(
  slideId: string,
  elements: readonly PptxElement[],
  measure: Measure,
  value: number,
): EditorAction[] {
  const isSize = measure === 'width' || measure === 'height'
  // Sizes below 1 become 1, so nothing collapses or turns inside out.
  const wanted = isSize ? Math.max(1, value) : value
  return measured(elements).flatMap(({ members, ...frame }): EditorAction | EditorAction[] => {
    const elementIds = members.map(({ id }) => id)
    // A flat line may have a height of 0, and the lower limit of 1 avoids a division by it.
    const factor = wanted / Math.max(1, frame[measure])
    const keepsRatio = members.some(({ locks }) => locks?.noChangeAspect)
    const other = measure === 'width' ? 'height' : 'width'
    if (members.length === 1) {
      // With its proportions kept, a box of 100 by 50 that gets a width of 200 has factor 2 and so
      // a height of 100.
      const box = { [measure]: wanted, ...(isSize && keepsRatio && { [other]: frame[other] * factor }) }
      const elementId = elementIds[0]!
      return [
        { type: 'updateElementGeometry', slideId, elements: [{ elementId, ...box }] },
        ...fittingSizes(slideId, members, new Map([[elementId, box]])),
      ]
    }
    const target = { slideId, elementIds }
    // Groups are moved by a difference: from 400 to a typed 10 it is -390 for all members, which
    // keeps their distances.
    const by = wanted - frame[measure]
    if (measure === 'rotation') return { type: 'rotateSelection', ...target, delta: by }
    if (!isSize) return { type: 'nudgeSelection', ...target, dx: 0, dy: 0, [measure === 'x' ? 'dx' : 'dy']: by }
    const [scaleX, scaleY] = measure === 'width' ? [factor, keepsRatio ? factor : 1] : [keepsRatio ? factor : 1, factor]
    return { type: 'transformSelection', ...target, scaleX, scaleY }
  })
}
