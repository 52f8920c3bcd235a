/*
 * Flattens the nested outlines of the documents into one list in reading order, with dotted
 * numbers as ids. A recursive reader emits each entry before its children and finds its page
 * through the first Goto action.
 */
import type { PageOutlineEntry } from '@/ui/tools'
import { childRecord } from '../package/markup'
import {
  type OfdAction,
  type OfdDocument,
  type OfdOutlineItem,
  type OfdPageInfo,
  pixelsPerMillimetre,
} from '../render/document'

export interface OfdOutlineEntry extends PageOutlineEntry {
  readonly actions: readonly OfdAction[]
  readonly documentIndex: number
}

/** The list of contents of all documents, each entry followed by those below it. */
export function outlineEntries(document: OfdDocument<OfdPageInfo> | undefined): OfdOutlineEntry[] {
  if (!document) return []
  // Document index and page id together form the key, so equal ids in two documents stay apart.
  // Page numbers count from 1 across all documents.
  const pages = new Map(document.pages.map(({ id, documentIndex = 0 }, index) => [`${documentIndex} ${id}`, index + 1]))
  const read = (
    items: readonly OfdOutlineItem[],
    documentIndex: number,
    prefix: string,
    level: number,
  ): OfdOutlineEntry[] =>
    items.flatMap(({ title, actions, children }, index) => {
      const id = `${prefix}${index + 1}`
      const goal = actions.find(({ type }) => type === 'Goto')
      const place = goal && childRecord(goal.parameters, 'Dest')
      const pageNumber = pages.get(`${documentIndex} ${place?.attributes.PageID ?? ''}`)
      const { height = 1, origin = { x: 0, y: 0 } } = document.pages[(pageNumber ?? 0) - 1] ?? {}
      // The millimetres below the page's origin become a fraction of its height. Without a known
      // page the defaults only keep this computable, and top is left out.
      const top = (((Number(place?.attributes.Top) || 0) - origin.y) * pixelsPerMillimetre) / height
      const entry = { id, title: title.trim(), level, actions, documentIndex, ...(pageNumber && { pageNumber, top }) }
      return [entry, ...read(children, documentIndex, `${id}.`, level + 1)]
    })
  return document.documents.flatMap(({ outlineItems }, index) => read(outlineItems, index, `${index + 1}.`, 1))
}
