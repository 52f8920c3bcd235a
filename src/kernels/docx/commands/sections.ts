/*
 * Carries out the commands that insert, format and delete sections and that write their headers
 * and footers. Each handler in `sectionCommands` works on the `DocumentEdit` that it is given. A
 * section stands in the `sections` list and, unless it is the first, in the break block that
 * begins it, so a changed one goes through `replaceSection`, which updates both. The header
 * commands resolve the lines now shown, perhaps those of a linked section before, build new lines,
 * merge them with tracked changes in `rewriteLines` and store the record through `setPart`. They
 * keep the list from before their changes, because `dropLostRecords` compares it with the result
 * at the end.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  beginsWithinPage,
  childrenOf,
  controlIdsIn,
  createParagraph,
  type DocxCommand,
  endsWithPage,
  finalMarkupRuns,
  type HeaderFooter,
  type HeaderFooterKind,
  type HeaderFooterMarkup,
  type HeaderFooterPlace,
  type HeaderFooterRun,
  type HeaderFooterVariant,
  headerLines,
  headerFooterVariant,
  holdsPageNumber,
  type InlineNode,
  inlinePlainText,
  inlineText,
  isDeletion,
  isEmptyInlines,
  isPageNumber,
  linePropertiesOf,
  markupMatchesRuns,
  mergeTextRuns,
  type ParagraphBlock,
  resolveHeaderFooterVariant,
  type SectionBreakBlock,
  type TableBlock,
  withPageNumber,
  type WordBlock,
  type WordSection,
} from '@/word/model'
import { bringControls, bringLists } from '../edit/brought-controls'
import type { DocumentEdit } from '../edit/document-edit'
import { patchFormat } from '../edit/inline-edit'
import { recordChanges } from '../edit/references'
import { HEADER_MEMBERS as MEMBERS, removeSectionBreak, sharedSides } from '../edit/section-breaks'
import { sectionAt } from '../edit/text-width'
import { templateText } from '../read/section'
import { trackedSetup } from '../track/properties'
import { authorOfEmptyLine, changeRuns, changesOfLine, finalText, pairLines, withTrackedEnds } from '../track/runs'
import { headerBlock } from '../write/header-footer'
import type { CommandFamily } from './family'
import { keepLinkStyle } from './links'

/**
 * Throws rather than return -1, which `with` in `replaceSection` would take for the last section.
 * The index holds until a section is inserted or removed before it.
 */
function sectionIndex(edit: DocumentEdit, id: string): number {
  const index = edit.get('sections').findIndex((section) => section.id === id)
  if (index < 0) throw new KernelFailure('NotFound', `Section ${id} not found.`)
  return index
}

/** Puts the next version of a section into the list and into the break that begins it. */
export function replaceSection(edit: DocumentEdit, index: number, next: WordSection): void {
  edit.affected.add(next.id)
  edit.set('sections', edit.get('sections').with(index, next))
  // The first section begins with the document and has no break, so the list is the only place to
  // update.
  if (index === 0) return
  const block = edit.blocks.blocks.find((one) => one.type === 'sectionBreak' && one.section.id === next.id)
  if (block) edit.replace({ ...block, section: next } as SectionBreakBlock)
}

/**
 * Turns the flat margin keys of a format patch into the sides of `pageMargins`. A key that isn't
 * listed here is treated as a property of the section itself.
 */
const MARGINS = {
  marginTop: 'top',
  marginRight: 'right',
  marginBottom: 'bottom',
  marginLeft: 'left',
  marginHeader: 'header',
  marginFooter: 'footer',
} as const

const DEFAULT_MARGINS = { top: 96, right: 96, bottom: 96, left: 96 }

