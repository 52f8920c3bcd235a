/*
 * Turns the commands that callers write into the document's own, checking them and adding what
 * callers leave out. expandSemanticWrites walks through them in order and hands each to expandOne,
 * which picks a helper by type; some of these give several commands, whose order matters because
 * each shifts the offsets for the next. Flags and notes are gathered in sets and lists shared by
 * the whole call. A refusal is thrown with the place of its command, so nothing is returned for
 * the call then.
 */
import type { AiCommandInput } from '@/core/ai'
import { fullAddress } from '@/ooxml'
import {
  type ChangedStretch,
  childrenOf,
  collectCommentAnchors,
  collectTextSpans,
  compileFindQuery,
  documentPropertyName,
  type DocxCommand,
  findBlock,
  findParagraph,
  formFieldOf,
  inlineLength,
  type InlineNode,
  locateBlock,
  normalizeCitationCluster,
  orderSelection,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  reviewSelectionText,
  type TextFormat,
  type TextRange,
  tracksChanges,
  type WordDocument,
} from '@/word/model'
import { invalid, placeError, refusal } from '../errors'
import { captionInsertStep } from '../references/caption-insertion'
import { assertControlsStay, rewritingAroundControls } from './around-controls'
import { pageOf, tableOf, type WrittenTable } from './content-model'
import { expandHeaderFooter, expandHeaderFooterReplacement, withKnownLists } from './header-footer-text'
import { assertNoName, fillControl } from './control-value'
import { setsAny, withoutNullFormats } from './new-formats'
import { asEquationInput } from './equation-input'
import { withNewElements } from './new-elements'
import { withLookOfItsStyle } from './new-paragraph'
import { assertRoomForText } from './section-room'
import { updateSection } from './section-update'
import { writeCustomXml } from './custom-xml'
import { changeStyle } from './style-change'
import { setProperty } from './document-property'
import { changeList } from './list-definition'
import { formatTable } from './table-lines'
import { fillByCells } from './table-fill'
import { matchCommentAnchor, type TextFind } from './text-anchor'
import { TouchedNodes } from './touched-nodes'
import {
  countedNumber,
  hasAutomaticNumbering,
  typedMarkLength,
  typedMarkLengths,
  typedNumberLength,
} from './typed-number'

/** What a write did beside what it was asked for. */
export type NormalisationFlag = 'stripped-leading-number' | 'paragraph-merge-skipped'

/**
 * Made anew for each command, but flags, notes and before are the same objects throughout a call:
 * helpers add to the first two, and before grows as commands come out.
 */
interface Expansion {
  readonly document: WordDocument
  readonly flags: Set<NormalisationFlag>
  /** What callers should know of what they have asked for. */
  readonly notes: string[]
  /** What came out so far, by which repeated commands are known. */
  readonly before: readonly DocxCommand[]
}

type Command = AiCommandInput
type Fields = Readonly<Record<string, unknown>>

const rangeIn = (blockId: string, start: number, end: number): TextRange => ({
  anchor: { blockId, offset: start },
  focus: { blockId, offset: end },
})

interface SetText {
  readonly blockId: string
  readonly text: string
  readonly format?: TextFormat
  readonly formatPolicy?: 'preserveCommonFormatting' | 'inheritFirstRun' | 'explicit'
  readonly comment?: Fields
  readonly keepLeadingNumber?: boolean
}

/** Whether a marked comment is there already, as far as the document and the commands before tell. */
function isMarkerKnown({ document, before }: Expansion, marker: unknown): boolean {
  const bears = (comment: unknown) => (comment as Fields | undefined)?.['marker'] === marker
  const existing = document.comments.filter(bears)
  // The last command that bears on the marker decides. A comment of the document that is then
  // deleted makes the marker free again, and adding it once more makes it known. Deleting all
  // counts only without a filter by author or state.
  const last = before.findLast(
    (command) =>
      (command.type === 'comment.add' && bears(command)) ||
      (command.type === 'paragraph.insert' && bears(command.comment)) ||
      (command.type === 'comment.delete' && existing.some(({ id }) => id === command.commentId)) ||
      (command.type === 'comment.deleteAll' && !command.authors && command.resolved === undefined),
  )
  return last ? last.type === 'comment.add' || last.type === 'paragraph.insert' : existing.length > 0
}

/**
 * Only keys of the first format can survive: {bold, color} and {bold} with equal values leave
 * {bold}. No formats at all give an empty one.
 */
const commonFormat = ([first = {}, ...others]: readonly TextFormat[]): TextFormat =>
  Object.fromEntries(
    Object.entries(first).filter(([key, value]) =>
      others.every((other) => JSON.stringify(other[key]) === JSON.stringify(value)),
    ),
  )

const contains = (nodes: readonly InlineNode[], test: (node: InlineNode) => boolean): boolean =>
  nodes.some((node) => test(node) || contains(childrenOf(node) ?? [], test))

/**
 * Nodes that plain text can't bring back. Each takes one character of the paragraph's text, so
 * setting the whole text would delete them.
 */
const OBJECTS: ReadonlySet<string> = new Set([
  'inlinePicture',
  'inlineShape',
  'inlineDrawing',
  'math',
  'footnoteReference',
  'endnoteReference',
])

