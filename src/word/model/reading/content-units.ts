/*
 * Cuts the body of a document at its headings into a flat list of units that hold block ids, not
 * blocks. A first pass gathers the headings among the top-level blocks, and a second gives each
 * one its stretch, parent and name. A chapter reaches to the next heading of the same or a lower
 * level number, so its ids include those of its subchapters, and a block can stand in several
 * units. Slugs are counted in one map for the whole call, so the order of the units decides which
 * of them gets a suffix.
 */
import type { ParagraphBlock, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { outlineLevelOf, paragraphStyleId, resolveStyle } from '../looks/style-cascade'
import { blockText, paragraphText } from '../text/text'

/** A part of a document along its headings. */
export interface ContentUnit {
  readonly id: string
  /** "leadIn": what stands between a heading and the first one below it. */
  readonly kind: 'frontMatter' | 'chapter' | 'leadIn'
  readonly title: string
  /** A name for its file. */
  readonly code: string
  /** 0 for the front matter, 1 to 9 for chapters. */
  readonly level: number
  readonly parentId?: string
  readonly headingBlockId?: string
  /** Blocks of the body. */
  readonly blockIds: readonly string[]
}

export interface ContentUnitOptions {
  readonly includeFrontMatter?: boolean
  readonly includeLeadIn?: boolean
  readonly includeEmptyLeadIn?: boolean
}

interface Heading {
  readonly paragraph: ParagraphBlock
  readonly level: number
  readonly index: number
}

/** The heading level of a paragraph of the body; 0 for body text. */
function levelOf({ styles }: WordDocument, paragraph: ParagraphBlock): number {
  const styleId = paragraphStyleId(paragraph)
  const style = resolveStyle(styles, styleId)
  const outline = outlineLevelOf(paragraph) ?? (style && outlineLevelOf(style))
  // An outline level, the paragraph's own before its style's, overrules the style's name. It
  // counts from 0: 0 gives 1 and 8 gives 9, while 9 or more is body text even in a style called
  // "Heading 1".
  if (outline !== undefined) return outline <= 8 ? outline + 1 : 0
  return Number(/^heading\s*([1-9])$/i.exec(styleId)?.[1] ?? 0)
}

const isBlank = (blocks: readonly WordBlock[]) => blocks.every((block) => blockText(block).trim() === '')
const idsOf = (blocks: readonly WordBlock[]) => blocks.map((block) => block.id)

const slugOf = (text: string) =>
  text
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 80)

/** The front matter, then each chapter, followed by its lead-in. */
export function documentContentUnits(
  document: WordDocument,
  { includeFrontMatter = true, includeLeadIn = true, includeEmptyLeadIn = false }: ContentUnitOptions = {},
): ContentUnit[] {
  const { blocks, contentControls } = document
  const headings = blocks.flatMap((block, index): Heading[] => {
    const level = block.type === 'paragraph' ? levelOf(document, block) : 0
    return level > 0 ? [{ paragraph: block as ParagraphBlock, level, index }] : []
  })
  const slugs = new Map<string, number>()
  const uniqueSlug = (text: string, fallback: string) => {
    const slug = slugOf(text) || fallback
    // A second "Scope" becomes "scope_2".
    const count = (slugs.get(slug) ?? 0) + 1
    slugs.set(slug, count)
    return count === 1 ? slug : `${slug}_${count}`
  }
  const units: ContentUnit[] = []
  // Without a heading the end is undefined, and the slice takes the whole document.
  const front = blocks.slice(0, headings[0]?.index)
  if (includeFrontMatter && !isBlank(front)) {
    const code = uniqueSlug('front_matter', '')
    const id = 'content-unit-front-matter'
    units.push({ id, kind: 'frontMatter', title: 'Front matter', code, level: 0, blockIds: idsOf(front) })
  }
  const chapterIds = new Map<Heading, string>()
  for (const [place, heading] of headings.entries()) {
    const { paragraph, level, index } = heading
    const headingBlockId = paragraph.id
    const later = headings.slice(place + 1)
    // With levels 1, 2, 2, 1 at blocks 0, 3, 5, 9, the first chapter ends before 9 and the second
    // before 5.
    const end = later.find((one) => one.level <= level)?.index ?? blocks.length
    const title = paragraphText(paragraph).trim() || `Untitled section ${place + 1}`
    const tag = contentControls
      .find(
        ({ rootBlockIds, blockIds }) => rootBlockIds?.includes(headingBlockId) || blockIds?.includes(headingBlockId),
      )
      ?.tag?.trim()
    // A tag is used as it stands and isn't counted among the slugs.
    const code = tag || uniqueSlug(title, `section_${place + 1}`)
    // In levels 1, 3, 2 the last heading belongs to the first. A parent stands earlier, so its id
    // is already in the map.
    const parent = headings.slice(0, place).findLast((one) => one.level < level)
    const id = `content-unit-chapter-${headingBlockId}`
    chapterIds.set(heading, id)
    const parentId = parent && chapterIds.get(parent)
    const blockIds = idsOf(blocks.slice(index, end))
    units.push({ id, kind: 'chapter', title, code, level, ...(parentId && { parentId }), headingBlockId, blockIds })

    const below = later[0]
    const leadIn = below && below.index < end ? blocks.slice(index + 1, below.index) : []
    // If the next heading isn't deeper, the text below this one is simply the chapter's. A lead-in
    // therefore has a level of 9 at most.
    if (!includeLeadIn || !below || below.index >= end || (isBlank(leadIn) && !includeEmptyLeadIn)) continue
    units.push({
      id: `content-unit-lead-in-${headingBlockId}`,
      kind: 'leadIn',
      title: '(lead-in)',
      code,
      level: level + 1,
      parentId: id,
      headingBlockId,
      blockIds: idsOf(leadIn),
    })
  }
  return units
}