function formatSection(section: WordSection, patch: DocxCommand<'section.format'>['format']): WordSection {
  const margins: Record<string, number> = {}
  const rest: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(patch)) {
    const side = MARGINS[key as keyof typeof MARGINS]
    // A margin key whose value isn't a number goes into neither record, so that margin stays as it
    // is.
    if (side && typeof value === 'number') margins[side] = value
    else if (!side) rest[key] = value
  }
  // An emptied watermark and one that is null reach `patchFormat` as the same value.
  if (rest.watermark === '') rest.watermark = null
  // Both names say how the section begins.
  const type = rest.sectionType ?? rest.type
  // Where both are given, `sectionType` wins. A patch with only `type: 'evenPage'` sets both to
  // 'evenPage'; with neither, no key is added.
  if (type !== undefined) rest.type = rest.sectionType = type
  const next = patchFormat<WordSection>(section, rest as Partial<WordSection>)
  if (Object.keys(margins).length === 0) return next
  // Later spreads win: defaults, then the section's margins, then the patch. A section without
  // margins that gets `marginTop: 48` ends with top 48 and 96 on the other three sides; header and
  // footer distances have no default.
  return { ...next, pageMargins: { ...DEFAULT_MARGINS, ...next.pageMargins, ...margins } }
}

/** Words across the page stand in the header, which then can't be that of the section before. */
function ownHeader(edit: DocumentEdit, index: number): void {
  const sections = edit.get('sections')
  const { text, content, linkedToPrevious } = resolveHeaderFooterVariant(sections, index, 'header', 'default')
  // The first section has none before it, and a header that isn't linked is already the section's
  // own.
  if (index === 0 || !linkedToPrevious) return
  // The words are copied from the resolved header, so the page looks the same once the link is
  // cut. A header without lines gets one that is empty.
  const header = { ...sections[index]!.header, text: text ?? '', content: content ?? [{ runs: [] }] }
  replaceSection(edit, index, { ...sections[index]!, header: { ...header, linkedToPrevious: false } })
}

/** The sections behind that have the same header show the same words. */
function shareWatermark(edit: DocumentEdit, index: number): void {
  const { watermark } = edit.get('sections')[index]!
  // Stops at the first section with a header of its own: linked ones behind that show the other
  // header. From index 1, with an own header at 3, only section 2 is changed.
  for (let at = index + 1; at < edit.get('sections').length; at++) {
    // Read anew on each pass, because `replaceSection` puts another list in place.
    const sections = edit.get('sections')
    if (!resolveHeaderFooterVariant(sections, at, 'header', 'default').linkedToPrevious) return
    // The old key is taken out first, so that having no watermark is passed on as well.
    const { watermark: _, ...section } = sections[at]!
    replaceSection(edit, at, { ...section, ...(watermark !== undefined && { watermark }) })
  }
}

/**
 * The new section begins as a copy of the one in which `afterBlockId` stands and takes the blocks
 * from its break to the next one. It enters the list right behind the old one, so that the list
 * keeps the order of the breaks.
 */
