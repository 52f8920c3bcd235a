/*
 * Works out the numbers behind a pivot table. The constructor resolves the fields against the
 * source and filters the records; gathering then turns the records into a tree of row items and a
 * tree of column items, adding each record to the totals of every pair of nodes it passes through.
 * Limits on top items drop records and gather again, and sorting comes last because it reads the
 * finished totals and would be undone by another gathering. Totals are looked up by node identity,
 * so nodes other than the roots are of no use once a new gathering has replaced them.
 */
import type {
  CellValue,
  PivotAggregation,
  PivotColumn,
  PivotFieldSettings,
  PivotTableRecord,
  PivotValueField,
} from '@/spreadsheet/session/model'
import type { LocaleSettings } from '@/text/numbers'
import { CellError, type Scalar } from '../store'
import { calendarOrder } from './calendar-order'
import { groupingOf } from './grouping'
import { itemKey, itemValue, type PivotSource } from './pivot-source'
import { AGGREGATION_NAMES, Totals } from './totals'

/** A field of rows, columns or filters with all that decides how its items stand. */
export interface PivotField {
  readonly column: PivotColumn
  readonly caption: string
  /**
   * Empty when the table has no settings for the column, so each reader supplies its own defaults.
   */
  readonly settings: Partial<PivotFieldSettings>
  /**
   * Undefined for a grouped field without a format of its own: its items are groups, to which the
   * format of the source column need not apply.
   */
  readonly numberFormat: string | undefined
  /** By record. */
  readonly items: readonly CellValue[]
  /** Ranks of items whose order is fixed. */
  readonly ranks: ReadonlyMap<string, number>
}

export interface PivotValue {
  readonly column: PivotColumn
  /**
   * Index into the columns of the source, resolved once so that gathering needs no lookup by name.
   */
  readonly position: number
  readonly name: string
  readonly aggregation: PivotAggregation
  readonly settings: PivotValueField
  readonly numberFormat: string | undefined
}

/** An item of an axis, below the item of the field before it. The root stands for everything. */
export interface PivotNode {
  readonly parent: PivotNode | undefined
  /** The number of fields on the way to it. */
  readonly depth: number
  /**
   * Null for the root as well as for a blank item, so the depth or the parent has to tell the two
   * apart.
   */
  readonly item: CellValue
  children: PivotNode[]
}

/** The values of a pivot table where its rows and columns meet. */
export class PivotCube {
  readonly rows: readonly PivotField[]
  readonly columns: readonly PivotField[]
  /**
   * An empty `shown` means that the page filters nothing, unlike an empty `shownItems` in the
   * field settings, which lets no record through.
   */
  readonly pages: readonly (PivotField & { readonly shown: readonly CellValue[]; readonly allowsSeveral: boolean })[]
  readonly values: readonly PivotValue[]
  readonly rowRoot: PivotNode
  readonly columnRoot: PivotNode
  readonly compareItems: ItemOrder
  /** Positions of the records that take part. */
  records: readonly number[]
  /**
   * By row node, then by column node, with one entry for each value field. Pairs that no record
   * reaches have no entry, which `total` reports as null.
   */
  private totals = new Map<PivotNode, Map<PivotNode, Totals[]>>()
  /**
   * Runs parallel to `records`: the entry at an index holds the innermost row and column nodes of
   * the record at that index. Whoever replaces `records` has to gather again to keep the two in
   * step.
   */
  private readonly paths: [rows: PivotNode, columns: PivotNode][] = []

