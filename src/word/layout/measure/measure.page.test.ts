/*
 * Checks the run measurer in a real page, against what the browser draws or against sizes worked
 * out by hand. The fonts are resolved before any test, since widths taken from a substitute would
 * not match. The tests go through widths, hidden text, added advances, scaled letters, line
 * heights and the forgetting of measurements after a font load.
 */
import { beforeAll, expect, test } from 'vitest'
import { createOpenFontResolver } from '@/text/fonts/view'
import type { TextFormat } from '@/word/model'
import { withHiddenText } from '../rules/line-metrics'
import type { MeasurePiece } from '../rules/offset-text'
import { currentFontEpoch } from './measurement-state'
import { createRunMeasurer, type RunMeasurerOptions, withFontScale } from './run-measurer'

// Widths are right once the fonts are there, and those that come along are the same everywhere.
beforeAll(async () => {
  const fonts = createOpenFontResolver()
  await Promise.all(['Arimo', 'Cousine'].map((family) => fonts.resolve({ format: 'docx', family, characters: 'A' })))
})

const base: TextFormat = { fontFamily: 'Arimo', fontSizePt: 12 }
const piece = (text: string, format: TextFormat = {}, more: Partial<MeasurePiece> = {}): MeasurePiece => ({
  text,
  format,
  ...more,
})
const measurer = (pieces: MeasurePiece[], options?: RunMeasurerOptions) => createRunMeasurer(pieces, base, options)!

/** What the page draws. */
function drawn(text: string, css: string): number {
  // Set in 16 pixels, which is the 12 points of the base format, and without kerning. The span is
  // removed again, so calls don't pile up in the page.
  const span = document.body.appendChild(document.createElement('span'))
  span.style.cssText = `position: absolute; white-space: pre; font: 16px Arimo; font-kerning: none; ${css}`
  span.textContent = text
  const { width } = span.getBoundingClientRect()
  span.remove()
  return width
}

test('widths are those that the page draws', () => {
  const one = measurer([
    piece('Plain and '),
    piece('spaced', { characterSpacingPt: 2 }),
    piece(' CAPS', { allCaps: true }),
  ])
  expect(one.width(0, 5)).toBeCloseTo(drawn('Plain', ''), 1)
  // Offsets run on through the pieces: the first one has ten characters, so 10 to 16 is the
  // second.
  expect(one.width(10, 16)).toBeCloseTo(drawn('spaced', 'letter-spacing: 2pt'), 1)
  expect(one.width(3, 3)).toBe(0)
  // Measured at 20 pixels and divided by 1.25 again. The comparison is loose, within half a pixel,
  // because widths need not grow quite evenly with the size.
  const scaled = withFontScale(1.25, () => measurer([piece('Plain and ')]).width(0, 5))
  expect(scaled).toBeCloseTo(one.width(0, 5), 0)
})

test('hidden text takes no room until it is shown; advances count inside of a range', () => {
  const pieces = [piece('ab'), piece('hidden', { hidden: true }), piece('cd')]
  // The copy gives each call a list of its own, so no measurer is found again by the identity of
  // its list. The range covers 2 + 6 + 2 characters, with the hidden ones counted in the offsets
  // either way.
  const all = () => measurer([...pieces]).width(0, 10)
  const [seen, shown] = [all(), withHiddenText(true, all)]
  expect(shown - seen).toBeCloseTo(drawn('hidden', ''), 1)
  const wider = measurer([piece('abcd')], { spacing: [{ offset: 2, advancePt: 3 }] })
  // Three points are four pixels, and offset 2 lies inside of 0 to 4.
  expect(wider.width(0, 4) - measurer([piece('abcd')]).width(0, 4)).toBeCloseTo(4)
  // An advance at the very start of a range belongs to what comes before, so nothing is added
  // here.
  expect(wider.width(2, 4)).toBeCloseTo(measurer([piece('abcd')]).width(2, 4))
})

test('narrow letters keep their spacing', () => {
  const spacing = { characterSpacingPt: 3 }
  const [whole, half] = [100, 50].map((characterScalePercent) =>
    measurer([piece('word', { ...spacing, characterScalePercent })]).width(0, 4),
  )
  // Takes off four spacings of 3 points, 4 pixels each. Only the letters are then halved, and the
  // full 16 pixels come back on top.
  const letters = whole! - 4 * 4
  expect(half).toBeCloseTo(letters / 2 + 16, 0)
})

test('the highest font of a range gives its line the height', () => {
  const one = measurer([
    piece('small '),
    piece('LARGE', { fontSizePt: 24 }),
    piece('1', { fontSizePt: 40 }, { noteReference: true }),
  ])
  const height = (start: number, end: number) => {
    const { above, below } = one.reachOfRange(start, end)!
    return above + below
  }
  expect(height(0, 5)).toBeCloseTo(12 * 1.1499 * (4 / 3), 0)
  // The range also takes in the note reference at offset 11. Its 40 points must not count, so the
  // height is that of 24 points, about 36.8 pixels.
  expect(height(0, 12)).toBeCloseTo(24 * 1.1499 * (4 / 3), 0)
})

test('a font that loads makes only those texts measured anew that name it', () => {
  // Something must be measured first: a font load concerns the state only if the font's name is
  // among those measured in.
  measurer([piece('Plain')]).width(0, 5)
  const before = currentFontEpoch()
  const arrive = (family: string) => {
    // The face is never loaded; the listener gets its name from an event made by hand.
    const fontfaces = [new FontFace(family, 'local("none")')]
    document.fonts.dispatchEvent(new FontFaceSetLoadEvent('loadingdone', { fontfaces }))
  }
  arrive('Font of a menu')
  expect(currentFontEpoch()).toBe(before)
  arrive('arimo')
  expect(currentFontEpoch()).not.toBe(before)
})
