import type { MergeConflict } from '@/word/compare'
import { paragraphsOf, type WordBlock, type WordDocument } from '@/word/model'
import { collectNoteReferences } from '../references/notes'

type Side = 'local' | 'remote'

/** Selects on the pages of one of the two documents what both have changed. Nothing where it was deleted. */
export function conflictPlace({ beside, ...conflict }: MergeConflict, side: Side): string | undefined {
  const id = CSS.escape(beside?.[side] ?? conflict[side]?.id ?? '')
  if (!beside) return id === '' ? undefined : `[data-word-block-id="${id}"]`
  const { kind, variant } = beside
  if (!variant) return `#qrn-kit-docx-${kind}-${id}`
  return `[data-word-header-footer="${kind}"][data-word-header-footer-variant="${variant}"][data-word-section-id="${id}"]`
}

/** The blocks whose pages show it. */
export function conflictBlocks(document: WordDocument, { beside, ...conflict }: MergeConflict, side: Side): string[] {
  if (!beside) return conflict[side] ? [conflict[side].id] : []
  const { kind, [side]: id } = beside
  if (kind === 'footnote') {
    return collectNoteReferences(document, kind).flatMap(({ noteId, blockId }) => (noteId === id ? [blockId] : []))
  }
  // A first page has its own header, and endnotes stand behind everything.
  const blocks = kind === 'endnote' ? document.blocks : sectionBlocks(document, id)
  const paragraphs = paragraphsOf({ blocks })
  return [paragraphs[0], paragraphs.at(-1)].flatMap((one) => (one ? [one.id] : []))
}

function sectionBlocks({ blocks, sections }: WordDocument, id: string): readonly WordBlock[] {
  const isBreak = (block: WordBlock) => block.type === 'sectionBreak'
  const from =
    sections[0]?.id === id ? 0 : blocks.findIndex((one) => one.type === 'sectionBreak' && one.section.id === id) + 1
  const to = blocks.findIndex((block, at) => at >= from && isBreak(block))
  return blocks.slice(from, to < 0 ? undefined : to)
}