export function insertSection(edit: DocumentEdit, command: DocxCommand<'section.insert'>): void {
  edit.isTracked = false
  const { sectionType = 'nextPage' } = command
  const afterBlockId = command.afterBlockId ?? edit.blocks.at(edit.blocks.length - 1)?.id
  // Covers a body without blocks, where there is no last one to fall back on, and a block that is
  // nested in another.
  if (afterBlockId === undefined || !edit.blocks.isTopLevel(afterBlockId)) {
    throw new KernelFailure('InvalidArgument', 'A section can begin only between blocks of the body.')
  }
  edit.checkBlocks([afterBlockId])
  const before = edit.block(afterBlockId)
  // A break belongs to the section that it begins, so inserting behind it splits that section and
  // not the one before.
  const old = before.type === 'sectionBreak' ? before.section : sectionAt(edit, afterBlockId)!
  const index = sectionIndex(edit, old.id)
  // These four aren't copied as they are: `sharedSides` supplies header and footer, and the other
  // two stay with the old section. The new `id` is spread after `setup`, or the old one would win.
  const { header: _, footer: __, clientKey: ___, propertyRevision: ____, ...setup } = old
  const section: WordSection = {
    ...setup,
    ...sharedSides(old),
    id: edit.ids.next('created'),
    type: sectionType,
    sectionType,
  }
  const block: SectionBreakBlock = { id: edit.ids.block('insert'), type: 'sectionBreak', section }
  // In the file, a paragraph holds the break: one of its own behind a control, and behind a list that is made anew.
  const around = edit
    .get('contentControls')
    .filter(({ inlineNodeId, blockIds }) => inlineNodeId === undefined && blockIds?.includes(afterBlockId))
  const following = edit.blocks.at(edit.blocks.positionOf(afterBlockId)! + 1)?.id
  // A control that holds the blocks on both sides of the new break goes round the break too. One
  // that ends with the block before doesn't.
  const isInside = following !== undefined && around.some(({ blockIds }) => blockIds!.includes(following))
  // True when the paragraph before can hold the break itself: it isn't a generated list, and
  // either no control is round it or one goes on behind it.
  const hasCarrier = before.type === 'paragraph' && !before.generatedList && (isInside || around.length === 0)
  // Behind a page break the old section has a page without text: a line there can be clicked and taken back.
  const leavesPage = hasCarrier && sectionType !== 'continuous' && endsWithPage(before)
  // The type is tested first: a section with a break is never the first, so there is one at `index
  // - 1`.
  const isOwnPage =
    before.type === 'sectionBreak' &&
    !beginsWithinPage(old, edit.get('sections')[index - 1]!) &&
    !beginsWithinPage(section, old)
  // Behind a table, and on a page between two breaks, there is a line to write on.
  const isSeen = leavesPage || before.type === 'table' || isOwnPage
  // A function, so that a paragraph id is taken only when a carrier is needed. The flag marks one
  // that is there just for the break, and is left out where people should see the line.
  const carrier = (): ParagraphBlock => ({
    ...createParagraph(edit.ids.paragraph()),
    ...(!isSeen && { sectionBreakCarrier: true }),
  })
  // Behind a plain paragraph the break goes in alone. Behind a table it gets a visible paragraph
  // first, and so it does behind a paragraph that ends with a page break, unless the new section
  // is continuous.
  edit.insertBlocks(afterBlockId, 'after', hasCarrier && !leavesPage ? [block] : [carrier(), block], !isInside)
  const position = edit.blocks.positionOf(block.id)!
  edit.set('sections', edit.get('sections').toSpliced(index + 1, 0, section))
  edit.affected.add(section.id)
  // The caret goes to the start of the new section. Where no paragraph follows, at the end of the
  // body or before a table, an empty one is made for it.
  const next = edit.blocks.at(position + 1)
  if (next?.type !== 'paragraph') {
    const id = edit.ids.paragraph()
    edit.insertBlocks(block.id, 'after', [{ id, type: 'paragraph', format: {}, children: [] }], true)
    edit.select(id, 0)
  } else edit.select(next.id, 0)
}

/**
 * Takes out the break that begins the section. The blocks behind it stay in the body unless
 * `removeEmpty` is set, and then they must all be empty paragraphs.
 */
function deleteSection(edit: DocumentEdit, { sectionId, removeEmpty }: DocxCommand<'section.delete'>): void {
  edit.isTracked = false
  const index = sectionIndex(edit, sectionId)
  const { blocks } = edit.blocks
  const at = blocks.findIndex((block) => block.type === 'sectionBreak' && block.section.id === sectionId)
  if (index === 0 || at < 0) throw new KernelFailure('InvalidArgument', 'The first section cannot be deleted.')
  // For the last section this is -1, and `held` then reaches to the end of the body.
  const next = blocks.findIndex((block, position) => position > at && block.type === 'sectionBreak')
  const held = blocks.slice(at + 1, next < 0 ? undefined : next)
  // A section without blocks counts as empty, since `every` holds for an empty list. A table never
  // does, whatever its cells say.
  const isEmpty = held.every((block) => block.type === 'paragraph' && isEmptyInlines(block.children))
  // Checked before the break is taken out, so that a refusal leaves the blocks as they were.
  if (removeEmpty && !isEmpty) throw new KernelFailure('InvalidArgument', 'The section holds content.')
  removeSectionBreak(edit, blocks[at]!.id)
  // The body must keep at least one block: if 3 blocks are held and 3 are left, none is removed.
  if (removeEmpty && held.length > 0 && edit.blocks.length > held.length) edit.removeBlocks(held.map(({ id }) => id))
}

// Headers and footers

const FIELD = /\{\{([A-Z]+)\}\}/

