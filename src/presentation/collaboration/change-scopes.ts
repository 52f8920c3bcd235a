import { DOCUMENT_SCOPE, normalizeScopes, parseScopeId, scopeId } from '@/core/collaboration'
import { isEqual } from '@/schema'
import type {
  CellNow,
  EditorAction,
  PptxAnimation,
  PptxDocument,
  PptxElement,
  PptxOperation,
  PptxTransaction,
} from '../model'
import { tableIn } from './table-lines'

/** Order, number, sections and visibility of the slides. */
export const SLIDE_LIST_SCOPE = scopeId(['slides'])

export const slideScope = (slideId: string) => scopeId(['slide', slideId])

/** Whoever changes these hinders nobody: they grow by what each person adds. */
const FREE_FIELDS: ReadonlySet<string> = new Set(['commentAuthors', 'view'])

/** The parts that somebody has to hold who makes these changes: slides, the list of slides, or everything. */
export function computeWriteScopes({ operations }: Pick<PptxTransaction, 'operations'>): readonly string[] {
  return normalizeScopes(
    operations.flatMap((operation): string[] => {
      switch (operation.type) {
        case 'insertSlide':
        case 'removeSlide':
          return [SLIDE_LIST_SCOPE, slideScope(operation.slideId)]
        case 'moveSlide':
          return [SLIDE_LIST_SCOPE]
        case 'updateSlide':
          return [...('hidden' in operation.patch ? [SLIDE_LIST_SCOPE] : []), slideScope(operation.slideId)]
        case 'updatePresentation': {
          const fields = Object.keys(operation.patch).filter((field) => !FREE_FIELDS.has(field))
          if (fields.length === 0) return []
          return fields.every((field) => field === 'sections') ? [SLIDE_LIST_SCOPE] : [DOCUMENT_SCOPE]
        }
        default:
          return [slideScope(operation.slideId)]
      }
    }),
  )
}

interface Named {
  readonly id: string
}

/** Ids of what differs between two lists. */
function changedIds(before: readonly Named[] = [], after: readonly Named[] = []): readonly string[] {
  const old = new Map(before.map((one) => [one.id, one]))
  const changed = after.filter((one) => old.get(one.id) !== one)
  const left = new Set(after.map(({ id }) => id))
  return [...changed, ...before.filter(({ id }) => !left.has(id))].map(({ id }) => id)
}

const LISTS = ['elements', 'comments', 'animations'] as const

/** Animations that another one has come before or gone from are the same, though they have another number in the timeline. */
function inOldPlaces(before: readonly PptxAnimation[] = [], after: readonly PptxAnimation[]): readonly PptxAnimation[] {
  if (before.length === after.length) return after
  const old = new Map(before.map((one) => [one.id, one]))
  return after.map((one) => {
    const known = old.get(one.id)
    return known && isEqual({ ...known, timelineIndex: one.timelineIndex }, one) ? known : one
  })
}

function slideDetails(deck: PptxDocument, operation: Extract<PptxOperation, { readonly type: 'updateSlide' }>) {
  const { slideId, patch } = operation
  const slide = deck.slides.find(({ id }) => id === slideId)
  return Object.entries(patch).flatMap(([field, value]) => {
    const list = LISTS.find((name) => name === field)
    if (!list) return [scopeId(['slide', slideId], ['field', field])]
    const next = (value ?? []) as readonly Named[]
    const ids = changedIds(slide?.[list], list === 'animations' ? inOldPlaces(slide?.animations, next) : next)
    return ids.map((id) => scopeId(['slide', slideId], [list === 'elements' ? 'element' : list, id]))
  })
}

type Refs = Readonly<Record<string, unknown>>

/** Which colours of a thing follow the theme: people choose its fill and its outline each for itself. */
function changedKeys(before: unknown, after: unknown): readonly string[] {
  // A patch has null for what goes.
  const [old, next] = [(before ?? {}) as Refs, (after ?? {}) as Refs]
  return [...new Set([...Object.keys(old), ...Object.keys(next)])].filter((key) => !isEqual(old[key], next[key]))
}

