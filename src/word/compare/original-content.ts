/*
 * Copies blocks, table parts and inline content of the original document for use in the revised
 * one, and adds to the latter what the copies refer to. Ids are renewed on the way, and references
 * to lists and notes are turned to their counterparts in the revised document. Each addition puts
 * a new object into `document`, so it has to be read after the copying, not before. What was found
 * or made for a list or note is remembered, so that a second reference leads to the same one.
 */
import {
  blockText,
  childrenOf,
  type InlineNode,
  isDeletion,
  type ParagraphBlock,
  paragraphsOf,
  SOURCE_IDENTITY_KEYS,
  stableStringify,
  type TableBlock,
  type TableCell,
  tableLooksOf,
  type TableRow,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
} from '@/word/model'
import type { ChangeMarks } from './change-marks'
import { CopiedControls } from './copied-controls'

/** Where a node stood in the original's package says nothing in the revised one. */
function withoutSource<Node extends object>(node: Node): Node {
  const keys = new Set<string>(['sourceId', 'clientKey', ...SOURCE_IDENTITY_KEYS])
  // Works on the node's own keys only; nodes inside it lose theirs when they are copied in turn.
  return Object.fromEntries(Object.entries(node).filter(([key]) => !keys.has(key))) as Node
}

/**
 * The revised document's lists by the original's that hold most of their paragraphs, however they look there. Of two lists
 * that say the same, the one of the same name.
 */
function sameLists(original: WordDocument, revised: WordDocument): Map<string, string> {
  const listsByText = new Map<string, Set<string>>()
  for (const paragraph of paragraphsOf(revised)) {
    const text = blockText(paragraph)
    // Empty paragraphs would make any two lists look alike.
    if (paragraph.listId === undefined || text === '') continue
    listsByText.set(text, (listsByText.get(text) ?? new Set()).add(paragraph.listId))
  }
  const shared = new Map<string, Map<string, number>>()
  for (const paragraph of paragraphsOf(original)) {
    const { listId } = paragraph
    // A list of the original that shares no text with a list of the revised document gets no
    // entry, and `list` then has to find or make one.
    const lists = listId === undefined ? undefined : listsByText.get(blockText(paragraph))
    if (!lists) continue
    const counts = shared.get(listId!) ?? new Map<string, number>()
    // A text that stands in several revised lists counts for each of them, but only once per list
    // and original paragraph.
    for (const list of lists) counts.set(list, (counts.get(list) ?? 0) + 1)
    shared.set(listId!, counts)
  }
  // If list 3 shares four paragraphs with list 7 and one with list 3, it becomes 7. At two each,
  // the list of the same id, 3, wins.
  const bestOf = (id: string, counts: ReadonlyMap<string, number>) =>
    [...counts].sort(([a, most], [b, more]) => more - most || Number(b === id) - Number(a === id))[0]![0]
  return new Map([...shared].map(([id, counts]) => [id, bestOf(id, counts)]))
}

/** Copies content of the original into the revised document, with the styles, lists and notes that it needs. */
export class OriginalContent {
  /** The revised document with what was added to it. */
  document: WordDocument
  /** The copies of its paragraphs, by their old ids. */
  readonly copies = new Map<string, string>()
  readonly controls: CopiedControls
  /**
   * Worked out at the first list that is needed, as it reads all paragraphs of both documents.
   */
  private lists?: Map<string, string>
  /**
   * From kind and old id of a note to the id of its copy.
   */
  private readonly notes = new Map<string, string>()

  constructor(
    private readonly original: WordDocument,
    revised: WordDocument,
    private readonly marks: ChangeMarks,
  ) {
    this.document = revised
    this.controls = new CopiedControls(original, revised)
  }

  block(block: WordBlock): WordBlock {
    const id = this.marks.freeId(block.id)
    // Told before the content is copied, so that the new id is known when the controls inside are
    // named.
    this.controls.noteCopy(block.id, id)
    if (block.type === 'paragraph') return this.paragraph(block, id)
    // Other kinds of blocks are copied as they are, with nothing looked up for them.
    if (block.type !== 'table') return { ...withoutSource(block), id }
    this.addMissing('tableStyles', block.styleId)
    // A pending change of the table's look is not carried into the copy, which shows only its
    // present state.
    const { propertyRevision: _, generatedListEnd: __, ...table } = withoutSource(block)
    return { ...table, id, rows: block.rows.map((row) => this.row(row)) }
  }

  row(row: TableRow): TableRow {
    const id = this.marks.freeId(row.id)
    this.controls.noteCopy(row.id, id)
    return {
      ...withoutSource(row),
      id,
      cells: row.cells.map((cell) => this.cell(cell)),
    }
  }

  /** How a table or cell looked, as a tracked change keeps it. */
  looks(part: TableBlock | TableCell): object {
    // The tracked change refers to the table style, so the revised document must have it although
    // no table there may use it.
    if (part.type === 'table') this.addMissing('tableStyles', part.styleId)
    return tableLooksOf(withoutSource(part))
  }

