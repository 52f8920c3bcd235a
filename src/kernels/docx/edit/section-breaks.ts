import { KernelFailure } from '@/kernels/frame'
import type { WordSection } from '@/word/model'
import type { DocumentEdit } from './document-edit'

/** Puts the next versions of all sections into the list, and into the breaks that begin them. */
export function setSections(edit: DocumentEdit, next: readonly WordSection[]): void {
  const before = edit.get('sections')
  const changed = new Map(next.flatMap((section, index) => (section === before[index] ? [] : [[section.id, section]])))
  if (changed.size === 0) return
  edit.set('sections', next)
  for (const block of edit.blocks.blocks) {
    const section = block.type === 'sectionBreak' && changed.get(block.section.id)
    if (section) edit.replace({ ...block, section })
  }
}

/** Leaves out the section before another one, which takes its place. */
export function dropSectionBefore(edit: DocumentEdit, sectionId: string): void {
  const sections = edit.get('sections')
  const index = sections.findIndex(({ id }) => id === sectionId)
  if (index <= 0) return
  const [gone, section] = [sections[index - 1]!, sections[index]!]
  if (gone.propertyRevision) edit.dropRevisions(new Set([gone.propertyRevision.id]))
  edit.set('sections', sections.toSpliced(index - 1, 1))
  const begin = edit.blocks.blocks.find((block) => block.type === 'sectionBreak' && block.section.id === gone.id)
  if (begin?.type === 'sectionBreak') edit.replace({ ...begin, section })
}

/** Removes a section break. The section that began after it takes over the blocks of the one before. */
export function removeSectionBreak(edit: DocumentEdit, breakId: string): void {
  const block = edit.block(breakId)
  if (block.type !== 'sectionBreak') throw new KernelFailure('NotFound', `Section break ${breakId} not found.`)
  dropSectionBefore(edit, block.section.id)
  const position = edit.blocks.positionOf(breakId)!
  const carrier = edit.blocks.at(position - 1)
  edit.removeBlocks([breakId])
  edit.isTracked = false
  if (carrier?.type === 'paragraph' && carrier.sectionBreakCarrier) {
    const { sectionBreakCarrier: _, ...rest } = carrier
    edit.replace(rest)
  }
}
