import {
  beginsWithinPage,
  hasSamePaper,
  type HeaderFooterVariant,
  inlineOffsetOf,
  OBJECT_CHARACTER,
  type ParagraphBlock,
  resolveParagraphFormats,
  type SectionType,
  seenNoteReferences,
  type TableBlock,
  type WordBlock,
  type WordDocument,
  type WordSection,
} from '@/word/model'
import { FIT_TOLERANCE, linesKeptTogether, linesWithin } from '../blocks/paragraph-cut'
import { type FlowContext, paragraphBox, type ParagraphBox } from '../blocks/paragraph-lines'
import {
  paragraphPiece,
  pieceWith,
  rememberPiece,
  textLength,
  withClearance,
  withExclusions,
  withLineParts,
  withSpacing,
} from '../blocks/paragraph-piece'
import {
  beginsWithOwnLines,
  besideIndents,
  isFull,
  isMiddleTaken,
  isOn,
  movedExclusions,
  nextFreeHeight,
  objectBoxes,
  type ObjectBox,
  pageExclusions,
  standInEachOthersWay,
  takenAt,
  textSides,
  wideObjectBoxes,
} from '../lines/exclusions'
import type { LineHeight } from '../lines/line-heights'
import { type FootnoteArea, FootnotePlacer, NO_FOOTNOTES } from '../notes/footnote-area'
import type { FootnoteCarry, LayoutPage, PageContinuation, PageGeometry, PlacedFootnote, SectionBand } from '../page'
import type { Exclusion, LayoutPiece } from '../piece'
import { inlineOffsetText, splitAtPageBreaks } from '../rules/offset-text'
import { borderExtentPt, sharesBorders } from '../rules/paragraph-borders'
import { pointsToPx } from '../rules/lengths'
import { pairSpacingSuppression } from '../rules/spacing'
import { compatibilityModeOr12, layoutSettings } from '../settings'
import { blockBox, contentHeight } from '../tables/row-heights'
import { headerRowCount, leadingRowsKept, splitTable } from '../tables/split-table'
import { type FramedParagraph, framedParagraph } from '../blocks/framed-paragraph'
import { frameOnPage, pieceAt } from './page-frames'
import { floatingTable, shiftedTable } from '../tables/floating-table'
import { resolveTableGeometry } from '../tables/geometry'
import { tableExtraHeight, tableRowHeights } from '../tables/row-heights'
import { resolveRunningHeaderFooter, type RunningVariants } from './page-geometry'
import { expandJoined, sourceCount } from '../blocks/joined-paragraphs'
import { addPiece, beginColumn, beginPage, copyFlow, enterSection, type PageFlow, pageNumberStart } from './page-flow'
import { headerOverhang } from './header-objects'
import {
  isSameReach,
  objectsInTheWay,
  type Overhang,
  overhangBelow,
  overhangIn,
  reachingAbove,
  reachingObjects,
} from './overhang'
import { withObjectsInColumn } from './objects-in-column'
import { type FlowStep, type PageStart, rememberFacts } from './page-start'

export interface AssemblyInput {
  /** The document as a view shows it. */
  readonly document: WordDocument
  readonly context: FlowContext
  readonly start: PageStart
  /** Pages before the start, which stay. */
  readonly prefix: readonly LayoutPage[]
  readonly continuation?: PageContinuation
  /** Pages of the run before that go on from a place just as they did; asked at each new page. */
  readonly findRest?: (start: PageStart, pageIndex: number) => readonly LayoutPage[] | undefined
}

/** Less room for text than this isn't worth beginning a text beside carried notes. Pixels. */
const LEAST_BODY = 28

/** So often a section is laid out again on a page, until its text stands still around its objects. */
const MOST_REPEATS = 5

/** Space above a paragraph that asks for a new page counted there until Word 2013. */
const keepsSpaceAboveNewPage = (): boolean => compatibilityModeOr12() < 15

/** So much higher than planned the page may draw the first line of large letters. Pixels. */
const MOST_RAISED = 10

const OTHER_SIDE = { left: 'right', right: 'left', middle: undefined } as const

const holds = (block: LayoutPiece, nodeId: string): boolean =>
  block.id === nodeId || (block.type === 'paragraph' && inlineOffsetOf(block.children, nodeId) !== undefined)

export const pageId = (index: number): string => `word-page-${index}`

/** Places the blocks of a document on pages, one after the other, and can pause between any two. */
export class PageAssembler {
  readonly pages: LayoutPage[]
  private flow: PageFlow
  /** As the current section began on this page, to lay it out again in columns of equal height. */
  private bandBegan: PageFlow
  /** While columns are made equal: their height, and whether it was too small. */
  private trial: { readonly height: number; hasOverflowed: boolean } | undefined
  private isDone = false
  /** The current section has to be laid out again on its page: as it begins, and the pages before it. */
  private repeat: { readonly began: PageFlow; readonly pageCount: number } | undefined
  private readonly footnotes: FootnotePlacer
  private readonly geometries = new Map<WordSection, Map<string, PageGeometry>>()
  private readonly overhangs = new Map<PageGeometry, readonly Overhang[]>()

  /** Text of the body stands on both sides of objects. */
  private readonly context: FlowContext

  constructor(private readonly input: AssemblyInput) {
    this.context = { ...input.context, isBody: true }
    this.pages = [...input.prefix]
    this.footnotes = new FootnotePlacer(input.document, input.context)
    this.flow = this.begin(input.start)
    this.bandBegan = copyFlow(this.flow)
  }

  /** Goes on until all is placed, which answers true, or until it is told to pause. */
  advance(mustPause: () => boolean = () => false): boolean {
    while (!this.isDone) {
      if (mustPause()) return false
      this.step()
      if (this.repeat) this.beginAgain(this.repeat)
    }
    return true
  }

  private step(): void {
    const { flow } = this
    const [next, ...rest] = flow.rest
    if (next !== undefined) {
      flow.rest = rest
      if (next === 'pageBefore') this.closePage(keepsSpaceAboveNewPage())
      else if (next === 'page') this.closePage(false)
      else if (next === 'column') this.nextColumn(true)
      else this.place(next)
      return
    }
    const block = this.input.document.blocks[flow.index]
    if (!block) {
      if (this.trial) return
      if (flow.blocks.length > 0 || flow.start.carry.length > 0 || this.pages.length === 0) this.closePage(false)
      // Notes that the last page has no room for go on behind it.
      if (this.flow === flow || this.flow.start.carry.length === 0) this.isDone = true
      return
    }
    flow.index += sourceCount(block)
    flow.lastSeen = Math.max(flow.lastSeen, flow.index - 1)
    if (block.type === 'sectionBreak') this.beginSection(block.section, block)
    else flow.rest = this.stepsOf(block)
  }

  /** A block as pieces between its page breaks. */
  private stepsOf(block: WordBlock): FlowStep[] {
    if (block.type !== 'paragraph') return [block]
    const { styles, view } = this.input.context
    const breaksBefore = resolveParagraphFormats(styles, block).paragraphFormat.pageBreakBefore && this.hasContent()
    const steps: FlowStep[] = breaksBefore ? ['pageBefore'] : []
    const split = splitAtPageBreaks(block, view)
    if (!split) return [...steps, block]
    const lengths = split.parts.map((part) => inlineOffsetText(part, view).length)
    const last = split.parts.length - 1
    // A paragraph that ends with its page has its mark beside the break, but one that ends with a column has it below.
    const endsAtBreak = lengths[last] === 0 && split.breaks[last - 1] !== 'column'
    const isEndOfSection = endsAtBreak && this.endsSectionPage()
    let offset = 0
    let breaksAbove = 0
    for (const [index, part] of split.parts.entries()) {
      const isLast = index === last
      const start = offset
      offset += lengths[index]!
      breaksAbove = index === 0 ? 0 : lengths[index - 1] === 0 ? breaksAbove + 1 : 1
      if (isLast && endsAtBreak) break
      const isEmptyPage = !isLast && breaksAbove > 0 && lengths[index] === 0
      const piece = rememberPiece(block, `${view} part ${index}`, () => ({
        ...pieceWith(block, part, start, offset, endsAtBreak && index === last - 1 ? 'mark' : !isLast),
        ...(isEmptyPage && { __layoutBreaksBefore: breaksAbove }),
      }))
      steps.push(piece)
      const isPageOfSection = isEndOfSection && index === last - 1
      if (!isLast && !isPageOfSection) steps.push(split.breaks[index] === 'column' ? 'column' : 'page')
    }
    return steps
  }

