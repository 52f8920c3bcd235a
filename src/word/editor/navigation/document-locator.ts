/*
 * Turns the name of a place into blocks, paragraphs and something to paint. A string is walked as
 * a path; a record is looked up by paragraph id first and by its path after that. Both ways end in
 * the same resolved shape: its element is painted when a highlight asks for nothing narrower,
 * otherwise its paragraphs are joined into one string in which positions or words are found and
 * mapped back to blocks. A place that isn't found gives undefined or an empty list, and no state
 * is kept between calls.
 */
import type { LocatorTarget } from '@/word/canvas'
import {
  type ContentControl,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type TableBlock,
  type TableCell,
  type TableRow,
  type TextRange,
  type WordBlock,
  type WordDocument,
} from '@/word/model'

/** Places of a document as hosts name them: by the ids that its file keeps, or by a path such as "body/table[0]". */

export interface KeyedLocator {
  /** Only "document" can be shown. */
  readonly part?: string
  /** The id that the paragraph has in its file. */
  readonly paraId?: string
  /** What `paraId` stands for: the paragraph, or the innermost table or cell around it. */
  readonly scope?: 'paragraph' | 'table' | 'cell'
  /** Used where `paraId` is missing or finds nothing. */
  readonly path?: string
  /** "inline" for a picture or drawing, which `path` names. */
  readonly kind?: string
  /**
   * Not looked at by the resolver here: a record with this alone resolves to undefined.
   * `scrollToLocator` handles it before it resolves.
   */
  readonly contentControlId?: string
  /** Of a picture. */
  readonly relationshipId?: string
}
export type DocumentLocator = string | KeyedLocator

/** A part of what a locator names; all of it unless something says less. */
export interface LocatorHighlight {
  /**
   * A highlight without one paints nothing in `locatorTargets`.
   */
  readonly locator?: DocumentLocator
  /**
   * Where this is left out, a given `start` or `end` makes it a position, even if `text` is there
   * too.
   */
  readonly type?: 'position' | 'text'
  /**
   * Counted in the paragraphs of the place joined by one line break each. `end` is exclusive, and
   * both must be whole numbers.
   */
  readonly start?: number
  readonly end?: number
  /** How positions count: UTF-16 units unless given. */
  readonly unit?: 'utf16' | 'codePoint'
  readonly text?: string
  readonly matchCase?: boolean
  /**
   * This and `suffix` must touch the match and are compared with their exact case, even where
   * `matchCase` is off.
   */
  readonly prefix?: string
  readonly suffix?: string
  /** From 0. */
  readonly occurrence?: number
  readonly variant?: string
}

export interface ResolvedLocator {
  readonly revealBlockId: string
  readonly paragraphs: readonly ParagraphBlock[]
  /**
   * What is painted for the whole place: blocks, or one cell, which has no block id of its own.
   */
  readonly element: { readonly blockIds: readonly string[] } | { readonly cellId: string }
}

const ofParagraph = (paragraph: ParagraphBlock): ResolvedLocator => ({
  revealBlockId: paragraph.id,
  paragraphs: [paragraph],
  element: { blockIds: [paragraph.id] },
})

/**
 * `shown` keeps the view on the paragraph that was asked for; without it the first paragraph is
 * revealed. A cell without paragraphs has nothing to reveal and resolves to nothing.
 */
function ofCell(cell: TableCell, shown?: string): ResolvedLocator | undefined {
  const paragraphs = paragraphsOf({ blocks: cell.blocks })
  const first = shown ?? paragraphs[0]?.id
  return first === undefined ? undefined : { revealBlockId: first, paragraphs, element: { cellId: cell.id } }
}

const ofTable = (table: TableBlock): ResolvedLocator => ({
  revealBlockId: table.id,
  paragraphs: paragraphsOf({ blocks: [table] }),
  element: { blockIds: [table.id] },
})

/** The blocks at the top of a control, in the list that holds them. */
function blocksOfControl(document: WordDocument, { rootBlockIds, blockIds = [] }: ContentControl): WordBlock[] {
  const wanted = new Set(rootBlockIds?.length ? rootBlockIds : blockIds)
  const search = (blocks: readonly WordBlock[]): WordBlock[] => {
    // The search ends at the first list that holds a wanted block. If the ids name a table and
    // also a paragraph inside it, only the table comes back, so nothing is covered twice.
    const here = blocks.filter(({ id }) => wanted.has(id))
    if (here.length > 0) return here
    for (const block of blocks) {
      const cells = block.type === 'table' ? block.rows.flatMap((row) => row.cells) : []
      for (const cell of cells) {
        const found = search(cell.blocks)
        if (found.length > 0) return found
      }
    }
    return []
  }
  return search(document.blocks)
}

const idsIn = (blocks: readonly WordBlock[]): string[] =>
  blocks.flatMap((block) => [
    block.id,
    ...(block.type === 'table' ? block.rows.flatMap(({ cells }) => cells.flatMap((cell) => idsIn(cell.blocks))) : []),
  ])

