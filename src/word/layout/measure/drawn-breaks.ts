import { remember } from './measurement-state'
import { probe } from './text-width'

/** The last words asked for. Their breaks don't depend on a font. */
const known = new Map<string, readonly number[]>()
const MOST = 4096

/** Lines so far apart that letters of another font never seem to stand on the next one. */
const LINE = 200
const STYLE = `all: initial; position: fixed; visibility: hidden; width: 0; white-space: pre-wrap; font: 10px/${LINE}px sans-serif`

/** Behind a question mark in an address, text is drawn so that its line goes on. */
const KEPT = /\?(?=[\p{L}\p{N}])/u

/**
 * Where the page itself may end a line within a text without spaces, by the rules and dictionaries of all scripts. Nothing
 * where there is no page.
 */
export function drawnBreaks(word: string): readonly number[] | undefined {
  const found = known.get(word)
  if (found) return found
  if (typeof document === 'undefined' || !document.body) return undefined
  const box = document.createElement('span')
  box.style.cssText = STYLE
  box.textContent = word
  const ends = probe(box, ({ firstChild }) => {
    const range = document.createRange()
    const lineAt = (offset: number): number | undefined => {
      range.setStart(firstChild!, offset)
      range.setEnd(firstChild!, offset + 1)
      return [...range.getClientRects()].at(-1)?.top
    }
    const breaks: number[] = []
    let last = lineAt(0) ?? 0
    for (let offset = 1; offset < word.length; offset++) {
      const top = lineAt(offset) ?? last
      if (top > last + LINE / 2) breaks.push(offset)
      last = Math.max(last, top)
    }
    return breaks.filter((end) => !KEPT.test(word.slice(end - 1, end + 2)))
  })
  return remember(known, word, ends, MOST)
}
