/*
 * Finds what bookmarks cover, where they stand and what points to them. The walk over paragraphs
 * first pairs up markers by id, then carries one set of active names from paragraph to paragraph,
 * so a range that starts in one can end in a later one. Callers pass visitors to that walk; the
 * texts and the listings are both built this way. Notes, headers and footers name bookmarks on
 * their runs instead, so they are read separately. Listings are gathered before the fields and
 * links are visited, because a reference is attached to a listing that must already exist.
 */
import type { RichTextRun, WordNote } from '../records/annotation'
import type { ParagraphBlock, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { fieldTypeOf, parseFieldInstruction } from '../fields'
import { childrenOf, formSignText, type InlineNode, isFormSign } from '../records/inline'
import type { HeaderFooterRun } from '../records/section'
import { controlledNodes } from '../text/side-text'
import { inlineNodeLength, inlineText, OBJECT_CHARACTER, paragraphText } from '../text/text'
import { paragraphsOf, variantContents, walkBlocks, walkInlineNodes } from '../text/walk'
import { boxedCaptionHost, withBoxedCaptions } from './boxed-captions'
import { isOpenContainer, type OffsetRange } from './caption'

/**
 * Bookmarks stand in the text as nodes that wrap what they cover, or as pairs of markers where they can't. A pair counts
 * when its end follows its start.
 */

/** One end of a bookmark that markers hold. */
interface RangeMarker {
  readonly rangeId: string
  readonly name?: string
  readonly isStart: boolean
}

/**
 * Start and end match by `sourceId`, or by the node's own id where it has none. Other nodes,
 * including plain groups, give undefined.
 */
export function rangeMarkerOf(node: InlineNode): RangeMarker | undefined {
  if (node.type !== 'inlineGroup') return undefined
  if (node.sourceType !== 'bookmarkStart' && node.sourceType !== 'bookmarkEnd') return undefined
  // The cast is needed because a group node declares no `name`, though a start marker can carry
  // one.
  const { sourceId = node.id, name } = node as typeof node & { readonly name?: string }
  return { rangeId: sourceId, name, isStart: node.sourceType === 'bookmarkStart' }
}

/** The names of all bookmarks that pairs of markers hold, by the pair's id. */
export function bookmarkRangeNames(document: WordDocument): Map<string, string> {
  // Starts wait here until their end comes. An end without a waiting start is passed over, so the
  // order end, start leaves no entry in the result.
  const open = new Map<string, string>()
  const names = new Map<string, string>()
  walkInlineNodes(document.blocks, (node) => {
    const marker = rangeMarkerOf(node)
    if (!marker) return
    const name = open.get(marker.rangeId)
    if (marker.isStart) {
      // A start without a name never waits, so its end finds nothing and the pair is left out.
      if (marker.name) open.set(marker.rangeId, marker.name)
    } else if (name !== undefined) {
      names.set(marker.rangeId, name)
      open.delete(marker.rangeId)
    }
  })
  return names
}

interface BookmarkVisitor {
  /** A bookmark begins or goes on here; `isMarker` when markers hold it. */
  readonly enter?: (name: string, isMarker: boolean) => void
  /**
   * For wrapping nodes this is called at the close of each piece, even when the bookmark goes on
   * in a later one; `active` tells whether it is still open.
   */
  readonly leave?: (name: string, isMarker: boolean) => void
  /** A node that encloses no others. */
  readonly leaf?: (node: InlineNode, active: ReadonlySet<string>) => void
}

/** Walks a paragraph's nodes while keeping the set of bookmarks that cover the current one. */
function walkBookmarks(
  nodes: readonly InlineNode[],
  ranges: ReadonlyMap<string, string>,
  active: Set<string>,
  visit: BookmarkVisitor,
): void {
  for (const node of nodes) {
    const marker = rangeMarkerOf(node)
    // Markers without a full pair have no name in `ranges` and change nothing. Otherwise a start
    // that never ends would cover the rest of the document.
    const markedName = marker && ranges.get(marker.rangeId)
    if (marker && markedName !== undefined) {
      if (marker.isStart) active.add(markedName)
      else active.delete(markedName)
      // The set is changed before the call, so a visitor finds the name present on entering and
      // gone on leaving.
      visit[marker.isStart ? 'enter' : 'leave']?.(markedName, true)
    }
    if (node.type === 'bookmark') {
      active.add(node.name)
      visit.enter?.(node.name, false)
    }
    const children = childrenOf(node)
    // A form sign is a field but yields no children here, so it reaches `leaf` as one piece and
    // the result kept in its file is not walked.
    if (children) walkBookmarks(children, ranges, active, visit)
    else visit.leaf?.(node, active)
    if (node.type === 'bookmark') {
      const { rangeRole: role = 'single' } = node
      // A "start" or "middle" piece leaves the name active, so what lies between the pieces counts
      // as covered too. Only "end", or a piece without a role, closes it.
      if (role === 'single' || role === 'end') active.delete(node.name)
      visit.leave?.(node.name, false)
    }
  }
}

/** Walks the bookmarks of all paragraphs; those that end in a later paragraph stay active. */
export function walkDocumentBookmarks(
  document: WordDocument,
  visitorFor: (paragraph: ParagraphBlock) => BookmarkVisitor,
): void {
  // This needs a pass of its own beforehand: at a start marker the walk must already know whether
  // its end follows.
  const ranges = bookmarkRangeNames(document)
  const active = new Set<string>()
  for (const paragraph of paragraphsOf(document)) {
    walkBookmarks(paragraph.children, ranges, active, visitorFor(paragraph))
  }
}

/** What each bookmark covers, its paragraphs on lines of their own; objects stand as U+FFFC. */
export function bookmarkTexts(document: WordDocument): Map<string, string> {
  const texts = new Map<string, string>()
  const lastParagraphs = new Map<string, string>()
  walkDocumentBookmarks(document, ({ id }) => ({
    // Entering a later piece keeps the text gathered so far, and a bookmark that covers nothing
    // still gets an entry with empty text.
    enter: (name) => texts.set(name, texts.get(name) ?? ''),
    leaf(node, active) {
      if (active.size === 0) return
      const text = isFormSign(node) ? formSignText(node) : inlineText([node])
      for (const name of active) {
        const before = texts.get(name) ?? ''
        // A line feed goes only between two non-empty texts from different paragraphs: "Ab" in one
        // and "cd" in the next give "Ab\ncd", while two leaves of one paragraph are joined
        // directly.
        const isNewLine = before !== '' && text !== '' && lastParagraphs.get(name) !== id
        texts.set(name, before + (isNewLine ? '\n' : '') + text)
        lastParagraphs.set(name, id)
      }
    },
  }))
  return texts
}

/** What bookmarks in notes, headers and footers cover. Sections may share a header, which is read once. */
export function sideBookmarkTexts(document: WordDocument): Map<string, string> {
  const texts = new Map<string, string>()
  const headers = document.sections.flatMap(({ header, footer }) => [header, footer])
  const notes = [...document.footnotes, ...document.endnotes]
  for (const paragraphs of [
    ...notes.map(({ body = [] }) => body),
    ...headers.map((side) => (side ? variantContents(side) : [])),
  ]) {
    const own = new Map<string, string[]>()
    for (const { runs } of paragraphs) {
      // The set makes one line per paragraph and name, however many runs carry it: runs "a" and
      // "b" under one name, then "c" in the next paragraph, give "ab\nc".
      const names = new Set(runs.flatMap(({ bookmarks = [] }) => bookmarks))
      for (const name of names) {
        const covered = runs.filter(({ bookmarks }) => bookmarks?.includes(name))
        own.set(name, [...(own.get(name) ?? []), covered.map(sideRunText).join('')])
      }
    }
    // The first body that has a name wins, in the order footnotes, endnotes, then headers and
    // footers by section.
    for (const [name, lines] of own) if (!texts.has(name)) texts.set(name, lines.join('\n'))
  }
  return texts
}

function sideRunText(run: RichTextRun | HeaderFooterRun): string {
  // This test comes first because text runs may have no `type`. Objects fall through to the end
  // and give an empty text.
  if ('text' in run) return run.text
  if (run.type === 'field') return run.cachedText ?? ''
  return run.type === 'tab' ? '\t' : ''
}

/** Where the wrapping nodes of each bookmark stand in a paragraph. */
export function bookmarkOffsets(paragraph: ParagraphBlock): Map<string, OffsetRange> {
  const ranges = new Map<string, OffsetRange>()
  const walk = (nodes: readonly InlineNode[], from: number) => {
    let offset = from
    for (const node of nodes) {
      const end = offset + inlineNodeLength(node)
      if (node.type === 'bookmark') {
        // Several pieces of one name in a paragraph merge into the span from first to last: 2 to 5
        // and 8 to 10 become 2 to 10.
        const known = ranges.get(node.name) ?? { start: offset, end }
        ranges.set(node.name, { start: Math.min(known.start, offset), end: Math.max(known.end, end) })
      }
      // Children start at their container's own offset, so nested bookmarks are also measured from
      // the beginning of the paragraph.
      if (isOpenContainer(node)) walk(childrenOf(node)!, offset)
      offset = end
    }
  }
  walk(paragraph.children, 0)
  return ranges
}

export interface BookmarkDependency {
  readonly id: string
  readonly kind: 'reference' | 'hyperlink'
  readonly blockId: string
  readonly label: string
}

/** A bookmark as a list of them shows it, with the fields and links that point to it. */
export interface BookmarkListing {
  readonly name: string
  readonly label: string
  readonly blockId: string
  /** The block's place in reading order. */
  readonly order: number
  /** Held by markers only, or in a text box, where commands can't change it. */
  readonly readOnly: boolean
  readonly internal: boolean
  readonly dependencies: readonly BookmarkDependency[]
}

export const REFERENCE_FIELD_TYPES: readonly string[] = ['REF', 'PAGEREF', 'NOTEREF']

export const collapseSpace = (text: string) => text.replace(/\s+/g, ' ').trim()

/** A note's text, as far as links in it matter. */
function noteBlocks(notes: readonly WordNote[], noteId: string, id: string): ParagraphBlock[] {
  // A reference to a note that isn't found gives no blocks. The ids made here build on the
  // reference's id, which keeps links from different notes apart.
  const { body = [] } = notes.find((note) => note.id === noteId) ?? {}
  return body.map(({ runs }, line) => ({
    id: `${id}-${line}`,
    type: 'paragraph',
    format: {},
    children: controlledNodes(runs, `${id}-${line}`, ({ text, format = {}, hyperlink }, at): InlineNode[] => {
      const words: InlineNode = { id: `${id}-${line}-${at}`, type: 'text', text, format }
      return [hyperlink ? { ...hyperlink, id: `${words.id}-link`, type: 'hyperlink', children: [words] } : words]
    }),
  }))
}

/**
 * Objects become spaces, so a bookmark round a picture alone has an empty text and its label is
 * taken from elsewhere.
 */
const wordsOf = (text = '') => collapseSpace(text.replaceAll(OBJECT_CHARACTER, ' '))

export function collectBookmarkTargets(document: WordDocument): BookmarkListing[] {
  const text = withBoxedCaptions(document)
  const texts = bookmarkTexts(text)
  const order = blockOrder(text.blocks)
  // A paragraph that is in `order` but not in this map came in with the boxed captions; that is
  // how `isBoxed` is decided.
  const inBody = blockOrder(document.blocks)
  const listings = new Map<string, BookmarkListing & { readOnly: boolean; dependencies: BookmarkDependency[] }>()
  walkDocumentBookmarks(text, (paragraph) => ({
    enter(name, isMarker) {
      const known = listings.get(name)
      const isBoxed = !inBody.has(paragraph.id)
      // One wrapping node in the body is enough to make a bookmark editable, even if it was first
      // met as a marker or in a box.
      if (known && !isMarker && !isBoxed) known.readOnly = false
      if (known || paragraph.generatedList) return
      // The first place met fixes label, block and order. The label is the covered text, else the
      // whole paragraph's text, else the name.
      listings.set(name, {
        name,
        label: wordsOf(texts.get(name)) || wordsOf(paragraphText(paragraph)) || name,
        blockId: isBoxed ? boxedCaptionHost(document, paragraph.id)!.id : paragraph.id,
        order: order.get(paragraph.id)!,
        readOnly: isMarker || isBoxed,
        internal: name.startsWith('_'),
        dependencies: [],
      })
    },
  }))
  const visit = (node: InlineNode, blockId: string) => {
    // References inside text boxes and notes keep the `blockId` of the body block that holds the
    // drawing or note reference.
    const visitInside = (inner: InlineNode) => visit(inner, blockId)
    if (node.type === 'inlineDrawing') {
      for (const { textBlocks = [] } of node.elements) walkInlineNodes(textBlocks, visitInside)
    } else if (node.type === 'footnoteReference') {
      walkInlineNodes(noteBlocks(document.footnotes, node.footnoteId, node.id), visitInside)
    } else if (node.type === 'endnoteReference') {
      walkInlineNodes(noteBlocks(document.endnotes, node.endnoteId, node.id), visitInside)
    } else if (node.type === 'field') {
      const type = fieldTypeOf(node)
      const target = node.target ?? parseFieldInstruction(node.instruction).target
      if (!REFERENCE_FIELD_TYPES.includes(type) || target === undefined) return
      listings.get(target)?.dependencies.push({ id: node.id, kind: 'reference', blockId, label: `${type} field` })
    } else if (node.type === 'hyperlink') {
      // An anchor goes before the address; "#Intro" gives "Intro", and an address without a
      // leading "#" gives no target.
      const target = node.anchor ?? (node.url?.startsWith('#') ? node.url.slice(1) : undefined)
      const label = collapseSpace(inlineText(node.children)) || 'Internal link'
      if (target !== undefined) {
        listings.get(target)?.dependencies.push({ id: node.id, kind: 'hyperlink', blockId, label })
      }
    }
  }
  walkInlineNodes(document.blocks, (node, { id }) => visit(node, id))
  return [...listings.values()].sort((a, b) => a.order - b.order || a.name.localeCompare(b.name))
}

function blockOrder(blocks: readonly WordBlock[]): Map<string, number> {
  const order = new Map<string, number>()
  // The size is read before the entry is added, so blocks are numbered from 0.
  walkBlocks(blocks, (block) => order.set(block.id, order.size))
  return order
}