  /** Whether a section ends with the block that was just taken, and its page with it: a break there ends no other one. */
  private endsSectionPage(): boolean {
    const { flow } = this
    const next = this.input.document.blocks[flow.index]
    flow.lastSeen = Math.max(flow.lastSeen, flow.index)
    if (next?.type !== 'sectionBreak') return false
    const { sectionType, type = 'nextPage' } = next.section
    return (sectionType ?? type) !== 'nextColumn' && !beginsWithinPage(next.section, flow.section)
  }

  // Room

  private hasContent(): boolean {
    const { flow } = this
    return flow.previous !== undefined || flow.column > 0 || flow.bands.length > 0 || flow.tallest > 0
  }

  private variantsOf(section: WordSection, start: PageStart): RunningVariants {
    const variantOf = (part: 'header' | 'footer'): HeaderFooterVariant => {
      const record = section[part] ?? section[part === 'header' ? 'footer' : 'header']
      if (record?.differentFirstPage && start.isFirstOfSection) return 'first'
      return record?.differentOddEven && start.pageNumber % 2 === 0 ? 'even' : 'default'
    }
    return { header: variantOf('header'), footer: variantOf('footer') }
  }

  private geometry(section = this.flow.section): PageGeometry {
    const variants = this.variantsOf(this.pageSection(), this.flow.start)
    const key = `${variants.header}/${variants.footer}`
    let known = this.geometries.get(section)
    if (!known) this.geometries.set(section, (known = new Map()))
    let geometry = known.get(key)
    if (!geometry) {
      const { document, context } = this.input
      geometry = resolveRunningHeaderFooter(section, document.sections, variants, context)
      known.set(key, geometry)
    }
    return geometry
  }

  /** What reaches down from the header of the page that begins. */
  private headerOverhang(): readonly Overhang[] {
    const { start, section } = this.flow
    const geometry = this.geometry()
    let overhang = this.overhangs.get(geometry)
    if (!overhang) {
      const { document, context } = this.input
      overhang = headerOverhang(section, document.sections, this.variantsOf(section, start), geometry, context)
      this.overhangs.set(geometry, overhang)
    }
    return overhang
  }

  /** The section that the page's header and footer belong to. */
  private pageSection(): WordSection {
    return this.flow.bands[0]?.section ?? this.flow.section
  }

  /** The height of the current columns, with the footnotes that stand below them. */
  private columnHeight(): number {
    const height = this.bandHeight()
    return this.trial ? Math.min(this.trial.height + this.flow.notes.height, height) : height
  }

  /** The same while the columns are made equally high: their text alone has to fit into a height. */
  private bandHeight(): number {
    const { contentHeight: height, columnWidth } = this.geometry(this.pageSection())
    const { noticePages = 0, notice = [] } = this.input.continuation ?? {}
    const below = this.pages.length < noticePages ? contentHeight(notice, columnWidth, this.input.context) : 0
    return height - this.flow.bandTop - below
  }

  /** Where the current columns begin, from the top of the page. */
  private bodyTop(): number {
    return this.geometry(this.pageSection()).bodyTop + this.flow.bandTop
  }

  /** The height of a column that has the whole page. */
  private mostHeight(): number {
    return this.geometry(this.pageSection()).contentHeight
  }

  /**
   * Whether nothing stands above in a column than which none is higher: what has no room here has none elsewhere, and runs
   * over its end. Below other sections or beside notes from the page before, it waits for the next page.
   */
  private isTopOfHighest(): boolean {
    const { previous, bandTop, notes } = this.flow
    return previous === undefined && bandTop === 0 && notes.height === 0 && !this.trial
  }

  private column(): PageGeometry['columns'][number] {
    const { columns } = this.geometry()
    return columns[Math.min(this.flow.column, columns.length - 1)]!
  }

  private columnWidth(): number {
    return this.column().width
  }

  // Blocks

  private place(piece: LayoutPiece): void {
    if (piece.type === 'paragraph') this.placeParagraph(piece)
    else this.placeBlock(piece)
  }