function controlIn(
  document: WordDocument,
  list: readonly WordBlock[],
  parent: ContentControl | undefined,
  selector: string,
): ContentControl | undefined {
  // A plain index doesn't match here, which leaves `key` undefined and lets the last line decide.
  const [, key, value] = /^(id|@tag|@alias)=(.*)$/.exec(selector) ?? []
  const holds = ({ blockIds = [] }: ContentControl, ids: ReadonlySet<string>) => blockIds.some((id) => ids.has(id))
  // An id may belong to a control at any depth below the list, whatever its parent. Tags, titles
  // and indexes see just the controls with a block directly in the list and with the same parent
  // control.
  if (key === 'id') {
    const all = new Set(idsIn(list))
    return document.contentControls.find((control) => control.id === value && holds(control, all))
  }
  const direct = new Set(list.map(({ id }) => id))
  const candidates = document.contentControls.filter(
    (control) => control.parentId === parent?.id && holds(control, direct),
  )
  if (key === '@tag') return candidates.find(({ tag }) => tag === value)
  if (key === '@alias') return candidates.find(({ title }) => title === value)
  return /^\d+$/.test(selector) ? candidates[Number(selector)] : undefined
}

/**
 * Walks the path from left to right. `list` holds the blocks in which the next para, table or
 * control is looked up; it is cleared at each step and set again only by a cell or a control, so
 * "para[0]/para[0]" fails instead of starting over.
 */
export function resolveLocatorPath(document: WordDocument, path: string): ResolvedLocator | undefined {
  const [root, ...segments] = path.split('/')
  if (root !== 'body') return undefined
  let list: readonly WordBlock[] | undefined = document.blocks
  let paragraph: ParagraphBlock | undefined
  let table: TableBlock | undefined
  let row: TableRow | undefined
  let cell: TableCell | undefined
  let control: ContentControl | undefined
  for (const segment of segments) {
    // Text parts are finer than what is resolved here: "body/para[1]/text[2]/x" ends as paragraph
    // 1, and what follows isn't checked.
    if (segment.startsWith('text[')) break
    const [, name, selector = ''] = /^(para|table|row|cell|control)\[([^\]]+)\]$/.exec(segment) ?? []
    // With -1 an index lookup finds nothing, so a selector such as "id=7" works for controls
    // alone.
    const place = /^\d+$/.test(selector) ? Number(selector) : -1
    const from = list
    list = undefined
    if (name === 'para' && from) {
      // Counts paragraphs only. In a body of paragraph, table, paragraph, "para[1]" is the last
      // block.
      paragraph = from.filter((block) => block.type === 'paragraph')[place]
      if (!paragraph) return undefined
    } else if (name === 'table' && from) {
      table = from.filter((block) => block.type === 'table')[place]
      // A table inside a cell starts afresh. With the outer row still set, the next row step would
      // be refused and the outer cell would win at the end.
      row = cell = undefined
      if (!table) return undefined
    } else if (name === 'row' && table && !row) {
      row = table.rows[place]
      if (!row) return undefined
    } else if (name === 'cell' && row && !cell) {
      cell = row.cells[place]
      if (!cell) return undefined
      list = cell.blocks
    } else if (name === 'control' && from) {
      control = controlIn(document, from, control, selector)
      if (!control) return undefined
      list = blocksOfControl(document, control)
      // From here the control's own blocks are meant, not the cell or table that led to them.
      table = row = cell = undefined
    } else return undefined
  }
  // The innermost thing comes first: a paragraph in a cell leaves `cell` and `table` set as well.
  // A path that ends at a row is refused, as an element is either blocks or a cell.
  if (paragraph) return ofParagraph(paragraph)
  if (cell) return ofCell(cell)
  if (row) return undefined
  if (table) return ofTable(table)
  const paragraphs = list ? paragraphsOf({ blocks: list }) : []
  const [first] = paragraphs
  // Reached for the body or a control. The element names the blocks of the list itself, while the
  // revealed paragraph may lie inside a table among them.
  return first && { revealBlockId: first.id, paragraphs, element: { blockIds: list!.map(({ id }) => id) } }
}

const sameId = (one: string | undefined, other: string) => one?.trim().toLowerCase() === other.toLowerCase()

/** The innermost table and cell around a paragraph. */
function around(
  blocks: readonly WordBlock[],
  id: string,
): { readonly table: TableBlock; readonly cell: TableCell } | undefined {
  for (const table of blocks) {
    for (const row of table.type === 'table' ? table.rows : []) {
      for (const cell of row.cells) {
        // Looks deeper before it answers, so a paragraph in a nested table gets that table and not
        // the outer one.
        const inner = around(cell.blocks, id)
        if (inner) return inner
        if (cell.blocks.some((block) => block.id === id)) return { table: table as TableBlock, cell }
      }
    }
  }
  return undefined
}

