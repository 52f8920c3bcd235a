/*
 * Creates, changes, groups and removes the charts and drawings kept in a sheet's settings.
 * Handlers take the sheet from `context.edit`, build new records and lists instead of altering the
 * old ones, store them with `context.set` and return how many objects they touched. A new chart
 * goes from its source text through a guessed layout to derived series, then gets a free place and
 * a look; an update derives series again only when range, layout or kind of axes change. Ids that
 * come or go are noted in `context.created` and `context.deleted`. Other actions borrow the
 * helpers for layer, place and lookup.
 */
import { chartKind, checkSeriesCount, colorInTurn } from '@/graphics/charts'
import { isEqual } from '@/schema'
import {
  type ChartRecord,
  type ChartSeries,
  type DrawingRecord,
  type DrawingStyle,
  isMadeChart,
  type ObjectAnchor,
  secondAxisOf,
  type SpreadsheetActionOf,
} from '@/spreadsheet/session/model'
import { lookAfterChange, lookOfNewChart } from '../objects/chart-reader'
import {
  deriveSeries,
  directionOf,
  drawnAreas,
  guessLayout,
  readSourceRange,
  type SeriesLayout,
  sourceRangeText,
} from '../objects/chart-series'
import { SheetGeometry } from '../objects/sheet-geometry'
import { pivotTableOf } from '../pivots/pivot-charts'
import { type Area, hasContentIn, intersection, LAST_COLUMN, type Sheet } from '../store'
import { type ActionContext, type ActionHandlers, areaOf } from './context'
import { formatOf } from './fill'

/**
 * The `[;,]` at the end makes the type match whole: `data:image/png;base64,` passes and
 * `data:image/pngx,` doesn't. A match always has a type behind `data:`, which the `!` after the
 * later content type regex relies on.
 */
const PICTURE_TYPES = /^data:image\/(?:png|jpeg|gif|webp|bmp|svg\+xml|x-emf|emf|x-wmf|wmf|tiff)[;,]/

/** Without a ground some programs let the cells show through. */
export const CHART_GROUND = { background: '#FFFFFF' } as const

/** The layer of a new object, above all others. */
export const topLayer = ({ charts, drawings }: Sheet['settings']): number =>
  Math.max(-1, ...[...charts, ...drawings].map(({ layer = 0 }) => layer)) + 1

/**
 * Binds a sheet, so that the layout helpers can ask for a format by row and column alone. Callers
 * pass the sheet of the source, which needn't be the one that the chart stands on.
 */
const formats = (context: ActionContext, sheet: Sheet) => (row: number, column: number) =>
  formatOf(context, sheet, row, column)