  private placeParagraph(source: LayoutPiece<ParagraphBlock>, pinned = this.pinnedHere()): void {
    const { flow } = this
    const { context } = this.input
    const width = this.columnWidth()
    if (source.__frame && (this.placeFramed(source, width) || this.placeOnPage(source))) return
    let piece = withObjectsInColumn(source, this.column(), flow.section, pinned)
    const { gridPitchPx } = this.geometry()
    let box = paragraphBox(piece, width, this.context, gridPitchPx)
    if (box.height === 0) return this.addHidden(piece)
    const isTop = flow.previous === undefined
    const goesAway = flow.away.size > 0 && this.objectsOf(piece, 0).some(({ nodeId }) => flow.away.has(nodeId))
    const isTopOfPage = isTop && flow.column === 0 && flow.bands.length === 0
    const mayMove = !this.isTopOfHighest()
    if ((goesAway && !isTopOfPage) || (mayMove && this.mustMoveWithNext(piece, box))) return this.moveOn(source)

    const spaceAbove = this.spaceAbove(piece, box)
    if (isTop && spaceAbove === 0 && box.before > 0) {
      // Its objects count from where it begins then.
      piece = withSpacing(piece, { spaceBeforePt: 0 })
      if (box.exclusions.length > 0) box = paragraphBox(piece, width, this.context, gridPitchPx)
    }
    const space = beginsWithOwnLines(piece.children) ? Math.max(0, spaceAbove - box.before) : spaceAbove
    const { styles } = context
    // Neighbours in one box have no line between them, unless they ask for one.
    const joined = sharesBorders(flow.previous, piece, styles) ? flow.bottomBorder : 0
    const top = flow.y - joined + space + pointsToPx(borderExtentPt(flow.previous, piece, styles, 'top'))
    const bottomBorder = pointsToPx(borderExtentPt(undefined, piece, styles, 'bottom'))
    const isTold = ({ from, column }: Overhang) => from !== undefined && column === flow.column
    const told = new Set(flow.reaching.filter(isTold).map(({ nodeId }) => nodeId))
    const onPage = pageExclusions(piece, width, this.bodyTop() + top, this.geometry(), context.view, told)
    const indents = textSides(resolveParagraphFormats(styles, piece).paragraphFormat)
    // Before a break, a line without text is unseen: it makes way for nothing.
    const isUnseen = piece.__layoutParagraphContinues === true && piece.__layoutStartOffset === piece.__layoutEndOffset
    let beside = isUnseen ? [] : besideIndents(onPage, width, indents)
    for (let isMeasured = flow.exclusions.length + onPage.length === 0; !isUnseen; isMeasured = false) {
      if (!isMeasured) {
        const known = [...movedExclusions(flow.exclusions, -top), ...beside]
        box = paragraphBox(piece, width, this.context, gridPitchPx, known)
      }
      // What makes a paragraph higher may let it reach down to the next object.
      const all = besideIndents([...onPage, ...this.reachingUntil(top + box.height, top)], width, indents)
      if (all.length <= beside.length) break
      beside = all
    }
    if (mayMove && this.lacksRoomForObjects(box, top)) {
      const raised = this.raisedObjects(piece, top)
      if (raised.length === 0) return this.moveOn(source)
      return this.placeParagraph(source, new Map([...pinned, ...raised]))
    }
    // Objects lie over each other rather than make way like text.
    const above = movedExclusions(flow.exclusions, -top)
    const covering = standInEachOthersWay([...above, ...box.exclusions, ...beside], width)
      ? this.pinnedPlaces(this.objectsOf(piece, top))
      : this.objectsOn([...above, ...beside], piece, top)
    if (covering.length > 0) return this.placeParagraph(source, new Map([...pinned, ...covering]))
    const around = [...flow.exclusions, ...movedExclusions([...box.exclusions, ...beside], top)]
    // Equally high columns have whole lines: lines that go on in the next one don't hang over, either.
    const hanging = this.trial ? 0 : (box.lines.at(-1)?.leading ?? 0)
    const bottom = top + box.height + bottomBorder
    const notes = this.notesFor(piece, bottom - hanging)
    if (notes) {
      const room = this.belowHanging(beside, box, top)
      this.put(withExclusions(withLineParts(piece, box), room), bottom, box.after)
      const lastLine = box.height - Math.min(MOST_RAISED, (box.lines.at(-1)?.height ?? 0) / 2)
      const text = { of: flow.previous, top, lastLine }
      Object.assign(flow, { notes, exclusions: around, bottomBorder, knownTo: top + box.height, text })
      this.rememberObjects(piece, top)
      return
    }
    let cut = this.findCut(piece, box, top, !mayMove)
    if (cut === undefined) {
      if (mayMove) return this.moveOn(source)
      // Nothing can make it smaller: it runs over the end of the column.
      this.put(withLineParts(piece, box), bottom, box.after)
      return
    }
    const { view } = context
    // An object that goes on with the rest takes no room from the lines before it.
    const before = this.textBeforeObject(piece, box.lines[cut - 1]!.end)
    if (before) {
      const own = besideIndents(
        pageExclusions(before, width, this.bodyTop() + top, this.geometry(), view, told),
        width,
        indents,
      )
      const known = [...movedExclusions(flow.exclusions, -top), ...own]
      const freed = paragraphBox(before, width, this.context, gridPitchPx, known)
      const freedCut = this.findCut(before, freed, top, !mayMove)
      if (freedCut !== undefined) [box, cut, beside] = [freed, freedCut, own]
    }
    const end = box.lines[cut - 1]!.end
    const first = paragraphPiece(piece, 0, end, view)
    const height = box.lines.slice(0, cut).reduce((sum, line) => sum + line.height, 0)
    flow.notes = this.notesFor(first, top + height - (box.lines[cut - 1]!.leading ?? 0)) ?? flow.notes
    this.put(withExclusions(withLineParts(first, box, cut), this.belowHanging(beside, box, top)), top + height, 0)
    this.rememberObjects(first, top)
    this.moveOn(paragraphPiece(source, end, textLength(source, view), view))
  }

  /**
   * Room that the page gives is told to each paragraph for itself. What the one above would keep free down here, it would
   * keep from this one's own room, and at heights that the page has rounded for all lines in between.
   */
  private takeOver(top: number): readonly Exclusion[] {
    const { previous, text, blocks } = this.flow
    // A capital between them has a place of its own.
    const at = blocks.findLastIndex(({ __layoutPlace }) => __layoutPlace === undefined)
    if (!previous || text?.of !== previous || blocks[at] !== previous) return []
    const hanging = movedExclusions(previous.__layoutPageExclusions ?? [], text.top - top)
    if (hanging.length === 0) return []
    // The page may draw this text higher. An object that begins beside the last line is kept free there.
    const starts = (previous.__layoutPageExclusions ?? []).filter((one) => one.top < text.lastLine + MOST_RAISED)
    const end = Math.min(top - text.top - 1, Math.max(text.lastLine, ...starts.map((one) => one.top + 1)))
    const piece = rememberPiece(previous, `room until ${end}`, () => ({ ...previous, __layoutRoomUntilPx: end }))
    blocks[at] = piece
    this.flow.previous = piece
    return hanging.map((one) => ({ ...one, from: undefined }))
  }

  /** The page would draw room that is kept free from the paragraph's top on beside what hangs down from above. */
  private belowHanging(found: readonly Exclusion[], own: ParagraphBox, top: number): readonly Exclusion[] {
    const told = this.takeOver(top)
    const beside = [...found, ...told]
    // The paragraph's own objects can't stand above what comes before them.
    if (beside.length === 0 || own.exclusions.length > 0) return beside
    const isTold = ({ side, width, bottom }: Exclusion) =>
      told.some((one) => one.side === side && one.width === width && Math.abs(one.bottom - bottom) < 0.01)
    const hanging = movedExclusions(this.flow.exclusions, -top).filter((one) => !isTold(one))
    const column = this.columnWidth()
    const widest = (ones: readonly Exclusion[]) => Math.max(0, ...ones.map(({ width }) => width))
    return beside.flatMap((one) => {
      const across = hanging.filter(({ side }) => side === OTHER_SIDE[one.side])
      // Next to what leaves them no room, it begins below that. The page rounds.
      const taken = across.length > 0 && widest(across) + one.width > column - 1 ? widest(across) + 1 : 0
      const others = hanging.filter(({ side }) => side === one.side || (taken > 0 && side === OTHER_SIDE[one.side]))
      const from = Math.max(0, ...others.map(({ bottom }) => bottom))
      const more = Math.min(one.width, column - taken) - widest(others.filter(({ side }) => side === one.side))
      const isCovered = others.every(({ top: start }) => start <= one.top)
      if (from === 0 || (one.top < from && more <= 0 && !isCovered)) return [one]
      // Next to the others, the page keeps free what it takes beyond them.
      const beyond = { ...one, bottom: Math.min(one.bottom, from), width: more }
      return [
        ...(one.top < from && more > 0 ? [beyond] : []),
        ...(one.bottom > from ? [{ ...one, top: Math.max(one.top, from), from }] : []),
      ]
    })
  }

  /** The start of a paragraph up to the first object that text flows around behind a cut. */
  private textBeforeObject(piece: LayoutPiece<ParagraphBlock>, cut: number): LayoutPiece<ParagraphBlock> | undefined {
    const { view } = this.input.context
    const text = inlineOffsetText(piece.children, view)
    for (let at = text.indexOf(OBJECT_CHARACTER, cut); at >= 0; at = text.indexOf(OBJECT_CHARACTER, at + 1)) {
      if (this.objectsOf(paragraphPiece(piece, at, at + 1, view), 0).length > 0)
        return paragraphPiece(piece, 0, at, view)
    }
    return undefined
  }

  /** The room that objects of other columns, sections and paragraphs take from text between what is known and a height. */
  private reachingUntil(bottom: number, top: number): readonly Exclusion[] {
    const { overhang, reaching, column, knownTo } = this.flow
    if (overhang.length + reaching.length === 0) return []
    const isNew = (one: (typeof overhang)[number]) =>
      (one.column ?? column) === column && (one.from ?? one.top) >= knownTo && (one.from ?? one.top) < bottom
    return overhangIn([...overhang, ...reaching].filter(isNew), this.column(), top)
  }

  /** The paragraph's objects that text flows around, from the top of its text. */
  private objectsOf(piece: LayoutPiece<ParagraphBlock>, top: number): readonly ObjectBox[] {
    const geometry = this.geometry()
    if (geometry.isVertical) return []
    const { spaceBeforePt } = resolveParagraphFormats(this.input.context.styles, piece).paragraphFormat
    const room = { left: 0, right: 0, above: pointsToPx(spaceBeforePt) }
    return objectBoxes(piece, this.columnWidth(), room, this.bodyTop() + top, geometry, this.input.context.view)
  }