/** A paragraph's whole text anew, with the looks that its old letters shared. */
export function setParagraphText(expansion: Expansion, command: SetText): DocxCommand[] {
  const { document, flags } = expansion
  const { blockId, comment } = command
  // Nothing is done at all then, not even to the text, so that a repeated command doesn't change
  // the paragraph a second time.
  if (comment?.['marker'] !== undefined && isMarkerKnown(expansion, comment['marker'])) return []
  const paragraph = findParagraph(document, blockId)
  if (!paragraph) throw refusal('NotFound', `Paragraph not found: ${blockId}`, { path: 'blockId' })
  let { text } = command
  // A paragraph that shows a number or bullet by itself would show a typed one beside it. Only a
  // marker with visible characters counts.
  if (!command.keepLeadingNumber && paragraph.numbering?.marker.trim()) {
    const isNumbered = hasAutomaticNumbering(paragraph)
    const typed = isNumbered ? typedNumberLength(text, paragraph.numbering.marker) : typedMarkLength(text, paragraph, 0)
    if (typed > 0) flags.add('stripped-leading-number')
    text = text.slice(typed)
  }
  // The caller's fields come last and so win over scope and range. Going through saying makes sure
  // that there is either a text or a body.
  const comments: DocxCommand[] = comment
    ? [
        saying({
          type: 'comment.add',
          scope: 'block',
          range: rangeIn(blockId, 0, 0),
          ...comment,
        }) as unknown as DocxCommand,
      ]
    : []
  const old = paragraphText(paragraph)
  // The same text leaves the letters alone and at most formats them. This stands before the
  // refusals below, so a paragraph with fields or pictures may still be formatted or commented on.
  if (text === old) {
    const { format } = command
    const isFormatted = format && text !== '' && setsAny(format)
    const range = rangeIn(blockId, 0, text.length)
    return [...(isFormatted ? [{ type: 'text.format', range, format } as const] : []), ...comments]
  }
  // The search goes into links, controls and other nodes with children, so a nested field counts,
  // too.
  if (contains(paragraph.children, ({ type }) => type === 'field')) {
    throw invalid(
      'paragraph.setText cannot safely replace a paragraph containing fields. Use targeted text edits outside field results or reference.edit; no command ran.',
      { blockId },
    )
  }
  if (contains(paragraph.children, ({ type }) => OBJECTS.has(type))) {
    throw invalid(
      'paragraph.setText would delete the pictures, drawings, equations or notes of this paragraph. Use text.delete and text.insert around them (each counts as one character, U+FFFC in the text); no command ran.',
      { blockId },
    )
  }
  // Only undefined, meaning a paragraph without controls, leads on to the links. An empty list
  // means that nothing had to change, and is kept.
  const changed =
    rewriteAroundControls(document, paragraph, text) ?? rewriteAroundLinks(expansion, paragraph, text, command)
  return [...changed, ...comments]
}

/** A new text for a paragraph with content controls, which stay and are filled. Nothing for one without any. */
function rewriteAroundControls(
  document: WordDocument,
  paragraph: ParagraphBlock,
  text: string,
): DocxCommand[] | undefined {
  const around = rewritingAroundControls(document, paragraph, text)
  const change = ({ control, start, old, next }: ChangedStretch) => {
    // If the first word stays, the insertion lands behind it and so within the control;
    // changeWords can then leave the shared ends alone.
    const [same] = sharedEnds(old, next)
    // What is put before the first letter of a control would stand beside it.
    if (!control || same > 0) return changeWords(document, paragraph.id, start, old, next)
    return exchange(document, paragraph.id, start, old, (offset) =>
      next ? { type: 'text.insert', at: { blockId: paragraph.id, offset }, text: next } : undefined,
    )
  }
  // The last stretch is changed first, so that the offsets of those before it still hold. Fills
  // name their control by id and don't depend on offsets, so they can come last.
  return around && [...around.words.toReversed().flatMap(change), ...around.fills]
}

/** Text that isn't there is said: callers would take it for replaced. */
function replaceAll({ document, before, notes }: Expansion, command: DocxCommand<'text.replaceAll'>): DocxCommand[] {
  const { query, options } = command
  const expression = compileFindQuery(query, options)
  // Earlier commands are searched as JSON, since text that they bring in may not be in this
  // document yet. search starts at the beginning each time, whatever lastIndex the shared
  // expression has.
  const isThere =
    paragraphsOf(document).some((paragraph) => paragraphText(paragraph).search(expression) >= 0) ||
    before.some((one) => JSON.stringify(one).search(expression) >= 0)
  if (!isThere) {
    notes.push(
      `text.replaceAll found no ${JSON.stringify(query)} in the body. text.find looks in headers, footers and notes, too.`,
    )
  }
  // Checked even when nothing was found; the command itself goes on unchanged.
  assertControlsStay(document, command, before)
  return [command]
}

/** Exchanges text and keeps the comments and bookmarks that stood at what goes. */
function exchange(
  document: WordDocument,
  blockId: string,
  start: number,
  old: string,
  insertAt: (offset: number) => DocxCommand | undefined,
): DocxCommand[] {
  // Untracked, the new text goes in behind the first old character, and the old text is deleted
  // around it. Putting "blue" for "red" at 4 to 7 inserts at 5, deletes 9 to 11 ("ed") and then 4
  // to 5 ("r"). What is anchored to the old letters thus has text to stand on at every step.
  const end = start + old.length
  // With nothing to take away there is only the insertion, or no command if that is empty, too.
  if (old === '') return [insertAt(start)].filter((one) => one !== undefined)
  const isTracked = tracksChanges(document)
  // Within a tracked insertion the new text would go with it when that is rejected.
  const kept = isTracked ? start : (unmarkedPlace(findParagraph(document, blockId)!.children, start, end) ?? start)
  const first = kept + firstCharacter(old.slice(kept - start))
  // While changes are tracked, the insertion goes behind the old text, so the deletion that
  // follows can use the old offsets.
  const insertion = insertAt(isTracked ? end : first)
  if (!insertion) return [{ type: 'text.delete', range: rangeIn(blockId, start, end) }]
  // A tracked deletion keeps what it holds, and reads best before what was inserted.
  if (isTracked) return [insertion, { type: 'text.delete', range: rangeIn(blockId, start, end) }]
  // The rest of the old text has moved by the length of the insertion. Deleting it before the
  // first character keeps that character's offsets valid.
  const { length } = insertedText(insertion)
  return [
    insertion,
    ...(first < end ? [{ type: 'text.delete', range: rangeIn(blockId, first + length, end + length) } as const] : []),
    { type: 'text.delete', range: rangeIn(blockId, start, first) },
  ]
}

/** The first place of a stretch that isn't inserted or deleted by a tracked change. */
function unmarkedPlace(nodes: readonly InlineNode[], from: number, to: number, start = 0): number | undefined {
  // Offsets count from the beginning of the paragraph at every depth, because the start of a node
  // is handed down to its children.
  let end = start
  for (const node of nodes) {
    const begin = end
    end += inlineLength([node])
    // Nodes outside the stretch are passed over, and so is whatever lies in a tracked insertion or
    // deletion. A tracked change of format doesn't count as such.
    if (end <= from || begin >= to || (node.type === 'revision' && node.changeType !== 'format')) continue
    const inner = childrenOf(node)
    // A node without children is entered where the stretch begins, or at its own start if that
    // comes later.
    const place = inner ? unmarkedPlace(inner, from, to, begin) : Math.max(begin, from)
    if (place !== undefined) return place
  }
  return undefined
}

/**
 * An emoji takes two units, and cutting between them would leave broken halves. The text must not
 * be empty, which exchange makes sure of before it calls.
 */
