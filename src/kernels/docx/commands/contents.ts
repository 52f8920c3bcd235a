import { KernelFailure } from '@/kernels/frame'
import {
  type FieldNode,
  type GeneratedList,
  type InlineNode,
  inlineLength,
  inlinePlainText,
  mergeTabStops,
  paraIdOfBlockId,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphText,
  parseTocInstruction,
  resolveStyle,
  type TabStop,
  type TocInstruction,
  walkInlineNodes,
  withContentsLook,
} from '@/word/model'
import { beginsRightToLeft } from '@/text/scripts'
import type { DocumentEdit } from '../edit/document-edit'
import { deleteList, listOf, markList, placeList, replaceEntries, styleNamed } from '../edit/generated-list'
import { textWidthAt } from '../edit/text-width'
import { collectContents, type ContentsEntry, contentsInstruction } from '../lists/contents'
import type { CommandFamily } from './family'
import { addBookmark } from './links'

type Options = Readonly<Record<string, unknown>>

function tocOf({ id, instruction }: GeneratedList): TocInstruction {
  const toc = parseTocInstruction(instruction)
  if (!toc) throw new KernelFailure('InvalidArgument', `Generated list ${id} is no table of contents.`)
  return toc
}

const entryStyle = (edit: DocumentEdit, level: number, isOfFigures = false): string =>
  isOfFigures
    ? styleNamed(edit, 'table of figures', { paragraphFormat: { spaceAfterPt: 0 } })
    : styleNamed(edit, `toc ${level}`, { paragraphFormat: { spaceAfterPt: 5, leftIndentPt: 11 * (level - 1) } })

/** The hidden bookmarks that entries lead to. */
interface Targets {
  readonly ofParagraphs: Map<string, string>
  /** Also those that no entry leads to any more. */
  readonly names: Set<string>
}

function targetsIn({ document }: DocumentEdit): Targets {
  const names = new Set<string>()
  walkInlineNodes(document.blocks, (node) => void (node.type === 'bookmark' && names.add(node.name)))
  return { ofParagraphs: new Map(), names }
}

function targetOf(edit: DocumentEdit, paragraph: ParagraphBlock, targets: Targets): string {
  const { id } = paragraph
  const known = targets.ofParagraphs.get(id)
  if (known !== undefined) return known
  const name = ownTarget(edit, paragraph, targets)
  targets.ofParagraphs.set(id, name)
  return name
}

function ownTarget(edit: DocumentEdit, paragraph: ParagraphBlock, { ofParagraphs, names }: Targets): string {
  const { id } = paragraph
  // Paragraphs may hold pieces of others' bookmarks.
  const taken = new Set(ofParagraphs.values())
  let name: string | undefined
  walkInlineNodes([paragraph], (node) => {
    if (node.type === 'bookmark' && node.name.startsWith('_Toc') && !taken.has(node.name)) name ??= node.name
  })
  if (name !== undefined) return name
  let number = parseInt(paraIdOfBlockId(id) ?? edit.ids.next('data').replace(/\D/g, ''), 16)
  const named = () => `_Toc${String(number % 1_000_000_000).padStart(9, '0')}`
  // A chapter that was moved took its bookmark along, and another may have got its number.
  while (names.has(named())) number++
  const made = named()
  names.add(made)
  const end = { blockId: id, offset: inlineLength(paragraph.children) }
  addBookmark(edit, { anchor: { blockId: id, offset: 0 }, focus: end }, made)
  return made
}

/** The pages that the entries show now, by their targets. */
function knownPages(blocks: readonly ParagraphBlock[]): ReadonlyMap<string, string> {
  const pages = new Map<string, string>()
  walkInlineNodes(blocks, (node) => {
    if (node.type === 'field' && node.fieldType === 'PAGEREF' && node.target !== undefined) {
      pages.set(node.target, inlinePlainText(node.children))
    }
  })
  return pages
}

type Layout = Pick<ParagraphFormat, 'tabStops'>

/** How the entries of a level are laid out, with a number before their text or without. */
type LayoutOfLevel = (styleId: string, isNumbered: boolean) => Layout

const isLeftStop = ({ alignment }: TabStop) => alignment !== 'right' && alignment !== 'clear' && alignment !== 'bar'

