import { KernelFailure } from '@/kernels/frame'
import {
  childrenOf,
  collectTextSpans,
  formatAtOffset,
  formTextAt,
  type InlineNode,
  inlineLength,
  isEmptyInlines,
  inlineNodeLength,
  isBoxSign,
  lookOfMark,
  outlineLevelOf,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  pastObjects,
  type Patch,
  resolveParagraphFormats,
  resolveRunTextFormat,
  resolveStyle,
  type RichInsertParagraph,
  type TextFormat,
  type TextRange,
  textRemoval,
  type TextSpan,
  walkNodes,
  type WordBlock,
  type WordPosition,
} from '@/word/model'
import type { AroundText, DocumentEdit } from '../edit/document-edit'
import { formatOf, isSameFormat, patchTextFormat } from '../edit/inline-edit'
import { removeSectionBreak } from '../edit/section-breaks'
import { deleteRange, removeBreak, removeCarried } from './delete-range'
import type { CommandFamily } from './family'
import { adoptProperties, insertContent } from './insert-blocks'
import { insertFragment } from './insert-fragment'
import { blockAbove, type GivenList, levelOf, withGivenLists, withItemsJoined } from './lists'
import { keepLinkStyle } from './links'
import { listLeader, withFormat } from './paragraphs'

/**
 * Puts other content in the place of a range, within whatever encloses it: so that anchors and bookmarks round the range
 * never stand empty, the new content goes in behind the first letter, before the old one goes. Objects beside the text
 * stay.
 */
export function replaceWithin(edit: DocumentEdit, range: TextRange, insert: (at: WordPosition) => void): void {
  edit.checkRange(range)
  const spans = edit.spans(range)
  const [first, last] = [spans[0]!, spans.at(-1)!]
  const from = Math.min(first.to, pastObjects(first.paragraph, first.from, 1))
  const start = { blockId: first.paragraph.id, offset: from + Math.min(1, first.to - from) }
  insert(start)
  const place = edit.selection!.focus
  const isOneParagraph = first.paragraph === last.paragraph
  const end = isOneParagraph
    ? { ...place, offset: place.offset + first.to - start.offset }
    : { blockId: last.paragraph.id, offset: last.to }
  const { commands } = textRemoval(edit.document, { anchor: place, focus: end })
  for (const deletion of commands) deleteRange(edit, deletion.range)
  if (first.to > from) edit.deleteInlines(start.blockId, from, start.offset)
}

/** Text put in at a place; each line break begins a paragraph. The words around it, when they end there, go on. */
export function insertLines(
  edit: DocumentEdit,
  at: WordPosition,
  text: string,
  around?: AroundText,
  format?: TextFormat,
): void {
  let place = at
  for (const [index, line] of text.split(/\r\n|\r|\n/).entries()) {
    if (index > 0) place = { blockId: edit.splitParagraph(place).id, offset: 0 }
    edit.insertText(place, line, format, around)
    place = edit.selection!.focus
  }
}

/** Text that a command deleted; the next one may put other text in its place. */
interface Deletion {
  /** The first paragraph, before and after. */
  readonly before: ParagraphBlock
  readonly after: ParagraphBlock
  readonly from: number
  /** Where one run of text held all of it. */
  readonly to: number | undefined
  /** Of the first letter, mostly. */
  readonly format: TextFormat
  /** The same in its link. */
  readonly linkFormat: TextFormat
}

/** Letters in its font would be signs. */
const isSymbol = (span: TextSpan) => isBoxSign(span) || /^[\uE000-\uF8FF]/.test(span.text)

const deletions = new WeakMap<DocumentEdit, Deletion>()

/** Whether a tracked change ends there: what one types on behind it isn't part of it, so the first letter isn't either. */
function endsChange(nodes: readonly InlineNode[], offset: number, from = 0): boolean {
  let start = from
  for (const node of nodes) {
    const end = start + inlineNodeLength(node)
    if (start < offset && offset <= end) {
      return (node.type === 'revision' && offset === end) || endsChange(childrenOf(node) ?? [], offset, start)
    }
    start = end
  }
  return false
}

/**
 * Whose look other text gets that takes the place of a stretch: mostly that of its first letter. A blank of an Arabic line
 * before a year has another size than the digits.
 */
function lookedAt([first, ...others]: readonly TextSpan[], from: number, to: number): TextSpan | undefined {
  if (!first || first.text.slice(Math.max(0, from - first.start), to - first.start).trim() !== '') return first
  const word = others.find(({ text }) => text.trim() !== '')
  return word && !!first.format.rightToLeft !== !!word.format.rightToLeft ? word : first
}