  cell(cell: TableCell): TableCell {
    const { revision: _, propertyRevision: __, ...rest } = withoutSource(cell)
    return { ...rest, id: this.marks.freeId(cell.id), blocks: cell.blocks.map((block) => this.block(block)) }
  }

  private paragraph(paragraph: ParagraphBlock, id: string): ParagraphBlock {
    const { generatedList: _, generatedListEnd: __, listId, ...rest } = withoutSource(paragraph)
    this.addMissing('styles', rest.styleId)
    // Lets others find the copy of a paragraph by the id that it had in the original.
    this.copies.set(paragraph.id, id)
    return {
      ...rest,
      id,
      ...(listId !== undefined && { listId: this.list(listId) }),
      children: this.inlines(rest.children),
    }
  }

  /** What names a place in the text goes: the revised document may have the same name elsewhere. */
  inlines(nodes: readonly InlineNode[]): InlineNode[] {
    return nodes.flatMap((node): InlineNode[] => {
      const children = childrenOf(node)
      // Text whose deletion is pending in the original counts as gone and is not copied.
      if (isDeletion(node)) return []
      const contentControlId = node.type === 'inlineGroup' ? this.controls.nameFor(node) : undefined
      const isKept = node.type === 'hyperlink' || node.type === 'field' || contentControlId !== undefined
      // Other wrappers are dissolved and their content moves up: of a pending insertion only the
      // inserted text remains, without its mark.
      if (children && !isKept) return this.inlines(children)
      const own = { ...withoutSource(node), id: this.marks.freeId(node.id) }
      if (own.type === 'hyperlink' || own.type === 'field') return [{ ...own, children: this.inlines(own.children) }]
      if (own.type === 'inlineGroup') {
        return [{ ...own, contentControlId: contentControlId!, children: this.inlines(own.children) }]
      }
      if (own.type === 'text') this.addMissing('styles', own.format.characterStyleId)
      // A reference keeps no old note id, as the revised document may use that id for another
      // note.
      if (own.type === 'footnoteReference') return [{ ...own, footnoteId: this.note('footnotes', own.footnoteId) }]
      if (own.type === 'endnoteReference') return [{ ...own, endnoteId: this.note('endnotes', own.endnoteId) }]
      if (own.type === 'inlineDrawing') return [{ ...own, elements: own.elements.map((one) => this.element(one)) }]
      return [own]
    })
  }

  private element(element: WordDrawingElement): WordDrawingElement {
    // Text inside a drawing is made of blocks and goes through `block`, so its ids, styles and
    // lists are treated like those of the body.
    const { textBlocks, ...rest } = withoutSource(element)
    const own = { ...rest, id: this.marks.freeId(element.id) } as WordDrawingElement
    return textBlocks ? { ...own, textBlocks: textBlocks.map((block) => this.block(block)) } : own
  }

  /** The revised document's style of that name is the one that counts. */
  private addMissing(key: 'styles' | 'tableStyles', id: string | undefined): void {
    const has = (styles: readonly { readonly id: string }[]) => styles.find((one) => one.id === id)
    // Nothing to add where no style is named, the revised document has one of that id, or the
    // original lacks it, too.
    const style = id === undefined || has(this.document[key]) ? undefined : has(this.original[key])
    if (!style) return
    this.document = { ...this.document, [key]: [...this.document[key], style] }
    // The style that it builds on must come along. Because the first was added before this call,
    // styles that name each other in a circle end here.
    this.addMissing(key, (style as { readonly basedOn?: string }).basedOn)
  }

  private list(id: string): string {
    this.lists ??= sameLists(this.original, this.document)
    const known = this.lists.get(id)
    if (known !== undefined) return known
    const definition = this.original.numberingDefinitions.find((one) => one.id === id)
    const all = this.document.numberingDefinitions
    const same = all.find((one) => one.id === id)
    // Equal definitions under one id are shared. An id without any definition in the original is
    // kept as it is.
    const isSame = !definition || (same && stableStringify(same) === stableStringify(definition))
    // Both kinds of number count, and what is not a number counts as 0. With ids up to 3 and
    // abstract ids up to 7, the new list gets 8 for both and meets neither.
    const highest = all.reduce((most, one) => Math.max(most, Number(one.id) || 0, Number(one.abstractId) || 0), 0)
    const next = isSame ? id : String(highest + 1)
    if (!isSame) {
      const added = { ...definition, id: next, abstractId: next, modified: true }
      this.document = { ...this.document, numberingDefinitions: [...all, added] }
    }
    // Later paragraphs of the same list must join this one instead of each starting a list of its
    // own.
    this.lists.set(id, next)
    return next
  }

  private note(key: 'footnotes' | 'endnotes', id: string): string {
    const name = `${key} ${id}`
    const known = this.notes.get(name)
    if (known !== undefined) return known
    const note = this.original[key].find((one) => one.id === id)
    // The note's body is taken over as it is, so only the styles of its paragraphs are looked
    // after here.
    for (const { styleId } of note?.body ?? []) this.addMissing('styles', styleId)
    const made = `word-compare-note-${this.marks.next()}`
    if (note) this.document = { ...this.document, [key]: [...this.document[key], { ...note, id: made }] }
    this.notes.set(name, made)
    return made
  }
}
