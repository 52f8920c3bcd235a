/*
 * Turns link and bookmark commands into changes of a DocumentEdit. Link commands find the words
 * concerned, wrap them in a hyperlink node, replace it or take it away, and set or clear the link
 * style on the way. While changes are tracked, words that aren't a pending insertion are copied
 * into the new form and the old ones deleted; where they can't be copied, tracking is switched off
 * and the nodes change in place. Bookmark commands switch tracking off first, and a rename follows
 * the name through links, fields, text boxes, notes and sections.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  bookmarkTexts,
  type BookmarkNode,
  type DrawingNode,
  type HyperlinkNode,
  type InlineNode,
  inlineNodeLength,
  mapInlineNodes,
  mapNodes,
  type ParagraphBlock,
  paragraphsOf,
  parseFieldInstruction,
  type RangeRole,
  REFERENCE_FIELD_TYPES,
  type TextRange,
  walkInlineNodes,
  type WordBlock,
} from '@/word/model'
import { changeBoxedCaption } from '../edit/boxed-captions'
import type { DocumentEdit } from '../edit/document-edit'
import { formatOf, patchTextFormat } from '../edit/inline-edit'
import { findNode, type FoundNode, replaceNode, unwrapNodes, wrapNodes, wrapRange } from '../edit/inline-nodes'
import { setSections } from '../edit/section-breaks'
import { isPendingInsertion } from '../track/changes'
import type { CommandFamily } from './family'

/** "#name" leads to a bookmark of the document. */
const targetOf = (url: string): Pick<HyperlinkNode, 'url' | 'anchor'> =>
  url.startsWith('#') ? { anchor: url.slice(1) } : { url }

const LINK_STYLE = 'Hyperlink'

/** The character style of links, where the document has one. */
const knownLinkStyle = (edit: DocumentEdit): string | undefined =>
  edit.get('styles').find(({ id, name, type }) => type === 'character' && (id === LINK_STYLE || name === LINK_STYLE))
    ?.id

/**
 * Gives the id of the link style and adds the style to the document if it is missing. Where a
 * style of another type has the id already, that id is returned as it is, since a second style
 * with it would clash.
 */
function linkStyle(edit: DocumentEdit): string {
  const known = knownLinkStyle(edit)
  const styles = edit.get('styles')
  if (known !== undefined || styles.some(({ id }) => id === LINK_STYLE)) return known ?? LINK_STYLE
  const textFormat = { color: '0563C1', underline: 'single' } as const
  edit.set('styles', [...styles, { id: LINK_STYLE, name: LINK_STYLE, type: 'character', builtIn: true, textFormat }])
  return LINK_STYLE
}

/** Pasted links name the usual style, which the document may lack. */
export function keepLinkStyle(edit: DocumentEdit, blocks: readonly WordBlock[]): void {
  let isUsed = false
  walkInlineNodes(blocks, (node) => {
    isUsed ||= formatOf(node)?.characterStyleId === LINK_STYLE
  })
  // Added after the walk, so a paste with many links calls for the style once.
  if (isUsed) linkStyle(edit)
}

/**
 * Goes down into nodes with children, so words inside a nested node get the style as well. Nodes
 * without a text format stay as they are.
 */
function withStyle(nodes: readonly InlineNode[], characterStyleId: string): readonly InlineNode[] {
  return nodes.map((node): InlineNode => {
    if ('children' in node) return { ...node, children: withStyle(node.children, characterStyleId) } as InlineNode
    const format = formatOf(node)
    return format ? ({ ...node, format: patchTextFormat(format, { characterStyleId }) } as InlineNode) : node
  })
}

/** The words in a range as copies. Nothing where more than text stands there, which would come twice. */
function wordsIn(edit: DocumentEdit, nodes: readonly InlineNode[], from: number, to: number) {
  const words: InlineNode[] = []
  let start = 0
  for (const node of nodes) {
    const end = start + inlineNodeLength(node)
    // A node without length counts only strictly inside the range: for 2 to 6, one at 4 does, one
    // at 2 or 6 doesn't. Unless it is text or a tab, it makes the whole result undefined.
    const isMark = end === start && from < start && start < to
    if (isMark || (start < to && end > from)) {
      if (node.type !== 'text' && node.type !== 'tab') return undefined
      const id = edit.ids.next('text')
      // Only the part within the range is copied: "Hello" from offset 3 and a range of 5 to 7 give
      // slice(2, 4), which is "ll". A tab gives false here and is copied whole; the check for
      // false keeps it apart from empty text.
      const text = node.type === 'text' && node.text.slice(Math.max(0, from - start), to - start)
      words.push(text === false ? { ...node, id } : ({ ...node, id, text } as InlineNode))
    }
    start = end
  }
  return words
}

