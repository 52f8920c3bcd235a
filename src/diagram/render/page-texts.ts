/*
 * Gathers which characters each font has to supply, so that callers can load fonts before they
 * paint. It walks the elements and their children and collects letters in one set per font, which
 * become strings at the end.
 */
import type { VsdxElement, VsdxPage, VsdxTextFormat } from '../model'
import { cssFont, displayedText, textStyle } from './text-style'

/** The characters that a page shows, by the CSS font that they are drawn in. */
export function pageTexts({ elements }: VsdxPage): Map<string, string> {
  const letters = new Map<string, Set<string>>()
  const add = (text: string | undefined, format: VsdxTextFormat | undefined) => {
    if (!text) return
    // One fixed size lets texts that differ only in size share an entry.
    const font = cssFont({ ...textStyle(format, 13), size: 16 })
    let known = letters.get(font)
    if (!known) letters.set(font, (known = new Set()))
    // Iterating a string goes by code points, so an emoji isn't cut into halves.
    for (const letter of displayedText(text, format)) known.add(letter)
  }
  const visit = (element: VsdxElement) => {
    // Leaving here also skips all children of a hidden element.
    if (element.hidden || element.kind === 'image') return
    const { textRuns, text, textFormat } = element
    if (textRuns?.length) {
      for (const run of textRuns) {
        add(run.text, run.format ?? textFormat)
        add(run.paragraphFormat?.bullet, run.format ?? textFormat)
      }
    } else add(text, textFormat)
    if (element.kind !== 'shape') return
    for (const slot of element.geometry?.textSlots ?? []) add(slot.text, textFormat)
    element.children?.forEach(visit)
  }
  elements.forEach(visit)
  // Each character stands once, in the order it was first met: "hello" gives "helo".
  return new Map(Array.from(letters, ([font, set]) => [font, [...set].join('')]))
}