  /** Those that stand on what others keep free, with their height on the page, unless the page gives it already. */
  private objectsOn(
    taken: readonly Exclusion[],
    piece: LayoutPiece<ParagraphBlock>,
    top: number,
  ): readonly (readonly [nodeId: string, pageTop: number])[] {
    if (taken.length === 0) return []
    const width = this.columnWidth()
    return this.pinnedPlaces(this.objectsOf(piece, top).filter((box) => taken.some((one) => isOn(box, one, width))))
  }

  private pinnedHere(): ReadonlyMap<string, number> {
    const { pinned, column } = this.flow
    return new Map([...pinned].flatMap(([id, one]) => (one.column === column ? [[id, one.pageTop]] : [])))
  }

  private pinnedPlaces(boxes: readonly ObjectBox[]): readonly (readonly [nodeId: string, pageTop: number])[] {
    return boxes
      .filter(({ isOnPage, allowsOverlap }) => !isOnPage && allowsOverlap)
      .map(({ nodeId, pageTop }) => [nodeId, pageTop])
  }

  private rememberObjects(piece: LayoutPiece<ParagraphBlock>, top: number): void {
    const { flow } = this
    const { left, width } = this.column()
    const wide = wideObjectBoxes(piece, width, this.bodyTop() + top, this.input.context.view)
    const boxes = [...this.objectsOf(piece, top), ...wide]
    if (boxes.length === 0) return
    const placed = boxes.map((box) => ({
      ...box,
      left: left + box.left,
      right: left + box.right,
      top: top + box.top,
      bottom: top + box.bottom,
      column: flow.column,
      text: top,
    }))
    flow.objects = [...flow.objects, ...placed]
  }

  /** Asks for the current section once more if its objects reach into text that was placed before them. */
  private findReaching(): void {
    const { objects, tables, reaching, repeats, pinned, lastSeen } = this.flow
    if (this.repeat || repeats === MOST_REPEATS || objects.length + reaching.length === 0) return
    const { columns } = this.geometry()
    const others = reachingObjects(objects, columns)
    const before = reaching.filter(({ from }) => from === undefined)
    // First, text makes way for what reaches into it.
    const isStill = before.length < reaching.length || isSameReach(others, before)
    const together = isStill ? objectsInTheWay(objects, columns, tables) : []
    const isTogether = (one: (typeof others)[number]) =>
      together.some(({ nodeId, column, top }) => nodeId === one.nodeId && column === one.column && top === one.top)
    const found = [...others.filter((one) => !isTogether(one)), ...together]
    if (isSameReach(found, reaching)) return
    // Objects move with text that makes way for them: after a while they stay, and only text moves.
    const staying = repeats > 0 ? found : together
    const here = new Map(objects.map(({ nodeId, column }) => [nodeId, column]))
    // A picture keeps its caption.
    const isStaying = (one: (typeof objects)[number]) =>
      repeats > 0 && staying.some(({ column, text }) => column === one.column && text === one.text)
    const places = [...staying, ...objects.filter(isStaying)].flatMap(({ nodeId, pageTop }) => {
      const column = here.get(nodeId)
      const isKnown = column === undefined || pinned.get(nodeId)?.column === column
      return isKnown ? [] : [[nodeId, { column, pageTop }] as const]
    })
    const gone = reaching.map(({ nodeId }) => nodeId).filter((id) => !here.has(id))
    const away = new Set([...this.flow.away, ...gone])
    const began = {
      ...this.bandBegan,
      reaching: found,
      repeats: repeats + 1,
      pinned: new Map([...pinned, ...places]),
      away,
      lastSeen,
    }
    this.repeat = { began, pageCount: this.pages.length }
  }

  /** Asks for the whole page once more if objects of its last section stand beside text of those above. */
  private findFromBelow(isEndOfPage: boolean): void {
    const { flow } = this
    const { fromBelow, start, objects, bandTop, lastSeen } = flow
    if (this.repeat || fromBelow.repeats === MOST_REPEATS) return
    const here = new Set(objects.map(({ nodeId }) => nodeId))
    const known = fromBelow.objects.filter(({ nodeId }) => here.has(nodeId))
    const found = reachingAbove(objects, bandTop)
    const others = fromBelow.objects.filter((one) => !known.includes(one))
    // An object whose paragraph has no room here when text makes way for it lies on that.
    const isGone = isEndOfPage && others.some(({ nodeId }) => !flow.blocks.some((block) => holds(block, nodeId)))
    if (!isGone && isSameReach(found, known)) return
    const next = isGone
      ? { objects: [], repeats: MOST_REPEATS }
      : { objects: [...others, ...found], repeats: fromBelow.repeats + 1 }
    const began = this.begin(start, next)
    this.flow = flow
    this.repeat = { began: Object.assign(began, { lastSeen }), pageCount: this.pages.length }
  }

  private beginAgain({ began, pageCount }: NonNullable<typeof this.repeat>): void {
    this.repeat = undefined
    this.isDone = false
    this.pages.length = pageCount
    this.bandBegan = began
    this.flow = copyFlow(began)
  }

  /**
   * Whether an object beside the text would run over the edge of the paper, but not over the end of the next column. It
   * may reach into the lower margin, but not into footnotes or the next section.
   */
  private lacksRoomForObjects({ exclusions }: ParagraphBox, top: number): boolean {
    const lowest = Math.max(0, ...exclusions.map(({ bottom }) => bottom))
    const height = this.columnHeight() - this.flow.notes.height
    return top + lowest > this.objectsEnd() + FIT_TOLERANCE && lowest <= (this.trial ? height : this.mostHeight())
  }

  /** How far down objects beside the text may reach: to the edge of the paper, or to the notes. */
  private objectsEnd(): number {
    const { notes } = this.flow
    if (this.trial || notes.height > 0) return this.columnHeight() - notes.height
    return this.geometry(this.pageSection()).pageHeight - this.bodyTop()
  }

  /** Where a paragraph's objects stand if they are moved up together until they end there, before a new page. */
  private raisedObjects(
    piece: LayoutPiece<ParagraphBlock>,
    top: number,
  ): readonly (readonly [nodeId: string, pageTop: number])[] {
    const { column, exclusions, bandTop } = this.flow
    if (this.trial || column + 1 < this.geometry().columnCount) return []
    const boxes = this.objectsOf(piece, top).filter(({ isOnPage }) => !isOnPage)
    const lowest = Math.max(...boxes.map(({ bottom }) => bottom))
    const least = top + lowest - this.objectsEnd()
    // Where the text above makes way for them, they needn't lie on the footer.
    const isBesideText = boxes.every((box) => box.top >= least)
    const notes = this.notesFor(piece, top) ?? this.flow.notes
    const by = isBesideText ? least : top + lowest - (this.columnHeight() - notes.height)
    const width = this.columnWidth()
    // The text above may have made way for them already.
    const around = movedExclusions(this.besides(exclusions, boxes), by - top)
    const isFree = boxes.every(
      (box) =>
        box.allowsOverlap &&
        // Sections above don't make way for them.
        (bandTop === 0 || top + box.top >= by) &&
        !around.some((one) => isOn(box, one, width)),
    )
    return isFree ? boxes.map(({ nodeId, pageTop }) => [nodeId, pageTop - by]) : []
  }

  /** What takes room from the column besides objects for which its text is known to make way. */
  private besides(
    exclusions: readonly Exclusion[],
    objects: readonly Pick<ObjectBox, 'nodeId'>[],
  ): readonly Exclusion[] {
    const known = this.flow.reaching.filter(({ nodeId }) => objects.some((one) => one.nodeId === nodeId))
    const own = overhangIn(known, this.column(), 0)
    const isOwn = ({ side, bottom, width }: Exclusion) =>
      own.some((one) => one.side === side && Math.abs(one.bottom - bottom) < 1 && Math.abs(one.width - width) < 1)
    return exclusions.filter((one) => !isOwn(one))
  }

