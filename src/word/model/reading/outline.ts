import type { WordDocument } from '../records/document'
import { headingLevelOf } from '../structure'
import { inlineText } from '../text/text'
import { paragraphsOf } from '../text/walk'

export interface OutlineEntry {
  readonly id: string
  readonly blockId: string
  /** 1 to 9. */
  readonly level: number
  readonly text: string
  /** The heading's number, as it stands before the text. */
  readonly marker?: string
}

const outlines = new WeakMap<WordDocument['blocks'], readonly OutlineEntry[]>()

/** The headings in reading order. Empty ones, and those that a generated list repeats, are left out. */
export function documentOutline(document: WordDocument): readonly OutlineEntry[] {
  const known = outlines.get(document.blocks)
  if (known) return known
  const entries = paragraphsOf(document).flatMap((paragraph): OutlineEntry[] => {
    const level = paragraph.generatedList ? undefined : headingLevelOf(document, paragraph)
    const text = level === undefined ? '' : inlineText(paragraph.children, 'caption').replaceAll('\uFFFC', '').trim()
    if (level === undefined || text === '') return []
    const { id: blockId, numbering } = paragraph
    const marker = numbering?.marker.trim()
    return [{ id: `outline-${blockId}`, blockId, level, text, ...(marker && { marker }) }]
  })
  outlines.set(document.blocks, entries)
  return entries
}