const firstCharacter = (text: string) => String.fromCodePoint(text.codePointAt(0)!).length

/**
 * Reads the first run of the first paragraph, which is enough since replaceText builds its rich
 * insertions with just one of each.
 */
const insertedText = (command: DocxCommand): string =>
  command.type === 'text.insert' ? command.text : (command as RichText).paragraphs[0]!.runs[0]!.text

/** How many characters two texts share at their beginning and at their end, in whole words. */
function sharedEnds(old: string, next: string): readonly [start: number, end: number] {
  // Halves of a surrogate pair count as letters of a word, so that a boundary doesn't fall between
  // them.
  const isWord = (character: string | undefined) =>
    character !== undefined && /[\p{L}\p{N}_\ud800-\udfff]/u.test(character)
  const most = Math.min(old.length, next.length)
  let start = 0
  while (start < most && old[start] === next[start]) start++
  // Goes back to where the word begins if the texts part within it. "The cat sat" and "The car
  // sat" share six characters, but start ends at 4, so that "cat" is exchanged for "car" as a
  // whole.
  while (start > 0 && isWord(old[start - 1]) && (isWord(old[start]) || isWord(next[start]))) start--
  let end = 0
  // The limit keeps the two ends from overlapping in the shorter text: from "ha ha" to "ha ha ha"
  // the start takes all five characters and leaves none for the end.
  while (end < most - start && old[old.length - 1 - end] === next[next.length - 1 - end]) end++
  const before = (text: string) => text[text.length - 1 - end]
  // The same towards the end: a word that is only partly shared is given up.
  while (end > 0 && isWord(old[old.length - end]) && (isWord(before(old)) || isWord(before(next)))) end--
  return [start, end]
}

/**
 * Other words for a stretch of a paragraph: those at its ends that stay the same aren't touched. What stands before it may
 * be a content control.
 */
function changeWords(document: WordDocument, blockId: string, at: number, old: string, next: string): DocxCommand[] {
  const [start, end] = sharedEnds(old, next)
  // Text put right at the beginning of a stretch could be taken into the control before it. The
  // mark says that it belongs behind; at the start of a paragraph nothing stands before, so none
  // is set.
  const behind = (offset: number) => (at > 0 && offset === at ? { isBehindControl: true as const } : {})
  const inserted = next.slice(start, next.length - end)
  // Equal texts leave nothing to delete and nothing to insert, and so give no commands.
  return exchange(document, blockId, at + start, old.slice(start, old.length - end), (offset) =>
    inserted ? { type: 'text.insert', at: { blockId, offset, ...behind(offset) }, text: inserted } : undefined,
  )
}

type TextChange = Pick<ChangedStretch, 'start' | 'old' | 'next'>

/** Links without others around them, where they stand. */
function linksIn(nodes: readonly InlineNode[], start = 0): { readonly start: number; readonly end: number }[] {
  // Positions are those of the paragraph's text. A link is taken whole and its children aren't
  // searched; other nodes are searched from where they begin.
  let end = start
  return nodes.flatMap((node) => {
    const from = end
    end += inlineLength([node])
    return node.type === 'hyperlink' ? [{ start: from, end }] : linksIn(childrenOf(node) ?? [], from)
  })
}

/**
 * What a new text changes around the links whose words stand in it, which stay: callers read texts without links, and
 * can't give them back.
 */
function changesBetweenLinks(paragraph: ParagraphBlock, text: string, notes: string[]): readonly TextChange[] {
  const old = paragraphText(paragraph)
  const changes: TextChange[] = []
  // start runs through the old text and from through the new one; both jump behind a link that was
  // found. With a link on "guide", going from "See the guide now" to "Read the guide today" gives
  // two changes: "See the " to "Read the " at 0, and " now" to " today" at 13.
  let [start, from] = [0, 0]
  for (const link of linksIn(paragraph.children)) {
    const words = old.slice(link.start, link.end)
    if (!words.trim()) continue
    const expression = compileFindQuery(words, { matchCase: true, wholeWord: true })
    // The search goes on behind the last link found, so links must appear in the new text in their
    // old order, and two with the same words match one place each.
    expression.lastIndex = from
    const place = expression.exec(text)?.index
    // start stays where it is, so the words of this link become part of the old text of the next
    // change and go with it.
    if (place === undefined) {
      notes.push(`The link on ${JSON.stringify(words)} went with its words. link.add makes a new one.`)
      continue
    }
    changes.push({ start, old: old.slice(start, link.start), next: text.slice(from, place) })
    start = link.end
    from = place + words.length
  }
  // The rest behind the last link is added even when it is empty, so more than one change means
  // that at least one link stayed.
  return [...changes, { start, old: old.slice(start), next: text.slice(from) }]
}

function rewriteAroundLinks(
  { document, notes }: Expansion,
  paragraph: ParagraphBlock,
  text: string,
  command: SetText,
): DocxCommand[] {
  const { format } = command
  const changes = changesBetweenLinks(paragraph, text, notes)
  // From the end to the beginning, so that a change doesn't move the places of those still to
  // come.
  const commands = changes
    .filter(({ old, next }) => old !== next)
    .toReversed()
    .flatMap((change) => replaceText(document, paragraph, change, command))
  // Words of links that stayed lie in none of the changes and would miss the format. It is
  // therefore set once more over the paragraph, which by then holds exactly the new text.
  const isFormatted = changes.length > 1 && format && setsAny(format)
  return isFormatted
    ? [...commands, { type: 'text.format', range: rangeIn(paragraph.id, 0, text.length), format }]
    : commands
}