/** The format has no mark for links: the same words arrive in another one, and the former ones are struck. */
function replaceWords(edit: DocumentEdit, blockId: string, from: number, to: number, next: readonly InlineNode[]) {
  // The new words go in at `from`, which stays a valid place after the deletion because nothing
  // before it moves.
  edit.deleteInlines(blockId, from, to)
  edit.insertInlines({ blockId, offset: from }, next)
}

function addLink(edit: DocumentEdit, range: TextRange, url: string, textStyleId: string | undefined): void {
  edit.checkRange(range)
  const { selection } = edit
  const { anchor, focus } = range
  if (anchor.blockId === focus.blockId && anchor.offset === focus.offset) {
    // Without text to link, the address stands for itself.
    edit.insertText(anchor, url)
    // The selection that insertText leaves marks the end of the address, so the second call has a
    // range with text in it. That call also keeps this selection, and the cursor ends up there.
    const end = edit.selection!.focus
    return addLink(edit, { anchor, focus: end }, url, textStyleId)
  }
  // A style that the command names wins, and then no link style is added to the document.
  const style = textStyleId ?? linkStyle(edit)
  const linked = (children: readonly InlineNode[]): HyperlinkNode => ({
    id: edit.ids.next('insert'),
    type: 'hyperlink',
    ...targetOf(url),
    children: withStyle(children, style),
  })
  const spans = edit.spans(range)
  if (edit.isTracked && !spans.every(({ paragraph, from, to }) => isPendingInsertion(paragraph.children, from, to))) {
    // The words of all paragraphs are copied before the first one is changed. If one of them holds
    // something other than text and tabs, nothing has been replaced yet, and the whole range can
    // take the direct way below.
    const words = spans.map(({ paragraph, from, to }) => wordsIn(edit, paragraph.children, from, to))
    if (words.every((one) => one !== undefined)) {
      for (const [index, { paragraph, from, to }] of spans.entries()) {
        // An empty stretch would get a link without words.
        if (to > from) replaceWords(edit, paragraph.id, from, to, [linked(words[index]!)])
      }
      edit.selection = selection
      return
    }
    edit.isTracked = false
  }
  for (const { paragraph, from, to } of spans) {
    const isInside = (node: InlineNode) => node.type === 'hyperlink'
    // A link that the range covers only in part loses its wrapper as a whole: with a link on 0 to
    // 10 and a range of 4 to 6, the words on both sides are no longer linked either.
    const children = unwrapInRange(paragraph.children, from, to, isInside)
    if (children !== paragraph.children) edit.setContent(paragraph, children)
  }
  wrapRange(edit, range, linked)
  edit.selection = selection
}

/** Puts a link with other facts, or its mere words, in the place of one. */
function changeLink(
  edit: DocumentEdit,
  found: FoundNode<HyperlinkNode>,
  make: (link: HyperlinkNode) => readonly InlineNode[],
): void {
  const { node, paragraph, offset } = found
  const end = offset + inlineNodeLength(node)
  if (edit.isTracked && !isPendingInsertion(paragraph.children, offset, end)) {
    // Offsets count from the start of the link here, as its children are copied and not those of
    // the paragraph.
    const children = wordsIn(edit, node.children, 0, end - offset)
    if (children) {
      const { selection } = edit
      // The link and its words get new ids, so the copy can stand beside the struck original. What
      // `make` gives decides whether a link or its bare words come in.
      replaceWords(edit, paragraph.id, offset, end, make({ ...node, id: edit.ids.next('insert'), children }))
      edit.selection = selection
      return
    }
    edit.isTracked = false
  }
  replaceNode(edit, found, make(node))
}

/** Links don't stand inside each other. */
function unwrapInRange(
  nodes: readonly InlineNode[],
  from: number,
  to: number,
  isMeant: (node: InlineNode) => boolean,
): readonly InlineNode[] {
  const touched = new Set<string>()
  let at = 0
  for (const node of nodes) {
    const end = at + inlineNodeLength(node)
    // Nodes that merely border on the range don't count: for 5 to 8, a link on 2 to 5 stays and
    // one on 2 to 6 is touched.
    if (at < to && end > from && isMeant(node)) touched.add(node.id)
    at = end
  }
  // Handing back the same array tells the caller that there is nothing to write.
  return touched.size === 0 ? nodes : unwrapNodes(nodes, (node) => touched.has(node.id))
}

