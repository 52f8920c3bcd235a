/*
 * Turns a section's page size, margins, header, footer and column settings into the box that body
 * text may fill, in pixels. The width between the side margins comes first, because header and
 * footer blocks are laid out at that width before their heights can push the body inward. What
 * remains between the two is the body height. Vertical text swaps both lengths, and the columns
 * are cut from whichever of them is the line length.
 */
import { childrenOf, type HeaderFooterVariant, type InlineNode, type WordBlock, type WordSection } from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import type { PageGeometry } from '../page'
import { contentHeight, heightWithObjects } from '../tables/row-heights'
import { runningBlocks, runningContent, type RunningPart } from './running-content'
import { arrangedRunningBlocks } from './arranged-running-blocks'

export interface RunningVariants {
  readonly header: HeaderFooterVariant
  readonly footer: HeaderFooterVariant
}

const PAGE = { width: 816, height: 1056, margin: 96, distance: 48, gap: 48 }
const FEWEST_PIXELS = 1

/** What a section's pages look like, with the room that their header and footer take from the text. */
export function resolveRunningHeaderFooter(
  section: WordSection,
  sections: readonly WordSection[],
  variants: RunningVariants,
  context: FlowContext,
): PageGeometry {
  const { pageSize, pageMargins: margins } = section
  const pageWidth = pageSize?.width ?? PAGE.width
  const pageHeight = pageSize?.height ?? PAGE.height
  const contentWidth = contentWidthOf(section)
  // The room kept free at one end of the page is the largest of the margin, the distance plus the
  // content's height, and the reach of objects placed on the page. With a margin of 20, a distance
  // of 0 and a header 60 high, the body starts at 60.
  const extent = (part: RunningPart, margin: number, distance: number) => {
    // A negative margin holds, however high the header is.
    if (margin < 0) return -margin
    const content = runningContent(sections, section, part, variants[part])
    if (!content) return margin
    const own = runningBlocks(content, `${section.id}-${part}-${variants[part]}`)
    const blocks = arrangedRunningBlocks(own, contentWidth, section, context)
    // Footers end at their distance from the page's end, with all that stands in them.
    const heightOf = part === 'footer' ? heightWithObjects : contentHeight
    const height = heightOf(blocks, contentWidth, context)
    const reach = pageAnchoredObjectReach(blocks, part, pageHeight)
    return Math.max(margin, distance + height, reach)
  }
  const bodyTop = extent('header', margins?.top ?? PAGE.margin, margins?.header ?? PAGE.distance)
  const bottom = extent('footer', margins?.bottom ?? PAGE.margin, margins?.footer ?? PAGE.distance)
  const bodyHeight = Math.max(FEWEST_PIXELS, pageHeight - bodyTop - bottom)
  const isVertical = section.textDirection === 'vertical-rl'
  // Lines of vertical text run down the page, so the body height becomes their length, and they
  // stack across the width between the margins.
  const lineLength = isVertical ? bodyHeight : contentWidth
  const columns = columnsOf(section, lineLength)
  return {
    ...(isVertical && { isVertical }),
    pageWidth,
    pageHeight,
    bodyTop,
    contentWidth: lineLength,
    contentHeight: isVertical ? contentWidth : bodyHeight,
    columns,
    columnWidth: columns[0]!.width,
    columnCount: columns.length,
    ...(section.docGridLinePitch && section.docGridLinePitch > 0 && { gridPitchPx: section.docGridLinePitch }),
  }
}

function contentWidthOf({ pageSize, pageMargins: margins }: WordSection): number {
  const sides = (margins?.left ?? PAGE.margin) + (margins?.right ?? PAGE.margin) + (margins?.gutter ?? 0)
  return Math.max(FEWEST_PIXELS, (pageSize?.width ?? PAGE.width) - sides)
}

/** Of the first column, in CSS pixels. */
export const textColumnWidth = (section: WordSection): number => columnsOf(section, contentWidthOf(section))[0]!.width

function columnsOf(section: WordSection, contentWidth: number): PageGeometry['columns'] {
  const columns = columnsFromLeft(section, contentWidth)
  if (!section.rightToLeft || section.textDirection || columns.length < 2) return columns
  // The list keeps its reading order and the positions alone are mirrored: in 260 pixels, columns
  // of 120 at 0 and 140 move to 140 and 0, which puts the first column on the right.
  return columns.map(({ left, width }) => ({ left: contentWidth - left - width, width }))
}

function columnsFromLeft(section: WordSection, contentWidth: number): PageGeometry['columns'] {
  const count = Math.min(12, Math.max(1, Math.floor(section.columnCount ?? 1)))
  const tracks = section.columnTracks
  // Tracks count if there is exactly one for each column. Otherwise the columns share the width
  // equally, as in (260 - 20) / 2 = 120 for two with a gap of 20.
  if (tracks && tracks.length === count && count > 1) {
    let left = 0
    return tracks.map(({ width, space = 0 }) => {
      const column = { left, width: Math.max(FEWEST_PIXELS, width) }
      left += width + space
      return column
    })
  }
  const gap = section.columnGap ?? PAGE.gap
  const width = Math.max(FEWEST_PIXELS, (contentWidth - gap * (count - 1)) / count)
  return Array.from({ length: count }, (_, index) => ({ left: index * (width + gap), width }))
}

/** How far objects that stand at a place of the page reach into it, with a little room. */
function pageAnchoredObjectReach(blocks: readonly WordBlock[], part: RunningPart, pageHeight: number): number {
  let reach = 0
  const walk = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      walk(childrenOf(node) ?? [])
      if (node.type !== 'inlineDrawing' && node.type !== 'inlinePicture') continue
      const { wrap, verticalPosition: position, heightPx = 0 } = node
      if (wrap === 'behindText' || wrap === 'inFrontText' || position?.relativeTo !== 'page') continue
      if (position.offsetPx === undefined) continue
      // For a footer this is how far the object's top edge lies from the page's end, whatever its
      // height: 980 on a page of 1056 gives 76, and 84 with the added room.
      const end = part === 'header' ? position.offsetPx + heightPx : pageHeight - position.offsetPx
      // What covers most of the page is its background, not part of a band.
      if (end <= pageHeight / 2) reach = Math.max(reach, Math.ceil(end + 8))
    }
  }
  for (const block of blocks) if (block.type === 'paragraph') walk(block.children)
  return reach
}
