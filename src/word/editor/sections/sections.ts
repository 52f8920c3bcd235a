import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef } from 'vue'
import type { MenuItem } from '@/ui/menu'
import {
  beginsWithinPage,
  type DocxCommand,
  findParagraph,
  findTopLevelBlock,
  headingLevelOf,
  inlineLength,
  isEmptyInlines,
  isListItem,
  locateBlock,
  type ParagraphBlock,
  placeOfBlocks,
  resolveHeaderFooterVariant,
  resolveParagraphFormats,
  splittingOffset,
  stableStringify,
  type WordBlock,
  type WordDocument,
  type WordPosition,
  type WordSection,
  type WordSelection,
} from '@/word/model'
import type { LaidOutDocument } from '@/word/canvas'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'
import { type DocxPageLengths, useDocxPageLengths } from './page-lengths'
import {
  COLUMN_COUNTS,
  MARGIN_PRESETS,
  marginPatch,
  marginPresetOf,
  orientationOf,
  orientationPatch,
  PAPER_SIZES,
  paperSizeOf,
  paperSizePatch,
  type SectionPatch,
} from './page-presets'

/** Breaks, and the pages of the section that holds the selection. */
export interface DocxSections extends DocxPageLengths {
  readonly activeSection: ComputedRef<WordSection>
  /** The first of those that share its pages: what is seen behind and around the text is that one's. */
  readonly pageSection: ComputedRef<WordSection>
  readonly marginItems: ComputedRef<readonly MenuItem[]>
  readonly orientationItems: ComputedRef<readonly MenuItem[]>
  readonly pageSizeItems: ComputedRef<readonly MenuItem[]>
  readonly columnItems: ComputedRef<readonly MenuItem[]>
  /** Changes the pages that the section stands on, with all sections that share them. */
  formatSection(format: SectionPatch | undefined): void
  setWatermark(text: string): void
  selectMargins(id: string): void
  selectOrientation(id: string): void
  selectPageSize(id: string): void
  selectColumns(id: string): Promise<void>
  insertBreak(breakType: 'page' | 'column' | 'line'): void
  /** The following text starts on a page of its own kind. */
  insertSectionBreak(): Promise<void>
}

/** From the first to the last block of a stretch, with all of the lists made of the text that it cuts. */
function wholeLists(blocks: readonly WordBlock[], first: number, last: number): [number, number] {
  const listAt = (at: number) => {
    const block = blocks[at]
    return block?.type === 'paragraph' ? block.generatedList?.id : undefined
  }
  let [start, end] = [first, last]
  while (listAt(start) !== undefined && listAt(start - 1) === listAt(start)) start--
  while (listAt(end) !== undefined && listAt(end + 1) === listAt(end)) end++
  return [start, end]
}

/**
 * A break before the paragraph when the caret stands at its start, so that a heading begins the new page; else behind it,
 * with an empty line to write on. Tables and lists that are made of the text stay whole.
 */
export function sectionBreakAt(document: WordDocument, caret: WordPosition): DocxCommand[] {
  const { blockId, offset } = placeOfBlocks(document, caret)
  const { blocks } = document
  const top = findTopLevelBlock(document, blockId)
  const index = blocks.findIndex((block) => block === top)
  if (!top) return []
  const isInside = top.id !== blockId || wholeLists(blocks, index, index)[0] < index
  const isAtStart = offset === 0 && !isInside && top.type === 'paragraph' && !isEmptyInlines(top.children)
  if (isAtStart) {
    const before = blocks[index - 1]
    const afterBlockId = before?.id ?? `first-page-${crypto.randomUUID()}`
    return [
      ...(before ? [] : [{ type: 'paragraph.insert', id: afterBlockId, before: blockId } as const]),
      { type: 'section.insert', afterBlockId, sectionType: 'nextPage' },
    ]
  }
  const [, last] = wholeLists(blocks, index, index)
  const afterBlockId = blocks[last]!.id
  return [
    { type: 'paragraph.insert', after: afterBlockId },
    { type: 'section.insert', afterBlockId, sectionType: 'nextPage' },
  ]
}

/**
 * A column's end stands at the start of the paragraph that begins the next column: behind the words before it, it would
 * leave an empty line there.
 */
