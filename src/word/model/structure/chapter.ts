/*
 * Divides a document into chapters by its headings and records for each block its chapter and its
 * place in reading order. buildChapterIndex walks the blocks once, going into table cells, and
 * asks headingLevelOf about each paragraph. The headings open at that moment are shared by the
 * whole walk, so a heading in a cell also governs the blocks after its table.
 */
import type { ParagraphBlock, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { outlineLevelOf, paragraphStyleId, resolveStyle } from '../looks/style-cascade'
import { paragraphText } from '../text/text'

/** A paragraph's heading level, 1 to 9, by its style's name or its outline level. */
export function headingLevelOf(document: Pick<WordDocument, 'styles'>, paragraph: ParagraphBlock): number | undefined {
  const styleId = paragraphStyleId(paragraph)
  // The style id is tried first, so Heading2 gives 2 without the style being looked up.
  const byId = /^heading([1-9])$/i.exec(styleId)?.[1]
  if (byId) return Number(byId)
  const style = resolveStyle(document.styles, styleId)
  const byName = style?.builtIn === false ? undefined : /^heading\s+([1-9])$/i.exec(style?.name ?? '')?.[1]
  if (byName) return Number(byName)
  // The paragraph's own outline level goes before its style's. Levels count from 0, so 0 gives 1
  // and 8 gives 9; one outside that range means no heading, and the looser match below isn't
  // tried.
  const outline = outlineLevelOf(paragraph) ?? (style && outlineLevelOf(style))
  if (outline !== undefined) return outline >= 0 && outline <= 8 ? outline + 1 : undefined
  const inEither = /heading\s*([1-9])/i.exec(`${styleId} ${style?.name ?? ''}`)?.[1]
  return inEither ? Number(inEither) : undefined
}

export interface OutlineChapter {
  /** Stays while the headings above it keep their titles and places. */
  readonly key: string
  readonly title: string
  /** 0 for what stands before the first heading. */
  readonly level: number
  readonly headingBlockId?: string
  readonly blockIds: readonly string[]
}

export interface ChapterEntry {
  readonly block: WordBlock
  readonly chapter: OutlineChapter
  readonly order: number
  readonly parentTableId?: string
}

export interface ChapterIndex {
  /** One for each block in reading order, those in tables included. */
  readonly entries: readonly ChapterEntry[]
  readonly index: {
    readonly chapters: readonly OutlineChapter[]
    readonly chapterByBlockId: ReadonlyMap<string, OutlineChapter>
    readonly orderByBlockId: ReadonlyMap<string, number>
  }
}

/**
 * Runs of other characters than letters and digits become one hyphen: "1. Über uns!" gives
 * 1-über-uns. A title without letters or digits gives untitled.
 */
const slugOf = (title: string) =>
  title
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '') || 'untitled'

export function buildChapterIndex(document: WordDocument): ChapterIndex {
  type Open = OutlineChapter & { readonly blockIds: string[] }
  const root: Open = { key: 'document', title: 'Document', level: 0, blockIds: [] }
  const chapters = new Map<string, Open>([[root.key, root]])
  const chapterByBlockId = new Map<string, OutlineChapter>()
  const orderByBlockId = new Map<string, number>()
  const entries: ChapterEntry[] = []
  const uses = new Map<string, number>()
  let headings: readonly Open[] = []

  const open = (paragraph: ParagraphBlock, level: number): Open => {
    const title = paragraphText(paragraph).trim() || `Heading ${level}`
    // Closes headings from this level down: with levels 1 and 2 open, a new level 2 keeps just the
    // first.
    const above = headings.slice(0, level - 1)
    // Takes the last part of each key above, with its count. Intro at level 1 gets /intro#1, and
    // Scope at level 2 below it gets intro#1/scope#1; a second Intro gets /intro#2.
    const base = `${above.map(({ key }) => key.slice(key.lastIndexOf('/') + 1)).join('/')}/${slugOf(title)}`
    const count = (uses.get(base) ?? 0) + 1
    uses.set(base, count)
    const chapter: Open = { key: `${base}#${count}`, title, level, headingBlockId: paragraph.id, blockIds: [] }
    headings = [...above, chapter]
    return chapter
  }
  const walk = (blocks: readonly WordBlock[], parentTableId?: string) => {
    for (const block of blocks) {
      const level = block.type === 'paragraph' ? headingLevelOf(document, block) : undefined
      if (level !== undefined) open(block as ParagraphBlock, level)
      const chapter = headings.at(-1) ?? root
      // The root is in the map from the start, so it is listed even when empty. Setting a chapter
      // again keeps its place.
      chapters.set(chapter.key, chapter)
      chapter.blockIds.push(block.id)
      chapterByBlockId.set(block.id, chapter)
      orderByBlockId.set(block.id, entries.length)
      entries.push({ block, chapter, order: entries.length, ...(parentTableId !== undefined && { parentTableId }) })
      if (block.type !== 'table') continue
      // The table has its own entry before those of its cells, whose blocks name the nearest table
      // around them.
      for (const row of block.rows) for (const cell of row.cells) walk(cell.blocks, block.id)
    }
  }
  walk(document.blocks)
  return { entries, index: { chapters: [...chapters.values()], chapterByBlockId, orderByBlockId } }
}