  constructor(
    readonly table: PivotTableRecord,
    readonly source: PivotSource,
    private readonly region: Pick<LocaleSettings, 'locale' | 'dateSystem'>,
  ) {
    this.compareItems = itemOrder(region.locale)
    const fieldOf = ({ sourceColumn }: { readonly sourceColumn: PivotColumn }) => this.field(sourceColumn)
    this.rows = table.rowFields.map(fieldOf)
    this.columns = table.columnFields.map(fieldOf)
    this.pages = (table.pageFields ?? []).map((page) => ({
      ...fieldOf(page),
      shown: page.items,
      allowsSeveral: page.allowsSeveral ?? false,
    }))
    this.values = this.valueFields()
    const filters = (table.fields ?? []).filter(({ shownItems }) => shownItems)
    // A record must pass every filter, whether it comes from a page or from a field that may stand
    // on no axis at all. Items are compared by key, not by identity.
    const shown = [
      ...this.pages.filter((one) => one.shown.length > 0),
      ...filters.map((one) => ({ ...fieldOf(one), shown: one.shownItems! })),
    ].map((one) => ({ items: one.items, keys: new Set(one.shown.map(itemKey)) }))
    const records: number[] = []
    for (let record = 0; record < source.recordCount; record++) {
      if (shown.every(({ items, keys }) => keys.has(itemKey(items[record]!)))) records.push(record)
    }
    this.records = records
    // The roots are made once and only emptied by later gatherings, so references to them stay
    // good while the nodes below are replaced.
    this.rowRoot = rootNode()
    this.columnRoot = rootNode()
    this.gather()
    // Limits compare totals, so they need a first gathering; they gather anew themselves, so
    // sorting has to wait for them.
    this.keepTopItems()
    this.sort(this.rowRoot, this.rows, (node, value) => this.total(node, this.columnRoot, value))
    this.sort(this.columnRoot, this.columns, (node, value) => this.total(this.rowRoot, node, value))
  }

  /** The plain total where two items meet. */
  total(row: PivotNode, column: PivotNode, value: number, aggregation?: PivotAggregation): number | CellError | null {
    // One `Totals` object answers for different aggregations, which lets a subtotal use another
    // function without going through the records again.
    const totals = this.totals.get(row)?.get(column)?.[value]
    return totals?.result(aggregation ?? this.values[value]!.aggregation) ?? null
  }

  /** What a column holds, by record, under its groups. */
  itemsOf(column: PivotColumn): readonly CellValue[] {
    // Resolves the field anew on each call, going through the whole column, so a caller that needs
    // the items often should keep them.
    return this.field(column).items
  }

  /** The records behind a value. */
  recordsOf(row: PivotNode, column: PivotNode): number[] {
    // A node counts as below itself, and everything is below the root, so two roots give all
    // records that take part.
    const isBelow = (node: PivotNode | undefined, above: PivotNode): boolean =>
      node !== undefined && (node === above || isBelow(node.parent, above))
    return this.records.filter((_, index) => {
      const [rows, columns] = this.paths[index]!
      return isBelow(rows, row) && isBelow(columns, column)
    })
  }

  private field(column: PivotColumn): PivotField {
    const { source } = this
    const { fields = [] } = this.table
    // Undefined for a field that exists only as a grouping of another column; its values then come
    // from the base of the group.
    const own = source.position(column)
    // The same column can be given in more than one way, so columns also match when the source
    // resolves them to the same position. Two unresolved columns match only if they are equal.
    const isSame = (one: PivotFieldSettings) =>
      one.sourceColumn === column || (own !== undefined && source.position(one.sourceColumn) === own)
    const settings: Partial<PivotFieldSettings> = fields.find(isSame) ?? {}
    const { group } = settings
    const position = group?.base === undefined ? own : source.position(group.base)
    if (position === undefined) throw new Error(`The source has no column "${column}"`)
    const values = source.columns[position]!
    const grouping = group && groupingOf(group, values, this.region.dateSystem)
    const items = inOneSpelling(values.map((value) => (grouping ? grouping.groupOf(value) : itemValue(value))))
    // An order set by hand goes before that of the grouping, which goes before calendar order.
    // With none of them the ranks stay empty and sorting falls back on `compareItems`.
    const order =
      settings.sort === 'manual' && settings.items
        ? settings.items
        : (grouping?.order ?? calendarOrder(items, this.region.locale) ?? [])
    const header = own === undefined ? String(column) : source.headers[own]!
    return {
      column,
      caption: settings.caption ?? (header || `Column ${position + 1}`),
      settings,
      numberFormat: settings.numberFormat ?? (grouping ? undefined : source.format(position)),
      items,
      ranks: new Map(order.map((item, index) => [itemKey(item), index])),
    }
  }