  /** After how many lines a paragraph goes on in the next column. */
  private findCut(
    piece: LayoutPiece<ParagraphBlock>,
    box: ParagraphBox,
    top: number,
    isForced: boolean,
  ): number | undefined {
    const { context } = this.input
    const room = this.columnHeight() - this.flow.notes.height - top
    const length = textLength(piece, context.view)
    // Fields stay whole, so that a cut inside of one may leave nothing here. There would be no end of pages.
    const isCut = (end: number) =>
      end > 0 && end < length && textLength(paragraphPiece(piece, 0, end, context.view), context.view) > 0
    const allows = (count: number | undefined, least: number): number | undefined => {
      for (let lines = count ?? 0; lines >= least; lines--) {
        const { end = 0, leading = 0 } = box.lines[lines - 1] ?? {}
        if (!isCut(end)) continue
        const height = box.lines.slice(0, lines).reduce((sum, line) => sum + line.height, 0)
        if (this.notesFor(paragraphPiece(piece, 0, end, context.view), top + height - leading)) return lines
      }
      return undefined
    }
    const least = piece.__layoutContinuation ? 1 : linesKeptTogether(piece, context)
    const found = allows(linesWithin(piece, box, room, context), least)
    if (found !== undefined || !isForced) return found
    const fitting = allows(linesWithin(piece, box, room, context, true), 1)
    if (fitting !== undefined) return fitting
    const first = box.lines.findIndex(({ end }) => isCut(end))
    return first < 0 ? undefined : first + 1
  }

  private spaceAbove(piece: LayoutPiece<ParagraphBlock>, { before }: ParagraphBox): number {
    const { previous, keepsSpace, after } = this.flow
    const { styles } = this.input.context
    const formatOf = (paragraph: ParagraphBlock) => resolveParagraphFormats(styles, paragraph).paragraphFormat
    if (!previous) return keepsSpace && !formatOf(piece).autoSpaceBefore ? before : 0
    if (previous.type !== 'paragraph') return formatOf(piece).autoSpaceBefore ? after : Math.max(after, before)
    const dropped = pairSpacingSuppression(previous, piece, styles, formatOf)
    const [above, below] = [dropped.after ? 0 : after, dropped.before ? 0 : before]
    return layoutSettings().noHtmlParagraphAutoSpacing ? above + below : Math.max(above, below)
  }

  private add(piece: LayoutPiece): void {
    const { styles, view } = this.input.context
    for (const part of expandJoined(piece, styles, view)) addPiece(this.flow, part)
  }

  private addHidden(piece: LayoutPiece): void {
    this.add(piece)
    this.flow.lastIndex = this.flow.index - 1
  }

  private put(piece: LayoutPiece, bottom: number, after: number): void {
    const { flow } = this
    this.add(piece)
    if (piece.type === 'table') flow.tables = [...flow.tables, { column: flow.column, bottom }]
    flow.y = bottom
    flow.after = after
    flow.previous = piece
    flow.bottomBorder = 0
    flow.tallest = Math.max(flow.tallest, bottom)
    flow.tallestWithSpace = Math.max(flow.tallestWithSpace, bottom + after)
    flow.lastIndex = flow.index - 1
  }

  /** The rest goes to the next column or page. */
  private moveOn(rest: LayoutPiece): void {
    this.flow.rest = [rest, ...this.flow.rest]
    this.nextColumn(false)
  }

  private placeBlock(block: LayoutPiece): void {
    const { flow } = this
    const { context } = this.input
    const width = this.columnWidth()
    const { height } = blockBox(block, width, context)
    if (height === 0) return this.addHidden(block)
    const isForced = this.isTopOfHighest()
    const isPlaced = block.type === 'table' && block.position
    const piece = isPlaced ? this.placeFloating(block, width, height, isForced) : block
    if (!piece) return
    const from = flow.y + flow.after
    // A table stands beside an object, or below it, as a whole.
    const reach = piece.type === 'table' ? Math.max(1, Math.min(height, this.columnHeight() - from)) : 1
    const beside = this.reachingUntil(from + reach, from)
    if (beside.length > 0) flow.exclusions = [...flow.exclusions, ...movedExclusions(beside, from)]
    flow.knownTo = from + reach
    const top = this.topBeside(piece, width, from, reach)
    const isCleared = top > from && isMiddleTaken(flow.exclusions, from, from + reach, Infinity)
    const placed = (own: LayoutPiece) => withExclusions(isCleared ? withClearance(own, top - from) : own, beside)
    const notes = this.notesFor(piece, top + height)
    if (notes) {
      flow.notes = notes
      return this.put(placed(piece), top + height, 0)
    }
    const room = this.columnHeight() - flow.notes.height - top
    if (!isForced && this.keptRowsHeight(piece, width) > room + FIT_TOLERANCE) return this.moveOn(piece)
    const split = piece.type === 'table' ? this.splitAboveNotes(piece, top, room, isForced) : undefined
    if (!split) {
      if (!isForced) return this.moveOn(piece)
      flow.notes = this.withNotes(piece, top + height)
      return this.put(piece, top + height, 0)
    }
    const headHeight = blockBox(split.head, width, context).height
    flow.notes = this.withNotes(split.head, top + headHeight)
    this.put(placed(split.head), top + headHeight, 0)
    this.moveOn(split.tail)
  }

  /** Cuts a table so that the notes of the rows that stay have room below them, if that can be. */
  private splitAboveNotes(table: LayoutPiece<TableBlock>, top: number, room: number, isForced: boolean) {
    const { context } = this.input
    const width = this.columnWidth()
    const cutAt = (height: number) => splitTable(table, height, width, context, isForced)
    const widest = cutAt(room)
    if (this.newNotes(table).length === 0) return widest
    let split = widest ?? cutAt(Math.min(room, blockBox(table, width, context).height) - 1)
    while (split) {
      const { height } = blockBox(split.head, width, context)
      if (this.newNotes(split.head).length === 0 || this.notesFor(split.head, top + height)) return split
      const next = cutAt(height - 1)
      if (!next || blockBox(next.head, width, context).height >= height) break
      split = next
    }
    return isForced ? widest : undefined
  }

  /** Places a table beside the text that follows. Gives it back, at its place, if there is no room for both. */
  private placeFloating(
    table: LayoutPiece<TableBlock>,
    width: number,
    height: number,
    isForced: boolean,
  ): LayoutPiece<TableBlock> | undefined {
    const { flow } = this
    const column = this.geometry().columns[flow.column]!
    const { tableWidth } = resolveTableGeometry(table, width, this.input.context.styles)
    const found = floatingTable(table, { width: tableWidth, height }, column, flow.section)
    const top = flow.y + flow.after
    const room = this.columnHeight() - flow.notes.height
    if (!found?.exclusion || height > (isForced ? room : this.mostHeight()))
      return shiftedTable(table, tableWidth, column, flow.section)
    if (!isForced && top + found.clearance + height > room + FIT_TOLERANCE) this.moveOn(table)
    else {
      this.add(found.piece)
      flow.exclusions = [...flow.exclusions, ...movedExclusions([found.exclusion], top)]
      flow.tallest = Math.max(flow.tallest, top + found.exclusion.bottom)
      flow.lastIndex = flow.index - 1
    }
    return undefined
  }