function deleteText(edit: DocumentEdit, range: TextRange, joins: boolean): void {
  edit.checkRange(range)
  const [first, ...others] = edit.spans(range)
  const { paragraph: before, from, to } = first!
  const isFilledIn = formTextAt(edit.document, range) !== undefined
  const spans = collectTextSpans(before.children, 0, [], isFilledIn)
  const covered = spans.filter(({ start, end }) => start < to && from < end)
  const letter = lookedAt(covered, from, to)
  const isBlank = !letter && paragraphText(before)[from] === '\t'
  deleteRange(edit, range, joins)
  deletions.delete(edit)
  const after = edit.blocks.find(before.id)
  const end = isBlank ? from + 1 : letter?.end
  if (end === undefined || after?.type !== 'paragraph' || (letter && isSymbol(letter))) return
  const isOneRun = covered.length === 1 && others.length === 0 && to <= end && !endsChange(before.children, to)
  // Without its link, text doesn't look like one.
  const format = formatAtOffset(before, end)
  const linkFormat = letter?.format ?? format
  deletions.set(edit, { before, after, from, to: isOneRun ? to : undefined, format, linkFormat })
}

/** Text typed over other text looks like that, and belongs to what that belonged to. Answers whether it was such text. */
function typeOver(edit: DocumentEdit, at: WordPosition, text: string, around: AroundText): boolean {
  const deletion = deletions.get(edit)
  deletions.delete(edit)
  if (!text || !deletion || at.blockId !== deletion.before.id || at.offset !== deletion.from) return false
  const { before, after, from, to, format, linkFormat } = deletion
  if (edit.paragraph(at.blockId) !== after) return false
  if (to !== undefined && !edit.isTracked && !/[\r\n\t]/.test(text)) {
    edit.replace(before)
    edit.replaceText(before.id, from, to, text)
    edit.selectBehind(at, text.length)
  } else insertLines(edit, at, text, around, around.linkId === undefined ? format : linkFormat)
  return true
}

/** A list's number looks as the end of its paragraph: where that changes with the text, it is part of the same change. */
function markFormatChange(
  edit: DocumentEdit,
  paragraph: ParagraphBlock,
  next: TextFormat,
): ParagraphBlock['markFormatRevision'] {
  const { id: blockId, children, __paragraphMarkFormat: before = {}, markFormatRevision: known } = paragraph
  if (known) return isSameFormat(next, known.previousFormat ?? {}) ? undefined : known
  if (isSameFormat(next, before)) return undefined
  const { actor: author, date } = edit.settings
  let id: string | undefined
  walkNodes(children, (node) => {
    const isOwn = node.type === 'revision' && node.changeType === 'format' && node.author === author
    if (isOwn && node.date === date) id ??= node.revisionId
  })
  // Of some paragraphs nothing but the end is chosen. One's own new end had no look before.
  if (edit.isTracked && !edit.isOwnEnd(paragraph)) id ??= edit.revisionId('format', { blockId, paragraphFormat: true })
  return id === undefined ? undefined : { id, author, date, previousFormat: before }
}

/** Formats of a range's text and of the paragraph marks that it goes over. */
function formatRange(
  edit: DocumentEdit,
  range: TextRange,
  change: (format: TextFormat, node: InlineNode | undefined, paragraph: ParagraphBlock) => TextFormat,
) {
  edit.checkRange(range)
  const { selection } = edit
  const spans = edit.spans(range)
  for (const [index, { paragraph, from, to }] of spans.entries()) {
    edit.changeInlines(paragraph.id, from, to, (node) => {
      if (node.type !== 'text' && node.type !== 'tab' && !node.type.endsWith('Reference')) return node
      const before = formatOf(node) ?? {}
      const format = change(before, node, paragraph)
      return isSameFormat(format, before) ? node : ({ ...node, format } as InlineNode)
    })
    const isWhole = from === 0 && to === inlineLength(paragraph.children)
    if (index === spans.length - 1 && !isWhole) continue
    const current = edit.paragraph(paragraph.id)
    const mark = change(current.__paragraphMarkFormat ?? {}, undefined, current)
    const { __paragraphMarkFormat: _, markFormatRevision: __, ...rest } = current
    const revision = markFormatChange(edit, current, mark)
    edit.replace({
      ...rest,
      ...(Object.keys(mark).length > 0 && { __paragraphMarkFormat: mark }),
      ...(revision && { markFormatRevision: revision }),
    })
  }
  edit.selection = selection
}

/**
 * A change without what it switches off where no style switches it on: kept as "off", it would overrule a style chosen
 * later. In tables their own style may be what switches it on.
 */