  private valueFields(): PivotValue[] {
    const taken = new Set<string>()
    return this.table.valueFields.map((settings) => {
      const { sourceColumn, aggregation, showValuesAs = 'normal' } = settings
      const position = this.source.position(sourceColumn)
      if (position === undefined) throw new Error(`The source has no column "${sourceColumn}"`)
      const header = this.source.headers[position] || `Column ${position + 1}`
      const plain = settings.name ?? `${AGGREGATION_NAMES[aggregation]} of ${header}`
      let name = plain
      // Names must differ even when case is ignored. The number is put behind the plain name each
      // time, so three fields called Sales become Sales, Sales2 and Sales3.
      for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${plain}${number}`
      taken.add(name.toLowerCase())
      // A count or a rank is a plain number even when the column holds dates or money, so it
      // doesn't take the format of the column.
      const isCount = aggregation === 'count' || aggregation === 'countNumbers'
      const format = showValuesAs.startsWith('percent')
        ? '0.00%'
        : isCount || showValuesAs.startsWith('rank')
          ? undefined
          : this.source.format(position)
      return {
        column: sourceColumn,
        position,
        name,
        aggregation,
        settings,
        numberFormat: settings.numberFormat ?? format,
      }
    })
  }

  /**
   * Rebuilds both trees, the paths and the totals from `records` alone. It has to run after every
   * change of `records`.
   */
  private gather(): void {
    this.totals = new Map()
    this.paths.length = 0
    this.rowRoot.children = []
    this.columnRoot.children = []
    const known = new Map<PivotNode, Map<string, PivotNode>>()
    const pathOf = (root: PivotNode, fields: readonly PivotField[], record: number): PivotNode[] => {
      const path = [root]
      let node = root
      for (const { items } of fields) {
        const item = items[record]!
        let children = known.get(node)
        if (!children) known.set(node, (children = new Map()))
        // Items with equal keys share a node, which keeps the item of the first record that led to
        // it.
        const key = itemKey(item)
        let next = children.get(key)
        if (!next) {
          next = { parent: node, depth: node.depth + 1, item, children: [] }
          children.set(key, next)
          node.children.push(next)
        }
        path.push(next)
        node = next
      }
      return path
    }
    const columns = this.values.map(({ position }) => this.source.columns[position]!)
    for (const record of this.records) {
      const down = pathOf(this.rowRoot, this.rows, record)
      const across = pathOf(this.columnRoot, this.columns, record)
      this.paths.push([down.at(-1)!, across.at(-1)!])
      // A record counts at every level of both paths: with two row fields and one column field
      // that is 3 × 2 = 6 pairs. Subtotals thus come from the records themselves, as an average
      // must, and not from other totals.
      for (const row of down) {
        let line = this.totals.get(row)
        if (!line) this.totals.set(row, (line = new Map()))
        for (const column of across) {
          let totals = line.get(column)
          if (!totals) line.set(column, (totals = columns.map(() => new Totals())))
          for (let value = 0; value < columns.length; value++) totals[value]!.add(columns[value]![record]!)
        }
      }
    }
  }

  /** Leaves out the records of items that aren't among the first or last of their field. */
  private keepTopItems(): void {
    for (const [axis, fields] of [
      ['row', this.rows],
      ['column', this.columns],
    ] as const) {
      // Fields are limited one after another, rows before columns and outer before inner, so each
      // limit sees the totals that the earlier ones left.
      fields.forEach(({ settings: { top } }, index) => {
        if (!top || !this.values[top.valueField]) return
        const root = axis === 'row' ? this.rowRoot : this.columnRoot
        const amount = (node: PivotNode) =>
          numberOf(
            axis === 'row'
              ? this.total(node, this.columnRoot, top.valueField)
              : this.total(this.rowRoot, node, top.valueField),
          )
        const left = new Set<PivotNode>()
        // The limit holds within each parent: the top 3 products under regions are three for every
        // region, not three in all.
        for (const parent of nodesAt(root, index)) {
          const sorted = [...parent.children].sort((one, other) => amount(other) - amount(one))
          if (top.direction === 'bottom') sorted.reverse()
          // The last item within the count sets the bar, and ties with it stay: amounts 9, 7, 7
          // and 5 with a count of 2 keep three items. If there are fewer items than the count, no
          // bar exists and all stay.
          const limit = sorted[top.count - 1]
          for (const node of sorted) {
            if (!limit || (top.direction === 'top' ? amount(node) >= amount(limit) : amount(node) <= amount(limit))) {
              left.add(node)
            }
          }
        }
        const ancestor = (node: PivotNode): PivotNode => (node.depth > index + 1 ? ancestor(node.parent!) : node)
        // Paths end at the innermost node, so each is followed up to the level of the limited
        // field. This must happen before gathering, while paths and records still share their
        // indexes.
        this.records = this.records.filter((_, at) => left.has(ancestor(this.paths[at]![axis === 'row' ? 0 : 1])))
        this.gather()
      })
    }
  }

  private sort(
    node: PivotNode,
    fields: readonly PivotField[],
    amount: (node: PivotNode, value: number) => Scalar,
  ): void {
    const field = fields[node.depth]
    if (!field) return
    const { ranks, settings } = field
    const { sort = 'ascending', sortBy } = settings
    const direction = sort === 'descending' ? -1 : 1
    node.children.sort((one, other) => {
      // Errors and empty totals compare as 0. Equal amounts keep the order in which the items
      // first appeared, since sorting is stable. Blank items get no special place here.
      if (sortBy !== undefined && this.values[sortBy] && sort !== 'manual') {
        return direction * (numberOf(amount(one, sortBy)) - numberOf(amount(other, sortBy)))
      }
      // Blanks stand last, whatever the direction.
      if (one.item === null || other.item === null) return Number(one.item === null) - Number(other.item === null)
      // An item without a rank counts as Infinity: behind the ranked ones when ascending, before
      // them when descending. At least one rank is known in this branch, so Infinity is never
      // subtracted from itself.
      const [rank, otherRank] = [ranks.get(itemKey(one.item)), ranks.get(itemKey(other.item))]
      if (rank !== undefined || otherRank !== undefined) {
        return (
          direction * ((rank ?? Infinity) - (otherRank ?? Infinity)) ||
          direction * this.compareItems(one.item, other.item)
        )
      }
      return direction * this.compareItems(one.item, other.item)
    })
    for (const child of node.children) this.sort(child, fields, amount)
  }
}

/** Texts that differ in case alone are one item, spelled as most of them are: sorting the source changes no label. */
function inOneSpelling(items: readonly CellValue[]): CellValue[] {
  const counts = new Map<string, number>()
  for (const item of items) if (typeof item === 'string') counts.set(item, (counts.get(item) ?? 0) + 1)
  const spellings = new Map<string, string>()
  for (const [item, count] of counts) {
    const key = item.toLowerCase()
    const known = spellings.get(key)
    const most = known === undefined ? 0 : counts.get(known)!
    // The most frequent spelling wins: two of "abc" and three of "ABC" give "ABC". On a tie the
    // smaller string wins, so that the order of the records has no say.
    if (count > most || (count === most && item < known!)) spellings.set(key, item)
  }
  return items.map((item) => (typeof item === 'string' ? spellings.get(item.toLowerCase())! : item))
}

const rootNode = (): PivotNode => ({ parent: undefined, depth: 0, item: null, children: [] })
const numberOf = (value: Scalar) => (typeof value === 'number' ? value : 0)

/** The items of the field at that position, wherever they stand; the root for 0. */
export function nodesAt(node: PivotNode, depth: number): PivotNode[] {
  return node.depth === depth ? [node] : node.children.flatMap((child) => nodesAt(child, depth))
}

/**
 * The position is the rank of a type. Null has the type "object" and gets -1, which would put it
 * before numbers, so callers that want blanks last must deal with them first.
 */
const KINDS = ['number', 'string', 'boolean']

export interface ItemOrder {
  (one: CellValue, other: CellValue): number
  readonly locale: string
}

/** Numbers, texts as a region sorts them, truth values. */
export function itemOrder(locale: string): ItemOrder {
  // This sensitivity ignores case but not accents: "a" equals "A" and differs from "á".
  const { compare } = new Intl.Collator(locale, { sensitivity: 'accent' })
  const order = (one: CellValue, other: CellValue) => {
    if (typeof one !== typeof other) return KINDS.indexOf(typeof one) - KINDS.indexOf(typeof other)
    return typeof one === 'number' ? one - (other as number) : compare(String(one), String(other))
  }
  // The locale travels with the function so that whoever gets the order can also look for calendar
  // names in the same language.
  return Object.assign(order, { locale })
}

/** The items on the way to a node, outermost first. */
export function keyOf(node: PivotNode): CellValue[] {
  return node.parent ? [...keyOf(node.parent), node.item] : []
}
