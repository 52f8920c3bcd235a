import { computed, reactive, ref, shallowRef, watch, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import { textWith } from '@/text/search'
import { yieldToPage } from '@/core/artifacts'
import { formatCellValue } from '@/text/numbers'
import {
  filtersOf,
  isFiltered,
  cellAt,
  type FilterCondition,
  type FilterCriteria,
  formatRangeAddress,
  parseRangeAddress,
  plainCellValue,
  rangesIntersect,
  type SpreadsheetAction,
} from '../../session'
import { withoutTotals } from '../commands/data-commands'
import { editableText, parseCellInput } from '../formula/cell-input'
import { withColumnsBeside } from '../grid/sheet-areas'
import type { WorkbookBinding } from '../workbook-binding'
import { useFollowedCells } from './followed-cells'
import { collectFilterOptions, type ColumnValue, dateText, type FilterOption, optionKey } from './filter-options'

export type FilterMode = 'values' | 'color' | 'custom' | 'top'
export type ColorTarget = 'fill' | 'font'
export type ValueSelection = 'all' | 'invert' | 'duplicates' | 'unique'

export interface ConditionFields {
  operator: FilterCondition['operator']
  /** As typed. */
  value: string
}

export interface ColorCount {
  /** "none" for cells without a fill. */
  readonly color: string
  readonly count: number
}

const SHORT_DATE = 'm/d/yyyy'

/** What is being chosen for one column, until it is applied. */
export interface FilterState {
  /** What the header cell says. */
  readonly title: ComputedRef<string>
  readonly isFiltered: ComputedRef<boolean>
  /** A rule of the file that the column is filtered by, such as "thisMonth"; applied again unless values are chosen. */
  readonly fileRule: ComputedRef<string | undefined>
  readonly mode: Ref<FilterMode>
  readonly options: ShallowRef<readonly FilterOption[]>
  readonly search: Ref<string>
  /** The options that the search finds. */
  readonly matching: ComputedRef<readonly FilterOption[]>
  /** Applying keeps chosen values that the search hides. */
  readonly keepsOthers: Ref<boolean>
  readonly conditions: [ConditionFields, ConditionFields]
  readonly hasSecond: Ref<boolean>
  readonly conjunction: Ref<'and' | 'or'>
  readonly top: { count: number; percent: boolean; direction: 'top' | 'bottom' }
  readonly colorTarget: Ref<ColorTarget>
  readonly colors: ComputedRef<readonly ColorCount[]>
  readonly color: Ref<string | undefined>
  readonly canApply: ComputedRef<boolean>
  /** Of the filtered rows: how many there are, and how many of them are shown. */
  readonly rows: ComputedRef<{ readonly count: number; readonly shown: number }>
  isChosen(option: FilterOption): boolean
  choose(options: readonly FilterOption[], isChosen: boolean): void
  select(kind: ValueSelection): void
  /** Exactly these, and the search is over. */
  selectOnly(options: readonly FilterOption[]): void
  labelOf(option: FilterOption): string
  /** A value as it is typed into the column's cells: a date, or a number with the decimal sign that counts here. */
  typedText(value: FilterCondition['value']): string
  /** Answers false when the workbook refused it; its message says why. */
  apply(): Promise<boolean>
  clear(): Promise<boolean>
  sort(direction: 'ascending' | 'descending'): Promise<boolean>
}

/** Which options are ticked: all or none, and by key those that are the other way round. */
interface Choice {
  readonly isOn: boolean
  readonly except: ReadonlySet<unknown>
}
const ALL: Choice = { isOn: true, except: new Set() }

const MANY_CELLS = 100_000

const TEXT_OPERATORS: readonly FilterCondition['operator'][] = ['contains', 'notContains', 'beginsWith', 'endsWith']

/** Cells that a filter works on. */
export interface FilterArea {
  readonly range: string
  readonly hasHeader?: boolean
}

/** The filter of a column, counted from the first one of the range: the sheet's filtered one unless another is given. */
export function useFilterState(
  workbook: WorkbookBinding,
  column: () => number,
  area: () => FilterArea | undefined = () => undefined,
  /** What blank cells are called in the list; the search finds them by it. */
  blanks = '',
  /** Likewise a month. */
  nameOfMonth: (month: number) => string = String,
): FilterState {
  const { sheet, session, snapshot } = workbook
  const locale = computed(() => snapshot.value.workbook.locale)
  const dateSystem = computed(() => locale.value?.dateSystem ?? 1900)
  const filter = computed(() => area() ?? sheet.value.autoFilter)
  const criteria = computed(
    () => filtersOf(sheet.value).find(({ range }) => range === filter.value?.range)?.columns[column()],
  )
  /** The column's cells below the header. */
  const data = computed(() => {
    if (!filter.value) return undefined
    const { start, end } = parseRangeAddress(filter.value.range)
    const at = start.column + column()
    const top = start.row + (filter.value.hasHeader === false ? 0 : 1)
    if (at > end.column || top > end.row) return undefined
    const area = { start: { row: top, column: at }, end: { row: end.row, column: at } }
    return { header: start.row, column: at, count: end.row - top + 1, range: formatRangeAddress(area) }
  })
  /** The column's first cell, by which it is known when others have moved it. */
  const first = ref('')
  useFollowedCells(workbook, first)

  const rows = computed(() => {
    if (!data.value) return { count: 0, shown: 0 }
    const { start, end } = parseRangeAddress(data.value.range)
    const filteredOut = session.value?.view.getFilteredOutRows(sheet.value.id) ?? []
    const hidden = new Set(
      [...sheet.value.hiddenRows, ...filteredOut].filter((row) => row >= start.row && row <= end.row),
    )
    return { count: data.value.count, shown: data.value.count - hidden.size }
  })

  const mode = ref<FilterMode>('values')
  const options = shallowRef<readonly FilterOption[]>([])
  const choice = shallowRef<Choice>(ALL)
  const search = ref('')
  const keepsOthers = ref(false)
  const conditions = reactive<[ConditionFields, ConditionFields]>([
    { operator: 'equal', value: '' },
    { operator: 'equal', value: '' },
  ])
  const hasSecond = ref(false)
  const conjunction = ref<'and' | 'or'>('and')
  const top = reactive<FilterState['top']>({ count: 10, percent: false, direction: 'top' })
  const colorTarget = ref<ColorTarget>('fill')
  const color = ref<string>()

  /** The cells that the options are from. */
  let read: unknown
  /** The page answers while the values of a long column are read, and while they are put in order. */
  async function loadOptions() {
    const found = data.value
    if (!found) return
    const { cells } = sheet.value
    const isLong = found.count > MANY_CELLS
    const { value: from } = session
    if (isLong) await yieldToPage()
    if (found !== data.value || !from?.isOpen) return
    const request = { type: 'column.values', sheet: sheet.value.id, range: found.range }
    const values = from.view.query<readonly ColumnValue[]>(request)
    if (isLong) await yieldToPage()
    const collected = collectFilterOptions(values, found.count, dateSystem.value)
    if (isLong) await yieldToPage()
    if (found !== data.value) return
    options.value = collected
    read = cells
  }

  function typedText(value: FilterCondition['value']): string {
    const { start } = parseRangeAddress(data.value?.range ?? 'A1')
    const { style } = cellAt(sheet.value.cells, start.row, start.column) ?? {}
    return editableText({ value: value ?? null, ...(typeof value === 'number' && style && { style }) }, locale.value)
  }

  function load() {
    options.value = []
    void loadOptions()
    search.value = ''
    keepsOthers.value = false
    const stored: FilterCriteria = criteria.value ?? {}
    mode.value = stored.color ? 'color' : stored.conditions ? 'custom' : stored.top ? 'top' : 'values'
    const isByValue = stored.values !== undefined || stored.includeBlanks === true
    const kept = [...(stored.values ?? []), ...(stored.includeBlanks ? [null] : [])]
    choice.value = isByValue ? { isOn: false, except: new Set(kept.map(optionKey)) } : ALL
    conditions.forEach((fields, index) => {
      const { operator = 'equal', value = '' } = stored.conditions?.[index] ?? {}
      fields.operator = operator
      fields.value = TEXT_OPERATORS.includes(operator) ? String(value ?? '') : typedText(value)
    })
    hasSecond.value = (stored.conditions?.length ?? 0) > 1
    conjunction.value = stored.conjunction ?? 'and'
    Object.assign(top, { count: 10, percent: false, direction: 'top' }, stored.top)
    colorTarget.value = stored.color?.target ?? 'fill'
    const value = stored.color?.value
    color.value = value === 'none' && colorTarget.value === 'font' ? '#000000' : value
  }
  watch(
    () => data.value && { ...data.value, hasHeader: filter.value?.hasHeader !== false },
    (now, before) => {
      const start = now && { row: now.header, column: now.column }
      const address = start ? formatRangeAddress({ start, end: start }) : ''
      const isSame = address === first.value && now?.hasHeader === before?.hasHeader
      first.value = address
      if (!isSame || !before) load()
      else if (now?.range !== before.range) void loadOptions()
    },
    { immediate: true },
  )

  const colors = computed((): readonly ColorCount[] => {
    if (mode.value !== 'color' || !data.value) return []
    const { range } = data.value
    const found = session.value!.view.query<readonly ColorCount[]>({
      type: 'column.colors',
      sheet: sheet.value.id,
      range,
      target: colorTarget.value,
    })
    const rank = (one: ColorCount) => (one.color === 'none' ? '' : one.color)
    return found.toSorted((one, other) => (rank(one) < rank(other) ? -1 : 1))
  })

  const labelOf = ({ value, numberFormat, date }: FilterOption) =>
    value === null || (numberFormat === undefined && !date && typeof value === 'string')
      ? String(value ?? '')
      : formatCellValue(value, numberFormat, locale.value)
  /** As people may look for a date, whatever its cells show: by its month, and as they write it. */
  const saidOf = ({ value, date }: FilterOption, months: readonly string[]) =>
    date
      ? `${dateText(date)} ${String(value)} ${months[date.month - 1]} ${formatCellValue(value, SHORT_DATE, locale.value)}`
      : String(value ?? blanks)
  const matching = computed(() => {
    if (!search.value.trim()) return options.value
    const isFound = textWith(search.value)
    const months = Array.from({ length: 12 }, (_, month) => nameOfMonth(month + 1))
    return options.value.filter((option) => {
      return isFound(saidOf(option, months)) || (option.numberFormat !== undefined && isFound(labelOf(option)))
    })
  })
  const isChosen = ({ value }: FilterOption) => {
    const { isOn, except } = choice.value
    return except.size === 0 ? isOn : except.has(optionKey(value)) !== isOn
  }

  function change(changed: readonly FilterOption[], isOn: boolean | ((option: FilterOption) => boolean)) {
    if (changed === options.value && typeof isOn === 'boolean') {
      choice.value = { isOn, except: new Set() }
      return
    }
    const { value: before } = choice
    const except = new Set(before.except)
    for (const option of changed) {
      const key = optionKey(option.value)
      if ((typeof isOn === 'function' ? isOn(option) : isOn) === before.isOn) except.delete(key)
      else except.add(key)
    }
    choice.value = { isOn: before.isOn, except }
  }

  /** What people have chosen themselves. A search begins with all that it finds, also in a filtered column. */
  let chosen: Choice = ALL
  const choose: typeof change = (...given) => {
    change(...given)
    chosen = choice.value
  }
  watch(
    search,
    (text, last) => {
      if (!last.trim()) chosen = choice.value
      choice.value = chosen
      if (text.trim() && !matching.value.every(isChosen)) change(matching.value, true)
    },
    { flush: 'sync' },
  )

  /** What a condition compares with: numbers and dates as the cells hold them. */
  function conditionOf({ operator, value }: ConditionFields): FilterCondition {
    if (TEXT_OPERATORS.includes(operator)) return { operator, value }
    const typed = parseCellInput(value, locale.value ? { locale: locale.value } : {})
    return { operator, value: typed.formula === undefined ? (typed.value ?? '') : value }
  }

  function chosenCriteria(): FilterCriteria | undefined {
    if (mode.value === 'color') return { color: { target: colorTarget.value, value: color.value! } }
    if (mode.value === 'top') return { top: { ...top, count: Math.max(1, Math.round(top.count)) } }
    if (mode.value === 'custom') {
      const [first, second] = conditions
      const wanted = (hasSecond.value ? [first, second] : [first]).map(conditionOf)
      return { conditions: wanted, conjunction: conjunction.value }
    }
    // What a search leaves out is left out of the sheet, too.
    const shown = search.value.trim() && !keepsOthers.value ? matching.value : options.value
    const kept = shown.filter(isChosen)
    if (kept.length === options.value.length) return criteria.value?.foreign && criteria.value
    const values = kept.flatMap(({ value }) => (value === null ? [] : [value]))
    return { values, includeBlanks: values.length < kept.length }
  }

  const act = async (action: SpreadsheetAction) => (await workbook.run([action])) !== undefined
  const clear = async () =>
    criteria.value === undefined ||
    act({ type: 'filter.clear', sheet: sheet.value.id, column: column(), range: filter.value!.range })

  return {
    rows,
    title: computed(() => {
      if (!data.value || filter.value?.hasHeader === false) return ''
      return String(plainCellValue(cellAt(sheet.value.cells, data.value.header, data.value.column)) ?? '')
    }),
    isFiltered: computed(() => criteria.value !== undefined),
    fileRule: computed(() => {
      const { foreign } = criteria.value ?? {}
      return foreign && (foreign.element?.attributes.type ?? foreign.element?.name ?? 'unknown')
    }),
    mode,
    options,
    search,
    matching,
    keepsOthers,
    conditions,
    hasSecond,
    conjunction,
    top,
    colorTarget,
    colors,
    color,
    canApply: computed(() => {
      if (mode.value === 'color') return colors.value.some((one) => one.color === color.value)
      return (
        mode.value !== 'values' || matching.value.some(isChosen) || (keepsOthers.value && options.value.some(isChosen))
      )
    }),
    isChosen,
    choose,
    select(kind) {
      const { value: affected } = matching
      if (kind === 'all') choose(affected, true)
      else if (kind === 'invert') choose(affected, (option) => !isChosen(option))
      else choose(affected, ({ count }) => (kind === 'duplicates' ? count > 1 : count === 1))
    },
    selectOnly(only) {
      search.value = ''
      choice.value = { isOn: false, except: new Set(only.map(({ value }) => optionKey(value))) }
    },
    labelOf,
    typedText,
    async apply() {
      // Rows that others have written meanwhile count as those that stood there.
      if (read !== sheet.value.cells) await loadOptions()
      const wanted = chosenCriteria()
      if (!wanted) return clear()
      const { range, hasHeader = true } = filter.value!
      const { id } = sheet.value
      const count = filtersOf(sheet.value).filter(
        (one) => one.range !== range && isFiltered({ autoFilter: one }),
      ).length
      const action = { type: 'filter.apply', sheet: id, range, column: column(), criteria: wanted, hasHeader } as const
      if (!(await act(action))) return false
      const isLess = filtersOf(sheet.value).length - 1 < count
      if (isLess) workbook.message.value = workbook.describe(new Error('Another list is no longer filtered'))
      return true
    },
    clear,
    sort(direction) {
      const { range, hasHeader = true } = filter.value!
      const own = parseRangeAddress(range)
      const isTable = sheet.value.tables.some((table) => rangesIntersect(parseRangeAddress(table.range), own))
      const rows = isTable ? own : withoutTotals(sheet.value, withColumnsBeside(sheet.value, own))
      const keys = [{ column: own.start.column + column() - rows.start.column, direction }]
      return act({ type: 'range.sort', sheet: sheet.value.id, range: formatRangeAddress(rows), keys, hasHeader })
    },
  }
}
