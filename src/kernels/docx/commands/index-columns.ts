import { stableStringify, type WordSection } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { listOf } from '../edit/generated-list'
import { sectionAt } from '../edit/text-width'
import { insertSection, replaceSection } from './sections'

/*
 * The entries of an index in several columns stand in a section of their own, which begins and ends on its page.
 */

interface Ends {
  readonly first: string
  readonly last: string
  /** The section breaks right before and behind the entries. */
  readonly before: string | undefined
  readonly behind: string | undefined
  /** The paragraph between the entries and the break behind them, which holds it in the file. */
  readonly carrier: string | undefined
}

function endsOf(edit: DocumentEdit, listId: string): Ends {
  const { blockIds } = listOf(edit, listId)
  const [first, last] = [blockIds[0]!, blockIds.at(-1)!]
  const breakAt = (position: number) => {
    const block = edit.blocks.at(position)
    return block?.type === 'sectionBreak' ? block.id : undefined
  }
  const { blocks } = edit
  const end = blocks.positionOf(last)! + 1
  const next = blocks.at(end)
  const isCarrier = next?.type === 'paragraph' && next.sectionBreakCarrier === true
  return {
    first,
    last,
    before: breakAt(blocks.positionOf(first)! - 1),
    behind: breakAt(isCarrier ? end + 1 : end),
    carrier: isCarrier ? next.id : undefined,
  }
}

export function setIndexColumns(edit: DocumentEdit, listId: string, columnCount: number): void {
  const { selection } = edit
  const { first, last, before, behind } = endsOf(edit, listId)
  const isAtStart = edit.blocks.positionOf(first) === 0
  const isAtEnd = edit.blocks.positionOf(last) === edit.blocks.length - 1
  const isAlone = (isAtStart || before !== undefined) && (isAtEnd || behind !== undefined)
  if (columnCount === 1 && !isAlone) return
  const type = 'section.insert'
  // Columns of equal height need an end, and whoever types behind the index wants the whole width.
  if (behind === undefined && (!isAtEnd || columnCount > 1)) {
    insertSection(edit, { type, afterBlockId: last, sectionType: 'continuous' })
  }
  if (!isAtStart && before === undefined) {
    const afterBlockId = edit.blocks.at(edit.blocks.positionOf(first)! - 1)!.id
    insertSection(edit, { type, afterBlockId, sectionType: 'continuous' })
  }
  const { columnTracks: _, ...section } = sectionAt(edit, first)!
  replaceSection(
    edit,
    edit.get('sections').findIndex(({ id }) => id === section.id),
    { ...section, columnCount },
  )
  edit.selection = selection
}

const setupOf = (section: WordSection): string => {
  const { id: _, type: __, sectionType: ___, header: ____, footer: _____, ...setup } = section
  return stableStringify(setup)
}
const hasOwnHeaders = ({ header, footer }: WordSection): boolean =>
  [header, footer].some(
    (side) =>
      side?.linkedToPrevious === false ||
      side?.firstPageLinkedToPrevious === false ||
      side?.evenPageLinkedToPrevious === false,
  )

/** Gives what joins the text around an index again, once its entries are gone. */
export function indexSectionRemoval(edit: DocumentEdit, listId: string): (() => void) | undefined {
  const { first, before, behind, carrier } = endsOf(edit, listId)
  if (before === undefined || behind === undefined) return undefined
  const { id } = sectionAt(edit, first)!
  return () => {
    const sections = edit.get('sections')
    const index = sections.findIndex((section) => section.id === id)
    const [around, own, next] = sections.slice(index - 1, index + 2)
    if (own?.sectionType !== 'continuous' || next?.sectionType !== 'continuous') return
    // The text behind may have got pages of its own meanwhile.
    const isSame = setupOf(around!) === setupOf(next) && !hasOwnHeaders(next)
    edit.set('sections', sections.toSpliced(index, isSame ? 2 : 1))
    edit.removeBlocks(isSame ? [before, ...(carrier === undefined ? [] : [carrier]), behind] : [before])
  }
}