/** Lines of a template as paragraphs; "{{PAGE}}" and the like become fields. */
function markupOf(text: string, format: HeaderFooter['format']): HeaderFooterMarkup[] {
  // "\r\n" is tried first, so that it ends one line and not two. An empty text still gives one
  // line, without runs.
  return text.split(/\r\n|\r|\n/).map((line) => ({
    runs: line.split(FIELD).flatMap((part, index): HeaderFooterRun[] => {
      if (part === '') return []
      const more = format ? { format } : {}
      // Splitting by a pattern with a group puts what the group caught at the odd places: "Page
      // {{PAGE}}" gives "Page ", "PAGE" and "", and the empty piece makes no run. The pattern
      // takes capitals only, so "{{page}}" stays text.
      return index % 2 ? [{ type: 'field', fieldType: part, ...more }] : [{ type: 'text', text: part, ...more }]
    }),
  }))
}

/**
 * A field counts with its braces, so PAGE is 8 characters long. These lengths have to agree with
 * `templateText`, because offsets counted in the template are applied to the runs by
 * `replaceInRuns`.
 */
const runText = (run: HeaderFooterRun): string => {
  if (run.type === 'field') return `{{${run.fieldType}}}`
  if (run.type === 'tab') return '\t'
  return run.type === 'object' ? inlineText([run.node]) : run.text
}

const templateOf = (content: readonly HeaderFooterMarkup[]): string => content.map(templateText).join('\n')

/** Puts the page number behind what stands in a header or footer, or takes it out. */
function showPageNumber(
  edit: DocumentEdit,
  index: number,
  kind: HeaderFooterKind,
  variant: HeaderFooterVariant,
  isShown: boolean,
): void {
  // These are the lines that the section shows, which may come from a linked one before; `record`
  // below holds only its own.
  const { text = '', content, format } = resolveHeaderFooterVariant(edit.get('sections'), index, kind, variant)
  const lines = content ?? (text ? markupOf(text, format) : [])
  const record = edit.get('sections')[index]![kind] ?? {}
  let markup = lines
  if (!isShown) {
    // A line without a page number is passed on as the same object and so keeps its `markup`.
    markup = lines.map((line) =>
      line.runs.some(isPageNumber)
        ? withRuns(
            line,
            line.runs.filter((run) => !isPageNumber(run)),
          )
        : line,
    )
  } else if (!holdsPageNumber(lines)) markup = withPageNumber(lines, format)
  const names = MEMBERS[variant]
  const place = { sectionId: edit.get('sections')[index]!.id, part: kind, slot: variant }
  // If a number is wanted and stands there already, `markup` is still `lines` itself: text and
  // link then stay, and only the flag is written. Otherwise the section gets lines of its own,
  // hence the cut link.
  const changed = markup !== lines && {
    [names.text]: templateOf(markup),
    [names.content]: rewriteLines(edit, place, lines, markup),
    [names.link]: false,
  }
  setPart(edit, index, kind, { ...record, ...changed, includePageNumber: isShown })
}

/** What the line says now. Its tracked changes speak of its old runs, and are found again by `rewriteLines`. */
function withRuns(
  { markup: _markup, ...line }: HeaderFooterMarkup,
  runs: readonly HeaderFooterRun[],
): HeaderFooterMarkup {
  return { ...line, runs }
}

/**
 * Stored markup counts only while it fits the runs. Once they differ, the runs are taken as the
 * old text.
 */
const markedRuns = (line: HeaderFooterMarkup) => (markupMatchesRuns(line) ? line.markup! : line.runs)