function replaceText(
  document: WordDocument,
  paragraph: ParagraphBlock,
  { start, old, next: text }: TextChange,
  { format: given, formatPolicy = 'preserveCommonFormatting' }: SetText,
): DocxCommand[] {
  const { id: blockId } = paragraph
  // The formats of all runs that overlap the stretch. Runs that only touch it don't count, so an
  // empty stretch between two runs gets none.
  const formats = collectTextSpans(paragraph.children, 0, [], true).flatMap((run) =>
    run.text === '' || run.end <= start || run.start >= start + old.length ? [] : [run.format],
  )
  // An empty stretch takes the look of the paragraph mark, if that has one.
  const first = formats[0] ?? paragraph.__paragraphMarkFormat ?? {}
  const looks = new Set(formats.map((one) => JSON.stringify(one)))
  // An empty stretch in a paragraph that has text elsewhere, such as the place right behind a link
  // at the end.
  const isBesideLink = old === '' && paragraphText(paragraph) !== ''
  // Tabs and line breaks go the longer way through a rich insertion, as do a given format, mixed
  // looks and the explicit policy.
  if (!given && formatPolicy !== 'explicit' && (looks.size === 1 || isBesideLink) && !/[\r\n\t]/.test(old + text)) {
    // All letters look the same: only the words that differ need to change.
    return changeWords(document, blockId, start, old, text)
  }
  // Explicit starts from nothing, inheritFirstRun from the first look, and the default from what
  // all looks share. The given format is laid over each of them.
  const base =
    formatPolicy === 'explicit'
      ? {}
      : formatPolicy === 'inheritFirstRun' || formats.length === 0
        ? first
        : commonFormat(formats)
  const format: TextFormat = { ...base, ...given }
  const whole = rangeIn(blockId, start, start + text.length)
  // Tells whether the first look has something that the new one lacks. With the first run bold and
  // an explicit policy without a format, the text is cleared and nothing is set afterwards;
  // otherwise the format is set again behind the clearing.
  const lacksSome =
    text !== '' && Object.keys(first).some((key) => first[key] !== undefined && format[key] === undefined)
  const paragraphs = [{ runs: [{ text, format }] }]
  return [
    ...exchange(document, blockId, start, old, (offset) =>
      text ? { type: 'text.insertRich', at: { blockId, offset }, paragraphs, keepLeadingNumber: true } : undefined,
    ),
    ...(lacksSome ? [{ type: 'text.clearFormatting', range: whole } as const] : []),
    ...(lacksSome && setsAny(format) ? [{ type: 'text.format', range: whole, format } as const] : []),
  ]
}

/** All blocks from one to another, in the body or in one cell. */
function deleteBetween({ document }: Expansion, command: Command): DocxCommand[] {
  const ids = [command['startBlockId'] as string, command['endBlockId'] as string]
  const [start, end] = ids.map((id) => locateBlock(document.blocks, id))
  if (!start || !end) {
    throw refusal('NotFound', 'range.deleteBetween could not find one or both boundary blocks.')
  }
  // Both places hold the very list their block is in, so comparing the lists tells whether they
  // share a container.
  if (start.blocks !== end.blocks) {
    throw invalid('range.deleteBetween boundaries must be in the same document or table-cell container.')
  }
  // The boundaries may come in either order, and both are deleted along with what lies between.
  const [first, last] = [Math.min(start.index, end.index), Math.max(start.index, end.index)]
  const blocks = start.blocks.slice(first, last + 1)
  // Looked for before any command is made, so one block of another type refuses the whole range.
  const other = blocks.find(({ type }) => type !== 'paragraph' && type !== 'table')
  if (other) {
    const message = `range.deleteBetween cannot delete ${other.type} block ${other.id}; move a boundary so the range contains only paragraphs and tables.`
    throw refusal('NotSupported', message)
  }
  const blockIds = blocks.filter(({ type }) => type === 'paragraph').map(({ id }) => id)
  const tables = blocks.filter(({ type }) => type === 'table')
  // All paragraphs go in one command and each table in its own. They are named by ids, so the
  // order doesn't shift anything.
  return [
    ...(blockIds.length > 0 ? [{ type: 'paragraph.delete', blockIds } as const] : []),
    ...tables.map(({ id }) => ({ type: 'table.delete', tableId: id }) as const),
  ]
}

type RichText = DocxCommand<'text.insertRich'>

/** Links look like links unless the caller gives them a style. */
function withLinkStyle({ styles }: WordDocument, command: RichText): RichText {
  // The style is found by its name, since its id may differ between documents. The run's own
  // format is spread last, so a characterStyleId from the caller wins.
  const characterStyleId = styles.find(({ name, type }) => type === 'character' && name === 'Hyperlink')?.id
  const paragraphs = command.paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) =>
      run.hyperlink ? { ...run, format: { characterStyleId: characterStyleId ?? 'Hyperlink', ...run.format } } : run,
    ),
  }))
  return { ...command, paragraphs }
}

/** Landscape pages are wider than they are high, in whichever order a caller gives their size. */
function turnedPages(command: DocxCommand<'section.format'>): DocxCommand<'section.format'> {
  const { pageSize } = command.format
  const { width, height, orientation } = pageSize ?? {}
  // Without both sides and an orientation there is nothing to compare, and a square page fits
  // either one.
  if (!pageSize || !width || !height || !orientation || width === height) return command
  // A landscape page of 595 by 842 is turned to 842 by 595; one given as 842 by 595 comes back as
  // it is.
  if (width > height === (orientation === 'landscape')) return command
  return { ...command, format: { ...command.format, pageSize: { ...pageSize, width: height, height: width } } }
}

/** A field that finds nothing says "Error!" in the text, where people would read it. */
function assertFieldShowsSomething({ document, before }: Expansion, command: Command): void {
  const { field, styleName, propertyName } = command as Readonly<Record<string, string | undefined>>
  // Names are compared without spaces and case, so "Heading 1" finds "heading1".
  const plainName = (name: unknown) => String(name).replaceAll(/\s/g, '').toLowerCase()
  // Takes a name for made if it appears in quotes anywhere in the earlier commands. That is loose
  // on purpose of the check: a field may name a style or property that the same call adds.
  const isMade = (name: unknown) => JSON.stringify(before).includes(JSON.stringify(name))
  const fail = (path: string, name: unknown, advice: string) => {
    const message = `There is no ${path === 'styleName' ? 'style' : 'property'} ${JSON.stringify(name)}, and the field would say an error. ${advice}`
    return invalid(message, { path })
  }
  // A single digit from 1 to 9 passes without a style of that name.
  if (field === 'styleReference' && styleName !== undefined && !/^[1-9]$/.test(styleName) && !isMade(styleName)) {
    const isKnown = document.styles.some(({ id, name }) =>
      [id, name].some((one) => plainName(one) === plainName(styleName)),
    )
    if (!isKnown) throw fail('styleName', styleName, 'context.get lists the styles.')
  }
  if (field === 'documentProperty' && propertyName !== undefined && !isMade(propertyName)) {
    const names = Object.keys(document.documentProperties ?? {}).map(documentPropertyName)
    if (names.some((one) => plainName(one) === plainName(propertyName))) return
    throw fail(
      'propertyName',
      propertyName,
      `document.property.set adds one${names.length ? `; there are ${names.join(', ')}` : ''}.`,
    )
  }
}

