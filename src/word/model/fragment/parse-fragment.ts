/*
 * Reads clipboard JSON into a document fragment and writes one back. On the way in, the length is
 * checked before parsing, FragmentCheck then walks the block tree, and refreshBlock rebuilds
 * equations and absent formats once that walk has passed. An unsound tree refuses the fragment,
 * while an unsound optional member is left out by itself. On the way out, equations are cut down
 * to what the reader accepts, so the two directions must change together.
 */
import { isSafeAuthoredMathAst, mathAstTextFallback, renderMathAstMathMl, withoutMathMarkup } from '@/text/equations'
import type { WordBlock } from '../records/block'
import { mapInlineNodes } from '../text/map-nodes'
import { childrenOf, type InlineNode } from '../records/inline'
import type { CutLines } from '../references'
import type { ClipboardFragment } from './fragment'
import { readRecords } from './parse-records'

/** Without the bytes of pictures. */
const LONGEST_TEXT = 20_000_000
/**
 * The g flag is needed: replaceAll throws a TypeError for a pattern without it.
 */
const PICTURE_BYTES = /data:image\/[\w.+-]+;base64,[\w+/=]+/g
const MOST_BLOCKS = 10_000
const MOST_NODES = 100_000
/** Deeper than any document nests, and shallow enough to be walked. */
const DEEPEST = 200

const areTexts = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.every((one) => typeof one === 'string')

const isCutLines = (value: unknown): value is CutLines =>
  isRecord(value) &&
  typeof value.tableId === 'string' &&
  Array.isArray(value.cells) &&
  value.cells.every(areTexts) &&
  Array.isArray(value.formulas) &&
  value.formulas.every((one) => areTexts(one) && one.length === 2)

const isLength = (value: unknown) => typeof value === 'number' && value > 0 && value < 10_000

const isGrid = (value: unknown): value is NonNullable<ClipboardFragment['grid']> =>
  isRecord(value) && isLength(value.pitchPx) && isRecord(value.heights) && Object.values(value.heights).every(isLength)

/** Reads a fragment that came from outside. Nothing when any of it isn't what a document may hold. */
export function parseClipboardFragment(json: string): ClipboardFragment | undefined {
  if (!json) return undefined
  // The cheap length test goes first, so pictures are cut out only when the text is over the
  // limit. A text of 25 million characters with 8 million of pictures counts as 17 million and
  // goes on.
  if (json.length > LONGEST_TEXT && json.replaceAll(PICTURE_BYTES, '').length > LONGEST_TEXT) return undefined
  let fragment: unknown
  try {
    fragment = JSON.parse(json)
  } catch {
    return undefined
  }
  if (!isRecord(fragment) || fragment.version !== 1 || !Array.isArray(fragment.blocks)) return undefined
  if (fragment.blocks.length > MOST_BLOCKS || !new FragmentCheck().areBlocks(fragment.blocks)) return undefined
  const part = (['table', 'rows', 'columns', 'cells'] as const).find((one) => one === fragment.part)
  const { place } = fragment
  const hasPlace = isRecord(place) && Number.isSafeInteger(place.column) && Number.isSafeInteger(place.row)
  // Members are picked by name, so anything else at the top level, such as the origin that the
  // serializer writes, goes no further. Spreading false or undefined adds no key.
  return {
    version: 1,
    ...(part && { part }),
    ...(fragment.areRows === true && { areRows: true }),
    ...(hasPlace && { place: { column: Number(place.column), row: Number(place.row) } }),
    ...(isCutLines(fragment.cut) && { cut: fragment.cut }),
    ...(fragment.isWhole === true && { isWhole: true }),
    ...(fragment.hasEnd === true && { hasEnd: true }),
    ...(fragment.isPart === true && { isPart: true }),
    ...(isGrid(fragment.grid) && { grid: fragment.grid }),
    ...readRecords(fragment),
    blocks: (fragment.blocks as WordBlock[]).filter(({ type }) => type !== 'sectionBreak').map(refreshBlock),
  }
}

/**
 * A fragment as text for other pages. Of equations it has the trees only; one that isn't understood whole becomes the text
 * that stands for it.
 */
export function serializeClipboardFragment(fragment: ClipboardFragment, origin?: string): string {
  const { version: _, section: __, ...records } = fragment
  const blocks = mapInlineNodes(records.blocks, (node) => {
    if (node.type !== 'math') return node
    const { ooxml: ___, ...equation } = node
    const ast = equation.ast && withoutMathMarkup(equation.ast)
    if (isSafeAuthoredMathAst(ast)) return { ...equation, ast }
    return { id: node.id, type: 'text', text: node.textFallback, format: {} }
  })
  // The mapped blocks come after the spread because records still holds the unmapped ones under
  // the same key, and the later key wins.
  return JSON.stringify({ version: 1, ...(origin && { origin }), ...records, blocks })
}