const styleFormat = (edit: DocumentEdit, styleId: string): ParagraphFormat =>
  resolveStyle(edit.get('styles'), styleId)?.paragraphFormat ?? {}

/**
 * Between the number of a chapter and its title stands a tab, which needs a stop of its own. Where there are no stops at
 * all, the usual ones serve.
 */
function withNumberStop(edit: DocumentEdit, styleId: string, own: Layout, marker: string | undefined): Layout {
  const { tabStops = [], leftIndentPt = 0 } = styleFormat(edit, styleId)
  const stops = mergeTabStops(tabStops, own.tabStops)
  const end = leftIndentPt + widthOfNumber(marker ?? '')
  const hasRoom = stops.some((stop) => isLeftStop(stop) && stop.positionPt > end)
  if (stops.length === 0 || (marker === undefined ? !stops.some(isLeftStop) : hasRoom)) return own
  const others = own.tabStops?.filter((stop) => !isLeftStop(stop))
  if (marker === undefined) return others ? { tabStops: others } : own
  const positionPt = Math.ceil((end + NUMBER_LETTER_PT) / NUMBER_STEP_PT) * NUMBER_STEP_PT
  return { tabStops: [{ positionPt, alignment: 'left' }, ...(others ?? [])] }
}

/** About how wide the number of a chapter is, which may be "Chapter 1:". */
const widthOfNumber = (marker: string): number =>
  Array.from(marker).reduce((sum, sign) => sum + (/[\p{L}\p{N}]/u.test(sign) ? 1 : 0.5) * NUMBER_LETTER_PT, 0)

/** About the width of a digit in the size of entries, and how far the stops behind numbers lie apart. */
const NUMBER_LETTER_PT = 6
const NUMBER_STEP_PT = 22

/** Page numbers that end so far from the edge were not put there on purpose: the page had another width. */
const MOST_BEFORE_EDGE_PT = 72
const MOST_BEYOND_EDGE_PT = 6

/**
 * The layout that the entries of each level have now; those of new levels have their numbers where others have. Page numbers
 * go along with the edge of the text when the page has got another width.
 */
function layoutsOf(old: readonly ParagraphBlock[], edgePt: number): LayoutOfLevel {
  const atEdge = (stop: TabStop): TabStop => {
    const beyond = stop.positionPt - edgePt
    const isElsewhere = beyond > MOST_BEYOND_EDGE_PT || beyond < -MOST_BEFORE_EDGE_PT
    return stop.alignment === 'right' && isElsewhere ? { ...stop, positionPt: edgePt } : stop
  }
  const isNumbered = (entry: ParagraphBlock) => (paragraphText(entry).match(/\t/g)?.length ?? 0) > 1
  const layoutOf = ({ format: { tabStops } }: ParagraphBlock): Layout =>
    tabStops ? { tabStops: tabStops.map(atEdge) } : {}
  const known = new Map<string, Layout>()
  const keep = (key: string, entry: ParagraphBlock) => void (known.has(key) || known.set(key, layoutOf(entry)))
  for (const entry of old) keep(`${entry.styleId} ${isNumbered(entry)}`, entry)
  for (const entry of old) keep(`${entry.styleId}`, entry)
  const right = old.flatMap(({ format }) => format.tabStops?.find(({ alignment }) => alignment === 'right') ?? [])[0]
  return (styleId, numbered) =>
    known.get(`${styleId} ${numbered}`) ?? known.get(styleId) ?? (right ? { tabStops: [atEdge(right)] } : {})
}

/**
 * Page numbers stand at the end of the line, after dots unless something else is wanted. Stops of the style on the way
 * there go, save the one behind a chapter's number.
 */
function layoutOf(edit: DocumentEdit, blockId: string | undefined, options: Options): LayoutOfLevel {
  const { rightAlignPageNumbers, tabLeader = 'dot', pageNumbers } = options
  if (rightAlignPageNumbers === false || pageNumbers === false) return () => ({})
  const stop: TabStop = {
    positionPt: textWidthAt(edit, blockId) / 20,
    alignment: 'right',
    ...(tabLeader !== 'none' && { leader: String(tabLeader) }),
  }
  return (styleId, isNumbered) => {
    const inTheWay = (styleFormat(edit, styleId).tabStops ?? [])
      .filter((one) => isLeftStop(one) && one.positionPt < stop.positionPt)
      .slice(isNumbered ? 1 : 0)
    return { tabStops: [...inTheWay.map(({ positionPt }): TabStop => ({ positionPt, alignment: 'clear' })), stop] }
  }
}