function assertLevels({ minLevel = 1, maxLevel = 9 }: Command): void {
  // Levels count downwards from 1, so the smaller number is the upper one. Equal levels are fine,
  // and those left out stand for 1 and 9.
  if (Number(minLevel) <= Number(maxLevel)) return
  throw invalid(
    `minLevel is the uppermost level and can’t be below maxLevel: got ${String(minLevel)} and ${String(maxLevel)}.`,
  )
}

/** "Table of Figures" for the label "Figure". */
const contentsTitle = (captionLabel: unknown) =>
  typeof captionLabel === 'string' ? `Table of ${captionLabel}s` : 'Table of Contents'

/** Numbers that were typed go where their paragraphs show one by themselves. */
function withoutTypedNumbers({ document, flags }: Expansion, command: RichText): RichText {
  const target = findParagraph(document, command.at.blockId)
  if (command.keepLeadingNumber || !target) return command
  // A paragraph with a style of its own is judged by the others that have this style: if one of
  // them is numbered by itself, the new one is taken to be, too. Without a style, the target
  // decides.
  const isNumbered = (styleId?: string) =>
    styleId === undefined
      ? hasAutomaticNumbering(target)
      : paragraphsOf(document).some((one) => one.styleId === styleId && hasAutomaticNumbering(one))
  const typedIn = ({ runs, styleId, format }: RichText['paragraphs'][number], index: number): number => {
    const text = runs[0]?.text ?? ''
    if (index === 0) {
      // The first paragraph joins the target's line, so its number stands at the front only if it
      // goes in at offset 0.
      const isStart = command.at.offset === 0 && text !== '' && isNumbered(styleId)
      return isStart ? typedNumberLength(text, target.numbering?.marker) : 0
    }
    // The others continue the list, unless they say what they are.
    return styleId === undefined && format?.listType === undefined ? typedMarkLength(text, target, index) : 0
  }
  const paragraphs = command.paragraphs.map((paragraph, index) => {
    const typed = typedIn(paragraph, index)
    if (typed === 0) return paragraph
    flags.add('stripped-leading-number')
    const [run, ...runs] = paragraph.runs
    // Only the first run is shortened; the runs behind it keep their text and formats.
    return { ...paragraph, runs: [{ ...run!, text: run!.text.slice(typed) }, ...runs] }
  })
  return { ...command, paragraphs }
}

/** Words that join a line which has some already keep its style: callers would take their heading for made. */
function noteJoinedStyles({ document, notes }: Expansion, { at, paragraphs }: RichText): void {
  const target = findParagraph(document, at.blockId)
  const length = target ? inlineLength(target.children) : 0
  const last = paragraphs.length - 1
  for (const [index, { styleId }] of paragraphs.entries()) {
    if (styleId === undefined || styleId === target?.styleId || length === 0) continue
    // The first paragraph joins what stands before the offset, the last what stands behind it. A
    // single one put amid a line does both, and the note then says "before and after".
    const joins = [
      ...(index === 0 && at.offset > 0 ? ['before'] : []),
      ...(index === last && at.offset < length ? ['after'] : []),
    ]
    if (joins.length === 0) continue
    notes.push(
      `paragraphs[${index}] joined a line of the text, whose style stays. For a paragraph of its own, put an empty one {"runs": []} ${joins.join(' and ')} it, or use paragraph.insert and paragraph.format.`,
    )
  }
}

/** Joins two paragraphs, the second of which stands right below the first: others would change their place. */
function mergeParagraphs({ document }: Expansion, command: DocxCommand<'paragraph.merge'>): DocxCommand {
  const { firstBlockId, secondBlockId } = command
  const [first, second] = [firstBlockId, secondBlockId].map((id) => locateBlock(document.blocks, id))
  // Blocks that aren't found here pass, too; the checks are for those whose places are known.
  if (!first || !second || (first.blocks === second.blocks && second.index === first.index + 1)) return command
  const isTurned = first.blocks === second.blocks && first.index === second.index + 1
  throw invalid(
    isTurned
      ? 'paragraph.merge: the paragraphs stand the other way round. firstBlockId names the upper one.'
      : 'paragraph.merge joins a paragraph with the one right below it. document.blocks.move brings them together.',
  )
}

/** The same for plain text, whose line breaks begin entries of the list. */
function withoutTypedMarks({ document, flags, notes }: Expansion, command: DocxCommand<'text.insert'>) {
  const target = findParagraph(document, command.at.blockId)
  // An unknown target counts as endless, so that no offset is said to lie behind its end.
  const length = target ? inlineLength(target.children) : Infinity
  const { offset } = command.at
  if (offset > length) notes.push(`The offset ${offset} lies behind the paragraph’s end: the text went there.`)
  let count = 0
  // Matches begin with a line break, so the first line stays as it is: it joins the target. Each
  // line after that hands on its count, which goes up even for lines without a mark.
  const text = command.text.replaceAll(/(\r\n?|\n)([^\r\n]*)/g, (whole, lineEnd: string, line: string) => {
    const typed = target ? typedMarkLength(line, target, ++count) : 0
    if (typed === 0) return whole
    flags.add('stripped-leading-number')
    return lineEnd + line.slice(typed)
  })
  return { ...command, text }
}

/** Paragraphs that become a list lose the numbers or bullets that were typed before them. */
function formatParagraphs({ document, flags, before }: Expansion, command: DocxCommand<'paragraph.format'>) {
  const { listType } = command.format
  const all = listType ? paragraphsOf(document) : []
  // Paragraphs that are numbered already keep their text. The others come in the order of the
  // document, not of blockIds, so that their typed numbers can be read in sequence.
  const wanted = all.filter(({ id, numbering }) => command.blockIds.includes(id) && !numbering)
  const above = all[all.indexOf(wanted[0]!) - 1]
  const isEntry =
    above?.numbering ||
    before.some((one) => one.type === 'paragraph.format' && one.format.listType && one.blockIds.includes(above!.id))
  // If the paragraph above is in a list, or an earlier command makes it an entry, counting goes on
  // from its number; otherwise from 0.
  const number = above && isEntry ? countedNumber(above, paragraphText(above)) : 0
  const lengths = typedMarkLengths(wanted.map(paragraphText), listType === 'bullet', number)
  const deletions = lengths.flatMap((length, index) =>
    length > 0 ? [{ type: 'text.delete', range: rangeIn(wanted[index]!.id, 0, length) } as const] : [],
  )
  if (deletions.length > 0) flags.add('stripped-leading-number')
  // The marks go before the list is made. Each deletion lies in a paragraph of its own, so they
  // don't shift one another.
  return [...deletions, command]
}

