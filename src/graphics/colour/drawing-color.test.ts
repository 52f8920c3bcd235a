/*
 * Checks colours of DrawingML from element to CSS text, with one row for each sort of base colour
 * or change.
 */
import { expect, it } from 'vitest'
import { type ColorElement, cssOfChannels, drawingColorOf } from '.'

/**
 * Changes without an amount get no `val` at all, not an empty one, because a missing amount has a
 * default of its own when it is read.
 */
const colour = (name: string, val: string, ...changes: [name: string, val?: number][]): ColorElement => ({
  name: `a:${name}`,
  attributes: { val },
  children: changes.map(([change, amount]) => ({
    name: `a:${change}`,
    attributes: { ...(amount !== undefined && { val: String(amount) }) } as Record<string, string>,
    children: [],
  })),
})

it.each<[string, ColorElement, string | undefined]>([
  ['turns the hue and takes saturation away', colour('schemeClr', 'accent1', ['hueOff', 7_200_000]), '#C44472'],
  ['darkens', colour('schemeClr', 'accent1', ['lumMod', 75_000]), '#2F5597'],
  ['lightens', colour('schemeClr', 'accent1', ['lumMod', 40_000], ['lumOff', 60_000]), '#B4C7E7'],
  [
    'gives black a hue before it is lighter, as diagrams do between two colours',
    colour('srgbClr', '000000', ['hueOff', 11_143_000], ['satOff', 39_622], ['lumOff', 89_607]),
    '#DAEDEF',
  ],
  ['mixes light, not numbers', colour('srgbClr', '000000', ['tint', 75_000]), '#898989'],
  ['knows colours by name, also short ones', colour('prstClr', 'ltSteelBlue'), '#B0C4DE'],
  ['is see-through', colour('srgbClr', 'FF0000', ['alpha', 50_000]), 'rgba(255, 0, 0, 0.5)'],
  ['has nothing for a colour that no theme has', colour('schemeClr', 'phClr'), undefined],
])('%s', (_, element, css) => {
  // The theme here knows only accent1. For "phClr" it gives undefined, which has to pass through
  // as undefined, not as black; `found &&` keeps `cssOfChannels` from being called then.
  const found = drawingColorOf(element, (name) => (name === 'accent1' ? '4472C4' : undefined))
  expect(found && cssOfChannels(found)).toBe(css)
})