export const objectHandlers: ActionHandlers = {
  'chart.create'({ sheet: reference, range, options = {}, keepFree, copyOf }, context) {
    // Layout and series are worked out from the cells, so formulas have to be up to date before
    // anything is read.
    context.calculate()
    const sheet = context.edit(reference)
    // A copy brings its own series and type, so the range isn't read on this path.
    if (copyOf) return copyChart(context, sheet, copyOf, options)
    const source = readSourceRange(context.workbook, sheet, range)
    // Nobody chooses a waterfall or its like, but one may come along from another document.
    const { layoutId, name: known } = chartKind(options.look?.type) ?? {}
    // An asked type wins. Else the kind of a given look counts, but only if that kind has a
    // `layoutId`; in the other cases the chart becomes a `column` chart.
    const type = options.type ?? (layoutId && known) ?? 'column'
    const formatOfCell = formats(context, source.sheet)
    // What was asked for overrides the guess, key by key. `layoutOf` leaves out undefined keys,
    // because spreading them would wipe out guessed values.
    const asked = { ...guessLayout(source.sheet, source.areas, type, formatOfCell), ...layoutOf(options) }
    // A look or series that come along are about all of the range.
    const isGiven = options.look !== undefined || !!options.series?.length
    const areas = isGiven ? source.areas : drawnAreas(source.sheet, source.areas, asked, formatOfCell)
    // The direction is settled only now, since narrowing the areas can change their shape.
    const layout = { ...asked, seriesIn: directionOf(areas, asked) }
    const { charts } = sheet.settings
    // Two past the last column leaves one free: areas that end at column 3 put the chart at column
    // 5. This is only a proposal, and `freeAnchor` may move it further to the right.
    const beside = { row: source.areas[0].top, column: Math.max(...source.areas.map(({ right }) => right)) + 2 }
    const series = options.series?.length ? options.series : deriveSeries(source.sheet, areas, type, layout)
    const chart: ChartRecord = {
      legend: { visible: true, position: 'right' },
      showDataLabels: false,
      stacked: false,
      smooth: false,
      ...options,
      ...layout,
      ...pivotTableOf(context.workbook, source.sheet, series),
      id: context.newId('chart'),
      layer: topLayer(sheet.settings),
      name: options.name ?? freeName('Chart', [...charts, ...sheet.settings.drawings]),
      type,
      sourceRange: sourceRangeText(source.sheet, areas),
      anchor: freeAnchor(context, sheet, { ...beside, width: 480, height: 288 }, options.anchor, keepFree),
      style: { ...CHART_GROUND, ...options.style },
      series,
    }
    const look = lookOfNewChart(chart, context.looks.originalTheme)
    // In a combined chart each series takes its axis from the look just made, matched by position,
    // so that record and look agree from the start. Without a look the series stay as they are.
    const axes = chart.type === 'combo' && look && { series: series.map((one, place) => atAxisOf(one, look, place)) }
    context.set(sheet, { charts: [...charts, { ...chart, ...axes, ...(look && { look }) }] })
    context.created.add(chart.id)
    return 1
  },

  'chart.update'({ sheet: reference, chart: id, patch }, context) {
    context.calculate()
    const sheet = context.edit(reference)
    const chart = findObject(sheet.settings.charts, id, 'Chart')
    // This and the later checks stand before `context.set`, so a refused patch leaves the stored
    // charts as they were.
    checkCanChange(chart, patch)
    const style = patch.style && { style: { ...chart.style, ...patch.style } }
    // Anchor and style are merged key by key: a patch with only a width keeps row, column and
    // height. The id follows the patch, so no patch can replace it.
    const next = { ...chart, ...patch, ...style, id: chart.id, anchor: { ...chart.anchor, ...patch.anchor } }
    const sources = sourcesOf(context, sheet, chart, next, patch)
    const { palette = [] } = patch.style ?? {}
    // Colouring comes after the series are settled, because colours go by position in the final
    // list. An empty palette leaves the series alone.
    const series = palette.length ? inColors(palette, next, sources.series, context, sheet) : sources.series
    // `sources` may bring a narrowed range and direction that have to override those in `next`;
    // the coloured series then replace the ones in `sources`.
    const changed = { ...next, ...sources, series }
    checkSeriesCount(chartKind(next.type), changed.series.length)
    checkSecondAxis(chart, changed)
    const look = lookAfterChange(chart, changed, context.looks.originalTheme)
    context.set(sheet, {
      charts: sheet.settings.charts.map((one) => (one === chart ? { ...changed, ...(look && { look }) } : one)),
    })
    return 1
  },

  'chart.delete'({ sheet: reference, chart: id }, context) {
    const sheet = context.edit(reference)
    const chart = findObject(sheet.settings.charts, id, 'Chart')
    context.set(sheet, { charts: sheet.settings.charts.filter((one) => one !== chart) })
    context.deleted.add(chart.id)
    return 1
  },

  'drawing.image.add'({ sheet: reference, data, options = {} }, context) {
    if (!PICTURE_TYPES.test(data)) throw new Error('This kind of picture isn’t supported')
    // `type` and `data` come after the options, so these can't turn the picture into something
    // else.
    return add(context, reference, {
      ...options,
      type: 'image',
      data,
      contentType: options.contentType ?? /^data:([^;,]*)/.exec(data)![1]!,
    })
  },

  'drawing.shape.add'({ sheet: reference, options = {} }, context) {
    // The rectangle is only a default that the options may override, while `type` is fixed by
    // coming last.
    return add(context, reference, { shapeType: 'rectangle', ...options, type: 'shape' })
  },

  'drawing.update'({ sheet: reference, drawing: id, patch }, context) {
    if (patch.data !== undefined && !PICTURE_TYPES.test(patch.data))
      throw new Error('This kind of picture isn’t supported')
    const sheet = context.edit(reference)
    const drawing = findObject(sheet.settings.drawings, id, 'Drawing')
    // Undefined means that the picture stays. Otherwise the type is read from the new data and
    // overrides a `contentType` in the patch, so the two can't disagree.
    const contentType = patch.data === undefined ? undefined : /^data:([^;,]*)/.exec(patch.data)![1]!
    // The order of the spreads matters: id and type are put back after the patch, and a crop is
    // cleared before the patch's style is laid on top, so a crop sent along with a new picture
    // holds.
    const changed: DrawingRecord = {
      ...drawing,
      ...patch,
      ...(contentType ? { contentType } : {}),
      id: drawing.id,
      type: drawing.type,
      anchor: { ...drawing.anchor, ...patch.anchor },
      // Another picture is seen whole.
      style: { ...drawing.style, ...(contentType && { crop: undefined }), ...withOwnFill(patch.style) },
    }
    context.set(sheet, { drawings: sheet.settings.drawings.map((one) => (one === drawing ? changed : one)) })
    return 1
  },

  'drawing.delete'({ sheet: reference, drawing: id }, context) {
    const sheet = context.edit(reference)
    const drawing = findObject(sheet.settings.drawings, id, 'Drawing')
    context.set(sheet, { drawings: sheet.settings.drawings.filter((one) => one !== drawing) })
    context.deleted.add(drawing.id)
    return 1
  },

  'drawing.group'({ sheet: reference, drawings: ids }, context) {
    const sheet = context.edit(reference)
    // The set counts a drawing once even if it is named twice, say by id and by name, so such a
    // pair is refused as a group of one.
    const members = new Set(ids.map((id) => findObject(sheet.settings.drawings, id, 'Drawing')))
    if (members.size < 2) throw new Error('A group has at least two drawings')
    const groupId = context.newId('group')
    // A group is one layer: its members come together at the place of the topmost.
    const { drawings } = sheet.settings
    // One past the topmost member. With A B C D and the members A and C this is 3: B stays in
    // front, then come A and C, then D, which gives B A C D.
    const top = drawings.findLastIndex((one) => members.has(one)) + 1
    const others = (part: typeof drawings) => part.filter((one) => !members.has(one))
    // With two or more members `top` is at least 2, so there is a drawing at `top - 1`, and it is
    // the topmost member. The whole group takes its layer.
    const { layer = 0 } = drawings[top - 1]!
    const group = drawings.filter((one) => members.has(one)).map((one) => ({ ...one, groupId, layer }))
    context.set(sheet, { drawings: [...others(drawings.slice(0, top)), ...group, ...others(drawings.slice(top))] })
    context.created.add(groupId)
    return members.size
  },

  'drawing.ungroup'({ sheet: reference, group }, context) {
    const sheet = context.edit(reference)
    let count = 0
    const drawings = sheet.settings.drawings.map((one) => {
      if (one.groupId !== group) return one
      count++
      // The key is taken out rather than set to undefined. Layer and position stay as the group
      // left them.
      const { groupId: _, ...alone } = one
      return alone
    })
    // Thrown before `context.set`, so an unknown group changes nothing.
    if (!count) throw new Error(`Group not found: ${group}`)
    context.set(sheet, { drawings })
    context.deleted.add(group)
    return count
  },
}