const MAX_NAME = 40

function checkName(edit: DocumentEdit, name: string, except?: string): void {
  if (name === '' || name.length > MAX_NAME || /\s/.test(name)) {
    throw new KernelFailure('InvalidArgument', 'A bookmark has a name of 1 to 40 characters without spaces.')
  }
  // Names that differ only in case count as the same. `except` is the name being replaced, so
  // "intro" can become "Intro" in a rename.
  const isTaken = [...bookmarkTexts(edit.document).keys()].some(
    (one) => one !== except && one.toLowerCase() === name.toLowerCase(),
  )
  if (isTaken) throw new KernelFailure('InvalidArgument', `A bookmark with the name ${name} exists already.`)
}

/**
 * Doesn't check the name: callers do that first, as bookmark.add does with checkName.
 */
export function addBookmark(edit: DocumentEdit, range: TextRange, name: string): void {
  const { selection } = edit
  const marked = (children: readonly InlineNode[], rangeRole: RangeRole = 'single'): BookmarkNode => ({
    id: edit.ids.next('node'),
    type: 'bookmark',
    name,
    ...(rangeRole !== 'single' && { rangeRole }),
    children,
  })
  const { anchor, focus } = range
  // A block that isn't among the edit's blocks is taken for a caption in a text box. Only the two
  // offsets are used there, so both ends must lie in that caption.
  if (edit.blocks.find(anchor.blockId)) wrapRange(edit, range, marked)
  else changeBoxedCaption(edit, anchor.blockId, (text) => wrapNodes(text, anchor.offset, focus.offset, marked))
  edit.selection = selection
}

/** Links lead to it from headers, notes and text boxes, too. */
function renameBookmark(edit: DocumentEdit, name: string, newName: string): void {
  requireBookmark(edit, name)
  checkName(edit, newName, name)
  const renamedLink = <Link extends Pick<HyperlinkNode, 'url' | 'anchor'>>(link: Link): Link => {
    if (link.anchor === name) return { ...link, anchor: newName }
    return link.url === `#${name}` ? { ...link, url: `#${newName}` } : link
  }
  // Swaps the first argument of a field code: with "Scope" for "Intro", " REF Intro \h " becomes "
  // REF Scope \h ". Quotes around the old name go, which a name without spaces can do without. A
  // function gives the replacement, as a "$" in the name could have a special meaning in a
  // replacement string.
  const renamedCode = (instruction: string): string => {
    const { fieldType, target } = parseFieldInstruction(instruction)
    if (!REFERENCE_FIELD_TYPES.includes(fieldType) || target !== name) return instruction
    return instruction.replace(/^(\s*\S+\s+)("[^"]*"|\S+)/, (_, start: string) => start + newName)
  }
  // Nodes that don't name the bookmark come back as the same object, which the comparisons below
  // rely on to leave untouched paragraphs alone. Drawings lead back here through the text blocks
  // of their elements.
  const renamedNode = (node: InlineNode): InlineNode => {
    if (node.type === 'bookmark' && node.name === name) return { ...node, name: newName }
    if (node.type === 'hyperlink') return renamedLink(node)
    if (node.type === 'inlineDrawing') return renamedInBoxes(node)
    if (node.type !== 'field') return node
    const instruction = renamedCode(node.instruction)
    if (instruction === node.instruction) return node
    return { ...node, instruction, ...(node.target !== undefined && { target: newName }) }
  }
  const renamedInBoxes = (node: DrawingNode): DrawingNode => {
    const elements = node.elements.map((element) => {
      const textBlocks = element.textBlocks && mapInlineNodes(element.textBlocks, renamedNode)
      return textBlocks === element.textBlocks ? element : { ...element, textBlocks }
    })
    return elements.some((element, index) => element !== node.elements[index]) ? { ...node, elements } : node
  }
  for (const paragraph of paragraphsOf(edit.document)) {
    const children = mapNodes(paragraph.children, renamedNode)
    if (children !== paragraph.children) edit.replace({ ...edit.paragraph(paragraph.id), children })
  }

  // Headers and notes hold links and fields in several forms, all of which name their target in the same way.
  const renamedInside = <Value>(value: Value): Value => {
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) {
      // Arrays and objects are copied only where something inside them changed, so the untouched
      // parts stay identical.
      const next = value.map(renamedInside)
      return next.every((one, index) => one === value[index]) ? value : (next as Value)
    }
    let next = value
    for (const [key, old] of Object.entries(value)) {
      const isCode = key === 'instruction' && typeof old === 'string'
      const now = isCode ? renamedCode(old) : renamedInside(old)
      if (now !== old) next = { ...next, [key]: now }
    }
    // Runs on plain objects of whatever kind: one whose `anchor` is the name, or whose `url` is
    // "#" and the name, is treated as a link.
    return renamedLink(next as Pick<HyperlinkNode, 'url' | 'anchor'>) as Value
  }
  for (const kind of ['footnotes', 'endnotes'] as const) edit.set(kind, renamedInside(edit.get(kind)))
  setSections(edit, renamedInside(edit.get('sections')))
}