/** A header's new lines with the tracked changes that it has, and with their own while changes are tracked. */
function rewriteLines(
  edit: DocumentEdit,
  place: HeaderFooterPlace,
  before: readonly HeaderFooterMarkup[],
  after: readonly HeaderFooterMarkup[],
): readonly HeaderFooterMarkup[] {
  const by = edit.isTracked ? edit.changeAuthorIn({ headerFooter: place }) : undefined
  // The key for pairing old lines with new ones. A table goes by its id, so it is still the same
  // table after words in its cells have changed.
  const textOf = ({ table, runs }: HeaderFooterMarkup) => (table ? `table ${table.id}` : finalText(runs))
  // Where there is none yet, its first line is written into the empty one that each has.
  const lines = before.length > 0 ? before : [{ runs: [] }]
  // A pair may lack one side: without `old` the line is inserted, without `now` it is deleted.
  const rewritten = pairLines(lines, after, textOf).flatMap(([old, now], index, pairs) => {
    // Tables get no marks here: a new one is taken as it is, and one that is gone leaves nothing
    // behind.
    if (now?.table || (old?.table && !now)) return now ? [{ line: now }] : []
    const author = old && textOf(old) === '' ? authorOfEmptyLine(by, pairs[index - 1]?.[0]) : by
    const markup = changeRuns(old && !old.table ? markedRuns(old) : [], now?.runs ?? [], author)
    // A line that is gone is kept without runs of its own, so its deleted words can stand in
    // `markup`.
    const { markup: _, ...rest } = now ?? { ...old!, runs: [] }
    const line = { ...rest, ...(old?.changes && { changes: old.changes }) }
    // Without a revision no `markup` is stored. With one, `runs` are worked out from it, so that
    // the two can't disagree.
    const marked = markup.some((run) => run.revision) ? { ...line, runs: finalMarkupRuns(markup), markup } : line
    return [{ line: marked, ...(!old && { change: 'insert' as const }), ...(!now && { change: 'delete' as const }) }]
  })
  const endsBy = by && edit.changeAuthorIn({ headerFooter: place, paragraphMark: true })
  // Deleted words still stand in `markup`, so a line with empty `runs` doesn't count as empty
  // while it has such marks.
  return withTrackedEnds(rewritten, endsBy, ({ runs, markup = runs }) => markup.length === 0)
}

/** Tracked changes and content controls of headers and footers that no line has any more. */
function dropLostRecords(edit: DocumentEdit, before: readonly WordSection[]): void {
  // Compares all sections and not just the changed one, since a control or change that is gone
  // from one header may still stand in another.
  const controlsIn = (sections: readonly WordSection[]) =>
    new Set(sections.flatMap(headerLines).flatMap((lines) => Array.from(controlIdsIn(lines))))
  const kept = controlsIn(edit.get('sections'))
  edit.dropControls([...controlsIn(before)].filter((id) => !kept.has(id)))
  const changesOf = (sections: readonly WordSection[]) =>
    new Set(
      sections
        .flatMap(({ header, footer }) => [header, footer])
        .flatMap((record) => (['default', 'first', 'even'] as const).map((one) => headerFooterVariant(record, one)))
        .flatMap(({ content = [] }) => content.flatMap(({ markup = [], changes }) => changesOfLine(markup, changes))),
    )
  const left = changesOf(edit.get('sections'))
  edit.dropRevisions(new Set([...changesOf(before)].filter((id) => !left.has(id))))
}

type Options = Omit<DocxCommand<'headerFooter.configure'>, 'type' | 'sectionId' | 'kind' | 'variant'>

/** How pages are numbered, and which variants there are. The setting for even pages is one of the whole document. */
function configure(
  edit: DocumentEdit,
  index: number,
  kind: HeaderFooterKind,
  variant: HeaderFooterVariant,
  options: Options,
): void {
  const { differentFirstPage, differentOddEven, linkedToPrevious, includePageNumber } = options
  const { pageNumberFormat, pageNumberStart } = options
  const { link } = MEMBERS[variant]
  const record = edit.get('sections')[index]![kind] ?? EMPTY
  // The link is set before the page number, because `showPageNumber` reads the lines through it.
  // With both options on, the lines of the section before are copied, get the number, and the link
  // is cut again.
  if (linkedToPrevious !== undefined) {
    setPart(edit, index, kind, patchFormat<HeaderFooter>(record, { [link]: linkedToPrevious }))
  }
  if (includePageNumber !== undefined) showPageNumber(edit, index, kind, variant, includePageNumber)
  // Both sides count the same pages and have the same variants.
  setOptions(edit, index, {
    ...(pageNumberFormat !== undefined && { pageNumberFormat }),
    ...(pageNumberStart !== undefined && { pageNumberStart }),
    ...(differentFirstPage !== undefined && { differentFirstPage }),
  } as Partial<HeaderFooter>)
  if (differentOddEven === undefined) return
  // `setOptions` exchanges sections but never adds one, so the indexes stay right while the list
  // is replaced.
  for (const at of edit.get('sections').keys()) setOptions(edit, at, { differentOddEven })
}

