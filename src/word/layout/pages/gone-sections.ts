import type { ParagraphBlock, SectionBreakBlock, WordBlock, WordDocument, WordSection } from '@/word/model'
import { markSource } from '../blocks/paragraph-piece'
import { isMarkGone } from '../blocks/visibility'

const carriers = new WeakMap<SectionBreakBlock, ParagraphBlock>()
const others = new WeakMap<SectionBreakBlock, WeakMap<WordSection, SectionBreakBlock>>()

/** The last list made of a document's sections: layout goes on from where a change is while it stays the same. */
const lists = new WeakMap<readonly WordSection[], readonly WordSection[]>()

function sameList(sections: readonly WordSection[], next: readonly WordSection[]): readonly WordSection[] {
  const last = lists.get(sections)
  if (last?.length === next.length && last.every((section, index) => section === next[index])) return last
  lists.set(sections, next)
  return next
}

/** What stands in the place of a section's end that a view doesn't have. */
function carrierOf(block: SectionBreakBlock): ParagraphBlock {
  const known = carriers.get(block)
  if (known) return known
  const made: ParagraphBlock = { id: block.id, type: 'paragraph', children: [], format: {}, sectionBreakCarrier: true }
  carriers.set(block, made)
  return markSource(made, block)
}

function withSection(block: SectionBreakBlock, section: WordSection): SectionBreakBlock {
  let known = others.get(block)
  if (!known) others.set(block, (known = new WeakMap()))
  let made = known.get(section)
  if (!made) known.set(section, (made = markSource({ ...block, section }, block)))
  return made
}

/**
 * A document in which sections are one whose boundary a view doesn't have, because the paragraph mark that holds it is
 * deleted, or not inserted yet. The later section gives the page.
 */
export function withoutGoneSections(document: WordDocument, view: string): WordDocument {
  const { blocks, sections } = document
  const isGone = (index: number) => {
    const before = blocks[index - 1]
    return before?.type === 'paragraph' && isMarkGone(before, view)
  }
  if (!blocks.some(({ type }, index) => type === 'sectionBreak' && isGone(index))) return document
  const shown: WordBlock[] = [...blocks]
  const kept: WordSection[] = []
  let later: WordSection | undefined
  for (let index = blocks.length - 1; index > 0; index--) {
    const block = blocks[index]!
    if (block.type !== 'sectionBreak') continue
    if (isGone(index)) {
      later ??= block.section
      shown[index] = carrierOf(block)
      continue
    }
    const own = later ? withSection(block, later) : block
    shown[index] = own
    kept.unshift(own.section)
    later = undefined
  }
  return { ...document, blocks: shown, sections: sameList(sections, [later ?? sections[0]!, ...kept]) }
}