/** Deleting across paragraphs keeps those apart that remain. */
function splitDeletion({ document, flags }: Expansion, command: DocxCommand<'text.delete'>): DocxCommand[] {
  const { range, allowParagraphMerge } = command
  const isWithinOne = range.anchor.blockId === range.focus.blockId
  const hasEnds = [range.anchor, range.focus].every(({ blockId }) => findParagraph(document, blockId))
  // Left as it is if merging is allowed, if it stays within one paragraph, or if an end isn't in a
  // known paragraph.
  if (allowParagraphMerge || isWithinOne || !hasEnds) return [command]
  const { start, end, startIndex, endIndex, paragraphs } = orderSelection(document, range)
  const [first, last] = [paragraphs[startIndex]!, paragraphs[endIndex]!]
  flags.add('paragraph-merge-skipped')
  const [lengthOfFirst, lengthOfLast] = [paragraphText(first).length, paragraphText(last).length]
  // A paragraph at either end counts as covered if none of its text would remain. An empty last
  // one does so at offset 0.
  const [coversFirst, coversLast] = [start.offset === 0, end.offset >= lengthOfLast]
  // From offset 2 in "Alpha" over "Beta" to offset 3 in "Gamma", only "Beta" is whole: the others
  // are cut to "Al" and "ma" and stay two paragraphs.
  const whole = [
    ...(coversFirst ? [first] : []),
    ...paragraphs.slice(startIndex + 1, endIndex),
    ...(coversLast ? [last] : []),
  ].map(({ id }) => id)
  const siblings = locateBlock(document.blocks, first.id)!.blocks.filter(({ type }) => type === 'paragraph')
  // If every paragraph of the container would go, the first is emptied instead of deleted. A cell
  // with "One" and "Two" loses the text of the first and the whole second, and keeps one empty
  // paragraph.
  const empties = coversFirst && siblings.every(({ id }) => whole.includes(id))
  const deleted = empties ? whole.slice(1) : whole
  const cutsFirst = empties ? lengthOfFirst > 0 : !coversFirst && start.offset < lengthOfFirst
  return [
    ...(cutsFirst ? [{ type: 'text.delete', range: rangeIn(first.id, start.offset, lengthOfFirst) } as const] : []),
    ...(!coversLast && end.offset > 0
      ? [{ type: 'text.delete', range: rangeIn(last.id, 0, end.offset) } as const]
      : []),
    ...(deleted.length > 0 ? [{ type: 'paragraph.delete', blockIds: deleted } as const] : []),
  ]
}

/** Suggestions name the text that they were made for, so that nobody applies them to another. */
function completeSuggestion(document: WordDocument, range: TextRange, suggestion: Suggestion) {
  const actual = reviewSelectionText(document, range)
  // An operation without an expected text gets the one that the comment is about; one that names
  // another text is refused.
  const operations = suggestion.operations.map(({ expectedText = actual, ...operation }, index) => {
    if (expectedText === actual) return { ...operation, expectedText }
    const details = { path: `suggestion.operations[${index}].expectedText`, expected: expectedText, actual }
    throw refusal('RevisionConflict', 'The suggestion expects other text than the comment is about.', details)
  })
  // A second operation next to a change of text would find other words than those it expects, so
  // such a change must be alone and have words to work on.
  const changesText = operations.some(({ type }) => type === 'text.replace' || type === 'text.delete')
  if (changesText && (operations.length > 1 || actual === '')) {
    const message = 'A suggested change of text needs text that the comment is about, and stands alone.'
    throw invalid(message, { path: 'suggestion.operations' })
  }
  return { ...suggestion, version: 1, operations }
}

interface Suggestion {
  readonly operations: readonly { readonly type: string; readonly expectedText?: string }[]
}

interface CommentCommand extends Command {
  readonly blockId?: string
  readonly find?: TextFind
  readonly suggestion?: Suggestion
}

function commentOn(expansion: Expansion, command: Command): DocxCommand {
  const { suggestion, blockId, ...rest } = command as CommentCommand
  // A suggestion needs the words themselves, so for a paragraph the range covers all its text. A
  // comment without one gets an empty range at the start of its block, made in placeComment.
  const paragraph = suggestion && blockId !== undefined ? findParagraph(expansion.document, blockId) : undefined
  const placed = paragraph
    ? { ...rest, range: rangeIn(paragraph.id, 0, paragraphText(paragraph).length) }
    : { ...rest, ...(blockId !== undefined && { blockId }) }
  const comment = placeComment(expansion, placed) as DocxCommand<'comment.add'>
  if (!suggestion) return comment
  // Done after placing, because the words are read from the finished range, whether it came from a
  // block, from find or from the caller.
  const complete = completeSuggestion(expansion.document, comment.range, suggestion)
  return { ...comment, suggestion: complete } as unknown as DocxCommand
}

/** Comments may be given a block, or the words that they are about, in place of a range. */
function placeComment({ document }: Expansion, command: CommentCommand): DocxCommand {
  const { blockId, find, ...rest } = command
  const given = [blockId, find, command['range']].filter((one) => one !== undefined)
  // Counts those that are given, so that none is silently preferred to another.
  if (given.length !== 1) throw invalid('comment.add needs exactly one of range, blockId or find.')
  if (find) return { ...rest, range: matchCommentAnchor(document, find) } as unknown as DocxCommand
  if (blockId === undefined) return rest as unknown as DocxCommand
  if (!findBlock(document, blockId)) throw refusal('NotFound', `Block not found: ${blockId}`, { path: 'blockId' })
  // A scope from the caller wins over 'block', but the range is set last and can't be overridden.
  return { scope: 'block', ...rest, range: rangeIn(blockId, 0, 0) } as unknown as DocxCommand
}

/** Values that no cell of a form shows go nowhere. */
function noteMissingFields({ document, notes }: Expansion, command: DocxCommand<'form.applyValues'>): void {
  const { tableKey, values } = command
  // Only tables directly in the body are looked at. If none has the key, no note is made here.
  const form = document.blocks.find((block) => block.type === 'table' && block.clientKey === tableKey)
  if (form?.type !== 'table') return
  const fields = new Set(form.rows.flatMap(({ cells }) => cells.flatMap((cell) => formFieldOf(cell) ?? [])))
  const missing = Object.keys(values).filter((name) => !fields.has(name))
  if (missing.length === 0) return
  const found = fields.size > 0 ? `It shows ${[...fields].join(', ')}.` : 'No cell of it has a semanticField.'
  notes.push(`The form has no cell for ${missing.join(', ')}. ${found}`)
}

