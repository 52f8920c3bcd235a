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
  resolveHeaderFooterVariant,
  splittingOffset,
  type WordBlock,
  type WordDocument,
  type WordPosition,
  type WordSection,
  type WordSelection,
} from '@/word/model'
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
  selectColumns(id: string): void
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
export function sectionBreakAt(document: WordDocument, { blockId, offset }: WordPosition): DocxCommand[] {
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

/**
 * Puts the selected paragraphs into columns, in a section of their own on the same page; without such a selection, the
 * whole section.
 */
export function columnCommands(
  document: WordDocument,
  selection: WordSelection | null | undefined,
  { id: sectionId, columnCount, columnTracks }: WordSection,
  count: number,
): DocxCommand[] {
  const format = (columns: SectionPatch): DocxCommand => ({ type: 'section.format', sectionId, format: columns })
  const all = format({ columnCount: count, columnTracks: null })
  const { blocks } = document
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
  const isWithin = first >= 0 && !blocks.slice(first, last + 1).some(({ type }) => type === 'sectionBreak')
  if (!isText || isInTable || !isWithin) return [all]
  const [start, textEnd] = wholeLists(blocks, first, last)
  const isEverything = start === 0 && (textEnd === blocks.length - 1 || behind === blocks.length - 1)
  if (isEverything) return [all]
  // Nobody sees the empty last line: what is written or put there belongs to the text that is one column again.
  const end = count === 1 && isEmptyLastLine(textEnd + 1) ? textEnd + 1 : textEnd
  const next = blocks[end + 1]
  // Columns are equally high only where something follows them on the page.
  const isEvened = count === 1 || (next?.type === 'sectionBreak' && next.section.sectionType === 'continuous')
  const beginAfter = (at: number): DocxCommand => ({
    type: 'section.insert',
    afterBlockId: blocks[at]!.id,
    sectionType: 'continuous',
  })
  // Each new section begins with the columns of the one before it.
  return [
    ...(edge(next) && isEvened ? [] : [beginAfter(end)]),
    all,
    ...(edge(blocks[start - 1])
      ? []
      : [beginAfter(start - 1), format({ columnCount: columnCount ?? null, columnTracks: columnTracks ?? null })]),
    { type: 'selection.set', selection },
  ]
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
    selectColumns(id) {
      const { document, selection } = editor.snapshot.value
      void editor.dispatchConfirmingUnmarked(columnCommands(document, selection, activeSection.value, Number(id)))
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