/** A gradient holds as long as the fill is its first colour: another colour that is chosen takes its place. */
const withOwnFill = (style: DrawingStyle = {}): DrawingStyle => {
  // An empty list of stops counts as no gradient, and the style comes back as it is. Otherwise the
  // first stop overrules a `fill` given beside it.
  const [first] = style.fillGradient?.stops ?? []
  return first ? { ...style, fill: first.color } : style
}

/**
 * Both kinds of drawing come through here. Unlike charts they aren't moved to a free place:
 * without an anchor they stand at row 0 and column 0, and each missing part of an anchor gets its
 * own default.
 */
function add(
  context: ActionContext,
  reference: string,
  options: Partial<Omit<DrawingRecord, 'anchor'>> & {
    readonly type: DrawingRecord['type']
    readonly anchor?: Partial<ObjectAnchor>
  },
): number {
  const sheet = context.edit(reference)
  const drawing: DrawingRecord = {
    ...options,
    ...(options.style && { style: withOwnFill(options.style) }),
    id: context.newId('drawing'),
    layer: topLayer(sheet.settings),
    name: options.name ?? freeName(options.type === 'image' ? 'Picture' : 'Shape', sheet.settings.drawings),
    anchor: {
      row: 0,
      column: 0,
      width: options.type === 'image' ? 320 : 160,
      height: options.type === 'image' ? 200 : 80,
      ...options.anchor,
    },
  }
  context.set(sheet, { drawings: [...sheet.settings.drawings, drawing] })
  context.created.add(drawing.id)
  return 1
}