interface NamesElements {
  readonly elementId?: string
  readonly elementIds?: readonly string[]
  readonly elements?: readonly { readonly elementId?: string }[]
}

/** Tells lines that are joined to something and only follow it from what the actions name. */
function findFollowing(deck: PptxDocument, actions: readonly EditorAction[]) {
  const named = new Set(
    actions.flatMap((action) => {
      const { elementId, elementIds = [], elements = [] } = action as NamesElements
      return [elementId, ...elementIds, ...elements.map((one) => one.elementId)]
    }),
  )
  return (slideId: string, elementId: string): boolean => {
    if (named.has(elementId)) return false
    const element = deck.slides.find(({ id }) => id === slideId)?.elements.find(({ id }) => id === elementId)
    const { start, end } = (element?.type === 'shape' && element.connector) || {}
    return (start?.elementId ?? end?.elementId) !== undefined
  }
}

/**
 * Every single thing that the changes set, so that two changes of different things are told from a conflict. Lines that
 * only follow their shapes do so whoever moves these.
 */
export function changeDetails(
  deck: PptxDocument,
  { operations }: Pick<PptxTransaction, 'operations'>,
  actions: readonly EditorAction[],
) {
  const isFollowing = findFollowing(deck, actions)
  const movesSlides = operations.some(({ type }) => type.endsWith('Slide') && type !== 'updateSlide')
  return operations.flatMap((operation): readonly string[] => {
    switch (operation.type) {
      case 'insertSlide':
      case 'removeSlide':
        return [slideScope(operation.slideId)]
      case 'moveSlide':
        return [scopeId(['slide', operation.slideId], ['place'])]
      case 'updateSlide':
        return slideDetails(deck, operation)
      case 'addElement':
        return [scopeId(['slide', operation.slideId], ['element', operation.element.id])]
      case 'removeElement':
        return [scopeId(['slide', operation.slideId], ['element', operation.elementId])]
      case 'moveElement':
        return [scopeId(['slide', operation.slideId], ['element', operation.elementId], ['place'])]
      case 'updateElement':
      case 'resizeElement': {
        const { slideId, elementId } = operation
        if (isFollowing(slideId, elementId)) return []
        const patch = operation.type === 'resizeElement' ? { height: 0 } : operation.patch
        return Object.keys(patch).flatMap((field) => {
          const own = [
            ['slide', slideId],
            ['element', elementId],
            ['field', field],
          ] as const
          if (field !== 'themeRefs') return [scopeId(...own)]
          const old = deck.slides.find(({ id }) => id === slideId)?.elements.find(({ id }) => id === elementId)
          return changedKeys(old?.themeRefs, (patch as Partial<PptxElement>).themeRefs).map((key) =>
            scopeId(...own, ['part', key]),
          )
        })
      }
      case 'updatePresentation': {
        const { collection = 'deck', id = 'all', patch } = operation
        return Object.keys(patch)
          .filter((field) => !FREE_FIELDS.has(field) && !(field === 'sections' && movesSlides))
          .map((field) => scopeId(['presentation', collection], ['part', id], ['field', field]))
      }
    }
  })
}

const DRESSES: ReadonlySet<string> = new Set([
  'applyDeckLayout',
  'applySlideLayout',
  'restyleDeck',
  'updateSlideBackground',
  'updateSlideSize',
] satisfies EditorAction['type'][])
const FITS: ReadonlySet<string> = new Set(['autoFitTextToBox', 'autoFitBoxToText'] satisfies EditorAction['type'][])

/** The members of an action that say what it does, rather than to what. */
const membersOf = (action: EditorAction): readonly string[] =>
  Object.keys(action).filter((name) => !/^(?:type|slideId|elementIds?|actorId|timestamp)$/.test(name))

