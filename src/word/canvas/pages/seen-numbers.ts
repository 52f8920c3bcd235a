/*
 * Gives a document whose list markers are counted as the final or original view shows them.
 * Paragraphs are first put into the form of that view, then the items that don't count are
 * collected, and the marker function numbers the rest. New markers are written into copies along
 * the path to each changed paragraph, while everything else keeps its identity, so callers can
 * compare by reference.
 */
import {
  mapParagraphs,
  type ParagraphBlock,
  paragraphForView,
  type WordBlock,
  type WordDocument,
  type WordStyle,
} from '@/word/model'
import { isMarkGone, isParagraphHidden } from '@/word/layout'

/** Marker texts by paragraph, counted without the excluded ones; nothing where they can't be had. */
export type ListMarkers = (
  document: WordDocument,
  excluded: readonly string[],
) => Readonly<Record<string, string>> | undefined

/** Items that a view of the tracked changes leaves out, or shows as one with a paragraph above: that one's number stays. */
function unseenItems(
  blocks: readonly WordBlock[],
  styles: readonly WordStyle[],
  view: string,
  found: string[] = [],
): string[] {
  // True while the paragraph before has lost its mark and its text runs on into this one.
  let isRunningOn = false
  for (const block of blocks) {
    // Cells add to the same list, but each starts without a run. The table itself ends the run
    // around it.
    if (block.type === 'table')
      for (const { cells } of block.rows) for (const cell of cells) unseenItems(cell.blocks, styles, view, found)
    const isGone = block.type === 'paragraph' && isMarkGone(block, view)
    const isUnseen = isGone && isParagraphHidden(block, styles, view)
    if (block.type === 'paragraph' && block.numbering && (isUnseen || isRunningOn)) found.push(block.id)
    // If A is shown without its mark, B is hidden and C is ordinary, the run passes through B, so
    // both B and C are left out. A hidden paragraph starts no run by itself.
    isRunningOn = isGone && (isRunningOn || !isUnseen)
  }
  return found
}

/**
 * Documents whose lists count only what a view of the tracked changes shows. Paragraphs whose number stays are the same
 * records.
 */
export function createSeenNumbers(markersOf: () => ListMarkers | undefined) {
  // Keeps the latest copy of each paragraph, so that the same marker gives the same record again.
  // Weak keys let entries go with their paragraphs.
  const renumbered = new WeakMap<ParagraphBlock, ParagraphBlock>()

  function withMarkers(blocks: readonly WordBlock[], markers: Readonly<Record<string, string>>): readonly WordBlock[] {
    let changed: WordBlock[] | undefined
    // The array is copied at the first change only; without one, the caller gets its own array
    // back.
    const put = (index: number, block: WordBlock) => ((changed ??= [...blocks])[index] = block)
    for (const [index, block] of blocks.entries()) {
      if (block.type === 'table') {
        const rows = block.rows.map((row) => {
          const cells = row.cells.map((cell) => {
            const inner = withMarkers(cell.blocks, markers)
            return inner === cell.blocks ? cell : { ...cell, blocks: inner }
          })
          return cells.every((cell, at) => cell === row.cells[at]) ? row : { ...row, cells }
        })
        if (rows.some((row, at) => row !== block.rows[at])) put(index, { ...block, rows })
      }
      const marker = markers[block.id]
      // A paragraph without a counted marker keeps the number it has.
      if (block.type !== 'paragraph' || !block.numbering || marker === undefined) continue
      if (marker === block.numbering.marker) continue
      let copy = renumbered.get(block)
      if (copy?.numbering?.marker !== marker) copy = { ...block, numbering: { ...block.numbering, marker } }
      renumbered.set(block, copy!)
      put(index, copy!)
    }
    return changed ?? blocks
  }

  let last: { readonly document: WordDocument; readonly view: string; readonly seen: WordDocument } | undefined
  return (document: WordDocument, view: string): WordDocument => {
    if (document.revisions.length === 0 || (view !== 'final' && view !== 'original')) return document
    // Compared by reference: only another document object or view leads to a new count.
    if (last?.document !== document || last.view !== view) last = { document, view, seen: counted(document, view) }
    return last.seen
  }

  function counted(document: WordDocument, view: string): WordDocument {
    // Lists as they were before their changes.
    const own = mapParagraphs(document.blocks, (paragraph) => paragraphForView(paragraph, view))
    const unseen = unseenItems(own, document.styles, view)
    const isCounted = unseen.length > 0 || own !== document.blocks
    // Where no markers can be had, the blocks of the view go out with the numbers they carry.
    const markers = isCounted ? markersOf()?.({ ...document, blocks: own }, unseen) : undefined
    const blocks = markers ? withMarkers(own, markers) : own
    return blocks === document.blocks ? document : { ...document, blocks }
  }
}