type Fields = Readonly<Record<string, unknown>>

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const CONTAINERS = ['hyperlink', 'inlineGroup', 'bookmark', 'field', 'commentAnchor', 'revision']
const PLAIN_NODES = ['break', 'tab', 'inlinePicture', 'inlineShape', 'footnoteReference', 'endnoteReference']

/**
 * Both counters are shared by the whole recursion, so each fragment needs an instance of its own.
 */
class FragmentCheck {
  private nodes = 0
  private depth = 0

  areBlocks(value: unknown): boolean {
    return this.isList(value, (block) => {
      if (block.type === 'paragraph') return isFormat(block.format) && this.areInlines(block.children)
      if (block.type === 'table') return this.areRows(block.rows)
      return block.type === 'opaque' || block.type === 'sectionBreak'
    })
  }

  /**
   * A table adds three levels: its rows, their cells and the blocks of a cell. Text in a cell of a
   * top-level table is thus at depth 5: blocks, rows, cells, blocks, inlines.
   */
  private areRows(value: unknown): boolean {
    return this.isList(value, (row) => this.isList(row.cells, (cell) => this.areBlocks(cell.blocks)))
  }

  private areInlines(value: unknown): boolean {
    return this.isList(value, (node) => {
      const type = String(node.type)
      if (type === 'text') return typeof node.text === 'string' && isFormat(node.format)
      if (CONTAINERS.includes(type)) {
        // Absent optional lists count as empty, but children has no default, so a container
        // without it is refused. A null list is refused too, as defaults stand in for undefined
        // only.
        const { children, previousChildren = [], instructionFields = [] } = node
        return [children, previousChildren, instructionFields].every((list) => this.areInlines(list))
      }
      if (type === 'inlineDrawing') return Array.isArray(node.elements)
      if (type === 'math') {
        const hasSize = node.fontSizePt === undefined || typeof node.fontSizePt === 'number'
        return node.ooxml === undefined && hasSize && isSafeAuthoredMathAst(node.ast)
      }
      return PLAIN_NODES.includes(type)
    })
  }

  /** A list of records that each have an id, within the budgets for all of them. */
  private isList(value: unknown, isSound: (item: Fields) => boolean): boolean {
    if (!Array.isArray(value) || ++this.depth > DEEPEST) return false
    // The count goes up before an item is looked at and never comes down, so entry 100,001 fails
    // whatever it is.
    const areSound = value.every(
      (item) => ++this.nodes <= MOST_NODES && isRecord(item) && typeof item.id === 'string' && isSound(item),
    )
    // Depth is given back for the next sibling. After a refusal it may stay raised, which doesn't
    // matter, because false passes up through every caller.
    this.depth--
    return areSound
  }
}

const isFormat = (value: unknown) => value === undefined || isRecord(value)

/**
 * Relies on FragmentCheck having passed: the lists are mapped without looking whether they are
 * there. Blocks in cells come back through here, which covers nested tables.
 */
function refreshBlock(block: WordBlock): WordBlock {
  if (block.type === 'paragraph') {
    return { ...block, format: block.format ?? {}, children: block.children.map(refreshInline) }
  }
  if (block.type !== 'table') return block
  const rows = block.rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell) => ({ ...cell, blocks: cell.blocks.map(refreshBlock) })),
  }))
  return { ...block, rows }
}

/** What shows an equation is made from its tree here, never taken from outside. */
function refreshInline(node: InlineNode): InlineNode {
  if (node.type === 'text') return { ...node, format: node.format ?? {} }
  if (node.type === 'math' && node.ast) {
    const { ast } = node
    const shown = { mathMl: renderMathAstMathMl(ast), textFallback: mathAstTextFallback(ast) }
    return { ...node, ...shown, dirty: true, compatibility: { level: 'supported', issues: [] } }
  }
  const children = childrenOf(node)
  if (!children) return node
  const refreshed = { ...node, children: children.map(refreshInline) } as InlineNode
  // The earlier content of a revision sits in a list of its own, and equations there would
  // otherwise keep the markup they came with.
  return refreshed.type === 'revision' && refreshed.previousChildren
    ? { ...refreshed, previousChildren: refreshed.previousChildren.map(refreshInline) }
    : refreshed
}
