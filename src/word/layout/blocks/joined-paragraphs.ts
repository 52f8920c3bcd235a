import {
  locateBlock,
  mergeFormats,
  mergeParagraphSpacing,
  type ParagraphBlock,
  type ParagraphFormat,
  resolveParagraphFormats,
  type WordBlock,
  type WordDocument,
  type WordStyle,
} from '@/word/model'
import { isMarkGone, isMarkHidden, isParagraphHidden } from './visibility'
import { paragraphPiece, rememberPiece, sourceOf, textLength } from './paragraph-piece'
import type { LayoutPiece } from '../piece'

/** Where the text of one paragraph stands in that of the joined one. */
interface JoinedSource {
  readonly block: ParagraphBlock
  readonly start: number
  readonly end: number
}

/** Paragraphs that a view shows as one, because the marks between them are deleted or hidden. */
interface JoinedRun {
  readonly joined: ParagraphBlock
  readonly sources: readonly JoinedSource[]
  /** All of it looks like the first paragraph. */
  readonly isOneLook: boolean
}

const runs = new WeakMap<WordBlock, JoinedRun>()
const known = new WeakMap<ParagraphBlock, { key: readonly unknown[]; run: JoinedRun | undefined }>()

/** How many blocks of the list a block stands for: a joined paragraph holds those that follow it. */
export const sourceCount = (block: WordBlock): number => runs.get(block)?.sources.length ?? 1

/** The blocks with joined paragraphs in the place of their first ones; the same list when there are none. */
export function joinParagraphs(
  blocks: readonly WordBlock[],
  styles: readonly WordStyle[],
  view: string,
): readonly WordBlock[] {
  let result: WordBlock[] | undefined
  for (let index = 0; index < blocks.length; index++) {
    const block = blocks[index]!
    // What has no line in the view doesn't begin a paragraph there.
    if (block.type !== 'paragraph' || !runsOn(block, styles, view) || isParagraphHidden(block, styles, view)) continue
    const run = joinFrom(blocks, index, styles, view)
    if (!run) continue
    result ??= [...blocks]
    result[index] = run.joined
    index += run.sources.length - 1
  }
  return result ?? blocks
}

/** Of the blocks that a list of joined ones has, those that stand for themselves or for several. */
export function withoutJoined(blocks: readonly WordBlock[]): readonly WordBlock[] {
  const shown: WordBlock[] = []
  for (let index = 0; index < blocks.length; index += sourceCount(blocks[index]!)) shown.push(blocks[index]!)
  return shown
}

function runsOn(paragraph: ParagraphBlock, styles: readonly WordStyle[], view: string): boolean {
  const { markRevision, __paragraphMarkFormat: mark } = paragraph
  if (markRevision) return isMarkGone(paragraph, view)
  return mark?.hidden === true && isMarkHidden(paragraph, styles)
}

/**
 * The paragraphs that a view shows as one with a paragraph, in order, because the marks between them are deleted; none when
 * it stands for itself. The first gives all of them its look.
 */
export function paragraphsJoinedWith(
  { blocks: all, styles }: Pick<WordDocument, 'blocks' | 'styles'>,
  blockId: string,
  view: string,
): readonly ParagraphBlock[] {
  const { blocks, index } = locateBlock(all, blockId) ?? { blocks: [], index: 0 }
  const goesOn = (at: number) => {
    const [block, next] = [blocks[at], blocks[at + 1]]
    const areBoth = block?.type === 'paragraph' && next?.type === 'paragraph'
    return areBoth && isMarkGone(block, view) && canJoin(block, styles) && canJoin(next, styles)
  }
  let [start, end] = [index, index]
  while (goesOn(start - 1)) start--
  while (goesOn(end)) end++
  if (start === end) return []
  const seen = (blocks.slice(start, end + 1) as ParagraphBlock[]).filter((one) => !isParagraphHidden(one, styles, view))
  return seen.length > 1 && seen.some(({ id }) => id === blockId) ? seen : []
}

/** Paragraphs that follow one another as a person sees them: of those that a view shows as one, the first. */
export function shownParagraphs(
  document: Pick<WordDocument, 'blocks' | 'styles'>,
  paragraphs: readonly ParagraphBlock[],
  view: string,
): readonly ParagraphBlock[] {
  const shown = paragraphs.map((one, index) =>
    index === 0 || paragraphs[index - 1]!.markRevision ? (paragraphsJoinedWith(document, one.id, view)[0] ?? one) : one,
  )
  return [...new Set(shown)]
}

function joinFrom(
  blocks: readonly WordBlock[],
  index: number,
  styles: readonly WordStyle[],
  view: string,
): JoinedRun | undefined {
  const sources: ParagraphBlock[] = []
  for (let at = index; ; at++) {
    const block = blocks[at]
    if (block?.type !== 'paragraph' || !canJoin(block, styles)) return undefined
    sources.push(block)
    if (!runsOn(block, styles, view)) break
  }
  const first = sources[0]!
  const key = [styles, view, ...sources]
  const entry = known.get(first)
  if (entry?.key.length === key.length && entry.key.every((part, place) => part === key[place])) return entry.run
  const run = join(sources, styles, view)
  known.set(first, { key, run })
  return run
}