/** Comments and notes say a text, or the same with formats. */
function saying(command: Command): Command {
  const { type, text, body } = command
  // Blank text is refused by itself, before the count of text and body, so that the message can
  // point at it.
  if (typeof text === 'string' && !text.trim()) throw invalid(`${type} needs words.`, { path: 'text' })
  // The two comparisons are equal both when text and body are given and when neither is.
  if ((text === undefined) === (body === undefined)) throw invalid(`${type} needs exactly one of text and body.`)
  return withoutNullFormats(command)
}

/** Who replaces the words of a comment learns what they are, if they were taken for others. */
function assertExpectedWords({ document }: Expansion, command: DocxCommand<'comment.replaceAnchoredContent'>): void {
  const { commentId, expectedText } = command
  // The id of a reply leads to its thread, since the anchor is kept under the thread's id.
  const thread = document.comments.find(
    ({ id, replies }) => id === commentId || replies?.some((one) => one.id === commentId),
  )
  const range = thread && collectCommentAnchors(document.blocks).get(thread.id)?.range
  const actual = range && reviewSelectionText(document, range)
  // Without a thread or an anchor there is nothing to compare, and the command goes on.
  if (actual === undefined || actual === expectedText) return
  throw invalid(`The comment is about ${JSON.stringify(actual)}, not ${JSON.stringify(expectedText)}.`, {
    path: 'expectedText',
    actual,
  })
}

/** Names that no comment bears delete none. */
function noteMissingAuthors({ document, notes }: Expansion, { authors }: DocxCommand<'comment.deleteAll'>): void {
  // Without a list of authors nothing is noted, even if the document has no comments.
  const known = new Set(document.comments.map(({ author }) => author))
  const missing = authors?.filter((name) => !known.has(name)) ?? []
  if (missing.length === 0) return
  notes.push(
    `No comment is by ${missing.join(', ')}. ${known.size ? `There are some by ${[...known].join(', ')}.` : 'There are none.'}`,
  )
}

/** Letters shouldn't go out to "Dear {{name}}". */
function noteOpenPlaces({ notes }: Expansion, command: Command): void {
  const { blocks = [] } = command['model'] as { readonly blocks?: readonly Readonly<Record<string, unknown>>[] }
  const [bindings, conditions] = [command['bindings'] ?? {}, command['conditions'] ?? {}] as Record<string, unknown>[]
  // A block goes by its condition, or else by its clientKey. Only a plain false hides it, so one
  // that no condition mentions is searched.
  const shown = blocks.filter(({ condition, clientKey }) => conditions![String(condition ?? clientKey)] !== false)
  const places = JSON.stringify(shown).matchAll(/\{\{\s*([\w.:-]+)\s*\}\}/g)
  // Each name is noted once, however often it appears. Only undefined counts as open: null or an
  // empty string is a value.
  const open = [...new Set([...places].map(([, name]) => name!))].filter((name) => bindings![name] === undefined)
  if (open.length === 0) return
  notes.push(
    `Without a value in bindings, so that the text shows them as they stand: ${open.map((name) => `{{${name}}}`).join(', ')}.`,
  )
}

function editNote({ footnotes, endnotes }: WordDocument, command: Command): DocxCommand {
  const { body, ...rest } = saying(command) as unknown as DocxCommand<'footnote.edit'> & { readonly endnoteId?: string }
  // The old body is handed along, so that the new one can be matched with the lists the note has
  // already.
  const known = [...footnotes, ...endnotes].find(({ id }) => id === (rest.footnoteId ?? rest.endnoteId))
  return { ...rest, ...(body && { body: withKnownLists(body, known?.body) }) }
}

/** Addresses as people write them: other programs would look for a file named "www.example.com". */
function withFullAddresses<T>(value: T): T {
  // Goes through lists and objects at any depth and builds them anew; only string fields named url
  // change.
  if (Array.isArray(value)) return value.map(withFullAddresses) as T
  if (typeof value !== 'object' || value === null) return value
  const fields = Object.entries(value).map(([name, field]) => [
    name,
    name === 'url' && typeof field === 'string' ? fullAddress(field) : withFullAddresses(field),
  ])
  return Object.fromEntries(fields) as T
}

/**
 * One command of the caller's as one or more of the document's. Types without a case pass as they
 * are. Cases that return plain after a call use that call only to check or to note something.
 */