function columnBreakAt(paragraph: ParagraphBlock, at: WordPosition): DocxCommand[] {
  const { id, children } = paragraph
  const breakType = 'column'
  if (at.offset > 0 && at.offset < inlineLength(children)) {
    return [
      { type: 'break.insert', at, breakType },
      { type: 'paragraph.split', at: { ...at, breaks: at.breaks ?? 0 } },
    ]
  }
  const isBehind = at.offset > 0 || isListItem(paragraph)
  const blockId = isBehind ? `column-start-${crypto.randomUUID()}` : id
  const caret = { blockId, offset: 0 }
  return [
    ...(isBehind ? [{ type: 'paragraph.insert', id: blockId, after: id } as const] : []),
    { type: 'break.insert', at: { ...caret, breaks: 0 }, breakType },
    { type: 'selection.set', selection: { kind: 'text', anchor: caret, focus: caret } },
  ]
}

const HARDLY_SEEN = { spaceBeforePt: 0, spaceAfterPt: 0, lineHeightRule: { rule: 'exact', pt: 1 } } as const

/**
 * The end of a page or column, and a new paragraph for what follows. Before a heading or an item of a list it gets a plain
 * line of its own: one without words would be counted among them.
 */
export function pageBreakAt(document: WordDocument, caret: WordPosition, breakType: 'page' | 'column'): DocxCommand[] {
  const paragraph = findParagraph(document, caret.blockId)
  const offset = paragraph ? splittingOffset(paragraph, caret.offset) : caret.offset
  const at = offset === caret.offset ? caret : { blockId: caret.blockId, offset }
  const isItem = paragraph && isListItem(paragraph)
  // The number of an item would stay in the column before.
  const goesBefore = paragraph && (!isItem || at.offset >= inlineLength(paragraph.children))
  if (breakType === 'column' && goesBefore) return columnBreakAt(paragraph, at)
  const isCounted = isItem || (paragraph && headingLevelOf(document, paragraph) !== undefined)
  if (isCounted && at.offset === 0 && !isEmptyInlines(paragraph.children)) {
    const blockId = `page-end-${crypto.randomUUID()}`
    const start = { blockId: at.blockId, offset: 0 }
    return [
      { type: 'paragraph.insert', id: blockId, before: at.blockId, inheritTypography: false },
      // Its line goes on in the next column, where it would leave a gap above the item.
      ...(breakType === 'column'
        ? [{ type: 'paragraph.format', blockIds: [blockId], format: HARDLY_SEEN } as const]
        : []),
      { type: 'break.insert', at: { blockId, offset: 0 }, breakType },
      { type: 'selection.set', selection: { kind: 'text', anchor: start, focus: start } },
    ]
  }
  // A place before a page's end can't be told from one behind it, so what follows gets a paragraph of its own.
  const behind = at.breaks === undefined ? at : { ...at, breaks: at.breaks + 1 }
  return [
    { type: 'break.insert', at, breakType },
    { type: 'paragraph.split', at: behind },
  ]
}

/** Whether a section goes on like the one before but for its columns, as text does that was put into some. */
function differsInColumns(sections: readonly WordSection[], index: number): boolean {
  const [before, section] = [sections[index - 1], sections[index]]
  if (!before || !section || !beginsWithinPage(section, before)) return false
  const isLinked = (kind: 'header' | 'footer') =>
    resolveHeaderFooterVariant(sections, index, kind, 'default').linkedToPrevious
  return (
    stableStringify(section.pageMargins) === stableStringify(before.pageMargins) &&
    isLinked('header') &&
    isLinked('footer')
  )
}

/** Lets the selected text go on through sections that columns had made of it. `isSplit`: it doesn't begin with its section. */
function joinedSections(document: WordDocument, start: number, end: number, isSplit: boolean): DocxCommand[] {
  const { blocks, sections } = document
  return blocks.slice(start, end + 1).flatMap((block, offset): DocxCommand[] => {
    if (block.type !== 'sectionBreak') return []
    const index = sections.findIndex(({ id }) => id === block.section.id)
    const isFirst = !blocks.slice(start, start + offset).some(({ type }) => type === 'sectionBreak')
    // It would begin within the page, too.
    const beginsPage =
      index > 1 && !(isFirst && isSplit) && !beginsWithinPage(sections[index - 1]!, sections[index - 2]!)
    if (beginsPage || !differsInColumns(sections, index)) return []
    const carrier = blocks[start + offset - 1]
    const isUnseen = carrier?.type === 'paragraph' && carrier.sectionBreakCarrier === true
    return [
      { type: 'break.delete', breakId: block.id },
      ...(isUnseen ? [{ type: 'paragraph.delete', blockIds: [carrier.id] } as const] : []),
    ]
  })
}

/**
 * Puts the selected paragraphs into columns, in a section of their own on the same page; without such a selection, the
 * whole section. At the end of the document a line below them makes them equally high, unless they fill their last page.
 */