  /** Places a paragraph with a frame beside the text that follows; tells whether it stands there. */
  private placeFramed(source: LayoutPiece<ParagraphBlock>, width: number): boolean {
    const { flow } = this
    const { gridPitchPx, isVertical } = this.geometry()
    const found = isVertical ? undefined : framedParagraph(source, width, this.context, gridPitchPx)
    if (!found) return false
    const { piece, height, exclusion } = found
    const top = flow.y + this.spaceAbove(source, paragraphBox(source, width, this.context, gridPitchPx))
    const beside = this.placeBesideObjects(found, top)
    const room = this.columnHeight() - flow.notes.height
    if (!this.isTopOfHighest() && (beside?.top ?? top) + height > room + FIT_TOLERANCE) this.moveOn(source)
    else if (beside) this.placeCapital(found, top, beside)
    else {
      this.add(piece)
      flow.exclusions = [...flow.exclusions, ...movedExclusions([exclusion], top)]
      flow.tallest = Math.max(flow.tallest, top + height)
      flow.lastIndex = flow.index - 1
    }
    return true
  }

  /**
   * Where a drop capital stands if objects stand beside its text: next to them, or below those that leave no room. The page
   * would draw it below all of them, away from its text.
   */
  private placeBesideObjects({ piece, height, exclusion }: FramedParagraph, from: number) {
    const { __frame: frame, __layoutFrame: { side } = {} } = piece
    if (frame?.['w:dropCap'] !== 'drop' || side !== 'left') return undefined
    const reaching = movedExclusions(this.reachingUntil(Infinity, from), from)
    const beside = this.besides([...this.flow.exclusions, ...reaching], [{ nodeId: piece.id }])
    if (beside.every((one) => one.side === 'right' || one.bottom <= from)) return undefined
    for (let top = from; ; top = nextFreeHeight(beside, top)) {
      const { left } = takenAt(beside, top, top + height)
      if (!isFull(left + exclusion.width, this.columnWidth())) return { top, left }
    }
  }

  private placeCapital(
    { piece, height, exclusion }: FramedParagraph,
    from: number,
    { top, left: taken }: { readonly top: number; readonly left: number },
  ): void {
    const { flow } = this
    const { id, __layoutFrame: { offset = 0, width = 0 } = {} } = piece
    const { left: start, width: columnWidth } = this.column()
    const { left: margin = 96, gutter = 0 } = flow.section.pageMargins ?? {}
    const left = margin + gutter + start + taken + offset
    const pageTop = this.bodyTop() + top
    this.add(pieceAt(piece, { left, top: pageTop, right: this.geometry().pageWidth - left - width }))
    const right = start + taken + exclusion.width
    const room = { left: start, right, top, bottom: top + exclusion.bottom, isBand: false }
    const facts = { nodeId: id, pageTop, isOnPage: true, allowsOverlap: true }
    const { column } = flow
    flow.objects = [...flow.objects, { ...room, ...facts, column, text: top }]
    // Once it is known to be in others' way, it is told with them.
    const isTold = flow.reaching.some(({ nodeId }) => nodeId === id)
    // Its text begins where it does.
    const above = { left: start, right: start + columnWidth, top: from, bottom: top, column, isBand: true }
    flow.overhang = [...flow.overhang, ...(top > from ? [above] : []), ...(isTold ? [] : [{ ...room, column }])]
    flow.tallest = Math.max(flow.tallest, top + height)
    flow.lastIndex = flow.index - 1
  }

  /** Places a paragraph whose frame has a place on the page; tells whether it has. Text makes way for it as for pictures. */
  private placeOnPage(source: LayoutPiece<ParagraphBlock>): boolean {
    const { flow } = this
    const surroundings = { section: flow.section, geometry: this.geometry(), column: this.column() }
    const place = { blocks: this.input.document.blocks, index: flow.index - 1 }
    const found = frameOnPage(source, place, surroundings, this.context)
    if (!found) return false
    const { piece, taken, isBand, lastIndex } = found
    flow.lastSeen = Math.max(flow.lastSeen, lastIndex)
    const text = flow.y + flow.after
    const { gridPitchPx } = this.geometry()
    const [line] = paragraphBox(source, this.columnWidth(), this.context, gridPitchPx).lines
    // It stands on the page of the text that follows.
    const isFull = text + (line?.height ?? 0) > this.columnHeight() - flow.notes.height + FIT_TOLERANCE
    if (!this.isTopOfHighest() && (isFull || flow.away.has(source.id))) {
      this.moveOn(source)
      return true
    }
    this.add(piece)
    flow.lastIndex = flow.index - 1
    if (!taken) return true
    const { left: margin = 96, gutter = 0 } = flow.section.pageMargins ?? {}
    const box = {
      left: taken.left - margin - gutter,
      right: taken.right - margin - gutter,
      top: taken.top - this.bodyTop(),
      bottom: taken.bottom - this.bodyTop(),
      isBand,
    }
    const facts = { nodeId: source.id, pageTop: taken.top, isOnPage: true, allowsOverlap: false }
    flow.objects = [...flow.objects, { ...box, ...facts, column: flow.column, text }]
    // The text above learns of it when the section is laid out again.
    const top = Math.max(0, box.top, flow.knownTo)
    if (box.bottom > top) flow.overhang = [...flow.overhang, { ...box, top }]
    return true
  }

  /** Where a table begins that may have no room beside an object. */
  private topBeside(piece: LayoutPiece, width: number, from: number, height: number): number {
    const { exclusions } = this.flow
    if (exclusions.length === 0) return from
    const own =
      piece.type === 'table' ? resolveTableGeometry(piece, width, this.input.context.styles).tableWidth : width
    let top = from
    for (;;) {
      const { left, right } = takenAt(exclusions, top, top + height)
      if (!isMiddleTaken(exclusions, top, top + height, own) && (left + right === 0 || own <= width - left - right))
        return top
      top = nextFreeHeight(exclusions, top)
    }
  }

  // Keeping together

  /** Whether a paragraph must stand on the next page, so that it stands with what it keeps with. */
  private mustMoveWithNext(piece: LayoutPiece<ParagraphBlock>, box: ParagraphBox): boolean {
    const { flow } = this
    const isMoving = this.lacksRoomForNext(piece, box)
    this.flow = flow
    return isMoving
  }

  /** The same; leaves the flow in the section of what was measured last. */
  private lacksRoomForNext(piece: LayoutPiece<ParagraphBlock>, box: ParagraphBox): boolean {
    const { flow } = this
    const { styles } = this.input.context
    const keeps = (block: ParagraphBlock) => resolveParagraphFormats(styles, block).paragraphFormat.keepWithNext
    if (flow.index <= flow.keptUntil || flow.rest.length > 0 || !keeps(piece)) return false
    const { blocks } = this.input.document
    const top = flow.y + this.spaceAbove(piece, box)
    const room = this.columnHeight() - flow.notes.height - top
    let { height } = this.boxAt(piece, top)
    let after = box.after
    // Below the letters of a paragraph's last line, room may hang over the end.
    let hanging = box.lines.at(-1)?.leading ?? 0
    let index = flow.index
    let sectionEnd: number | undefined
    const notes: FootnoteCarry[] = []
    for (; index < blocks.length; index += sourceCount(blocks[index]!)) {
      const next = blocks[index]!
      if (next.type === 'sectionBreak') {
        // How high columns will be is known once they are full.
        const isBelow = this.geometry().columnCount === 1 && beginsWithinPage(next.section, this.flow.section)
        if (!isBelow) break
        this.flow = { ...this.flow, section: next.section, column: 0, exclusions: [] }
        sectionEnd ??= index
        height += after
        after = 0
        continue
      }
      const found = this.leastHeight(next, room - height - after, top + height, after)
      const { least, whole, before, after: spaceAfter } = found
      if (whole.height === 0) continue
      const isKept = next.type === 'paragraph' && keeps(next) && !splitAtPageBreaks(next, this.input.context.view)
      const part = isKept ? whole : least
      height += Math.max(after, before)
      if (!isKept && next.type === 'paragraph' && this.movesForObjects(next, top, height)) {
        flow.lastSeen = Math.max(flow.lastSeen, index)
        return true
      }
      height += part.height
      after = spaceAfter
      hanging = part.leading
      if (next.type === 'paragraph') {
        const end = isKept ? undefined : found.end
        notes.push(...this.newNotes(end === undefined ? next : paragraphPiece(next, 0, end, this.input.context.view)))
      }
      if (!isKept) break
    }
    flow.lastSeen = Math.max(flow.lastSeen, index)
    const left = room + FIT_TOLERANCE - (height - hanging)
    const most = left + flow.notes.height + this.bandHeight() - this.columnHeight()
    const hasNotes = notes.length === 0 || this.footnotes.add(flow.notes, notes, most, this.notesWidth())
    // The next page may have more room than the rest of this one, on which a section began.
    if ((left >= 0 && hasNotes) || height - hanging > this.mostHeight()) {
      flow.keptUntil = sectionEnd ?? index
      return false
    }
    return true
  }