function expandOne(expansion: Expansion, command: Command): readonly DocxCommand[] {
  const plain = command as unknown as DocxCommand
  switch (command.type) {
    case 'paragraph.setText':
      return setParagraphText(expansion, command as unknown as SetText)
    case 'section.text.set':
      // What comes out is expanded again, so that its commands get the same checks as if the
      // caller had written them. All of them are read against the same document.
      return updateSection(expansion.document, command).flatMap((one) => expandOne(expansion, one))
    case 'table.fill':
      // Where the fill isn't split into cells, the command goes on as it was given.
      return fillByCells(expansion.document, command)?.flatMap((one) => expandOne(expansion, one)) ?? [plain]
    case 'form.applyValues':
      noteMissingFields(expansion, plain as DocxCommand<'form.applyValues'>)
      return [plain]
    case 'contentControl.data.set':
      return [fillControl(expansion.document, plain as DocxCommand<'contentControl.data.set'>)]
    case 'checkBox.update':
      assertNoName(expansion.document, (plain as DocxCommand<'checkBox.update'>).target.id, 'target.id')
      return [plain]
    case 'range.deleteBetween':
      return deleteBetween(expansion, command)
    case 'customXml.write':
      return [writeCustomXml(command)]
    case 'comment.add':
      return [commentOn(expansion, saying(command))]
    case 'paragraph.insert':
      // Only checks that the comment has words; the result isn't used, and the command keeps the
      // comment as given.
      if (command['comment']) saying({ type: 'comment.add', ...(command['comment'] as object) })
      return [plain]
    case 'comment.replaceAnchoredContent':
      assertExpectedWords(expansion, plain as DocxCommand<'comment.replaceAnchoredContent'>)
      return [plain]
    case 'comment.deleteAll':
      noteMissingAuthors(expansion, plain as DocxCommand<'comment.deleteAll'>)
      return [plain]
    case 'comment.reply':
    case 'comment.edit':
    case 'footnote.add':
    case 'endnote.add':
      return [saying(command) as unknown as DocxCommand]
    case 'footnote.edit':
    case 'endnote.edit':
      return [editNote(expansion.document, command)]
    case 'text.replaceAll':
      return replaceAll(expansion, plain as DocxCommand<'text.replaceAll'>)
    case 'text.insert':
      return [withoutTypedMarks(expansion, plain as DocxCommand<'text.insert'>)]
    case 'text.insertRich':
      noteJoinedStyles(expansion, plain as RichText)
      // Null formats are dropped first, since a null characterStyleId would otherwise override the
      // style for links. Typed numbers come off last, from runs that keep their new look.
      return [withoutTypedNumbers(expansion, withLinkStyle(expansion.document, withoutNullFormats(plain as RichText)))]
    case 'math.insert':
    case 'math.replace': {
      const { input, display } = command as unknown as DocxCommand<'math.insert'>
      return [{ ...command, input: asEquationInput(input, display) } as unknown as DocxCommand]
    }
    case 'field.insert':
      assertFieldShowsSomething(expansion, command)
      return [plain]
    case 'paragraph.merge':
      return [mergeParagraphs(expansion, plain as DocxCommand<'paragraph.merge'>)]
    case 'paragraph.delete':
      // A Set keeps the first of equal ids, so each paragraph is named once.
      return [
        { ...command, blockIds: [...new Set(command['blockIds'] as readonly string[])] } as unknown as DocxCommand,
      ]
    case 'toc.options':
      assertLevels(command)
      return [plain]
    case 'toc.insert':
      assertLevels(command)
      // The title made here comes before the caller's fields and gives way to a title among them.
      return [{ title: contentsTitle(command['captionLabel']), ...command } as unknown as DocxCommand]
    case 'drawing.insert':
    case 'drawing.element.add':
    case 'drawing.applyPatch':
      return [withNewElements(expansion.document, withoutNullFormats(plain) as DocxCommand<'drawing.insert'>)]
    case 'picture.insert':
      return [withoutNullFormats(plain)]
    case 'paragraph.format':
      return formatParagraphs(expansion, plain as DocxCommand<'paragraph.format'>)
    case 'text.delete':
      return splitDeletion(expansion, plain as DocxCommand<'text.delete'>)
    case 'citation.insert':
    case 'citation.edit':
      // A cluster that can't be normalised goes on as the caller wrote it.
      return [
        {
          ...command,
          cluster: normalizeCitationCluster(command['cluster']) ?? command['cluster'],
        } as unknown as DocxCommand,
      ]
    case 'document.property.set':
      return [setProperty(command)]
    case 'style.set':
      return [changeStyle(expansion.document, command)]
    case 'section.format': {
      const turned = turnedPages(plain as DocxCommand<'section.format'>)
      // Measured with the sides already turned, since the width that is left for text depends on
      // them.
      assertRoomForText(expansion.document, turned)
      return [turned]
    }
    case 'paragraph.list':
      return [changeList(expansion.document, command)]
    case 'table.format':
      return formatTable(expansion.document, command)
    case 'caption.insert':
      return [captionInsertStep(expansion.document, command)]
    case 'table.setModel':
      return [
        { ...command, model: tableOf(withoutNullFormats(command['model']) as WrittenTable) } as unknown as DocxCommand,
      ]
    case 'template.instantiate':
      // Reads the model as the caller wrote it, before the next case converts it along with that
      // of page.setModel.
      noteOpenPlaces(expansion, command)
    // falls through
    case 'page.setModel':
      return [{ ...command, model: pageOf(command['model']) } as unknown as DocxCommand]
    case 'drawing.canvas.fit':
      return [{ padding: 1, ...command } as unknown as DocxCommand]
    case 'headerFooter.set':
      return [expandHeaderFooter(expansion.document, command)]
    case 'headerFooter.text.replace':
      return expandHeaderFooterReplacement(expansion.document, command)
    default:
      return [plain]
  }
}

export interface ExpandedCommands {
  /**
   * As long as origins and in the same order: one command of the caller's may stand behind several
   * of these.
   */
  readonly commands: readonly DocxCommand[]
  /** For each of them: the place of the caller's command that it comes from. */
  readonly origins: readonly number[]
  readonly flags: readonly NormalisationFlag[]
  readonly notes: readonly string[]
}

/** The document as the first commands of a call would leave it. */
export type PlanDocument = (commands: readonly DocxCommand[], origins: readonly number[]) => WordDocument

/**
 * What callers say as the document's own commands. Each is read against the document as the ones before it leave it;
 * that is worked out only where they touch the same things.
 */
export function expandSemanticWrites(
  document: WordDocument,
  commands: readonly Command[],
  plan: PlanDocument,
): ExpandedCommands {
  const flags = new Set<NormalisationFlag>()
  const notes: string[] = []
  const expanded: DocxCommand[] = []
  const origins: number[] = []
  const touched = new TouchedNodes()
  // count says how many of the expanded commands this document already contains.
  let current = { document, count: 0 }
  for (const [index, given] of commands.entries()) {
    // A cheap look at the JSON spares commands without addresses from being rebuilt.
    const hasAddress = JSON.stringify(given).includes('"url":')
    // Gets the document from before the call and the whole list of commands, not the state reached
    // so far.
    const command = withLookOfItsStyle(document, hasAddress ? withFullAddresses(given) : given, commands)
    let made: readonly DocxCommand[]
    // A new plan is made only if commands came out since the last one and this one concerns nodes
    // they touched. It is given all commands from the beginning, not just the new ones, and
    // afterwards the touched nodes are gathered afresh.
    if (expanded.length > current.count && touched.concern(command)) {
      current = { document: plan(expanded, origins), count: expanded.length }
      touched.clear()
    }
    try {
      made = expandOne({ document: current.document, flags, notes, before: expanded }, command)
    } catch (error) {
      // The index is that of the caller's list, not of the expanded one, so the error names a
      // command the caller knows.
      throw placeError(error, index)
    }
    // The finished commands are recorded, not the caller's, since they say which nodes really
    // change.
    touched.add(made)
    for (const one of made) {
      expanded.push(one)
      // Pushed together with the command, which keeps both lists in step for the next plan.
      origins.push(index)
    }
  }
  return { commands: expanded, origins, flags: [...flags], notes }
}