export function columnCommands(
  document: WordDocument,
  selection: WordSelection | null | undefined,
  active: WordSection,
  count: number,
  isPageFull = false,
): DocxCommand[] {
  const format = (sectionId: string, columns: SectionPatch): DocxCommand => ({
    type: 'section.format',
    sectionId,
    format: columns,
  })
  const text = selection && findParagraph(document, selection.anchor.blockId)
  const isTurned = !!text && resolveParagraphFormats(document.styles, text).paragraphFormat.rightToLeft === true
  const inColumns = ({ id, rightToLeft = false }: WordSection) =>
    format(id, {
      columnCount: count,
      columnTracks: null,
      // Arabic is read from the right column to the left one.
      ...(isTurned !== rightToLeft && { rightToLeft: isTurned || null }),
    })
  const { blocks, sections } = document
  const placeOf = ({ blockId }: WordPosition) => blocks.indexOf(findTopLevelBlock(document, blockId)!)
  const ends = selection ? [selection.anchor, selection.focus].toSorted((a, b) => placeOf(a) - placeOf(b)) : []
  const [first = -1, behind = -1] = ends.map(placeOf)
  const edge = (block: WordBlock | undefined) => !block || block.type === 'sectionBreak'
  const isEmptyLastLine = (at: number) => {
    const block = blocks[at]
    return block?.type === 'paragraph' && isEmptyInlines(block.children) && edge(blocks[at + 1])
  }
  // A selection that ends before a paragraph's first letter doesn't mean that paragraph.
  const endsBefore = behind > first && ends[1]!.offset === 0 && ends[1]!.blockId === blocks[behind]!.id
  const last = endsBefore ? behind - 1 : behind
  const isText = selection && (selection.kind ?? 'text') === 'text' && !isCollapsed(selection)
  const isInTable = first === last && blocks[first]?.type !== 'paragraph'
  if (!isText || isInTable || first < 0) return [inColumns(active)]
  const [start, textEnd] = wholeLists(blocks, first, last)
  const begunBefore = blocks.slice(0, start).findLast((block) => block.type === 'sectionBreak')
  const begun = blocks.slice(start, textEnd + 1).filter((block) => block.type === 'sectionBreak')
  const recordOf = (id: string | undefined) => sections.find((section) => section.id === id)
  const own = recordOf(begunBefore?.section.id) ?? sections[0] ?? active
  const all = [own, ...begun.flatMap(({ section }) => recordOf(section.id) ?? [])].map(inColumns)
  const isEverything = start === 0 && (textEnd === blocks.length - 1 || behind === blocks.length - 1)
  if (isEverything) return all
  // Nobody sees the empty last line: what is written or put there belongs to the text that is one column again.
  const end = (count === 1 || isPageFull) && isEmptyLastLine(textEnd + 1) ? textEnd + 1 : textEnd
  const next = blocks[end + 1]
  // Columns are equally high only where something follows them on the page.
  const isEvened =
    count === 1 || isPageFull || (next?.type === 'sectionBreak' && next.section.sectionType === 'continuous')
  const beginAfter = (at: number): DocxCommand => ({
    type: 'section.insert',
    afterBlockId: blocks[at]!.id,
    sectionType: 'continuous',
  })
  const isSplit = !edge(blocks[start - 1])
  const { columnCount = null, columnTracks = null } = own
  // Each new section begins with the columns of the one before it.
  return [
    ...(edge(next) && isEvened ? [] : [beginAfter(end)]),
    ...all,
    ...(isSplit ? [beginAfter(start - 1), format(own.id, { columnCount, columnTracks })] : []),
    ...joinedSections(document, start, end, isSplit),
    { type: 'selection.set', selection },
  ]
}

/** Whether nothing but an empty line stands on the last page. */
function hasOnlyLastLine({ document, pages }: LaidOutDocument): boolean {
  const last = document.blocks.at(-1)
  const isEmpty = last?.type === 'paragraph' && isEmptyInlines(last.children)
  return isEmpty && pages.length > 1 && pages.at(-1)!.blocks.every(({ id }) => id === last.id)
}

/** All sections that share pages with one of them. */
export function sectionsOfPages(sections: readonly WordSection[], id: string): readonly WordSection[] {
  const index = sections.findIndex((section) => section.id === id)
  if (index < 0) return []
  const goesOn = (at: number) => sections[at] !== undefined && beginsWithinPage(sections[at], sections[at - 1]!)
  let [first, behind] = [index, index + 1]
  while (first > 0 && goesOn(first)) first--
  while (goesOn(behind)) behind++
  return sections.slice(first, behind)
}