function entryParagraph(
  edit: DocumentEdit,
  { paragraph, text, level }: ContentsEntry,
  toc: TocInstruction,
  layout: LayoutOfLevel,
  pages: ReadonlyMap<string, string>,
  targets: Targets,
): ParagraphBlock {
  const target = targetOf(edit, paragraph, targets)
  const marker = (toc.captionLabel === undefined && paragraph.numbering?.marker) || undefined
  const { omitPageNumberLevels: without } = toc
  const hasPage = !without || level < without.startLevel || level > without.endLevel
  const page: FieldNode = {
    id: edit.ids.next('insert'),
    type: 'field',
    fieldType: 'PAGEREF',
    instruction: `PAGEREF ${target} \\h`,
    syntax: 'complex',
    target,
    children: edit.textNodes(pages.get(target) ?? '1', {}),
  }
  const content: InlineNode[] = [
    ...edit.textNodes(marker ? `${marker}\t${text}` : text, beginsRightToLeft(text) ? { rightToLeft: true } : {}),
    ...(hasPage ? [...edit.textNodes(toc.pageSeparator, {}), page] : []),
  ]
  const link = toc.hyperlink
    ? [{ id: edit.ids.next('insert'), type: 'hyperlink', anchor: target, children: content } as const]
    : content
  const styleId = entryStyle(edit, level, toc.captionLabel !== undefined)
  const format = withNumberStop(edit, styleId, layout(styleId, marker !== undefined), marker)
  return { id: edit.ids.paragraph(), type: 'paragraph', styleId, format, children: link }
}

/** Changes how the entries of all tables of contents are written, when a ready look is asked for. */
function applyLook(edit: DocumentEdit, { formatPreset, maxLevel }: Options): void {
  if (typeof formatPreset !== 'string' || formatPreset === 'template') return
  for (let level = 1; level <= Number(maxLevel ?? 3); level++) entryStyle(edit, level)
  edit.set('styles', withContentsLook(edit.get('styles'), formatPreset))
}

const nothingFound = ({ kind }: TocInstruction) =>
  `No table of ${kind === 'tableOfContents' ? 'contents' : 'figures'} entries found.`

const isRightToLeft = (edit: DocumentEdit, { format, styleId = 'Normal' }: ParagraphBlock): boolean =>
  format.rightToLeft ?? resolveStyle(edit.get('styles'), styleId)?.paragraphFormat?.rightToLeft ?? false

function makeEntries(
  edit: DocumentEdit,
  instruction: string,
  layout: LayoutOfLevel,
  pages: ReadonlyMap<string, string> = new Map(),
): ParagraphBlock[] {
  const toc = parseTocInstruction(instruction)!
  const targets = targetsIn(edit)
  const found = collectContents(edit.document, toc)
  // The list runs as most of its headings do.
  const turned = found.filter(({ paragraph }) => isRightToLeft(edit, paragraph))
  const direction = 2 * turned.length > found.length && { rightToLeft: true }
  const entries = found.map((entry) => {
    const made = entryParagraph(edit, entry, toc, layout, pages, targets)
    return direction ? { ...made, format: { ...made.format, ...direction } } : made
  })
  if (entries.length > 0) return entries
  const children = edit.textNodes(nothingFound(toc), {})
  const styleId = entryStyle(edit, 1, toc.captionLabel !== undefined)
  // Entries that come later stand as they were asked for.
  return [{ id: edit.ids.paragraph(), type: 'paragraph', styleId, format: layout(styleId, false), children }]
}

/** Makes the entries anew. Those of each level keep their tab stops unless others are given. */
function rebuild(
  edit: DocumentEdit,
  list: GeneratedList,
  instruction: string,
  layout?: LayoutOfLevel,
  isDirty?: boolean,
): void {
  const old = list.blockIds.map((id) => edit.paragraph(id))
  const edgePt = textWidthAt(edit, old[0]!.id) / 20
  const entries = makeEntries(edit, instruction, layout ?? layoutsOf(old, edgePt), knownPages(old))
  replaceEntries(edit, list, instruction, entries, isDirty)
}

