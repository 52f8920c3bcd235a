import type { WordSection } from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { objectBoxes } from '../lines/exclusions'
import type { PageGeometry } from '../page'
import { stackBlocks } from '../tables/row-heights'
import { arrangedRunningBlocks } from './arranged-running-blocks'
import { withObjectsInColumn } from './objects-in-column'
import type { Overhang } from './overhang'
import { runningBlocks, runningContent } from './running-content'
import type { RunningVariants } from './page-geometry'

const HEADER_DISTANCE = 48
const NOT_PINNED: ReadonlyMap<string, number> = new Map()

/**
 * The objects of a header that stand in the page's text, which flows around them as around its own. Pixels from the top
 * left corner of the text.
 */
export function headerOverhang(
  section: WordSection,
  sections: readonly WordSection[],
  { header }: RunningVariants,
  geometry: PageGeometry,
  context: FlowContext,
): readonly Overhang[] {
  const content = runningContent(sections, section, 'header', header)
  if (!content || geometry.isVertical) return []
  const { contentWidth: width, bodyTop, pageHeight } = geometry
  const own = runningBlocks(content, `${section.id}-header-${header}`)
  const blocks = arrangedRunningBlocks(own, width, section, context)
  return stackBlocks(blocks, width, context).flatMap(({ block, top, before }) => {
    if (block.type !== 'paragraph') return []
    const paragraph = withObjectsInColumn(block, { left: 0, width }, section, NOT_PINNED)
    const start = (section.pageMargins?.header ?? HEADER_DISTANCE) + top
    const room = { left: 0, right: 0, above: before }
    return objectBoxes(paragraph, width, room, start, geometry, context.view).flatMap((box) => {
      const [from, to] = [start + box.top - bodyTop, start + box.bottom - bodyTop]
      // What covers most of the page is its background.
      const isBackground = to - from > pageHeight / 2
      return to < 1 || isBackground ? [] : [{ ...box, top: Math.max(0, from), bottom: to }]
    })
  })
}