function resolveParaId(document: WordDocument, id: string, scope: KeyedLocator['scope']): ResolvedLocator | undefined {
  const paragraph = paragraphsOf(document).find(({ sourceParaId }) => sameId(sourceParaId, id))
  // Without a table or cell scope the paragraph itself is the place. With one, a paragraph outside
  // tables gives undefined, and the caller goes on to `path`.
  if (!paragraph || (scope !== 'table' && scope !== 'cell')) return paragraph && ofParagraph(paragraph)
  const place = around(document.blocks, paragraph.id)
  return place && (scope === 'table' ? ofTable(place.table) : ofCell(place.cell, paragraph.id))
}

export function resolveDocumentLocator(document: WordDocument, locator: DocumentLocator): ResolvedLocator | undefined {
  if (typeof locator === 'string') return resolveLocatorPath(document, locator)
  const { paraId = '', scope, path } = locator
  const found = paraId.trim() === '' ? undefined : resolveParaId(document, paraId.trim(), scope)
  return found ?? (path === undefined ? undefined : resolveLocatorPath(document, path))
}

/** The element as a whole is meant. */
const isBare = ({ type, text, start, end }: LocatorHighlight) =>
  type === undefined && text === undefined && start === undefined && end === undefined

function positions(joined: string, { start, end, unit }: LocatorHighlight): [number, number] | undefined {
  if (!Number.isInteger(start) || !Number.isInteger(end)) return undefined
  // Offsets leave here as UTF-16 units. For a letter, an emoji of two units and a letter, code
  // point 2 becomes unit 3. Offsets past the end are cut to the end.
  const letters = unit === 'codePoint' ? [...joined] : undefined
  const at = (offset: number) => (letters ? letters.slice(0, offset).join('').length : Math.min(offset, joined.length))
  return [at(start!), at(end!)]
}

function textPosition(joined: string, highlight: LocatorHighlight): [number, number] | undefined {
  const { text, matchCase, prefix = '', suffix = '', occurrence = 0 } = highlight
  if (!text) return undefined
  const fold = (one: string) => (matchCase ? one : one.toLocaleLowerCase())
  const [all, wanted] = [fold(joined), fold(text)]
  let count = 0
  for (let at = all.indexOf(wanted); at >= 0; at = all.indexOf(wanted, at + Math.max(1, wanted.length))) {
    const end = at + wanted.length
    // The count rises only when prefix and suffix fit, so `occurrence` numbers the fitting
    // matches. In "One two one", "one" after "two " is occurrence 0 and gives [8, 11].
    if (joined.slice(0, at).endsWith(prefix) && joined.startsWith(suffix, end) && count++ === occurrence) {
      return [at, end]
    }
  }
  return undefined
}

/** The text that the first fitting highlight means. */
export function locatorHighlightRange(
  { paragraphs }: Pick<ResolvedLocator, 'paragraphs'>,
  highlights: readonly LocatorHighlight[],
): TextRange | undefined {
  let length = 0
  const spans = paragraphs.map((paragraph) => {
    const start = length
    // The extra 1 is the line break of `joined`. "Held" and "below" get the spans 0 to 4 and 5 to
    // 10, so an offset belongs to one paragraph only.
    length += paragraphText(paragraph).length + 1
    return { id: paragraph.id, start, end: length - 1 }
  })
  const joined = paragraphs.map(paragraphText).join('\n')
  const winner = highlights
    .map((one) => {
      const isPosition = one.type === 'position' || (!one.type && (one.start !== undefined || one.end !== undefined))
      if (isPosition) return positions(joined, one)
      return one.type === undefined || one.type === 'text' ? textPosition(joined, one) : undefined
    })
    .find((range) => range && range[1] > range[0])
  // Empty and reversed ranges were passed over. If none is left, a bare highlight still means the
  // whole text; otherwise [0, 0] leads to undefined.
  const [from, to] = winner ?? (highlights.some(isBare) ? [0, joined.length] : [0, 0])
  const first = spans.find(({ start, end }) => from >= start && from <= end)
  const last = spans.findLast(({ start, end }) => to >= start && to <= end)
  if (to <= from || !first || !last) return undefined
  // A range may cross paragraphs: 2 to 7 in "Held\nbelow" runs from offset 2 of the first to
  // offset 2 of the second.
  return {
    anchor: { blockId: first.id, offset: from - first.start },
    focus: { blockId: last.id, offset: to - last.start },
  }
}

/** What the pages paint. */
export function locatorTargets(document: WordDocument, highlights: readonly LocatorHighlight[]): LocatorTarget[] {
  return highlights.flatMap((highlight): LocatorTarget[] => {
    const { locator, variant } = highlight
    if (locator === undefined || (typeof locator !== 'string' && (locator.part ?? 'document') !== 'document')) return []
    const resolved = resolveDocumentLocator(document, locator)
    const look = variant?.trim() ? { variant: variant.trim() } : {}
    if (!resolved) return []
    if (isBare(highlight)) return [{ ...resolved.element, ...look }]
    const range = locatorHighlightRange(resolved, [highlight])
    return range ? [{ range, ...look }] : []
  })
}
