/*
 * Searches the workbook for a text and paints what it finds in the rendered cells. `search` keeps
 * the text and returns found cells with ids; matches passed to `highlight` become the state that
 * the painter and `cells` read. The painter looks up the elements of matches on the shown sheet,
 * collects their text ranges and notes the addresses where it found none, which `cells` then
 * lists. Watchers schedule painting when matches, the active one or the drawn rows and columns
 * change. Replacing goes through a workbook command, not through the elements.
 */
import { computed, onScopeDispose, ref, shallowRef, watch, type ComputedRef } from 'vue'
import {
  createHighlightPainter,
  type EditorFindSource,
  findTextRanges,
  HIGHLIGHT_FIND_CURRENT,
  HIGHLIGHT_FIND_MATCH,
} from '@/ui/tools'
import { type FindOptions, type FoundCell, parseCellAddress } from '../session'
import { sizeOf } from '../session/render'
import type { GridSelection } from './grid/grid-selection'
import type { GridView } from './grid/grid-view'
import type { WorkbookBinding } from './workbook-binding'

/**
 * The id joins sheet, address and field, so a cell found both in its formula and in its value
 * gives two matches that can be told apart.
 */
export interface WorkbookMatch {
  readonly id: string
  readonly found: FoundCell
}

export interface WorkbookFind {
  readonly source: EditorFindSource<WorkbookMatch>
  /** Cells of the shown sheet whose match isn't in the text that they show, such as one in a formula. */
  readonly cells: ComputedRef<readonly { readonly address: string; readonly isCurrent: boolean }[]>
}

/** Why a cell can't be seen wherever one scrolls. */
type Hiding = 'filteredOut' | 'hidden'

/**
 * Puts a backslash before signs that mean something in an expression, so "1.5*" becomes "1\.5\*".
 * Without it, a typed "(" would make `new RegExp` throw.
 */