/** Whether an action only lets a text fit its box. */
const isFit = (action: EditorAction) =>
  FITS.has(action.type) ||
  (action.type === 'updateTextBoxFormat' && membersOf(action).every((member) => member === 'autoFit'))

/**
 * What a new look of slides sets beside their elements: these get the look whatever others make of them meanwhile. Nothing
 * for other changes.
 */
export function lookDetails(actions: readonly EditorAction[], all: readonly string[]): readonly string[] | undefined {
  const isLook = actions.some(({ type }) => DRESSES.has(type))
  if (!isLook || !actions.every((action) => DRESSES.has(action.type) || isFit(action))) return undefined
  return all.filter((detail) => !parseScopeId(detail).some(({ name }) => name === 'element' || name === 'comments'))
}

const INSERTS_CELLS: ReadonlySet<string> = new Set([
  'insertTableRows',
  'insertTableColumns',
] satisfies EditorAction['type'][])

/** The cells that go with rows or columns. */
function cellsDeleted(deck: PptxDocument, action: EditorAction): readonly (readonly [row: number, column: number])[] {
  if (action.type !== 'deleteTableRows' && action.type !== 'deleteTableColumns') return []
  const { rows = [], colWidths = [] } = tableIn(deck, action) ?? {}
  const { index, count = 1 } = action
  const isGone = (line: number) => line >= index && line < index + count
  return rows.flatMap((_, row) =>
    colWidths.flatMap((__, column) =>
      isGone(action.type === 'deleteTableRows' ? row : column) ? [[row, column] as const] : [],
    ),
  )
}

/**
 * What changes of diagrams need and set: people write in different nodes at the same time, and add, move or delete others.
 * Nothing for other changes.
 */
export function diagramDetails(
  actions: readonly EditorAction[],
): { readonly needs: readonly string[]; readonly sets: readonly string[] } | undefined {
  const details = actions.map((action) => {
    if (action.type !== 'updateSmartArt') return undefined
    const { slideId, elementId, operation } = action
    const within = (...parts: readonly (readonly [name: string, key?: string])[]) =>
      scopeId(['slide', slideId], ['element', elementId], ['field', 'diagram'], ...parts)
    switch (operation.type) {
      case 'node.update':
        return { needs: [within(['node', operation.nodeId], ['text'])] }
      case 'node.add': {
        const { id, referenceNodeId, parentNodeId, afterNodeId } = operation
        const beside = [referenceNodeId, parentNodeId, afterNodeId].filter((one) => one !== undefined)
        return {
          needs: beside.map((one) => within(['node', one], ['presence'])),
          sets: [within(['node', id ?? 'new'])],
        }
      }
      case 'node.delete':
        return { needs: [within(['node', operation.nodeId])] }
      case 'node.move':
      case 'node.promote':
      case 'node.demote':
        return { needs: [within(['node', operation.nodeId], ['place'])] }
      case 'node.format':
      case 'node.picture':
      case 'node.hierarchyLayout':
        return { needs: [within(['node', operation.nodeId], ['look'])] }
      default:
        return { needs: [within(['look'])] }
    }
  })
  const known = details.filter((one) => one !== undefined)
  if (known.length < actions.length) return undefined
  return {
    needs: known.flatMap(({ needs }) => needs),
    sets: known.flatMap(({ needs, sets = needs }) => sets),
  }
}

/**
 * What changes of charts need and set: somebody types its numbers while others choose a title or another place for the
 * legend. Nothing for other changes.
 */
