/*
 * Checks that the stops worked out for a new tab, once merged over the inherited ones, leave the
 * target and the stops still needed.
 */
import { expect, test } from 'vitest'
import type { TabStop } from '../records/format'
import { mergeTabStops, tabStopsTo } from './tab-stop'

const centre: TabStop = { positionPt: 225, alignment: 'center' }
const right: TabStop = { positionPt: 451, alignment: 'right' }
const edge: TabStop = { positionPt: 698, alignment: 'right' }

test.each([
  ['the first stop', {}, 0, false, [edge]],
  ['stops of a narrower page', { own: [centre, right] }, 0, false, [edge]],
  ['stops of the style', { inherited: [centre, right] }, 0, false, [edge]],
  ['a stop that the tab before uses', { own: [centre], inherited: [right] }, 1, false, [centre, edge]],
  ['none if all are needed', { own: [centre] }, 0, true, [centre, edge]],
])('a tab to the edge passes what is in its way: %s', (_, stops, before, keepsAll, expected) => {
  const own = tabStopsTo(edge, stops, before, keepsAll)
  // Inherited stops go only through this merge: with 225 and 451 inherited, `own` holds a "clear"
  // for each plus 698, which leaves 698 alone.
  expect(mergeTabStops('inherited' in stops ? stops.inherited : [], own)).toEqual(expected)
})
