import { projectDocumentTableStyles, type WordBlock, type WordDocument, type WordNote } from '@/word/model'
import { linesWithin } from '../blocks/paragraph-cut'
import { type FlowContext, paragraphBox } from '../blocks/paragraph-lines'
import { paragraphPiece, textLength } from '../blocks/paragraph-piece'
import type { FootnoteCarry, PlacedFootnote } from '../page'
import { blockBox, contentHeight } from '../tables/row-heights'
import { noteBlocksOf, noteSeparatorParagraphs, type SeparatorPart, separatorsOf } from './note-paragraphs'

/** The notes at the foot of a page while it fills. Values are never changed: a try that fails leaves no trace. */
export interface FootnoteArea {
  readonly placed: readonly PlacedFootnote[]
  /** Pixels, with the line above the notes. */
  readonly height: number
  /** Begins with notes of the page before. */
  readonly continued: boolean
  /** What has no room here. */
  readonly carry: readonly FootnoteCarry[]
}

export const NO_FOOTNOTES: FootnoteArea = { placed: [], height: 0, continued: false, carry: [] }

/** Places the footnotes of one document below the text of its pages. */
export class FootnotePlacer {
  private readonly notes: ReadonlyMap<string, WordNote>

  constructor(
    private readonly document: WordDocument,
    private readonly context: FlowContext,
  ) {
    this.notes = new Map(document.footnotes.map((note) => [note.id, note]))
  }

  has(noteId: string): boolean {
    return this.notes.has(noteId)
  }

  private separatorHeight(part: SeparatorPart, width: number): number {
    const content = separatorsOf(this.document.settings, 'footnote')[part]
    if (part === 'continuationNotice' && !content) return 0
    return contentHeight(noteSeparatorParagraphs('footnote', part, content), width, this.context)
  }

  /**
   * The area with more notes, which may grow to a height; what has no room is carried on. Nothing when one of them can't
   * even begin. `isContinued`: these notes began on the page before.
   */
  add(
    area: FootnoteArea,
    parts: readonly FootnoteCarry[],
    most: number,
    width: number,
    isContinued = false,
  ): FootnoteArea | undefined {
    let { height } = area
    const placed = [...area.placed]
    const carry = [...area.carry]
    if (placed.length === 0 && parts.length > 0)
      height += this.separatorHeight(isContinued ? 'continuationSeparator' : 'separator', width)
    const notice = this.separatorHeight('continuationNotice', width)
    for (const part of parts) {
      // Notes keep their order: behind one that goes on elsewhere, the next begin there.
      if (carry.length > 0) {
        carry.push(part)
        continue
      }
      const own = noteBlocksOf(this.notes.get(part.noteId)!, 'footnote')
      const { blocks } = projectDocumentTableStyles({ blocks: own, tableStyles: this.document.tableStyles })
      let begins = isContinued
      for (let index = part.blockIndex; index < blocks.length; index++) {
        const offset = index === part.blockIndex ? part.offset : 0
        const whole = this.rest(blocks[index]!, offset)
        const entry = { noteId: part.noteId, first: index === 0 && offset === 0 }
        const box = whole.type === 'paragraph' ? paragraphBox(whole, width, this.context) : undefined
        const { before, height: room, after } = box ?? blockBox(whole, width, this.context)
        const full = before + room + after
        const isForced = isContinued && placed.length === 0
        // What isn't cut, and is higher than a page, would be carried on for ever.
        if (height + full <= most + 0.01 || (isForced && !(box && box.lines.length > 1))) {
          placed.push({ ...entry, block: whole })
          height += full
          begins = true
          continue
        }
        const free = most - height - notice - before
        let cut: number | undefined
        if (box && whole.type === 'paragraph') {
          const lines = linesWithin(whole, box, free, this.context) ?? (isForced ? 1 : undefined)
          cut = lines === undefined || lines >= box.lines.length ? undefined : box.lines[lines - 1]?.end
          if (cut !== undefined) {
            placed.push({ ...entry, block: paragraphPiece(whole, 0, cut, this.context.view) })
            height += before + box.lines.slice(0, lines).reduce((sum, line) => sum + line.height, 0)
            begins = true
          }
        }
        if (!begins) return undefined
        carry.push({ noteId: part.noteId, blockIndex: index, offset: offset + (cut ?? 0) })
        height += notice
        break
      }
    }
    return { placed, height, continued: area.continued || isContinued, carry }
  }

  private rest(block: WordBlock, offset: number): WordBlock {
    if (offset === 0 || block.type !== 'paragraph') return block
    return paragraphPiece(block, offset, textLength(block, this.context.view), this.context.view)
  }
}
