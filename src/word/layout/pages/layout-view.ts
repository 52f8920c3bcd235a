/*
 * Turns a document into what one view of its revisions lays out, as a chain of steps in which each
 * takes the blocks of the one before. Table styles are laid on first, and sections that lost their
 * boundary are merged last. Blocks that a step has no change for are passed on as the same
 * objects, on which the caches keyed by block rely.
 */
import { paragraphForView, projectDocumentTableStyles, type WordBlock, type WordDocument } from '@/word/model'
import type { RevisionsView } from '../page'
import { layoutSettings } from '../settings'
import { dropCellContextualSpacing } from '../tables/cell-spacing'
import { projectTableRevisions } from '../tables/revisions-projection'
import { withoutGoneSections } from './gone-sections'
import { withGrownBoxes } from './grown-boxes'
import { carryHiddenSpacing } from './hidden-spacing'
import { withLinkedTexts } from './linked-boxes'
import { joinParagraphs } from '../blocks/joined-paragraphs'

/** The document as a view lays it out. Blocks that the view leaves as they are stay the same objects. */
export function layoutView(document: WordDocument, view: RevisionsView): WordDocument {
  const styled = projectDocumentTableStyles(document)
  const { styles } = document
  let blocks: readonly WordBlock[] = styled.blocks
  // Tables with hidden rows need the projection too, even in a document without revisions.
  const hasChanges = document.revisions.length > 0 || blocks.some(hidesRows)
  if (hasChanges)
    blocks = mapKept(blocks, (block) => {
      if (block.type === 'paragraph') return paragraphForView(block, view)
      return block.type === 'table' ? projectTableRevisions(block, styles, view) : block
    })
  if (
    layoutSettings().contextualSpacingInTables &&
    styles.some(({ paragraphFormat }) => paragraphFormat?.contextualSpacing)
  )
    blocks = mapKept(blocks, (block) => (block.type === 'table' ? dropCellContextualSpacing(block, styles) : block))
  // Boxes grow before linked texts are shared out, since the height of a box decides how much text
  // it takes.
  blocks = mapKept(blocks, (block) => withGrownBoxes(block, { styles, view }))
  blocks = withLinkedTexts(blocks, { styles, view })
  blocks = carryHiddenSpacing(blocks, document.contentControls, styles, view)
  blocks = joinParagraphs(blocks, styles, view)
  const shown = blocks === styled.blocks ? styled : { ...styled, blocks }
  return hasChanges ? withoutGoneSections(shown, view) : shown
}

const hidesRows = (block: WordBlock): boolean => block.type === 'table' && block.rows.some(({ hidden }) => hidden)

/** The same list when every item stays as it is. */
function mapKept<Item>(items: readonly Item[], map: (item: Item) => Item): readonly Item[] {
  // Copied at the first change, so the caller's list is never written to.
  let result: Item[] | undefined
  for (const [index, item] of items.entries()) {
    const mapped = map(item)
    if (mapped === item) continue
    result ??= [...items]
    result[index] = mapped
  }
  return result ?? items
}