/** Text across every page stands in the headers: in the first one, and in those that don't repeat the one before. */
export function watermarkCommands({ sections }: Pick<WordDocument, 'sections'>, watermark: string): DocxCommand[] {
  const hasOwnHeader = (_: WordSection, index: number) =>
    !resolveHeaderFooterVariant(sections, index, 'header', 'default').linkedToPrevious
  return sections
    .filter(hasOwnHeader)
    .map(({ id: sectionId }) => ({ type: 'section.format', sectionId, format: { watermark } }))
}

export function useDocxSections(editor: DocxEditorController): DocxSections {
  const { tr } = editor
  const activeSection = computed((): WordSection => {
    const { document, selection } = editor.snapshot.value
    let [section] = document.sections
    if (selection) {
      for (const block of document.blocks) {
        if (block.id === selection.anchor.blockId) break
        if (block.type === 'sectionBreak')
          section = document.sections.find(({ id }) => id === block.section.id) ?? block.section
        else if (block.type === 'table' && locateBlock([block], selection.anchor.blockId)) break
      }
    }
    return section ?? { id: '' }
  })

  const sharedPages = () => sectionsOfPages(editor.snapshot.value.document.sections, activeSection.value.id)

  function formatSection(format: SectionPatch | undefined) {
    if (!format) return
    void editor.dispatchConfirmingUnmarked(
      sharedPages().map(({ id: sectionId }) => ({ type: 'section.format', sectionId, format })),
    )
  }
  const anchor = () => editor.snapshot.value.selection?.anchor

  return {
    ...useDocxPageLengths(editor),
    activeSection,
    pageSection: computed(() => sharedPages()[0] ?? activeSection.value),
    formatSection,
    setWatermark(text) {
      void editor.dispatchConfirmingUnmarked(watermarkCommands(editor.snapshot.value.document, text.trim()))
    },
    marginItems: computed(() => {
      const current = marginPresetOf(activeSection.value)
      return [
        ...Object.entries(MARGIN_PRESETS).map(([id, [top, right]]) => ({
          id,
          label: tr(`docx.layout.margin.${id as TextIn<'docx.layout.margin'>}`),
          description: tr('docx.layout.marginHint', { top, side: right }),
          checked: id === current,
        })),
        { id: 'custom', label: tr('docx.layout.margin.custom'), separatorBefore: true },
      ]
    }),
    orientationItems: computed(() =>
      (['portrait', 'landscape'] as const).map((id) => ({
        id,
        label: tr(`docx.layout.${id}`),
        checked: orientationOf(activeSection.value) === id,
      })),
    ),
    pageSizeItems: computed(() => {
      const current = paperSizeOf(activeSection.value)
      return PAPER_SIZES.map(({ id, label, hint }) => ({ id, label, description: hint, checked: id === current?.id }))
    }),
    columnItems: computed(() =>
      COLUMN_COUNTS.map((count) => ({
        id: String(count),
        label: tr(count === 1 ? 'docx.layout.oneColumn' : 'docx.layout.columns', { count }),
        checked: (activeSection.value.columnCount ?? 1) === count,
      })),
    ),
    selectMargins: (id) => (id === 'custom' ? editor.showDock('format') : formatSection(marginPatch(id))),
    selectOrientation: (id) => formatSection(orientationPatch(activeSection.value, id)),
    selectPageSize: (id) => formatSection(paperSizePatch(activeSection.value, id)),
    async selectColumns(id) {
      const { document, selection } = editor.snapshot.value
      const commands = (isPageFull?: boolean) =>
        columnCommands(document, selection, activeSection.value, Number(id), isPageFull)
      const withLine = commands()
      const withoutLine = commands(true)
      await editor.dispatchConfirmingUnmarked(withLine)
      if (withLine.length === withoutLine.length) return
      const { revision } = editor.snapshot.value
      const layout = await editor.settledPages()
      if (!layout || editor.snapshot.value.revision !== revision || !hasOnlyLastLine(layout)) return
      editor.applyChange({ type: 'history.undo' })
      await editor.dispatchConfirmingUnmarked(withoutLine)
    },
    insertBreak(breakType) {
      const at = anchor()
      if (!at) return
      editor.applyChanges(
        breakType === 'line'
          ? [{ type: 'break.insert', at, breakType }]
          : pageBreakAt(editor.snapshot.value.document, at, breakType),
      )
    },
    async insertSectionBreak() {
      const at = anchor()
      if (at) await editor.dispatchConfirmingUnmarked(sectionBreakAt(editor.snapshot.value.document, at))
    },
  }
}