const escapeExpression = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`)

/** Searches the whole workbook and marks what was found in the cells on screen. */
export function useWorkbookFind(
  workbook: WorkbookBinding,
  view: GridView,
  selection: GridSelection,
  describe: (text: FoundCell['field'] | 'thisSheet' | 'valuesOnly' | Hiding, cell?: string) => string,
  /** Says something to the person, or with an empty text that it no longer holds. */
  tell: (text: string) => void,
): WorkbookFind {
  const query = shallowRef('')
  const matches = shallowRef<readonly WorkbookMatch[]>([])
  const activeId = shallowRef('')
  const unmarked = shallowRef<ReadonlySet<string>>(new Set())
  const isThisSheet = ref(false)
  const isValuesOnly = ref(false)
  // Reads the switches anew at each call, so that searching, `revision` and replacing everything
  // agree on the same limits.
  const limited = (): FindOptions => ({
    ...(isThisSheet.value ? { sheet: workbook.sheet.value.id } : {}),
    searchIn: isValuesOnly.value ? 'values' : 'all',
  })
  // Whether a message about a hidden cell still stands. It lets the next visible cell withdraw the
  // message once, instead of sending an empty text every time.
  let isTold = false
  // A size of zero in either direction hides the cell. The filter is named as the reason whenever
  // it took out the row, even if the column is hidden too.
  function tellIfHidden(address: string) {
    const { row, column } = parseCellAddress(address)
    const { rows, columns } = view.geometry.value
    const isHidden = sizeOf(rows, row) === 0 || sizeOf(columns, column) === 0
    const reason = view.filteredOutRows.value.includes(row) ? 'filteredOut' : 'hidden'
    if (isHidden || isTold) tell(isHidden ? describe(reason, address) : '')
    isTold = isHidden
  }
  const here = computed(() => matches.value.filter(({ found }) => found.sheetId === workbook.sheet.value.id))

  const painter = createHighlightPainter([HIGHLIGHT_FIND_MATCH, HIGHLIGHT_FIND_CURRENT], () => {
    const rest: Range[] = []
    const current: Range[] = []
    const missing = new Set<string>()
    const expression = new RegExp(escapeExpression(query.value), 'gi')
    for (const { id, found } of here.value) {
      // Frozen panes draw their cells once more.
      const cells = view.scroller.value?.querySelectorAll(`[data-address="${found.address}"]`) ?? []
      // An empty query would match at every position, so it gets no ranges.
      const ranges = query.value ? [...cells].flatMap((cell) => findTextRanges(cell, expression)) : []
      if (!ranges.length) missing.add(found.address)
      ;(id === activeId.value ? current : rest).push(...ranges)
    }
    // Assigns only a set that differs: a new Set, even with equal content, would trigger whatever
    // depends on `cells` after every painting.
    if (missing.size !== unmarked.value.size || [...missing].some((address) => !unmarked.value.has(address))) {
      unmarked.value = missing
    }
    return new Map([
      [HIGHLIGHT_FIND_MATCH, rest],
      [HIGHLIGHT_FIND_CURRENT, current],
    ])
  })
  // Waits until the elements are updated, as the painter searches them for addresses.
  watch(
    [here, activeId, view.rows, view.columns],
    () => here.value.length + unmarked.value.size && painter.schedule(),
    {
      flush: 'post',
    },
  )
  // Covers the step to no matches: if all had been marked, both counts above are zero and old
  // highlights would stay.
  watch(here, (now, before) => !now.length && before.length && painter.schedule())
  onScopeDispose(() => painter.dispose())

  /** With `onlyShown`, rows that a filter hides stay as they are. */
  async function replace(text: string, replacement: string, options: object, onlyShown = false): Promise<number> {
    const result = await workbook.run([{ type: 'workbook.replace', query: text, replacement, options, onlyShown }])
    return (result?.effects ?? []).reduce((sum, effect) => sum + Number(effect.result?.replacements ?? 0), 0)
  }

  return {
    cells: computed(() => {
      const current = here.value.find(({ id }) => id === activeId.value)?.found.address
      // A cell can match twice, in its formula and its value.
      return [...new Set(here.value.map(({ found }) => found.address))]
        .filter((address) => unmarked.value.has(address))
        .map((address) => ({ address, isCurrent: address === current }))
    }),
    source: {
      capability: () => ({ replace: workbook.isEditable.value }),
      // Changes with the workbook's content as well as with the switches, since either can make
      // earlier results outdated.
      revision: () => JSON.stringify([workbook.snapshot.value.revision, limited()]),
      get limits() {
        return [
          { label: describe('thisSheet'), isOn: isThisSheet },
          { label: describe('valuesOnly'), isOn: isValuesOnly },
        ]
      },
      async search(text, { limit }) {
        query.value = text
        const page = workbook.session.value?.view.findPage(text, limited(), { from: 0, limit })
        const items = page?.items ?? []
        return {
          matches: items.map((found) => ({ id: `${found.sheetId}-${found.address}-${found.field}`, found })),
          total: page?.total ?? 0,
        }
      },
      describe: ({ id, found }) => ({
        id,
        label: `${found.sheetName}!${found.address}`,
        description: `${describe(found.field)}: ${found.text}`,
        icon: 'search',
      }),
      // Takes the first match at or after the active cell, going by sheet, row and column. From
      // B3, A3 is passed over while C3 or A4 is taken. Gives undefined if all stand before it.
      nearest(matches) {
        const places = new Map(workbook.snapshot.value.workbook.worksheets.map(({ id }, index) => [id, index]))
        const shown = places.get(workbook.sheet.value.id)!
        const { value: active } = selection.active
        return matches.find(({ found: { sheetId, address } }) => {
          if (places.get(sheetId) !== shown) return places.get(sheetId)! > shown
          const { row, column } = parseCellAddress(address)
          return row > active.row || (row === active.row && column >= active.column)
        })
      },
      // Moves the focus first, because the check measures the cell in the view's current geometry.
      reveal({ found }) {
        selection.focusRange(found.address, found.sheetId)
        tellIfHidden(found.address)
      },
      highlight(found, id) {
        matches.value = found
        activeId.value = id
      },
      // Limits the command to the match's own cell and field, so the same text in its other field
      // or elsewhere stays.
      replaceOne: ({ found }, replacement) =>
        replace(query.value, replacement, {
          sheet: found.sheetId,
          range: found.address,
          searchIn: found.field === 'formula' ? 'formulas' : 'values',
          maxResults: 1,
        }),
      // An empty text runs no command and counts as no replacements.
      replaceAll: (text, replacement) => (text ? replace(text, replacement, limited(), true) : 0),
    },
  }
}
