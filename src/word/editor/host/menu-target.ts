/*
 * Works out what a host's menu is about and which items it gets. A selection becomes a target
 * here, and that target, carried in a context, picks the host's items, which may be listed
 * outright or asked for through a function. Independently of this, a selection can be placed among
 * the headings of the outline. Nothing here keeps state: each answer rests on the document,
 * outline or context passed in.
 */
import type { SelectionMenuItem } from '@/ui/tools'
import type { MenuItem } from '@/ui/menu'
import {
  type DrawingNode,
  findInlineNode,
  findTable,
  type GeneratedList,
  type InlineNode,
  type TableBlock,
  type TableCell,
  type TableRow,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
  type WordSelection,
} from '@/word/model'
import type { OutlineHeading } from '../navigation/outline'

/** What a host's menu is about. */
export type MenuTarget =
  | { readonly type: 'text'; readonly selection: WordSelection }
  | { readonly type: 'table'; readonly table: TableBlock }
  | { readonly type: 'image' | 'shape' | 'drawing' | 'math' | 'field'; readonly node: InlineNode }
  | { readonly type: 'paragraph'; readonly blockId: string }
  | { readonly type: 'revision'; readonly revisionIds: readonly string[] }
  | {
      readonly type: 'header-footer'
      readonly kind: 'header' | 'footer'
      readonly sectionId: string
      readonly text: string
    }
  | { readonly type: 'generated-list'; readonly list: GeneratedList }
  | { readonly type: 'drawing-element'; readonly drawing: DrawingNode; readonly element: WordDrawingElement }
  | { readonly type: 'cell'; readonly table: TableBlock; readonly row: TableRow; readonly cell: TableCell }
  | { readonly type: 'alt-chunk'; readonly block: WordBlock }
  /** In the outline. */
  | { readonly type: 'heading'; readonly heading: OutlineHeading }

export interface MenuContext {
  readonly target: MenuTarget
  readonly selection: WordSelection | null
  readonly readonly: boolean
  readonly canComment: boolean
  /** The editor's public interface. */
  readonly editor: unknown
  /** Under the pointer, or in the selected text. */
  readonly checkBoxes?: readonly object[]
  /** The drawing that the menu is about, as a document of its own. */
  readonly exportDocx?: () => Promise<Blob>
}

/** Where the selection stands among the headings, outermost first. */
export interface SelectionPlace {
  readonly sectionPath: readonly Pick<OutlineHeading, 'id' | 'level' | 'text'>[]
  readonly blockId?: string
  readonly heading?: OutlineHeading
}

/**
 * Children are redeclared so that nested items can carry an action as well.
 */
export interface HostMenuItem extends Omit<MenuItem, 'children'> {
  readonly children?: readonly HostMenuItem[]
  readonly action?: (context: MenuContext) => unknown
}
export interface HostSelectionItem extends SelectionMenuItem {
  readonly keepOpen?: boolean
  readonly action?: (context: MenuContext & { readonly place: SelectionPlace }, text?: string) => unknown
}

type Answer<Item> = readonly Item[] | null | undefined
type Items<Item, Context> = Answer<Item> | ((context: Context) => Answer<Item> | Promise<Answer<Item>>)
/** One answer for every target, or one by the target's type. */
export type HostMenu<Item, Context = MenuContext> =
  | ((context: Context) => Answer<Item> | Promise<Answer<Item>>)
  | { readonly [Type in MenuTarget['type']]?: Items<Item, Context> }

/**
 * A menu given as a function answers for every target; one given as an object is looked up by the
 * target's type, and the entry found may again be a function. A missing menu, a missing entry and
 * an answer of null all end as an empty list, while an error thrown by the host's function reaches
 * the caller.
 */
export async function itemsOf<Item, Context extends MenuContext>(
  menu: HostMenu<Item, Context> | undefined,
  context: Context,
): Promise<readonly Item[]> {
  const entry = typeof menu === 'function' ? menu : menu?.[context.target.type]
  return (typeof entry === 'function' ? await entry(context) : entry) ?? []
}

/**
 * Node types that aren't listed here have no menu of their own, so objects of those types give no
 * target.
 */
const OBJECTS = {
  inlinePicture: 'image',
  inlineShape: 'shape',
  inlineDrawing: 'drawing',
  math: 'math',
  field: 'field',
} as const

/** What is selected; nothing for a mere caret, or when the object is gone. */
export function selectionTarget(document: WordDocument, selection: WordSelection | null): MenuTarget | undefined {
  if (!selection) return undefined
  const { anchor, focus, kind = 'text', objectIds = [] } = selection
  if (kind === 'table') {
    // The first id of a table selection names the table, and the others name rows or cells in it.
    const table = findTable(document, objectIds[0] ?? '')
    if (!table) return undefined
    const parts = new Set(table.rows.flatMap((row) => [row.id, ...row.cells.map(({ id }) => id)]))
    // One id that is no longer in the table drops the whole target. With the table's id alone
    // there is nothing to check, and the target stands.
    return objectIds.slice(1).every((id) => parts.has(id)) ? { type: 'table', table } : undefined
  }
  if (kind === 'object') {
    // The first id that still leads to a node of a listed type decides; ids that are gone or of
    // another type are passed over.
    for (const id of objectIds) {
      const node = findInlineNode(document, id)?.node
      const type = node && OBJECTS[node.type as keyof typeof OBJECTS]
      if (type) return { type, node }
    }
    return undefined
  }
  const isCaret = anchor.blockId === focus.blockId && anchor.offset === focus.offset
  return kind === 'text' && !isCaret ? { type: 'text', selection } : undefined
}

/** The headings that a block stands under. */
export function selectionPlace(
  outline: readonly OutlineHeading[],
  order: ReadonlyMap<string, number>,
  { anchor, focus }: Pick<WordSelection, 'anchor' | 'focus'>,
): SelectionPlace {
  // Blocks without a known position sort behind all the others.
  const indexOf = (id: string) => order.get(id) ?? Number.MAX_SAFE_INTEGER
  // The earlier end counts, so the direction of the selection doesn't matter. An end with a known
  // position wins over one without, which means that the check below fails only when neither is
  // known.
  const blockId = indexOf(anchor.blockId) <= indexOf(focus.blockId) ? anchor.blockId : focus.blockId
  if (!order.has(blockId)) return { sectionPath: [] }
  const sectionPath: OutlineHeading[] = []
  // Goes from the last heading back to the first, which needs an outline in document order. A
  // heading joins only if its level is lower than that of the outermost one so far. With levels 0,
  // 1, 2, 1 ahead of the block, the last 1 is taken, the 2 and the earlier 1 are skipped, and the
  // 0 completes the path.
  for (const heading of outline.toReversed()) {
    // Only later headings are skipped, so a block that is a heading itself ends its own path.
    if (indexOf(heading.blockId) > indexOf(blockId)) continue
    const inner = sectionPath[0]
    if (!inner || heading.level < inner.level) sectionPath.unshift(heading)
    // No level is lower than 0, so nothing further up could join.
    if (heading.level === 0) break
  }
  const heading = outline.find((one) => one.blockId === blockId)
  return {
    sectionPath: sectionPath.map(({ id, level, text }) => ({ id, level, text })),
    blockId,
    ...(heading && { heading }),
  }
}
