/*
 * Keeps a sheet's sparklines in step when cells are copied, moved or added to a list. Groups live
 * in the sheet's settings; they are first flattened to one entry per showing cell, and changes are
 * gathered in a map keyed by the group object. Copying and moving read the source cells first,
 * then cut what lies there or at the target, and only then add the gathered lines. Moving splits
 * this in two: the caller gets a function that does the adding and runs it later.
 */
import { type SparklineGroup, sheetPrefixText } from '@/spreadsheet/session/model'
import type { CellPlace, ReferenceChange } from '../calculation'
import { cellName, parseArea } from '../package/references'
import { type Area, contains, type Sheet } from '../store'
import type { ActionContext } from './context'

type Sparkline = SparklineGroup['sparklines'][number]

/** A sparkline as one cell shows it. */
interface Shown {
  readonly group: SparklineGroup
  readonly source: string
  readonly row: number
  readonly column: number
}

/**
 * One location can name several cells separated by white space: "B2 B3" gives two areas. Pieces
 * that don't parse are dropped.
 */
const cellsOf = (location: string) => location.split(/\s+/).flatMap((cell) => parseArea(cell) ?? [])

/**
 * The group is passed on as the very object from the settings, so callers can use it as a map key
 * and compare it by identity.
 */
function shownIn({ settings }: Sheet, area: Area): Shown[] {
  return (settings.sparklineGroups ?? []).flatMap((group) =>
    group.sparklines.flatMap(({ source, location }) =>
      cellsOf(location)
        .filter(({ top, left }) => contains(area, top, left))
        .map(({ top, left }) => ({ group, source, row: top, column: left })),
    ),
  )
}

function cutSparklines(context: ActionContext, key: number, area: Area): void {
  const sheet = context.workbook.sheet(key)!
  // Leaves the settings unwritten when nothing is shown here; it also guarantees that the groups
  // exist for the assertion below.
  if (!shownIn(sheet, area).length) return
  const sparklineGroups = sheet.settings.sparklineGroups!.flatMap((group) => {
    const sparklines = group.sparklines.flatMap((line) => {
      // A line that is shown in several cells loses only those inside the area: "B2 B3" cut at B2
      // stays as "B3". Lines without cells go, and then groups without lines.
      const left = cellsOf(line.location).filter((cell) => !contains(area, cell.top, cell.left))
      return left.length ? [{ ...line, location: left.map((cell) => cellName(cell.top, cell.left)).join(' ') }] : []
    })
    return sparklines.length ? [{ ...group, sparklines }] : []
  })
  context.set(sheet, { sparklineGroups })
}

/** Puts sparklines into their groups; those from another sheet, `isOther`, into new ones that look the same. */
function addSparklines(
  context: ActionContext,
  key: number,
  added: ReadonlyMap<SparklineGroup, readonly Sparkline[]>,
  isOther: boolean,
): void {
  if (!added.size) return
  const sheet = context.workbook.sheet(key)!
  const sparklineGroups = [...(sheet.settings.sparklineGroups ?? [])]
  for (const [group, sparklines] of added) {
    // Cutting may have removed the group just before. Then the index is -1, `known` is undefined,
    // and the group is put back under its own id.
    const at = isOther ? -1 : sparklineGroups.findIndex(({ id }) => id === group.id)
    const known = sparklineGroups[at]
    if (known) sparklineGroups[at] = { ...known, sparklines: [...known.sparklines, ...sparklines] }
    else sparklineGroups.push({ ...group, id: isOther ? context.newId('sparkline') : group.id, sparklines })
  }
  context.set(sheet, { sparklineGroups })
}

/** What the sparkline of a copied cell draws: its own sheet is named, too, and becomes the one that it goes to. */
function copiedSource(
  { engine, workbook }: ActionContext,
  source: string,
  before: CellPlace,
  after: CellPlace,
  isTurned: boolean,
): string {
  const moved = isTurned ? engine.turn(source, before, after) : engine.translate(source, before, after)
  const [from, to] = [before, after].map(({ sheet }) => workbook.sheet(sheet)!.name) as [string, string]
  // Splits off the sheet prefix, quoted or plain. In 'It''s'!A1 the doubled quote is undone, so
  // that the name compared is It's.
  const [prefix = '', quoted, plain] = /^(?:'((?:[^']|'')+)'|([^'!]+))!/.exec(moved) ?? []
  const named = quoted?.replaceAll("''", "'") ?? plain
  // Names are compared without regard to case. A source without a prefix, or one that names a
  // third sheet, stays as it was moved.
  return named?.toLowerCase() === from.toLowerCase() ? sheetPrefixText(to) + moved.slice(prefix.length) : moved
}