function withoutIdleSwitches(
  edit: DocumentEdit,
  change: Patch<TextFormat>,
  { characterStyleId }: TextFormat,
  paragraph: ParagraphBlock,
): Patch<TextFormat> {
  const off = (['bold', 'italic', 'strikethrough'] as const).filter((name) => change[name] === false)
  if (off.length === 0 || !edit.blocks.isTopLevel(paragraph.id)) return change
  const styles = edit.get('styles')
  const { textFormat } = resolveParagraphFormats(styles, paragraph)
  const styled = resolveRunTextFormat(styles, { characterStyleId }, textFormat)
  return { ...change, ...Object.fromEntries(off.filter((name) => !styled[name]).map((name) => [name, null])) }
}

type Transform = 'upper' | 'lower' | 'title' | 'toggle'

const isLetter = (character: string) => character.toLowerCase() !== character.toUpperCase()

/** Changes letters one for one, so that offsets stay. `before` is the character in front of the text. */
export function transformCase(text: string, transform: Transform, before = ''): string {
  let previous = before
  let result = ''
  for (const character of text) {
    const upper = character.toUpperCase()
    const lower = character.toLowerCase()
    let next = character
    if (transform === 'upper') next = upper
    else if (transform === 'lower') next = lower
    else if (transform === 'toggle') next = character === lower ? upper : lower
    else next = isLetter(previous) || previous === "'" || previous === '’' ? lower : upper
    result += next.length === character.length ? next : character
    previous = character
  }
  return result
}

/** Rich text as blocks of its own, ready to be put in below a block, whose list they may go on with. */
export function richBlocks(
  edit: DocumentEdit,
  paragraphs: readonly RichInsertParagraph[],
  base: TextFormat | ((index: number) => TextFormat),
  above?: WordBlock,
  /** Whose words they come into. */
  inside?: ParagraphBlock,
): ParagraphBlock[] {
  const leader = listLeader(above)
  const blocks = paragraphs.map(({ runs, format = {}, styleId }, index) => {
    const around = typeof base === 'function' ? base(index) : base
    const block: ParagraphBlock = {
      id: index === 0 && paragraphs.length === 1 ? '' : edit.ids.paragraph(),
      type: 'paragraph',
      children: runs.flatMap((run): InlineNode[] => {
        const nodes = edit.textNodes(run.text, patchTextFormat(around, run.format ?? {}))
        if (run.field) {
          const fieldType = run.field.instruction.trim().split(/\s+/)[0]?.toUpperCase() ?? ''
          return [
            {
              id: edit.ids.next('insert'),
              type: 'field',
              fieldType,
              instruction: run.field.instruction,
              syntax: 'complex',
              children: nodes,
            },
          ]
        }
        if (!run.hyperlink) return nodes
        const { url } = run.hyperlink
        const target = url.startsWith('#') ? { anchor: url.slice(1) } : { url }
        return [{ id: edit.ids.next('insert'), type: 'hyperlink', ...target, children: nodes }]
      }),
      format: {},
      ...(styleId !== undefined && { styleId }),
    }
    const mark = lookOfMark(block.children)
    const marked = mark ? { ...block, __paragraphMarkFormat: mark } : block
    const made = withFormat(edit, marked, format, () => leader.for(format))
    leader.follow(made, format)
    return made
  })
  if (!paragraphs.some((one) => one.list)) return blocks
  const items = blocks.map((block, index) => ({ block, list: paragraphs[index]!.list as GivenList | undefined }))
  const levels = items.map(({ block, list }) => ({
    block,
    level: list && levelOf(list),
    isNumbered: list?.kind === 'numbering',
  }))
  return (inside && withItemsJoined(edit, levels, inside.id)) ?? withGivenLists(edit, items)
}

/**
 * The first and the last of some paragraphs take over the style of the text that they join. Those between have it as well,
 * unless it is for single lines, such as headings.
 */
function withStyleAround(
  edit: DocumentEdit,
  { styleId }: ParagraphBlock,
  blocks: readonly ParagraphBlock[],
): readonly ParagraphBlock[] {
  const style = styleId === undefined ? undefined : resolveStyle(edit.get('styles'), styleId)
  const goesOn = style && (style.nextStyleId ?? styleId) === styleId && outlineLevelOf(style) === undefined
  if (!goesOn) return blocks
  return blocks.map((block, index) =>
    block.styleId === undefined && index > 0 && index < blocks.length - 1 ? { ...block, styleId: style.id } : block,
  )
}