function canJoin(paragraph: ParagraphBlock, styles: readonly WordStyle[]): boolean {
  const { sectionBreakCarrier, fieldCodeOnly, generatedList, generatedListEnd, markRevision } = paragraph
  if (sectionBreakCarrier || fieldCodeOnly || generatedList || generatedListEnd || markRevision?.move) return false
  return !resolveParagraphFormats(styles, paragraph).paragraphFormat.pageBreakBefore
}

function join(sources: readonly ParagraphBlock[], styles: readonly WordStyle[], view: string): JoinedRun | undefined {
  // What the view doesn't show at all needs no joining: it has no line.
  const seen = sources.filter((one) => !isParagraphHidden(one, styles, view))
  if (seen.length < 2) return undefined
  const last = sources.at(-1)!
  // Settling the changes leaves the first paragraph; behind a hidden mark the last one gives its look.
  const { markRevision: _, ...first } = seen[0]!
  const owner: ParagraphBlock = seen[0]!.markRevision
    ? { ...first, ...(last.markRevision && { markRevision: last.markRevision }) }
    : last
  const own = resolveParagraphFormats(styles, owner).textFormat
  let offset = 0
  const places = sources.map((block): JoinedSource => {
    const start = offset
    offset += textLength(block, view)
    return { block, start, end: offset }
  })
  const children = sources.flatMap((block) => {
    const base = resolveParagraphFormats(styles, block).textFormat
    // Settling the changes gives all of it the first one's look; behind a hidden mark each keeps its own.
    if (base === own || owner !== last) return block.children
    return block.children.map((node) =>
      node.type === 'text' ? { ...node, format: mergeFormats(base, node.format) } : node,
    )
  })
  const joined: ParagraphBlock = { ...owner, id: sources[0]!.id, children }
  const run = { joined, sources: places, isOneLook: owner !== last }
  runs.set(joined, run)
  return run
}

/** The pieces of the paragraphs that a piece of a joined one consists of; the piece itself when it isn't joined. */
export function expandJoined(piece: LayoutPiece, styles: readonly WordStyle[], view: string): readonly LayoutPiece[] {
  const run = piece.type === 'paragraph' ? runs.get(sourceOf(piece)) : undefined
  if (!run || piece.type !== 'paragraph') return [piece]
  const from = piece.__layoutStartOffset ?? 0
  const to = piece.__layoutEndOffset ?? run.sources.at(-1)!.end
  const parts = run.sources.filter(({ start, end }) =>
    end > start ? start < to && end > from : start >= from && end <= to,
  )
  return parts.map((source, index) =>
    rememberPiece(piece, `joined ${view} ${source.block.id}`, () => {
      const start = Math.max(0, from - source.start)
      const end = Math.min(source.end, to) - source.start
      const part = paragraphPiece(source.block, start, end, view)
      const isLast = index === parts.length - 1
      const { numbering: _, listId: __, listLevel: ___, styleId: ____, ...plain } = part
      const marker = index === 0 && from === 0 && run.joined.numbering
      const shape = resolveParagraphFormats(styles, run.joined).paragraphFormat
      const { styleId, format } = run.isOneLook ? run.joined : part
      return {
        ...plain,
        ...(styleId !== undefined && { styleId }),
        ...(marker && { numbering: marker }),
        format: partFormat(format, shape, {
          before: index === 0 ? (piece.format.spaceBeforePt ?? shape.spaceBeforePt ?? 0) : 0,
          after: isLast ? (piece.format.spaceAfterPt ?? shape.spaceAfterPt ?? 0) : 0,
        }),
        __layoutInlineParagraphRun: run.joined.id,
        ...((index > 0 || from > 0) && { __layoutContinuation: true }),
        ...(from > 0 && { __layoutInlineParagraphContinuation: true }),
        ...((!isLast || piece.__layoutParagraphContinues) && {
          __layoutParagraphContinues: !isLast || piece.__layoutParagraphContinues,
        }),
      }
    }),
  )
}

/** A cell's blocks with the paragraphs that its joined ones consist of. */
export const expandAll = (
  blocks: readonly LayoutPiece[],
  styles: readonly WordStyle[],
  view: string,
): readonly LayoutPiece[] =>
  blocks.some((block) => runs.has(sourceOf(block))) ? blocks.flatMap((one) => expandJoined(one, styles, view)) : blocks

function partFormat(
  own: ParagraphFormat,
  { alignment, rightToLeft, leftIndentPt, rightIndentPt, firstLineIndentPt, lineSpacing, tabStops }: ParagraphFormat,
  { before, after }: { readonly before: number; readonly after: number },
): ParagraphFormat {
  const format = mergeParagraphSpacing(own, { spaceBeforePt: before, spaceAfterPt: after })
  return {
    ...format,
    leftIndentPt: leftIndentPt ?? 0,
    rightIndentPt: rightIndentPt ?? 0,
    firstLineIndentPt: firstLineIndentPt ?? 0,
    ...(alignment && { alignment }),
    ...(rightToLeft !== undefined && { rightToLeft }),
    ...(lineSpacing !== undefined && { lineSpacing }),
    ...(tabStops && { tabStops }),
  }
}