export function chartDetails(
  actions: readonly EditorAction[],
): { readonly needs: readonly string[]; readonly sets: readonly string[] } | undefined {
  const details = actions.map((action) => {
    const { slideId, elementId } = action as { readonly slideId: string; readonly elementId: string }
    const within = (name: string, key?: string | number) =>
      scopeId(['slide', slideId], ['element', elementId], ['field', 'chart'], key === undefined ? [name] : [name, key])
    if (action.type === 'replaceChartData') {
      const sets = [within('data'), ...(action.title === undefined ? [] : [within('format', 'title')])]
      return { needs: sets, sets }
    }
    if (action.type === 'updateChartFormat') {
      const sets = membersOf(action).map((member) =>
        within('format', member === 'axis' ? `axis ${action.axis!.which ?? ''}` : member),
      )
      return { needs: sets, sets }
    }
    if (action.type !== 'updateChartSeriesFormat') return undefined
    // Other numbers may make another series of it.
    const sets = [within('series', action.seriesIndex)]
    return { needs: [within('data'), ...sets], sets }
  })
  const known = details.filter((one) => one !== undefined)
  if (known.length < actions.length) return undefined
  return { needs: known.flatMap(({ needs }) => needs), sets: known.flatMap(({ sets }) => sets) }
}

/**
 * What changes of a table need and set, when that isn't `all` of it: people write in different cells at the same time, and
 * put rows and columns between these or take some away. Nothing for other changes.
 */
export function tableDetails(
  actions: readonly EditorAction[],
  all: readonly string[],
  deck: PptxDocument,
): { readonly needs: readonly string[]; readonly sets: readonly string[] } | undefined {
  const within = ({ slideId, elementId }: { slideId: string; elementId: string }, name: string, key?: string) =>
    scopeId(['slide', slideId], ['element', elementId], ['field', 'rows'], key === undefined ? [name] : [name, key])
  const cells = actions.flatMap((action): readonly (string | undefined)[] => {
    if (action.type === 'updateTableCell') {
      return [within(action, 'cell', `${action.rowIndex}.${action.columnIndex}`)]
    }
    if (action.type !== 'updateTableCellStyle' || !action.range) return [undefined]
    const { startRow, endRow, startColumn, endColumn } = action.range
    return Array.from({ length: endRow - startRow + 1 }, (_, row) =>
      Array.from({ length: endColumn - startColumn + 1 }, (__, column) =>
        within(action, 'cell', `${startRow + row}.${startColumn + column}`),
      ),
    ).flat()
  })
  const known = cells.filter((cell) => cell !== undefined)
  if (known.length === cells.length) return { needs: known, sets: known }
  if (actions.every(({ type }) => type === 'updateTableStyle')) {
    // Whatever stands in the cells by then gets the style.
    const look = all.filter((detail) => parseScopeId(detail).at(-1)!.key !== 'rows')
    return { needs: look, sets: look }
  }
  const [action] = actions
  if (actions.length !== 1) return undefined
  const deleted = cellsDeleted(deck, action!)
  if (deleted.length === 0 && !INSERTS_CELLS.has(action!.type)) return undefined
  const { slideId, elementId } = action as EditorAction & { slideId: string; elementId: string }
  const lines = within({ slideId, elementId }, 'lines')
  const rows = scopeId(['slide', slideId], ['element', elementId], ['field', 'rows'])
  const gone = deleted.map(([row, column]) => within({ slideId, elementId }, 'cell', `${row}.${column}`))
  return {
    needs: [within({ slideId, elementId }, 'shape'), ...gone],
    sets: [...all.map((one) => (one === rows ? lines : one)), ...gone],
  }
}

/** The details of cells under the numbers that these have by now. */
export const cellDetailsNow = (details: readonly string[], cellNow: CellNow): readonly string[] =>
  details.flatMap((detail) => {
    const tokens = parseScopeId(detail)
    const keyOf = (part: string) => tokens.find(({ name }) => name === part)?.key
    const [slideId, elementId, cell] = [keyOf('slide'), keyOf('element'), keyOf('cell')]
    if (slideId === undefined || elementId === undefined || cell === undefined) return [detail]
    const [row, column] = cell.split('.').map(Number)
    const now = cellNow({ slideId, elementId }, { row: row!, column: column! })
    if (!now) return []
    return [
      scopeId(...tokens.map(({ name, key }) => [name, name === 'cell' ? `${now.row}.${now.column}` : key] as const)),
    ]
  })