/** Its part of the file goes along, with what no record says. */
function copyChart(
  context: ActionContext,
  sheet: Sheet,
  { id: source, type }: { readonly id: string; readonly type: string },
  { series = [], anchor, ...options }: Partial<ChartRecord>,
): number {
  const { chartOrigins } = context.workbook
  const { charts, drawings } = sheet.settings
  const id = context.newId('chart')
  // Id, name, layer and place follow the spread, so a copy never takes over those of the options
  // as they are, apart from an anchor that was asked for.
  const chart: ChartRecord = {
    ...options,
    id,
    type,
    series,
    layer: topLayer(sheet.settings),
    name: freeName('Chart', [...charts, ...drawings]),
    anchor: freeAnchor(context, sheet, { row: 0, column: 0, width: 480, height: 288 }, anchor),
  }
  // A copy of a copy points to the first chart: if B came from A, a copy of B finds A in the map
  // and is noted under A too.
  chartOrigins.set(id, chartOrigins.get(source) ?? source)
  context.set(sheet, { charts: [...charts, chart] })
  context.created.add(id)
  return 1
}

/** Pixels by which a new object stands aside from the one before. */
const STEP = 24

/**
 * The place of a new object: what was asked for, or as far to the right as it takes to cover no content, no other object
 * and not the cell `keepFree`. One that would hide another stands a little aside.
 */
export function freeAnchor(
  { workbook }: ActionContext,
  sheet: Sheet,
  usual: ObjectAnchor,
  asked: Partial<ObjectAnchor> = {},
  keepFree?: string,
): ObjectAnchor {
  const { charts, drawings, slicers } = sheet.settings
  const others = [...charts, ...drawings, ...slicers].map((one) => one.anchor)
  let anchor = { ...usual, ...asked }
  // The search runs only if neither row nor column was asked for. One of them alone is enough to
  // keep the place, whatever it covers.
  if (asked.row === undefined && asked.column === undefined) {
    const geometry = new SheetGeometry(sheet, workbook.rowFormats)
    const coveredBy = (one: ObjectAnchor): Area => {
      // One pixel less each way, so that an object ending exactly at a cell border doesn't count
      // the next cell as covered. With columns 64 pixels wide, a width of 128 from column 0 covers
      // columns 0 and 1 only.
      const { row, column } = geometry.end({ ...one, width: one.width - 1, height: one.height - 1 })
      return { top: one.row, left: one.column, bottom: row, right: column }
    }
    const taken = [...others.map(coveredBy), ...(keepFree === undefined ? [] : [areaOf(keepFree)])]
    // Whatever is covered lies at or right of the anchor's column, so each round moves at least
    // two columns to the right and the loop ends. Covering columns 6 and 8 leads to column 10. If
    // the next step would leave the sheet, the last place is taken although it covers something.
    // Rows never change.
    for (let isFree = false; !isFree;) {
      const area = coveredBy(anchor)
      const covered = taken.flatMap((one) => (intersection(one, area) ? one.right : []))
      sheet.cells.forEachIn(area, (row, column) => {
        // Cells lie in pages of 256 rows, and `row & 255` is the row within the page: row 300 is
        // row 44 of its page.
        if (hasContentIn(sheet.cells.pageAt(row, column)!, row & 255)) covered.push(column)
      })
      const column = Math.max(...covered) + 2
      isFree = covered.length === 0 || column > LAST_COLUMN
      if (!isFree) anchor = { ...anchor, column }
    }
  }
  const here = others.filter(({ row, column }) => row === anchor.row && column === anchor.column)
  let offset = 0
  // Only objects at the same cell matter. With others there at offsets 0 and 24 the new one gets
  // 48.
  while (here.some(({ offsetX = 0, offsetY = 0 }) => offsetX === offset && offsetY === offset)) offset += STEP
  // The anchor is spread last, so offsets that were asked for win over the step aside.
  return { ...(offset ? { offsetX: offset, offsetY: offset } : {}), ...anchor }
}