export const updateContents = (edit: DocumentEdit, list: GeneratedList, isDirty?: boolean): void =>
  rebuild(edit, list, list.instruction, undefined, isDirty)

/** Field codes call styles by their names, which is how other programs look for them. */
function codeOf(edit: DocumentEdit, options: Options): string {
  const { styleLevels } = options as { styleLevels?: readonly { readonly styleId: string }[] }
  const names = new Map(edit.get('styles').map(({ id, name }) => [id, name]))
  const named = styleLevels?.map((one) => ({ ...one, styleId: names.get(one.styleId) ?? one.styleId }))
  return contentsInstruction({ ...options, ...(named && { styleLevels: named }) })
}

function insertContents(edit: DocumentEdit, options: Options, afterBlockId: string | null | undefined): void {
  // Asked for in a table, it stands behind that.
  const place = afterBlockId ? edit.blocks.positionOf(afterBlockId) : 0
  const layout = layoutOf(edit, edit.blocks.at(place ?? 0)!.id, options)
  const instruction = codeOf(edit, options)
  const { kind } = parseTocInstruction(instruction)!
  const blockIds =
    options.manual === true
      ? placeList(edit, afterBlockId, options.title, manualEntries(edit, layout))
      : placeList(edit, afterBlockId, options.title, makeEntries(edit, instruction, layout), {
          kind,
          instruction,
        })
  if (options.contentControl !== true) return
  const control = { id: edit.ids.control(), type: 'docPartObj', blockIds, rootBlockIds: blockIds }
  edit.set('contentControls', [...edit.get('contentControls'), control])
}

/** Lines to be filled in by hand. */
const manualEntries = (edit: DocumentEdit, layout: LayoutOfLevel): ParagraphBlock[] =>
  [1, 2, 3].map((level) => {
    const styleId = entryStyle(edit, level)
    return {
      id: edit.ids.paragraph(),
      type: 'paragraph',
      styleId,
      format: layout(styleId, false),
      children: edit.textNodes(`Type chapter title (level ${level})\t${level}`, {}),
    }
  })

/** Writes page numbers that layout has found. */
function writePages(edit: DocumentEdit, list: GeneratedList, labels: ReadonlyMap<string, string>): void {
  const visit = (nodes: readonly InlineNode[]): InlineNode[] =>
    nodes.map((node) => {
      const label = labels.get(node.id)
      if (node.type === 'field' && label !== undefined) {
        const isSame = inlinePlainText(node.children) === label
        return isSame ? node : { ...node, children: edit.textNodes(label, {}) }
      }
      if (!('children' in node)) return node
      const children = visit(node.children)
      return children.every((child, index) => child === node.children[index])
        ? node
        : ({ ...node, children } as InlineNode)
    })
  for (const id of list.blockIds) {
    const paragraph = edit.paragraph(id)
    const children = visit(paragraph.children)
    if (children.some((child, index) => child !== paragraph.children[index])) edit.replace({ ...paragraph, children })
  }
}

export const contentsCommands = {
  'toc.insert'(edit, command) {
    edit.isTracked = false
    const { type: _, afterBlockId, ...options } = command
    applyLook(edit, options)
    insertContents(edit, options, afterBlockId)
  },
  'toc.options'(edit, command) {
    edit.isTracked = false
    const { type: _, listId, ...options } = command
    const list = listOf(edit, listId)
    tocOf(list)
    const { title } = options as Options
    const heading = list.titleBlockId === undefined ? undefined : edit.blocks.find(list.titleBlockId)
    if (typeof title === 'string' && heading?.type === 'paragraph') {
      edit.replace({ ...heading, children: edit.textNodes(title, {}) })
    }
    applyLook(edit, options)
    rebuild(edit, list, codeOf(edit, options), layoutOf(edit, list.blockIds[0], options))
  },
  'toc.update'(edit, { listId, mode, markDirty, resolvedPages = [] }) {
    edit.isTracked = false
    const list = listOf(edit, listId)
    tocOf(list)
    if (mode === 'entire') return updateContents(edit, list, markDirty ?? false)
    writePages(edit, list, new Map(resolvedPages.map(({ fieldId, pageLabel }) => [fieldId, pageLabel])))
    if (markDirty) markList(edit, list)
  },
  'toc.delete': deleteList,
} satisfies CommandFamily
