import type { WordSection } from '@/word/model'
import { type FootnoteArea, NO_FOOTNOTES } from '../notes/footnote-area'
import type { ColumnFrame, PlacedFootnote, SectionBand } from '../page'
import type { Exclusion, LayoutPiece } from '../piece'
import type { Overhang, PlacedBox, ReachFromBelow } from './overhang'
import type { FlowStep, PageStart } from './page-start'

/** A page while it fills, and where in the document it has come. Heights are pixels. */
export interface PageFlow {
  readonly start: PageStart
  index: number
  rest: readonly FlowStep[]
  blocks: LayoutPiece[]
  /** The last block that is placed here, and the last that was looked at. */
  lastIndex: number
  lastSeen: number

  section: WordSection
  /** That of the page, or the one from which the last section that began on it counts. */
  pageNumber: number
  /** Sections above the current one, with their height. */
  bands: SectionBand[]
  bandTop: number
  /** The first piece of the current section on this page. */
  bandStart: number
  frames: ColumnFrame[]
  column: number
  /** Bottom of the last text of the column, below the top of the band, and the space that it asks for after it. */
  y: number
  after: number
  /** What the last paragraph's border takes below its text. */
  bottomBorder: number
  /** Bottom of the highest column. */
  tallest: number
  /** The same with the space that the last texts of columns ask for after them. */
  tallestWithSpace: number
  /** The last piece of the column that has a height. */
  previous?: LayoutPiece
  /** Where the text of the last paragraph begins, and how far below that its last line certainly stands. */
  text?: { readonly of: LayoutPiece | undefined; readonly top: number; readonly lastLine: number }
  /** Space above counts at the top of the column too. */
  keepsSpace: boolean
  /** Blocks before this one are known to have room with what they keep with. */
  keptUntil: number
  notes: FootnoteArea
  /** The notes below the columns before this one, and how high the highest of them is. */
  columnNotes: readonly PlacedFootnote[]
  columnNotesHeight: number
  /** What text flows around in this column. */
  exclusions: readonly Exclusion[]
  /** What reaches down from the sections above, from the top left corner of the band. */
  overhang: readonly Overhang[]
  /** What is known to reach up from later sections of this page, and how often it was laid out again for that. */
  readonly fromBelow: { readonly objects: readonly ReachFromBelow[]; readonly repeats: number }
  /** Objects of the current section on this page. */
  objects: readonly PlacedBox[]
  /** Where its tables end in their columns. */
  tables: readonly { readonly column: number; readonly bottom: number }[]
  /** What is known to reach from them into other columns and into text above, once the section is laid out again. */
  reaching: readonly (Overhang & PlacedBox)[]
  /** How often it was. */
  repeats: number
  /**
   * Objects that stay at a height of the page, from its top, however their paragraphs move within the column where they
   * were found. By id.
   */
  pinned: ReadonlyMap<string, { readonly column: number; readonly pageTop: number }>
  /** Objects that go to the next page with their paragraph: here it has no room beside the text that made way for them. */
  away: ReadonlySet<string>
  /** Down to this height the column's text knows what reaches into it. */
  knownTo: number
}

const NOTHING_FROM_BELOW: PageFlow['fromBelow'] = { objects: [], repeats: 0 }

export const beginPage = (start: PageStart, fromBelow: PageFlow['fromBelow'] = NOTHING_FROM_BELOW): PageFlow => ({
  start,
  index: start.index,
  rest: start.rest,
  blocks: [],
  lastIndex: start.index - 1,
  lastSeen: start.index - 1,
  section: start.section,
  pageNumber: start.pageNumber,
  bands: [],
  bandTop: 0,
  bandStart: 0,
  frames: [],
  column: 0,
  y: 0,
  after: 0,
  bottomBorder: 0,
  tallest: 0,
  tallestWithSpace: 0,
  keepsSpace: start.isAfterBreak,
  keptUntil: 0,
  notes: NO_FOOTNOTES,
  columnNotes: [],
  columnNotesHeight: 0,
  exclusions: [],
  overhang: [],
  fromBelow,
  objects: [],
  tables: [],
  reaching: [],
  repeats: 0,
  pinned: new Map(),
  away: new Set(),
  knownTo: -Infinity,
})

/** Where a section begins to count its pages anew. */
export const pageNumberStart = ({ footer, header }: WordSection): number | undefined =>
  footer?.pageNumberStart ?? header?.pageNumberStart

/** What follows on the page belongs to the section. */
export function enterSection(flow: PageFlow, section: WordSection): void {
  flow.section = section
  flow.pageNumber = pageNumberStart(section) ?? flow.pageNumber
}

/** A copy that goes its own way. */
export const copyFlow = (flow: PageFlow): PageFlow => ({
  ...flow,
  blocks: [...flow.blocks],
  bands: [...flow.bands],
  frames: [...flow.frames],
})

/** Puts a piece below the last one of the current column. */
export function addPiece(flow: PageFlow, piece: LayoutPiece): void {
  const at = flow.blocks.length
  flow.blocks.push(piece)
  const last = flow.frames.at(-1)
  if (last?.column === flow.column) flow.frames[flow.frames.length - 1] = { ...last, end: at + 1 }
  else flow.frames.push({ column: flow.column, start: at, end: at + 1 })
}

export function beginColumn(flow: PageFlow, column: number, keepsSpace = false): void {
  const top = { y: 0, after: 0, bottomBorder: 0, previous: undefined, exclusions: [], knownTo: -Infinity }
  Object.assign(flow, { column, keepsSpace, ...top })
}