/** By id, then by name in any letter case. */
export function findObject<T extends { readonly id: string; readonly name: string }>(
  list: readonly T[],
  reference: string,
  what: string,
): T {
  // The whole list is searched by id before any name counts, so an object named like another's id
  // can't be taken for it. Among equal names the first in the list wins.
  const found =
    list.find(({ id }) => id === reference) ?? list.find(({ name }) => name.toLowerCase() === reference.toLowerCase())
  if (!found) throw new Error(`${what} not found: ${reference}`)
  return found
}

function freeName(kind: string, others: readonly { readonly name: string }[]): string {
  // Counting starts past the number of objects, so lower gaps aren't filled: with "Chart 2" and
  // "Chart 3" it starts at 3, finds that taken and gives "Chart 4".
  let number = others.length + 1
  while (others.some(({ name }) => name === `${kind} ${number}`)) number++
  return `${kind} ${number}`
}

/**
 * Picks out the layout keys that are really set. `false` is kept as an answer; only undefined is
 * dropped, so that the result can be spread over a guess.
 */
function layoutOf({
  seriesIn,
  firstRowAsHeaders,
  firstColumnAsCategories,
}: Partial<ChartRecord>): Partial<SeriesLayout> {
  return {
    ...(seriesIn === undefined ? {} : { seriesIn }),
    ...(firstRowAsHeaders === undefined ? {} : { firstRowAsHeaders }),
    ...(firstColumnAsCategories === undefined ? {} : { firstColumnAsCategories }),
  }
}

/** Only the look of a combined chart says at first where its series stand. */
const atAxisOf = (
  series: ChartSeries,
  { axes, series: drawn }: NonNullable<ChartRecord['look']>,
  place: number,
): ChartSeries => {
  // A series without an axis id in the look counts as primary. Without the test for undefined, two
  // missing ids would be equal and make it secondary.
  const id = drawn[place]?.valueAxisId
  return { ...series, axis: id !== undefined && id === axes?.secondaryValue?.id ? 'secondary' : 'primary' }
}

/** What the part of a chart of the newer kinds takes. Everything else stays as its file has it. */
const FOR_ALL_CHARTS: ReadonlySet<string> = new Set(['name', 'anchor', 'title', 'legend'])

function checkCanChange(chart: ChartRecord, patch: SpreadsheetActionOf<'chart.update'>['patch']): void {
  if (isMadeChart(chart)) return
  // A value equal to the present one passes, so a caller may send back a whole record in which
  // only the title differs.
  const refused = Object.entries(patch).find(
    ([name, value]) => !FOR_ALL_CHARTS.has(name) && !isEqual(value, chart[name as keyof ChartRecord]),
  )
  if (refused) {
    throw new Error(
      `A chart of the type "${chart.type}" takes another title, legend, name and place here, but its ${refused[0]} stays`,
    )
  }
}

/** Refuses series at a second axis that charts can't be saved with. */
function checkSecondAxis(before: ChartRecord, next: ChartRecord): void {
  // Series that stood at the second axis before are let through, so only newly moved ones can lead
  // to an error.
  const known = new Set(before.series.flatMap(({ id, axis }) => (axis === 'secondary' ? id : [])))
  if (next.series.every(({ id, axis }) => axis !== 'secondary' || known.has(id))) return
  const second = secondAxisOf(next)
  if (
    next.series.some(({ id, axis }, place) => axis === 'secondary' && !known.has(id) && second[place] === undefined)
  ) {
    throw new Error('Series of this kind of chart have no second axis')
  }
  // Reached only when a series is new at the second axis. A chart whose series all stood there
  // before can thus still be changed.
  if (second.every(Boolean)) throw new Error('One series has to stay at the first axis')
}