/** Cells get the sparklines of the cells that they are copied from, in place of their own. See `copyRules`. */
export function copySparklines(
  context: ActionContext,
  from: Sheet,
  source: Area,
  to: Sheet,
  target: Area,
  { transpose = false, rows }: { readonly transpose?: boolean; readonly rows?: readonly number[] | undefined } = {},
): void {
  // Must come before the cut, because the target may overlap the source on the same sheet.
  const shown = shownIn(from, source)
  cutSparklines(context, to.key, target)
  const [height, width] = [rows?.length ?? source.bottom - source.top + 1, source.right - source.left + 1]
  const [down, across] = transpose ? [width, height] : [height, width]
  const copies = new Map<SparklineGroup, Sparkline[]>()
  for (const { group, source: drawn, row, column } of shown) {
    // With `rows`, the offset is the place in that list: for rows 4 and 7, row 7 has offset 1. A
    // row that isn't listed gives -1 and is skipped.
    const place = [rows?.indexOf(row) ?? row - source.top, column - source.left] as const
    if (place[0] < 0) continue
    const [first, left] = transpose ? [place[1], place[0]] : place
    // A target larger than the source is filled repeatedly: a source two rows high, copied to rows
    // 10 to 15, puts its first row into 10, 12 and 14.
    for (let y = target.top + first; y <= target.bottom; y += down) {
      for (let x = target.left + left; x <= target.right; x += across) {
        const [before, after] = [
          { sheet: from.key, row, column },
          { sheet: to.key, row: y, column: x },
        ]
        const next = copiedSource(context, drawn, before, after, transpose)
        // A copy whose reference fell off the sheet is left out, and the target cell stays without
        // a sparkline.
        if (next.includes('#REF!')) continue
        copies.set(group, [...(copies.get(group) ?? []), { source: next, location: cellName(y, x) }])
      }
    }
  }
  addSparklines(context, to.key, copies, from.key !== to.key)
}

/** Takes the sparklines of cells that are about to stand elsewhere; the answer puts them there. See `takeRules`. */
export function takeSparklines(
  context: ActionContext,
  from: Sheet,
  source: Area,
  targetKey: number,
  target: Area,
  change: ReferenceChange,
): () => void {
  const taken = new Map<SparklineGroup, Sparkline[]>()
  for (const { group, source: drawn, row, column } of shownIn(from, source)) {
    const [y, x] = [row - source.top + target.top, column - source.left + target.left]
    const before = { sheet: from.key, row, column }
    const { formula } = context.engine.adjustSource(drawn, before, change, { sheet: targetKey, row: y, column: x })
    taken.set(group, [...(taken.get(group) ?? []), { source: formula, location: cellName(y, x) }])
  }
  // Both places are emptied only after the lines were gathered, as the two areas may overlap.
  cutSparklines(context, from.key, source)
  cutSparklines(context, targetKey, target)
  return () => addSparklines(context, targetKey, taken, from.key !== targetKey)
}

/** New rows of a list draw their own numbers where the row that they go on does, and another one of the list. */
export function inheritSparklines(
  context: ActionContext,
  key: number,
  { top, left, bottom, right }: Area,
  isFirst: boolean,
): void {
  const sheet = context.workbook.sheet(key)!
  if (!sheet.settings.sparklineGroups?.length || top === 0) return
  // The model row is the one above, or the one below if the new rows come first. For new rows 10
  // to 11 that is 9, with 8, 12 and 13 as the others, or 12, with 8 and 13.
  const like = isFirst ? bottom + 1 : top - 1
  const others = [top - 2, bottom + 1, bottom + 2].filter((row) => row >= 0 && row !== like)
  const added = new Map<SparklineGroup, Sparkline[]>()
  for (const { group, source, column } of shownIn(sheet, { top: like, bottom: like, left, right })) {
    const drawn = parseArea(source.slice(source.lastIndexOf('!') + 1))
    // Only a source within the model row is carried on: for a model in row 5, B5:F5 counts and
    // B2:B9 doesn't.
    const isOfRow = drawn?.top === like && drawn.bottom === like
    // One more nearby row must show the same group in this column; a single sparkline doesn't make
    // a list.
    const isList = others.some((row) =>
      shownIn(sheet, { top: row, bottom: row, left: column, right: column }).some((one) => one.group === group),
    )
    if (!isOfRow || !isList) continue
    const before = { sheet: key, row: like, column }
    for (let row = top; row <= bottom; row++) {
      const line = {
        source: context.engine.translate(source, before, { ...before, row }),
        location: cellName(row, column),
      }
      added.set(group, [...(added.get(group) ?? []), line])
    }
  }
  addSparklines(context, key, added, false)
}