/**
 * One shared object for a record that isn't there. `setPart` compares by identity, so handing back
 * this very object creates no record.
 */
const EMPTY: HeaderFooter = {}

function setOptions(edit: DocumentEdit, index: number, options: Partial<HeaderFooter>): void {
  if (Object.keys(options).length === 0) return
  for (const part of ['header', 'footer'] as const) {
    // The section is read again for the footer, because writing the header has replaced it.
    setPart(edit, index, part, patchFormat<HeaderFooter>(edit.get('sections')[index]![part] ?? EMPTY, options))
  }
}

function setPart(edit: DocumentEdit, index: number, kind: HeaderFooterKind, record: HeaderFooter): void {
  const section = edit.get('sections')[index]!
  if ((section[kind] ?? EMPTY) !== record) replaceSection(edit, index, { ...section, [kind]: record })
}

/** Puts other lines into a header or footer, whose settings stay. */
export function setHeaderLines(
  edit: DocumentEdit,
  { sectionId, kind, variant }: { sectionId: string; kind: HeaderFooterKind; variant: HeaderFooterVariant },
  lines: readonly HeaderFooterMarkup[],
): void {
  const index = sectionIndex(edit, sectionId)
  const { text, content } = MEMBERS[variant]
  const record = edit.get('sections')[index]![kind] ?? EMPTY
  // Text and lines are written together, as the text is the template of the lines. The link to the
  // section before isn't touched.
  setPart(edit, index, kind, { ...record, [text]: templateOf(lines), [content]: lines })
}

function setHeaderFooter(edit: DocumentEdit, command: DocxCommand<'headerFooter.set'>): void {
  const { sectionId, kind, variant = 'default', remove, text, content, format, ...more } = command
  // Taken out so that only settings are left for `configure`.
  const { mediaAssets: _, contentControls: ____, ...options } = more
  bringControls(edit, command)
  bringLists(edit, command)
  if (content) {
    // The blocks serve only the two calls below; what is stored later is `content`. Without
    // `markup` and `changes`, the lines' own marks aren't recorded here.
    const blocks = content.map(({ markup: _markup, changes: _changes, ...line }, index) =>
      headerBlock(line, String(index)),
    )
    keepLinkStyle(edit, blocks)
    // Those of tables and text boxes come with them; the others are found anew.
    recordChanges(edit, blocks, { headerFooter: { sectionId, part: kind, slot: variant } })
  }
  const index = sectionIndex(edit, sectionId)
  const names = MEMBERS[variant]
  const before = edit.get('sections')
  const record = before[index]![kind] ?? {}
  // Only text has marks in the format.
  if (!remove && text === undefined && !content) edit.isTracked = false
  const shown = resolveHeaderFooterVariant(before, index, kind, variant)
  // New lines are compared with those that the page shows now, even if they come from the section
  // before.
  const lines = shown.content ?? (shown.text ? markupOf(shown.text, shown.format) : [])
  const rewrite = (next: readonly HeaderFooterMarkup[]) =>
    rewriteLines(edit, { sectionId, part: kind, slot: variant }, lines, next)
  if (remove) {
    // An empty part of its own: without one the section would show that of the section before.
    const { [names.format]: __, ...rest } = record
    // One empty line and not none. While changes are tracked, the old words stay in it as deleted.
    const markup = rewrite([{ runs: [] }])
    setPart(edit, index, kind, { ...rest, [names.text]: '', [names.content]: markup, [names.link]: false })
  } else if (text !== undefined || content) {
    const known = headerFooterVariant(record, variant)
    const markup = content ?? keepLooks(markupOf(text!, format ?? undefined), known.content)
    setPart(edit, index, kind, {
      ...record,
      [names.text]: templateOf(markup),
      [names.content]: rewrite(markup),
      ...(format && { [names.format]: format }),
      [names.link]: false,
    })
  } else if (format) setPart(edit, index, kind, { ...record, [names.format]: format })
  if (remove || text !== undefined || content) {
    // What stands there now says whether pages are numbered.
    const changed = edit.get('sections')[index]![kind]!
    const variants = [changed.content, changed.firstPageContent, changed.evenPageContent]
    // One flag serves all three variants, so a number in any of them sets it, not just in the one
    // that was written.
    const includePageNumber = variants.some((lines) => lines && holdsPageNumber(lines))
    setPart(edit, index, kind, { ...changed, includePageNumber })
  }
  const { type: ___, ...settings } = options as typeof options & { readonly type?: string }
  // Comes after the flag was worked out, so that an `includePageNumber` in the command has the
  // last word.
  configure(edit, index, kind, variant, settings)
  dropLostRecords(edit, before)
}