/** Colours chosen for a whole chart take the place of those that its series or slices had; the ones that they have stay. */
function inColors(
  palette: readonly string[],
  { type, look }: ChartRecord,
  series: readonly ChartSeries[],
  { engine }: ActionContext,
  sheet: Sheet,
): readonly ChartSeries[] {
  const isShown = (color: string, shown: string | undefined) => shown?.toUpperCase() === color.toUpperCase()
  return series.map((one, place) => {
    if (chartKind(type)?.look !== 'slices') {
      const color = colorInTurn(palette, place)!
      // A series that already shows its colour, by its own record or by the look, is returned as
      // the same object. Letter case doesn't count: `#ff0000` is `#FF0000`.
      return isShown(color, one.color ?? look?.series[place]?.color) ? one : { ...one, color }
    }
    const areas = engine.references(one.valuesSource.replace(/^=/, ''), { sheet: sheet.key, row: 0, column: 0 }) ?? []
    // Each cell of the values is a slice: B2:B5 gives 4 × 1 = 4. A source that gives no areas
    // makes 0 slices and so an empty set of colours.
    const slices = areas.reduce((sum, area) => sum + (area.bottom - area.top + 1) * (area.right - area.left + 1), 0)
    const pointColors = Array.from({ length: Math.min(slices, MOST_SLICES) }, (_, at) => [
      at,
      colorInTurn(palette, at)!,
    ])
    return { ...one, pointColors: Object.fromEntries(pointColors) as Record<string, string> }
  })
}
/** Nobody tells more of them apart. */
const MOST_SLICES = 256

/**
 * While range and layout stay, the given series hold; when one of them changes, the series are derived anew and take the
 * looks of the given or old ones by position.
 */
function sourcesOf(
  context: ActionContext,
  sheet: Sheet,
  before: ChartRecord,
  next: ChartRecord,
  patch: SpreadsheetActionOf<'chart.update'>['patch'],
): Pick<ChartRecord, 'series'> & Partial<ChartRecord> {
  // Ranges are compared without `$` and quotes, so `'Data'!$A$1:$B$5` and `Data!A1:B5` are the
  // same and writing a range differently doesn't derive the series anew.
  const plain = (range: string | undefined) => range?.replaceAll(/[$']/g, '')
  const isSame =
    plain(next.sourceRange) === plain(before.sourceRange) &&
    next.seriesIn === before.seriesIn &&
    next.firstRowAsHeaders === before.firstRowAsHeaders &&
    next.firstColumnAsCategories === before.firstColumnAsCategories
  const given = patch.series ?? before.series
  // Other kinds take other things from the same cells: places instead of names, or sizes.
  const takes = ({ type }: ChartRecord) => (type === 'bubble' ? 'sizes' : chartKind(type)?.axes === 'values')
  const changesAxes = takes(next) !== takes(before)
  // Without a range there is nothing to derive from, so the given series hold even if the layout
  // changed.
  if (!next.sourceRange || (isSame && !changesAxes)) return { series: given }
  const source = readSourceRange(context.workbook, sheet, next.sourceRange)
  const formatOfCell = formats(context, source.sheet)
  const asked = { ...guessLayout(source.sheet, source.areas, next.type, formatOfCell), ...layoutOf(next) }
  // Another range is taken as that of a new chart.
  const isOther = plain(next.sourceRange) !== plain(before.sourceRange)
  const areas = isOther ? drawnAreas(source.sheet, source.areas, asked, formatOfCell) : source.areas
  const layout = { ...asked, seriesIn: directionOf(areas, asked) }
  // Where the first ones have gone, the colour of a new one's place may belong to another: colours go by these numbers.
  const last = Math.max(-1, ...given.map((one) => Number(/^series-(\d+)$/.exec(one.id)?.[1] ?? -1)))
  const all = deriveSeries(source.sheet, areas, next.type, layout).map((series, index) => {
    const {
      id = `series-${last + 1 + index - given.length}`,
      color,
      pointColors,
      axis,
      trendline,
      errorBars,
    } = given[index] ?? {}
    return {
      ...series,
      id,
      ...(color ? { color } : {}),
      ...(pointColors ? { pointColors } : {}),
      ...(axis ? { axis } : {}),
      ...(trendline ? { trendline } : {}),
      ...(errorBars ? { errorBars } : {}),
    }
  })
  // Compared by identity: for an unchanged range `areas` is `source.areas` itself. Areas that were
  // narrowed are written back, so that the chart's range names the cells that its series draw.
  const isNarrower = areas !== source.areas
  return {
    series: all,
    ...(isNarrower && { sourceRange: sourceRangeText(source.sheet, areas), seriesIn: layout.seriesIn }),
  }
}
