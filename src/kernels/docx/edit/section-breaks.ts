import { KernelFailure } from '@/kernels/frame'
import { type HeaderFooter, isEmptyInlines, type WordSection } from '@/word/model'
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

/** Puts the sections into the order of the breaks that begin them, after some of these have moved. */
export function orderSections(edit: DocumentEdit): void {
  const [first, ...others] = edit.get('sections')
  const begun = edit.blocks.blocks.flatMap((block) => (block.type === 'sectionBreak' ? [block.section.id] : []))
  const next = others.toSorted((one, other) => begun.indexOf(one.id) - begun.indexOf(other.id))
  if (next.some((section, index) => section !== others[index])) edit.set('sections', [first!, ...next])
}

/** Where a header or footer has its variants. */
export const HEADER_MEMBERS = {
  default: { text: 'text', content: 'content', format: 'format', link: 'linkedToPrevious' },
  first: {
    text: 'firstPageText',
    content: 'firstPageContent',
    format: 'firstPageFormat',
    link: 'firstPageLinkedToPrevious',
  },
  even: {
    text: 'evenPageText',
    content: 'evenPageContent',
    format: 'evenPageFormat',
    link: 'evenPageLinkedToPrevious',
  },
} as const

/**
 * The sides of a section that begins beside `section` and shows its headers and footers: whether even pages have their own
 * is a setting of the whole document.
 */
export function sharedSides(section: WordSection | undefined): Pick<WordSection, 'header' | 'footer'> {
  const { header, footer } = section ?? {}
  return {
    ...(header?.differentOddEven && { header: { differentOddEven: true } }),
    ...(footer?.differentOddEven && { footer: { differentOddEven: true } }),
  }
}

/** A header or footer with what it has shown so far from the section before, which goes. */
function withInherited(own: HeaderFooter = {}, from: HeaderFooter | undefined): HeaderFooter {
  let next = own
  for (const { text, content, format, link } of Object.values(HEADER_MEMBERS)) {
    const isInherited =
      own[link] === true || (own[link] !== false && own[text] === undefined && own[content] === undefined)
    if (!from || !isInherited) continue
    const { [text]: _, [content]: __, [format]: ___, [link]: ____, ...rest } = next
    const given = Object.entries(from).filter(
      ([key]) => key === text || key === content || key === format || key === link,
    )
    next = { ...rest, ...Object.fromEntries(given) }
    if (text === 'text' && from.includePageNumber !== undefined)
      next = { ...next, includePageNumber: from.includePageNumber }
  }
  return next
}

/** The headers and footers of a section when the one before it goes. */
function inheritedHeaders(section: WordSection, gone: WordSection): Pick<WordSection, 'header' | 'footer'> {
  const sides = (['header', 'footer'] as const).flatMap((side) => {
    const record = withInherited(section[side], gone[side])
    return Object.keys(record).length > 0 ? [[side, record]] : []
  })
  return Object.fromEntries(sides)
}

/** How the text of two sections begins: as that of the first one did, also by the number of its page. */
function firstBeginning(section: WordSection, gone: WordSection): WordSection {
  const { type: _, sectionType: __, ...setup } = section
  const { type, sectionType } = gone
  const withStart = (side: HeaderFooter | undefined, before: HeaderFooter | undefined): HeaderFooter | undefined => {
    const { pageNumberStart: ___, ...rest } = side ?? {}
    const start = before?.pageNumberStart
    return side || start !== undefined ? { ...rest, ...(start !== undefined && { pageNumberStart: start }) } : undefined
  }
  const [header, footer] = [withStart(section.header, gone.header), withStart(section.footer, gone.footer)]
  return {
    ...setup,
    ...(type && { type }),
    ...(sectionType && { sectionType }),
    ...(header && { header }),
    ...(footer && { footer }),
  }
}

/** Leaves out the section before another one, which takes its place. */
export function dropSectionBefore(edit: DocumentEdit, sectionId: string): void {
  const sections = edit.get('sections')
  const index = sections.findIndex(({ id }) => id === sectionId)
  if (index <= 0) return
  const [gone, left] = [sections[index - 1]!, sections[index]!]
  if (gone.propertyRevision) edit.dropRevisions(new Set([gone.propertyRevision.id]))
  const section = firstBeginning({ ...left, ...inheritedHeaders(left, gone) }, gone)
  edit.set('sections', sections.toSpliced(index - 1, 2, section))
  const begin = edit.blocks.blocks.find((block) => block.type === 'sectionBreak' && block.section.id === gone.id)
  if (begin?.type === 'sectionBreak') edit.replace({ ...begin, section })
}

/** Leaves out a section in which nothing stands. The next one keeps the headers that it has shown so far. */
function dropBlankSection(edit: DocumentEdit, sectionId: string): void {
  const sections = edit.get('sections')
  const index = sections.findIndex(({ id }) => id === sectionId)
  const [gone, next] = [sections[index], sections[index + 1]]
  if (!gone) return
  if (gone.propertyRevision) edit.dropRevisions(new Set([gone.propertyRevision.id]))
  if (next) {
    const all = sections.with(index + 1, { ...next, ...inheritedHeaders(next, gone) })
    setSections(edit, all)
  }
  edit.set('sections', edit.get('sections').toSpliced(index, 1))
}

/** Whether nobody sees anything of the section that a break begins. */
function beginsBlank(edit: DocumentEdit, position: number): boolean {
  for (let at = position + 1; at < edit.blocks.length; at++) {
    const block = edit.blocks.at(at)!
    if (block.type === 'sectionBreak') return true
    if (block.type !== 'paragraph' || !isEmptyInlines(block.children)) return false
  }
  return true
}

/**
 * Removes a section break. The section that began after it takes over the blocks of the one before; a blank one goes, and
 * what stands before it stays as it is.
 */
export function removeSectionBreak(edit: DocumentEdit, breakId: string): void {
  const block = edit.block(breakId)
  if (block.type !== 'sectionBreak') throw new KernelFailure('NotFound', `Section break ${breakId} not found.`)
  const position = edit.blocks.positionOf(breakId)!
  if (beginsBlank(edit, position)) dropBlankSection(edit, block.section.id)
  else dropSectionBefore(edit, block.section.id)
  const carrier = edit.blocks.at(position - 1)
  edit.removeBlocks([breakId])
  edit.isTracked = false
  if (carrier?.type === 'paragraph' && carrier.sectionBreakCarrier) {
    const { sectionBreakCarrier: _, ...rest } = carrier
    edit.replace(rest)
  }
}
