/*
 * Measures texts on the canvas with a bounded cache, and works out by how much the page's kerning
 * differs from the canvas's. The correction draws the texts in a hidden element with and without
 * kerning, then takes off what the canvas already kerns, using the cached widths for that. Both
 * caches live in the measurement state that the caller hands in.
 */
import type { MeasurementState } from './measurement-state'
import { hiddenSpan, type Kerning, measureTextWithSpacing, probe } from './text-width'

const MOST_WIDTHS = 2048
const MOST_CHARACTERS = 262_144
const LONGEST_KEY = 8192

export function cachedTextWidth(
  context: CanvasRenderingContext2D,
  font: string,
  kerning: Kerning,
  text: string,
  state: MeasurementState,
  spacing = 0,
): number {
  const key = [font, kerning, spacing, text].join('\0')
  const known = state.widths.get(key)
  if (known !== undefined) return known
  state.stacks.add(font)
  context.font = font
  context.fontKerning = kerning
  const width = measureTextWithSpacing(context, text, spacing)
  // Such a width is returned but not kept, as storing it could push out a large share of the other
  // entries.
  if (key.length > LONGEST_KEY) return width
  // A map lists its keys in the order they were added, so the oldest go first; a hit doesn't make
  // an entry younger. Both limits count the new key: with 262,000 characters held, a key of 200
  // makes room first.
  for (const oldest of state.widths.keys()) {
    if (state.widths.size < MOST_WIDTHS && state.widthCharacters + key.length <= MOST_CHARACTERS) break
    state.widths.delete(oldest)
    state.widthCharacters -= oldest.length
  }
  state.widths.set(key, width)
  state.widthCharacters += key.length
  return width
}

/** What the page kerns beyond the canvas, in one element or across neighbouring ones. */
export function inlineKerningCorrection(
  context: CanvasRenderingContext2D,
  font: string,
  texts: readonly string[],
  state: MeasurementState,
): number {
  if (typeof document === 'undefined' || !document.body) return 0
  const key = JSON.stringify([font, ...texts])
  const known = state.inlineKerning.get(key)
  if (known !== undefined) return known
  const span = hiddenSpan(font, 'normal')
  if (texts.length === 1) span.textContent = texts[0]!
  else {
    // Separate elements show what is kerned across their borders, which one joined text would
    // hide.
    for (const text of texts) span.appendChild(document.createElement('span')).textContent = text
  }
  const onPage = probe(span, (element) => {
    const kerned = element.getBoundingClientRect().width
    element.style.fontKerning = 'none'
    return kerned - element.getBoundingClientRect().width
  })
  const width = (kerning: Kerning, text: string) => cachedTextWidth(context, font, kerning, text, state)
  // If kerning narrows the text by 2 pixels on the page and by 1.5 on the canvas, -2 + 1.5 leaves
  // a correction of -0.5.
  const correction = texts.reduce((rest, text) => rest - (width('normal', text) - width('none', text)), onPage)
  if (state.inlineKerning.size >= 256) state.inlineKerning.clear()
  state.inlineKerning.set(key, correction)
  return correction
}
