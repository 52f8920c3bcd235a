import { KernelFailure } from '@/kernels/frame'
import type { DocumentEdit } from './document-edit'

/** Removes a section break. The section that began after it takes over the blocks of the one before. */
export function removeSectionBreak(edit: DocumentEdit, breakId: string): void {
  const block = edit.block(breakId)
  if (block.type !== 'sectionBreak') throw new KernelFailure('NotFound', `Section break ${breakId} not found.`)
  const sections = edit.get('sections')
  const index = sections.findIndex((section) => section.id === block.section.id)
  const change = sections[index - 1]?.propertyRevision
  if (change) edit.dropRevisions(new Set([change.id]))
  if (index > 0) edit.set('sections', sections.toSpliced(index - 1, 1))
  const position = edit.blocks.positionOf(breakId)!
  const carrier = edit.blocks.at(position - 1)
  edit.removeBlocks([breakId])
  edit.isTracked = false
  if (carrier?.type === 'paragraph' && carrier.sectionBreakCarrier) {
    const { sectionBreakCarrier: _, ...rest } = carrier
    edit.replace(rest)
  }
}