/**
 * Looks into nested nodes, too, and gives each paragraph that holds a piece, since a bookmark may
 * run over several. Throws NotFound if there is none.
 */
function requireBookmark(edit: DocumentEdit, name: string): ParagraphBlock[] {
  const holds = (nodes: readonly InlineNode[]): boolean =>
    nodes.some(
      (node) => (node.type === 'bookmark' && node.name === name) || ('children' in node && holds(node.children)),
    )
  const paragraphs = paragraphsOf(edit.document).filter(({ children }) => holds(children))
  if (paragraphs.length === 0) throw new KernelFailure('NotFound', `Bookmark ${name} not found.`)
  return paragraphs
}

export const linkCommands = {
  'link.add': (edit, { range, url, textStyleId }) => addLink(edit, range, url, textStyleId),

  'link.edit': (edit, { linkId, url, tooltip }) =>
    changeLink(edit, findNode(edit, linkId, 'Link', 'hyperlink'), (link) => {
      // The old target is taken out as a whole, so a link that changes from a bookmark to an
      // address doesn't keep its anchor beside the new url.
      const { url: _, anchor: __, tooltip: known, ...rest } = link
      const target = url === undefined ? { url: link.url, anchor: link.anchor } : targetOf(url)
      // Undefined keeps the known tooltip, null removes it.
      const hint = tooltip === undefined ? known : (tooltip ?? undefined)
      return [
        {
          ...rest,
          ...(target.url !== undefined && { url: target.url }),
          ...(target.anchor !== undefined && { anchor: target.anchor }),
          ...(hint !== undefined && { tooltip: hint }),
        },
      ]
    }),

  'link.text.set'(edit, { linkId, text }) {
    const { node, paragraph, offset } = findNode(edit, linkId, 'Link', 'hyperlink')
    edit.checkBlocks([paragraph.id])
    edit.replaceText(paragraph.id, offset, offset + inlineNodeLength(node), text)
  },

  'link.remove'(edit, { linkId }) {
    const style = knownLinkStyle(edit)
    const withoutLinkStyle = (nodes: readonly InlineNode[]): InlineNode[] =>
      nodes.map((node): InlineNode => {
        if ('children' in node) return { ...node, children: withoutLinkStyle(node.children) } as InlineNode
        const format = formatOf(node)
        // Words with another character style keep it; only the style of links is cleared.
        if (!format || format.characterStyleId !== style) return node
        return { ...node, format: patchTextFormat(format, { characterStyleId: null }) } as InlineNode
      })
    changeLink(edit, findNode(edit, linkId, 'Link', 'hyperlink'), ({ children }) => withoutLinkStyle(children))
  },

  'bookmark.add'(edit, { range, name }) {
    edit.isTracked = false
    checkName(edit, name)
    addBookmark(edit, range, name)
  },

  'bookmark.rename'(edit, { name, newName }) {
    edit.isTracked = false
    renameBookmark(edit, name, newName)
  },

  'bookmark.delete'(edit, { name }) {
    edit.isTracked = false
    for (const paragraph of requireBookmark(edit, name)) {
      // Only the wrapper goes; the words in it stay.
      edit.setContent(
        paragraph,
        unwrapNodes(paragraph.children, (node) => node.type === 'bookmark' && node.name === name),
      )
    }
  },
} satisfies CommandFamily