export const textCommands = {
  'text.insert'(edit, { at, text, ...around }) {
    if (!typeOver(edit, at, text, around)) insertLines(edit, at, text, around)
  },

  'text.insertRich'(edit, { at, paragraphs }) {
    const target = edit.paragraph(at.blockId)
    const { characterStyleId: _, ...base } = edit.typingFormat(target, at.offset)
    const above = at.offset > 0 ? target : blockAbove(edit, target.id)
    const { language } = base
    const length = inlineLength(target.children)
    /** Headings and quotations look like those here, whatever the caret writes in, unless their words join others. */
    const isStyled = (index: number) =>
      paragraphs[index]!.styleId !== undefined &&
      (index > 0 || length === 0 || (at.offset === 0 && paragraphs.length > 1)) &&
      (index < paragraphs.length - 1 || at.offset >= length)
    const baseOf = (index: number) => (isStyled(index) ? { ...(language !== undefined && { language }) } : base)
    const blocks = withStyleAround(edit, target, richBlocks(edit, paragraphs, baseOf, above, target))
    keepLinkStyle(edit, blocks)
    insertContent(edit, at, blocks)
    // An empty line that ends the others has the style that it names, too.
    const line = edit.selection && edit.paragraph(edit.selection.anchor.blockId)
    const isNamed = paragraphs.length > 1 && paragraphs.at(-1)!.styleId !== undefined
    if (isNamed && line && isEmptyInlines(line.children)) adoptProperties(edit, line, blocks.at(-1)!)
  },

  'text.delete'(edit, { range, allowParagraphMerge = true, carriedNodeIds }) {
    if (carriedNodeIds) removeCarried(edit, range, new Set(carriedNodeIds))
    deleteText(edit, range, allowParagraphMerge)
  },

  'text.format'(edit, { range, format }) {
    formatRange(edit, range, (before, _, paragraph) =>
      patchTextFormat(before, withoutIdleSwitches(edit, format, before, paragraph)),
    )
  },

  'text.clearFormatting'(edit, { range }) {
    const links = new Set<string>()
    const findLinks = (nodes: readonly InlineNode[], isLink: boolean) => {
      for (const node of nodes) {
        if (isLink) links.add(node.id)
        findLinks(childrenOf(node) ?? [], isLink || node.type === 'hyperlink')
      }
    }
    for (const { paragraph } of edit.spans(range)) findLinks(paragraph.children, false)
    formatRange(edit, range, ({ language, __eastAsianLanguage, characterStyleId }, node) => ({
      ...(language !== undefined && { language }),
      ...(__eastAsianLanguage !== undefined && { __eastAsianLanguage }),
      ...(characterStyleId !== undefined &&
        node &&
        links.has(node.id.replace(/(-left|-right)+$/, '')) && { characterStyleId }),
    }))
  },

  'text.transformCase'(edit, { range, transform }) {
    edit.checkRange(range)
    const { selection } = edit
    for (const { paragraph, from, to } of edit.spans(range)) {
      const text = paragraphText(paragraph)
      const next = transformCase(text.slice(from, to), transform, text.charAt(from - 1))
      if (next === text.slice(from, to)) continue
      let at = from
      if (edit.isTracked) {
        // Each run by itself, so that it keeps its looks.
        for (const run of collectTextSpans(paragraph.children, 0, [], true).toReversed()) {
          const [start, end] = [Math.max(from, run.start), Math.min(to, run.end)]
          const piece = next.slice(start - from, end - from)
          if (start < end && piece !== text.slice(start, end)) edit.replaceText(paragraph.id, start, end, piece)
        }
      } else {
        edit.changeInlines(paragraph.id, from, to, (node) => {
          if (node.type !== 'text') {
            at += inlineLength([node])
            return node
          }
          const piece = next.slice(at - from, at - from + node.text.length)
          at += node.text.length
          return piece === node.text ? node : { ...node, text: piece }
        })
      }
    }
    edit.selection = selection
  },

  'break.insert'(edit, { at, breakType }) {
    const node = { id: edit.ids.next('insert'), type: 'break', breakType } as const
    if (breakType === 'line') edit.insertWritten(at, [node])
    else edit.insertInlines(at, [node])
  },

  'break.delete'(edit, { breakId }) {
    const block = edit.blocks.find(breakId)
    if (block?.type === 'sectionBreak') return removeSectionBreak(edit, breakId)
    const holds = (nodes: readonly InlineNode[]): boolean =>
      nodes.some((node) => node.id === breakId || holds(childrenOf(node) ?? []))
    const paragraph = paragraphsOf(edit.document).find((one) => holds(one.children))
    if (!paragraph) throw new KernelFailure('NotFound', `Break ${breakId} not found.`)
    edit.checkBlocks([paragraph.id])
    removeBreak(edit, paragraph, breakId)
  },

  'fragment.insert': insertFragment,
} satisfies CommandFamily