  /** A paragraph as it would stand at a height of the column, where objects may push it far down. */
  private boxAt(paragraph: ParagraphBlock, top: number): ParagraphBox {
    const beside = [...movedExclusions(this.flow.exclusions, -top), ...this.reachingUntil(Infinity, top)]
    return paragraphBox(paragraph, this.columnWidth(), this.context, this.geometry().gridPitchPx, beside)
  }

  /** Whether objects take the next paragraph to the next page, and have room there below what it stands below here. */
  private movesForObjects(next: ParagraphBlock, top: number, above: number): boolean {
    const piece = withObjectsInColumn(next, this.column(), this.flow.section, this.pinnedHere())
    const start = top + above
    // Those that stand at a place of the page take their paragraph along, too.
    if (this.objectsOf(piece, start).some(({ nodeId }) => this.flow.away.has(nodeId))) return true
    const box = paragraphBox(piece, this.columnWidth(), this.context, this.geometry().gridPitchPx)
    const lowest = Math.max(0, ...box.exclusions.map(({ bottom }) => bottom))
    if (lowest === 0 || above + lowest > this.mostHeight()) return false
    return this.lacksRoomForObjects(box, start) && this.raisedObjects(piece, start).length === 0
  }

  /** The height of the rows at a table's start that stand together on a page, if one has room for them. */
  private keptRowsHeight(table: LayoutPiece, width: number): number {
    const { context } = this.input
    const count = table.type === 'table' && !table.__layoutContinuation ? leadingRowsKept(table, context) : 0
    if (table.type !== 'table' || count === 0) return 0
    const rows = tableRowHeights(table, resolveTableGeometry(table, width, context.styles), context)
    const height = rows.slice(0, count).reduce((sum, row) => sum + row, tableExtraHeight(table))
    return height <= this.mostHeight() ? height : 0
  }

  /**
   * What must stand together at the start of a block that has so much room, all of it, and its spaces. It begins at a
   * height of the column, below the space that the text above asks for. `end`: the part of a paragraph that must.
   */
  private leastHeight(
    block: WordBlock,
    room: number,
    above: number,
    spaceAbove: number,
  ): {
    readonly least: LineHeight
    readonly whole: LineHeight
    readonly before: number
    readonly after: number
    readonly end?: number
  } {
    const { context } = this.input
    const width = this.columnWidth()
    if (block.type === 'paragraph') {
      const { paragraphFormat: format } = resolveParagraphFormats(context.styles, block)
      const { before, after } = paragraphBox(block, width, this.context, this.geometry().gridPitchPx)
      const { lines, height } = this.boxAt(block, above + Math.max(spaceAbove, before))
      const together = linesKeptTogether(block, context)
      const whole = { height, leading: lines.at(-1)?.leading ?? 0 }
      if (format.keepLinesTogether || lines.length < 2 * together) return { least: whole, whole, before, after }
      const first = lines.slice(0, together).reduce((sum, line) => sum + line.height, 0)
      return { least: { height: first, leading: 0 }, whole, before, after, end: lines[together - 1]!.end }
    }
    const { height } = blockBox(block, width, context)
    const withLeast = (least: number) => {
      const [one, all] = [least, height].map((part) => ({ height: part, leading: 0 }))
      return { least: one!, whole: all!, before: 0, after: 0 }
    }
    if (block.type !== 'table' || height === 0) return withLeast(height)
    const kept = this.keptRowsHeight(block, width)
    if (kept > 0) return withLeast(kept)
    const rows = tableRowHeights(block, resolveTableGeometry(block, width, context.styles), context)
    const first = rows.slice(0, headerRowCount(block) + 1).reduce((sum, row) => sum + row, tableExtraHeight(block))
    if (first <= room || height <= room) return withLeast(Math.min(first, height))
    // A row that may break needs no more than its first lines. The space below them may hang over the end.
    const head = splitTable(block, room, width, context)?.head
    return withLeast(head ? Math.min(room, blockBox(head, width, context).height) : Math.min(first, height))
  }

  // Notes

  /** The notes of the page with those that a piece refers to, if it ends above them. */
  private notesFor(piece: LayoutPiece, bottom: number) {
    const { flow } = this
    if (bottom + flow.notes.height > this.columnHeight() + FIT_TOLERANCE) return undefined
    const parts = this.newNotes(piece)
    if (parts.length === 0) return flow.notes
    return this.footnotes.add(flow.notes, parts, this.bandHeight() + FIT_TOLERANCE - bottom, this.notesWidth())
  }

  /** The same for a piece that must stand here: notes without room go on behind this page. */
  private withNotes(piece: LayoutPiece, bottom: number): FootnoteArea {
    const { notes } = this.flow
    return this.notesFor(piece, bottom) ?? { ...notes, carry: [...notes.carry, ...this.newNotes(piece)] }
  }

  /** Notes stand below the column that refers to them, unless the columns don't reach over the whole page. */
  private hasColumnNotes(): boolean {
    return this.geometry().columnCount > 1 && this.flow.bands.length === 0
  }

  private notesWidth(): number {
    return this.hasColumnNotes() ? this.columnWidth() : this.geometry(this.pageSection()).contentWidth
  }

  /** The notes of all columns so far, and those of this one. */
  private placedNotes(): readonly PlacedFootnote[] {
    const { columnNotes, notes, column } = this.flow
    if (!this.hasColumnNotes()) return columnNotes.length > 0 ? [...columnNotes, ...notes.placed] : notes.placed
    return [...columnNotes, ...notes.placed.map((note) => ({ ...note, column }))]
  }

  private newNotes(piece: LayoutPiece): FootnoteCarry[] {
    if (this.input.document.footnotes.length === 0) return []
    const { notes, columnNotes } = this.flow
    const known = new Set([...notes.placed, ...notes.carry, ...columnNotes].map(({ noteId }) => noteId))
    // The notes of rows that are repeated stand where these were first.
    const repeated = piece.type === 'table' ? (piece.__layoutRepeatedRows ?? 0) : 0
    const own = repeated > 0 ? { ...piece, rows: (piece as TableBlock).rows.slice(repeated) } : piece
    return seenNoteReferences(own, this.input.context.view).flatMap((reference) => {
      if (reference.type !== 'footnoteReference' || known.has(reference.footnoteId)) return []
      known.add(reference.footnoteId)
      return this.footnotes.has(reference.footnoteId)
        ? [{ noteId: reference.footnoteId, blockIndex: 0, offset: 0 }]
        : []
    })
  }

  // Sections, columns and pages