/** New text takes the alignment and style of the line that stood there. */
function keepLooks(
  markup: readonly HeaderFooterMarkup[],
  before: readonly HeaderFooterMarkup[] = [],
): HeaderFooterMarkup[] {
  return markup.map((line, index) => {
    // Further lines take after the last old one: if three lines replace two, the third looks like
    // the second.
    const like: Partial<HeaderFooterMarkup> = before[index] ?? before.at(-1) ?? {}
    const { format, textFormat, alignment, tabStops } = like
    // The line itself is spread last, so what it says wins over the looks taken from the old one.
    return {
      ...(format && { format }),
      ...(textFormat && { textFormat }),
      ...(alignment !== undefined && { alignment }),
      ...(tabStops && { tabStops }),
      ...linePropertiesOf(like),
      ...line,
    }
  })
}

/** Replaces characters in the runs of one paragraph; the new ones look like the first that goes. */
function replaceInRuns(
  runs: readonly HeaderFooterRun[],
  start: number,
  end: number,
  replacement: string,
): HeaderFooterRun[] {
  // Each run covers the characters from `from` up to `to`. Replacing 2 to 8 by "X" in "Report "
  // and "old" leaves "Re" and "X" of the first run and "ld" of the second.
  const out: HeaderFooterRun[] = []
  let at = 0
  let isPlaced = false
  const place = (like?: HeaderFooterRun) => {
    if (isPlaced || replacement === '') return
    isPlaced = true
    out.push({
      type: 'text',
      text: replacement,
      ...(like && 'format' in like && like.format && { format: like.format }),
      ...(like?.hyperlink && { hyperlink: like.hyperlink }),
      ...(like?.controls && { controls: like.controls }),
    })
  }
  for (const run of runs) {
    const text = runText(run)
    const [from, to] = [at, at + text.length]
    at = to
    if (to <= start || from >= end) {
      // The first run behind the range has the replacement put before it, which is how text
      // inserted between two runs finds its place.
      if (from >= end) place(run)
      out.push(run)
      continue
    }
    // Only text can be cut. A field, tab or object that the range touches goes as a whole.
    const isText = run.type === undefined || run.type === 'text'
    if (isText && from < start) out.push({ ...run, text: text.slice(0, start - from) })
    place(run)
    if (isText && to > end) out.push({ ...run, text: text.slice(end - from) })
  }
  // Still to be placed if the text goes to the very end or the paragraph has no runs; then there
  // may be no run to look like.
  place(runs.at(-1))
  return mergeTextRuns(out)
}

/** The same in the cells of a table, whose texts follow each other as in its plain text. */
function replaceInTable(table: TableBlock, start: number, end: number, replacement: string): TableBlock {
  // Shared by the nested functions below, which must therefore visit rows, cells, blocks and nodes
  // in the order of the text.
  let at = 0
  let isPlaced = false
  const inNodes = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
    nodes.map((node) => {
      if (isDeletion(node)) return node
      const children = childrenOf(node)
      if (children) return { ...node, children: inNodes(children) } as InlineNode
      const text = inlinePlainText([node])
      const from = at
      // Nodes that aren't text are never changed, but their characters count, or everything behind
      // them would shift.
      at += text.length
      if (node.type !== 'text' || at <= start || from >= end) return node
      const given = isPlaced ? '' : replacement
      isPlaced = true
      // Only the first text node in the range gets the replacement; later ones just lose
      // characters. There `start - from` is negative, and without `Math.max` the slice would count
      // from the end of the text.
      return { ...node, text: text.slice(0, Math.max(0, start - from)) + given + text.slice(end - from) }
    })
  const inBlocks = (blocks: readonly WordBlock[]): readonly WordBlock[] =>
    blocks.map((block, index) => {
      if (index > 0) at++
      if (block.type === 'table') return { ...block, rows: inRows(block) }
      return block.type === 'paragraph' ? { ...block, children: inNodes(block.children) } : block
    })
  const inRows = ({ rows }: TableBlock) =>
    rows.map((row, index) => {
      if (index > 0) at++
      const cells = row.cells.map((cell, place) => {
        if (place > 0) at++
        return { ...cell, blocks: inBlocks(cell.blocks) }
      })
      return { ...row, cells }
    })
  return { ...table, rows: inRows(table) }
}

function replaceHeaderFooterText(edit: DocumentEdit, command: DocxCommand<'headerFooter.text.replace'>): void {
  const before = edit.get('sections')
  const { part, start, end, expectedText, replacement } = command
  let isFound = false
  for (const index of edit.get('sections').keys()) {
    for (const kind of ['header', 'footer'] as const) {
      for (const variant of ['default', 'first', 'even'] as const) {
        const record = edit.get('sections')[index]![kind]
        const { content } = headerFooterVariant(record, variant)
        // Lines are found by the part that they come from. Several sections or variants may show
        // the same part, so the search goes on after a match and changes each.
        if (!record || !content?.some((line) => line.partPath === part)) continue
        isFound = true
        const text = templateOf(content)
        // The offsets were counted in the caller's text, so they hold only if the same words still
        // stand there.
        if (text.slice(start, end) !== expectedText) {
          throw new KernelFailure('RevisionConflict', 'The text of the header or footer has changed.')
        }
        let offset = 0
        const next = content.map((line) => {
          const length = templateOf([line]).length
          // Offsets within this line. Behind a line of 10 characters, 11 to 17 become 0 to 6, as
          // the line break counts as one.
          const [from, to] = [start - offset, end - offset]
          offset += length + 1
          if (to < 0 || from > length || (from === to && from !== Math.max(0, from))) return line
          // The replacement goes into the line where the range starts; a further line has a
          // negative `from` and only loses characters.
          const place = [Math.max(0, from), Math.min(length, to), from >= 0 ? replacement : ''] as const
          if (line.table) return { ...line, table: replaceInTable(line.table, ...place) }
          return withRuns(line, replaceInRuns(line.runs, ...place))
        })
        const names = MEMBERS[variant]
        const place = { sectionId: edit.get('sections')[index]!.id, part: kind, slot: variant }
        const marked = rewriteLines(edit, place, content, next)
        setPart(edit, index, kind, { ...record, [names.content]: marked, [names.text]: templateOf(next) })
      }
    }
  }
  if (!isFound) throw new KernelFailure('NotFound', `Header or footer ${part} not found.`)
  dropLostRecords(edit, before)
}

export const sectionCommands = {
  'section.insert': insertSection,
  'section.format'(edit, { sectionId, format }) {
    const index = sectionIndex(edit, sectionId)
    // These two belong to the header and to the whole document, where the format has no mark for them.
    if (format.watermark !== undefined || format.pageColor !== undefined) edit.isTracked = false
    if (format.watermark !== undefined) ownHeader(edit, index)
    // Read after `ownHeader`, which may have replaced the section.
    const section = edit.get('sections')[index]!
    replaceSection(edit, index, trackedSetup(edit, section, formatSection(section, format)))
    if (format.watermark !== undefined) shareWatermark(edit, index)
    if (format.pageColor === undefined) return
    // The format knows one colour for all pages.
    const { pageColor } = edit.get('sections')[index]!
    // The section's own colour is taken out first, so that having none spreads to the others too.
    for (const [at, { pageColor: _, ...section }] of edit.get('sections').entries()) {
      if (at !== index) replaceSection(edit, at, { ...section, ...(pageColor !== undefined && { pageColor }) })
    }
  },
  'section.delete': deleteSection,
  'headerFooter.set': setHeaderFooter,
  'headerFooter.configure'(edit, command) {
    const { type: _, sectionId, kind, variant = 'default', ...options } = command
    edit.isTracked = false
    const before = edit.get('sections')
    configure(edit, sectionIndex(edit, sectionId), kind, variant, options)
    dropLostRecords(edit, before)
  },
  'headerFooter.text.replace': replaceHeaderFooterText,
} satisfies CommandFamily