  private beginSection(section: WordSection, block: WordBlock): void {
    const { flow } = this
    this.addHidden(block)
    const type: SectionType = section.sectionType ?? section.type ?? 'nextPage'
    if (beginsWithinPage(section, flow.section)) {
      this.closeBand(true)
      enterSection(this.flow, section)
      this.bandBegan = copyFlow(this.flow)
      return
    }
    const isSameColumns = section.columnCount === flow.section.columnCount && hasSamePaper(section, flow.section)
    if (type === 'nextColumn' && isSameColumns && (flow.section.columnCount ?? 1) > 1) {
      this.nextColumn(true)
      enterSection(this.flow, section)
      return
    }
    this.closePage(true, section, type)
  }

  /** Ends the part of the page that belongs to the current section; its columns are made equally high. */
  private closeBand(isBalanced: boolean): void {
    if (isBalanced) this.balanceColumns()
    this.findReaching()
    this.findFromBelow(false)
    const { flow } = this
    if (flow.columnNotes.length > 0) {
      // Sections that follow stand above the notes of all columns.
      const height = Math.max(flow.columnNotesHeight, flow.notes.height)
      flow.notes = { ...flow.notes, placed: this.placedNotes(), height }
      flow.columnNotes = []
    }
    if (flow.tallest > 0) {
      const band = this.currentBand()
      flow.overhang = overhangBelow(flow, this.column(), band.height)
      flow.bands.push(band)
      flow.bandTop += band.height
      flow.bandStart = flow.blocks.length
      flow.frames = []
    }
    Object.assign(flow, {
      tallest: 0,
      tallestWithSpace: 0,
      objects: [],
      tables: [],
      reaching: [],
      repeats: 0,
      pinned: new Map(),
      away: new Set(),
    })
    beginColumn(flow, 0, true)
  }

  private currentBand(): SectionBand {
    const { section, frames, bandTop, tallest, tallestWithSpace } = this.flow
    const { columns } = this.geometry()
    // The space after the last paragraph stands between the sections.
    return { section, frames, columns, top: bandTop, height: Math.max(tallest, tallestWithSpace) }
  }

  private balanceColumns(): void {
    const { flow } = this
    const { columnCount } = this.geometry()
    const isSettled = flow.blocks.length === 0 || flow.notes.carry.length > 0 || this.trial
    if (columnCount < 2 || flow.tallest === 0 || isSettled) return
    const end = flow.index
    let best = flow
    let [low, high] = [0, this.columnHeight()]
    while (high - low > 1) {
      const trial = { height: (low + high) / 2, hasOverflowed: false }
      this.flow = copyFlow(this.bandBegan)
      this.trial = trial
      while (!trial.hasOverflowed && (this.flow.index < end - 1 || this.flow.rest.length > 0)) {
        this.step()
        trial.hasOverflowed ||= this.flow.notes.carry.length > 0
      }
      if (trial.hasOverflowed) low = trial.height
      else {
        high = Math.min(trial.height, this.flow.tallest + 0.01)
        best = this.flow
      }
    }
    this.trial = undefined
    this.flow = best
    if (best === flow) return
    best.index = end
    this.addHidden(this.input.document.blocks[end - 1]!)
  }

  private nextColumn(isAfterBreak: boolean): void {
    const { flow } = this
    const { columnCount } = this.geometry()
    if (flow.column + 1 >= columnCount) return this.closePage(isAfterBreak)
    if (this.hasColumnNotes()) {
      const { carry, height } = flow.notes
      flow.columnNotes = this.placedNotes()
      flow.columnNotesHeight = Math.max(flow.columnNotesHeight, height)
      const most = this.columnHeight()
      const rest = carry.length > 0 && this.footnotes.add(NO_FOOTNOTES, carry, most, this.notesWidth(), true)
      flow.notes = rest || NO_FOOTNOTES
    }
    // Behind a column that stays empty, the next one has no more room than that had.
    beginColumn(flow, flow.column + 1, isAfterBreak || (flow.keepsSpace && !flow.previous))
  }

  private closePage(isAfterBreak: boolean, section?: WordSection, type?: SectionType): void {
    if (this.trial) {
      this.trial.hasOverflowed = true
      return
    }
    this.findReaching()
    this.findFromBelow(true)
    const { flow } = this
    this.pages.push(this.makePage())
    const restart = section && pageNumberStart(section)
    const pageNumber = restart ?? flow.pageNumber + 1
    const next: PageStart = {
      index: flow.index,
      rest: flow.rest,
      section: section ?? flow.section,
      isFirstOfSection: section !== undefined,
      isAfterBreak,
      carry: flow.notes.carry,
      pageNumber,
    }
    const isOdd = pageNumber % 2 === 1
    const needsBlank = restart === undefined && ((type === 'evenPage' && isOdd) || (type === 'oddPage' && !isOdd))
    if (needsBlank) {
      this.flow = beginPage({ ...next, section: flow.section, isFirstOfSection: false })
      this.pages.push(this.makePage())
    }
    this.continueWith(needsBlank ? { ...next, pageNumber: pageNumber + 1 } : next)
  }

  private continueWith(start: PageStart): void {
    const rest = this.input.findRest?.(start, this.pages.length)
    if (rest) {
      this.pages.push(...rest)
      this.isDone = true
      return
    }
    this.flow = this.begin(start)
    this.bandBegan = copyFlow(this.flow)
  }

  private placeContinuationHead(): void {
    const { head = [] } = this.input.continuation ?? {}
    // One that fills the page would go on on the next, which begins with it again.
    if (contentHeight(head, this.columnWidth(), this.input.context) > this.columnHeight() - LEAST_BODY) return
    for (const paragraph of head) this.placeParagraph(paragraph)
    // What follows begins the page's text: it must never wait for another page.
    this.flow.previous = undefined
  }

  /** A new page with the notes that the last one had no room for. */
  private begin(start: PageStart, fromBelow?: PageFlow['fromBelow']): PageFlow {
    const flow = beginPage(start, fromBelow)
    this.flow = flow
    flow.overhang = [...this.headerOverhang(), ...flow.fromBelow.objects]
    if (this.pages.length > 0) this.placeContinuationHead()
    if (start.carry.length === 0) return flow
    const { contentHeight: height } = this.geometry()
    flow.notes = this.footnotes.add(flow.notes, start.carry, height, this.notesWidth(), true) ?? flow.notes
    if (height - flow.notes.height >= LEAST_BODY) return flow
    this.pages.push(this.makePage())
    return this.begin({ ...start, carry: flow.notes.carry, isFirstOfSection: false, pageNumber: start.pageNumber + 1 })
  }

  private makePage(): LayoutPage {
    const { flow, pages } = this
    const { start, notes, bands } = flow
    const footnotes = this.placedNotes()
    const section = this.pageSection()
    const hasBands = bands.length > 0
    const frames = flow.frames
    const isInColumns = this.geometry().columnCount > 1
    const page: LayoutPage = {
      id: pageId(pages.length),
      index: pages.length,
      blocks: flow.blocks,
      section,
      ...(section === start.section && !start.isFirstOfSection && { continuesSection: true }),
      geometry: this.geometry(section),
      ...(hasBands && { sectionBands: [...bands, this.currentBand()] }),
      ...(!hasBands && isInColumns && { columnFrames: frames }),
      headerFooterVariants: this.variantsOf(section, start),
      ...(footnotes.length > 0 && {
        footnotes,
        footnoteHeightPx: Math.max(notes.height, flow.columnNotesHeight),
        ...(notes.continued && { footnotesContinued: true }),
        ...(notes.carry.length > 0 && { footnoteCarry: notes.carry }),
      }),
      estimatedContentHeightPx: flow.bandTop + flow.tallest,
      sourceStartIndex: start.rest.length > 0 ? start.index - 1 : start.index,
      sourceEndIndex: flow.lastIndex,
    }
    return rememberFacts(page, { start, lastSeen: flow.lastSeen })
  }
}
