/*
 * Carries out the actions that change looks: cell formats, borders, merged cells, named styles,
 * the theme and protection. Handlers get the sheet through `context.edit`, and most changes of an
 * area go through `changeStyles`, which decides whether cells, rows or columns take the new look.
 * Changes to a named style or the theme go through `changeAllStyles` instead, which visits the
 * sheets of the workbook. Cells, rows and columns hold a look as a number: 0 is none, and n stands
 * for look n - 1, so 1 is the first look set outright. Long work is done in steps that yield the
 * share done.
 */
import {
  type CellBorder,
  type CellBorders,
  type CellFont,
  type CellStyle,
  mergeCellStyle,
  type NamedCellStyle,
  withoutFill,
} from '@/spreadsheet/session/model'
import type { Steps } from '@/kernels/frame'
import {
  type Area,
  bandsOf,
  hasContentIn,
  intersection,
  LAST_COLUMN,
  LAST_ROW,
  PAGE_ROWS,
  type Sheet,
  styleKey,
  WHOLE_SHEET,
} from '../store'
import { followLook } from './automatic-heights'
import { bandStyle, effectiveStyle } from './cell-input'
import { releaseCovered } from './target-area'
import { type ActionContext, type ActionHandlers, areaOf, areaSize } from './context'
import { formatColumns, formatRowsAlike } from './row-column-formats'

export const formatHandlers: ActionHandlers = {
  *'range.format'({ sheet: reference, range, style, replace = false, onlyShown = false }, context) {
    const sheet = context.edit(reference)
    // An empty style changes nothing, so the handler ends early with 0, unless it is to replace:
    // then it takes the looks away. A style that replaces is laid upon look 0 and not upon what
    // the cell had.
    const isEmpty = Object.keys(style).length === 0
    if (isEmpty && !replace) return 0
    const change = (base: CellStyle) => {
      if (replace) return isEmpty ? undefined : mergeCellStyle(context.looks.full(0), style)
      return mergeCellStyle(base, style)
    }
    const count = yield* changeStyles(context, sheet, areaOf(range), change, onlyShown)
    // Letters and neighbours come after the cells, as they are stored apart from the looks that
    // `changeStyles` has just set: runs of text carry fonts of their own, and the cell beside may
    // hold its own version of a shared line.
    if (style.font && !replace) changeLetters(context, sheet, areaOf(range), style.font, onlyShown)
    if (style.borders && !replace) yield* clearTouchingLines(context, sheet, areaOf(range), style.borders, onlyShown)
    return count
  },

  'range.cellStyle.apply'({ sheet, range, name, onlyShown = false }, context) {
    const named = findStyle(context, name)
    // The style with `builtinId` 0 is applied by removing the look. Others leave their name in
    // `namedStyle`, by which `restyle` finds the cells again when the style is changed or deleted.
    const isNormal = named.builtinId === 0
    const change = (base: CellStyle) =>
      isNormal ? undefined : { ...mergeCellStyle(base, named.style), namedStyle: named.name }
    return changeStyles(context, context.edit(sheet), areaOf(range), change, onlyShown)
  },

  *'range.borders'({ sheet: reference, range, options, onlyShown = false }, context) {
    const { preset, style = 'thin', color = '#000000' } = options
    const sheet = context.edit(reference)
    const area = limitedArea(sheet, areaOf(range))
    const line: CellBorder = { style, color }
    const has = (...presets: (typeof preset)[]) => presets.includes(preset)
    const isNone = preset === 'none'
    // Gives the lines of one cell by the edges of the area it lies on. For B2:C3, cell B2 is on
    // the top and left edges: "outside" gives it top and left, "inside" gives it bottom and right,
    // and "insideHorizontal" gives it bottom only. With "none" every side is an empty border,
    // which takes the line away, and so is the diagonal.
    const sidesAt = (edge: Readonly<Record<'top' | 'bottom' | 'left' | 'right', boolean>>): CellBorders => {
      const sides: { -readonly [Side in keyof CellBorders]: CellBorders[Side] } = {}
      for (const side of ['top', 'bottom', 'left', 'right'] as const) {
        if (isNone) sides[side] = {}
        else if (has('all', edge[side] ? 'outside' : 'inside') || (edge[side] && preset === side)) sides[side] = line
      }
      if (has('insideHorizontal'))
        Object.assign(sides, edge.top ? {} : { top: line }, edge.bottom ? {} : { bottom: line })
      if (has('insideVertical'))
        Object.assign(sides, edge.left ? {} : { left: line }, edge.right ? {} : { right: line })
      return isNone ? { ...sides, diagonal: {} } : sides
    }
    /** Looks by the one before and the sides that are edges. */
    const changed = new Map<string, number>()
    for (let row = area.top; row <= area.bottom; row++) {
      if (row % ROWS_AT_ONCE === 0) yield (row - area.top) / (area.bottom - area.top + 1)
      if (onlyShown && isFiltered(context, sheet, row)) continue
      for (let column = area.left; column <= area.right; column++) {
        const edge = {
          top: row === area.top,
          bottom: row === area.bottom,
          left: column === area.left,
          right: column === area.right,
        }
        const before = effectiveStyle(context, sheet, row, column)
        // Cells with the same look on the same edges get the same result, so it is worked out
        // once. A large area of one look needs nine results: four corners, four edges and the
        // inner cells.
        const key = `${before} ${edge.top ? 't' : ''}${edge.bottom ? 'b' : ''}${edge.left ? 'l' : ''}${edge.right ? 'r' : ''}`
        let next = changed.get(key)
        if (next === undefined) {
          const borders = sidesAt(edge)
          // `before` is 0 for a cell without a look, and look 0 is then the base; otherwise it is
          // one more than the number of the look.
          const base = context.looks.full(Math.max(before - 1, 0))
          const isSame = isNone ? !base.borders : Object.keys(borders).length === 0
          next = isSame
            ? sheet.cells.style(row, column)
            : context.styleIndex(mergeCellStyle(base, { borders })!, before)
          changed.set(key, next)
        }
        sheet.cells.setStyle(row, column, next)
      }
    }
    // The neighbours outside the area may hold lines at its edges too. Setting the opposite side
    // to the same value leaves a strip one cell wide: for B2:D4 and "bottom", the top becomes row
    // 4, so only the cells in B5:D5 are looked at. A preset that draws nothing on a side skips it.
    for (const side of SIDES) {
      if (!isNone && !has('all', 'outside', side)) continue
      const edge = { ...area, [OPPOSITE[side]]: area[side] }
      yield* clearTouchingLines(context, sheet, edge, { [side]: isNone ? {} : line }, onlyShown)
    }
    return areaSize(area)
  },

  'range.merge'({ sheet: reference, range, across = false }, context) {
    const sheet = context.edit(reference)
    const area = limitedArea(sheet, areaOf(range))
    // Checked before anything is cleared, so that a refused merge leaves contents and merges as
    // they were.
    const solid = [...sheet.tables.map((table) => table.area), ...sheet.arrays.values()]
    if (solid.some((one) => intersection(one, area))) throw new Error('Cells of a table or an array can’t be merged')
    // With `across`, each row becomes a merge of its own: B2:D4 gives B2:D2, B3:D3 and B4:D4.
    // Parts of one cell are dropped below, so a single column merged across gives none and the
    // count is 0.
    const parts = across
      ? Array.from({ length: area.bottom - area.top + 1 }, (_, row) => ({
          ...area,
          top: area.top + row,
          bottom: area.top + row,
        }))
      : [area]
    const merges = parts.filter((part) => areaSize(part) > 1)
    for (const part of merges) keepFirstContent(context, sheet, part)
    // An older merge that touches the area goes as a whole, even where it reaches beyond it;
    // merges on a sheet must not overlap.
    sheet.merges = [...sheet.merges.filter((merge) => !intersection(merge, area)), ...merges]
    return merges.length
  },

  'range.unmerge'({ sheet: reference, range }, context) {
    const sheet = context.edit(reference)
    const area = areaOf(range)
    // One shared cell is enough to undo a merge completely. The list is replaced only if something
    // was removed.
    const kept = sheet.merges.filter((merge) => !intersection(merge, area))
    const count = sheet.merges.length - kept.length
    if (count) sheet.merges = kept
    return count
  },

  'cellStyle.upsert'({ style: named }, context) {
    const { cellStyles } = context.workbook.content
    // Names match without regard to case, and an existing style keeps its spelling. This matters
    // for `restyle` below, which compares `namedStyle` exactly.
    const old = cellStyles.find(({ name }) => name.toLowerCase() === named.name.toLowerCase())
    const normal = context.looks.full(0)
    // The new style is built upon look 0 and not upon the old version, so what the caller leaves
    // out goes back to the usual look instead of staying as it was. Only the name and `builtinId`
    // are carried over.
    const next: NamedCellStyle = {
      name: old?.name ?? named.name,
      ...((named.builtinId ?? old?.builtinId) === undefined ? {} : { builtinId: named.builtinId ?? old?.builtinId }),
      style: context.looks.withOwnColors(
        mergeCellStyle(old?.builtinId === 0 ? withoutFill(normal) : normal, named.style)!,
      ),
    }
    context.workbook.change({
      cellStyles: old ? cellStyles.map((one) => (one === old ? next : one)) : [...cellStyles, next],
    })
    if (old) restyle(context, next.name, (style) => followNamed(style, old.style, next.style))
    return 1
  },

  'cellStyle.delete'({ name }, context) {
    const named = findStyle(context, name)
    if (named.builtinId === 0) throw new Error('The style "Normal" can’t be deleted')
    // Cells of the style get look 0 entirely, so formats that were set on top of the style go as
    // well.
    restyle(context, named.name, () => context.looks.full(0))
    context.workbook.change({ cellStyles: context.workbook.content.cellStyles.filter((one) => one !== named) })
    return 1
  },

  'workbook.theme.set'({ theme, applyToExisting = true }, context) {
    const { content } = context.workbook
    // A partial theme is enough: what isn't given stays, and colours are merged one by one, so
    // giving a single colour keeps the others.
    const next = { ...content.theme, ...theme, colors: { ...content.theme.colors, ...theme.colors } }
    if (!applyToExisting) {
      // Cells that are in use keep the colours and fonts that they have now.
      changeAllStyles(context, (index) => withoutSources(context.looks.full(index)))
    }
    // The scheme names the main fonts a second time. They are copied from `majorFont` and
    // `minorFont`, so that both places agree after either font has changed.
    const { fontScheme } = next
    context.workbook.change({
      theme: fontScheme
        ? {
            ...next,
            fontScheme: {
              major: { ...fontScheme.major, latin: next.majorFont },
              minor: { ...fontScheme.minor, latin: next.minorFont },
            },
          }
        : next,
    })
    return 1
  },

  'protection.range.set'({ sheet, range, locked, hidden }, context) {
    const protection = { locked, ...(hidden === undefined ? {} : { hidden }) }
    return changeStyles(context, context.edit(sheet), areaOf(range), (base) => mergeCellStyle(base, { protection }))
  },
}

/**
 * Loops yield at rows that are multiples of this number, counted from the top of the sheet and not
 * of the area. Rows 10 to 500 pass without a pause; rows 1000 to 2999 pause at 1024, with 24 of
 * 2000 done, and again at 2048.
 */
const ROWS_AT_ONCE = 1024

/**
 * Gives the cells of an area other looks; undefined removes them. Whole rows and columns take theirs as a whole: only
 * cells that exist get one of their own. With `onlyShown`, cells in rows that a filter hides stay as they are.
 */
export function* changeStyles(
  context: ActionContext,
  sheet: Sheet,
  area: Area,
  change: (style: CellStyle) => CellStyle | undefined,
  onlyShown = false,
): Steps<number> {
  const known = new Map<number, number>()
  // Works out each look once per call. `change` returns the very object it was given to say that
  // nothing changes, since the comparison is by identity; undefined gives 0, no look.
  const next = (index: number): number => {
    let changed = known.get(index)
    if (changed === undefined) {
      const base = context.looks.full(index ? index - 1 : 0)
      const style = change(base)
      changed = style === base ? index : style ? context.styleIndex(style, index) : 0
      known.set(index, changed)
    }
    return changed
  }
  const isLeftOut = (row: number) => onlyShown && isFiltered(context, sheet, row)
  // If a cell shows look 5 of its column and the change removes it, 0 would let the column show
  // through again, so the cell gets 1, the first look, outright.
  const restyleCell = (row: number, column: number) => {
    if (isLeftOut(row)) return
    const before = effectiveStyle(context, sheet, row, column)
    // A cell without a look of its own would go on looking like its row or column.
    const after = next(before) || (before && bandStyle(context, sheet, row, column) ? 1 : 0)
    if (after === before) return
    sheet.cells.setStyle(row, column, after)
    followLook(context, sheet, row, before, after)
  }
  // An area counts as whole when it reaches the shown end of the sheet, taken as at least 100 rows
  // and 26 columns. On a sheet of 40 rows, A1:A100 is therefore a whole column, while A1:A99 is
  // formatted cell by cell.
  const isWhole = (last: number, extent: number) => last >= extent - 1
  const allRows = area.top === 0 && isWhole(area.bottom, Math.max(sheet.rowCount, 100))
  const allColumns = area.left === 0 && isWhole(area.right, Math.max(sheet.columnCount, 26))
  const { cells } = sheet
  // Where rows and columns with looks of their own cross, empty cells show the row's: the change goes upon what they show.
  const restyleEmpty = (row: number, column: number) => {
    if (!cells.isPopulated(row, column)) restyleCell(row, column)
  }
  const styleOfRow = (row: number) => context.workbook.rowFormats.get(cells.rowFormat(row)).style
  const styleOfColumn = (column: number) =>
    sheet.columns.find(({ first, last }) => column >= first && column <= last)?.style ?? 0
  const usual = styleOfColumn(LAST_COLUMN)
  // These passes must come before the rows and columns are changed, because `restyleCell` starts
  // from what an empty cell shows now.
  if (allRows && !allColumns) {
    for (let row = 0; row < cells.blocks.length * PAGE_ROWS; row++) {
      if (row % ROWS_AT_ONCE === 0) yield 0
      if (styleOfRow(row) === undefined) continue
      for (let column = area.left; column <= area.right; column++) restyleEmpty(row, column)
    }
  } else if (allColumns && !allRows) {
    // A row that gets a look hides those of the columns it crosses. If column C differs from the
    // usual look and row 5 has none, the empty cell C5 first gets its own look, made from that of
    // column C; otherwise it would take the row's.
    const shown = Array.from({ length: Math.max(sheet.columnCount, 26) }, (_, column) => column)
    const others = shown.filter((column) => styleOfColumn(column) !== usual)
    for (let row = area.top; others.length && row <= area.bottom; row++) {
      if (row % ROWS_AT_ONCE === 0) yield 0
      if (styleOfRow(row) === undefined) for (const column of others) restyleEmpty(row, column)
    }
  }
  if (allRows || allColumns) {
    const whole = { ...area, ...(allRows ? { bottom: LAST_ROW } : {}), ...(allColumns ? { right: LAST_COLUMN } : {}) }
    if (allRows) {
      formatColumns(context, sheet, area.left, whole.right, (format) => ({
        ...format,
        style: next(format.style ?? 0) || undefined,
      }))
      // Rows that have a look of their own show it, not that of the columns.
      if (allColumns) {
        formatRowsAlike(context, sheet, 0, cells.blocks.length * PAGE_ROWS - 1, (format) =>
          format.style ? { ...format, style: next(format.style) || undefined } : format,
        )
      }
    } else
      formatRowsAlike(context, sheet, area.top, area.bottom, (format) =>
        onlyShown && format.filtered
          ? format
          : { ...format, style: next(format.style ?? usual) || (usual ? 1 : undefined) },
      )
    // Existing cells come last, and some of them already show the changed look, from the passes
    // above or from their row or column. `change` must therefore give the same result when it is
    // applied to its own result.
    for (const [band, done] of bandsOf(whole, cells.usedArea()?.bottom ?? -1)) {
      yield done
      cells.forEachIn(band, restyleCell)
    }
    return areaSize(area)
  }
  let hidden = 0
  for (let row = area.top; row <= area.bottom; row++) {
    if (row % ROWS_AT_ONCE === 0) yield (row - area.top) / (area.bottom - area.top + 1)
    if (isLeftOut(row)) hidden++
    else for (let column = area.left; column <= area.right; column++) restyleCell(row, column)
  }
  // Cells in rows left out don't count: for B2:D11 with four filtered rows, 30 - 4 * 3 = 18.
  return areaSize(area) - hidden * (area.right - area.left + 1)
}

/** Letters with a look of their own take nothing from their cell: what its font changes, theirs changes too. */
function changeLetters(context: ActionContext, sheet: Sheet, area: Area, font: CellFont, onlyShown: boolean): void {
  const { texts } = context.workbook
  sheet.cells.forEachIn(area, (row, column) => {
    const runs = sheet.cells.runs(row, column)
    if (!runs || (onlyShown && isFiltered(context, sheet, row))) return
    // Runs without a font follow the cell, which has been changed already, so they are kept as
    // they are.
    const changed = runs.map((run) =>
      run.font ? { ...run, font: mergeCellStyle({ font: run.font }, { font })!.font } : run,
    )
    const text = runs.map((run) => run.text).join('')
    sheet.cells.setText(row, column, texts.append(text, context.looks.withOwnColors(changed)))
  })
}

export const isFiltered = ({ workbook }: Pick<ActionContext, 'workbook'>, { cells }: Sheet, row: number): boolean =>
  workbook.rowFormats.get(cells.rowFormat(row)).filtered === true

/** Whole rows and columns end where the sheet is shown to end. */
function limitedArea(sheet: Sheet, area: Area): Area {
  // Keeps loops over single cells from running to the last possible row or column. With 100 rows
  // shown and content down to index 149, a whole column ends at 149. Including `area.top` and
  // `area.left` keeps the area from turning inside out when it starts further on.
  const used = sheet.cells.usedArea()
  return {
    ...area,
    bottom: area.bottom === LAST_ROW ? Math.max(sheet.rowCount - 1, used?.bottom ?? 0, area.top) : area.bottom,
    right: area.right === LAST_COLUMN ? Math.max(sheet.columnCount - 1, used?.right ?? 0, area.left) : area.right,
  }
}

const OPPOSITE = { top: 'bottom', bottom: 'top', left: 'right', right: 'left' } as const
type Side = keyof typeof OPPOSITE
const SIDES: readonly Side[] = ['top', 'bottom', 'left', 'right']

/** The cells of an area moved by one towards a side; nothing beyond the sheet. */
function besideArea({ top, left, bottom, right }: Area, side: Side): Area | undefined {
  // Moves the whole area, not just its edge, so the result overlaps an area of several cells.
  // Above row 0 the bottom becomes -1 while the top is held at 0, and the result is undefined.
  const down = side === 'top' ? -1 : side === 'bottom' ? 1 : 0
  const across = side === 'left' ? -1 : side === 'right' ? 1 : 0
  const next = {
    top: Math.max(0, top + down),
    left: Math.max(0, left + across),
    bottom: Math.min(LAST_ROW, bottom + down),
    right: Math.min(LAST_COLUMN, right + across),
  }
  return next.top <= next.bottom && next.left <= next.right ? next : undefined
}

/**
 * A line between two cells belongs to both. After cells have got new lines, or none, those of their neighbours would
 * still be seen there.
 */
function* clearTouchingLines(
  context: ActionContext,
  sheet: Sheet,
  area: Area,
  lines: CellBorders,
  onlyShown: boolean,
): Steps<void> {
  for (const side of SIDES) {
    const line = lines[side]
    const beside = line && besideArea(area, side)
    if (!beside) continue
    // Only a line that differs in style or colour is removed. An equal one looks the same from
    // both sides and stays, also inside the area itself. An empty `line` differs from every line
    // that has a style, so it removes them all.
    const change = (base: CellStyle) => {
      const own = base.borders?.[OPPOSITE[side]]
      const isSeen = !!own?.style && (own.style !== line.style || own.color !== line.color)
      return isSeen ? mergeCellStyle(base, { borders: { [OPPOSITE[side]]: {} } }) : base
    }
    yield* changeStyles(context, sheet, beside, change, onlyShown)
  }
}

/** The first content stands in the first cell; the others keep their looks only. */
function keepFirstContent(context: ActionContext, sheet: Sheet, area: Area): void {
  let first: { row: number; column: number } | undefined
  // The first cell is found by comparing places, row before column, so it doesn't depend on the
  // order in which cells are visited. `row & 255` is the place within a page: row 300 is at 44.
  sheet.cells.forEachIn(area, (row, column) => {
    if (!hasContentIn(sheet.cells.pageAt(row, column)!, row & 255)) return
    if (!first || row < first.row || (row === first.row && column < first.column)) first = { row, column }
  })
  if (!first) return
  const { cells } = sheet
  // Everything about the first cell is read before the loop below clears the area, that cell
  // included. For a text the number of its entry is kept, so that `setText` can place the same
  // entry again.
  const value = cells.value(first.row, first.column)
  const formula = cells.formula(first.row, first.column)
  const page = cells.pageAt(first.row, first.column)!
  const text = page.kinds[first.row & 255] === 2 ? page.numbers[first.row & 255]! : undefined
  releaseCovered(context, sheet, area)
  cells.forEachIn(area, (row, column) => {
    cells.setFormula(row, column, 0)
    cells.setValue(row, column, null)
    context.workbook.dirty.add(sheet.key, row, column)
  })
  if (text === undefined) cells.setResult(area.top, area.left, value)
  else cells.setText(area.top, area.left, text)
  if (formula > 0) {
    // It goes on reading the same cells.
    const { engine, workbook } = context
    // The source is written out as seen from the old cell and added for the new one. If D2 holds
    // the first content of B2:D2, its formula is read at D2 and registered at B2.
    const source = engine.source(formula, first.row, first.column)
    const { kind } = workbook.formulas.get(formula)
    const place = { row: area.top, column: area.left }
    cells.setFormula(area.top, area.left, workbook.formulas.add({ source, ...place, kind }))
  }
  context.workbook.dirty.add(sheet.key, area.top, area.left)
}

function findStyle({ workbook }: ActionContext, name: string): NamedCellStyle {
  const { cellStyles } = workbook.content
  const found = cellStyles.find((one) => one.name.toLowerCase() === name.toLowerCase())
  if (!found) {
    const names = cellStyles.map((one) => one.name).join(', ')
    throw new Error(`Cell style not found: ${name}. The workbook has ${names || 'none'}`)
  }
  return found
}

/** Fields in which a cell didn't differ from its named style take the style's new values. */
function followNamed(style: CellStyle, old: CellStyle, next: CellStyle): CellStyle {
  const followed: Record<string, unknown> = { ...style }
  // Fields of both versions are gone through, so one that the new style no longer has is taken
  // from cells that followed it. Fonts are compared part by part: with a style going from size 11
  // to 12, a cell set to 14 keeps its size but still follows the other parts of the font.
  for (const field of new Set([...Object.keys(old), ...Object.keys(next)]) as Set<keyof CellStyle>) {
    if (styleKey(style[field] ?? null) === styleKey(old[field] ?? null)) followed[field] = next[field]
    else if (field === 'font')
      followed.font = followNamed(
        style.font as CellStyle,
        (old.font ?? {}) as CellStyle,
        (next.font ?? {}) as CellStyle,
      )
  }
  return followed as CellStyle
}

function restyle(context: ActionContext, name: string, change: (style: CellStyle) => CellStyle): void {
  changeAllStyles(context, (index) => {
    const style = context.looks.full(index)
    return style.namedStyle === name ? change(style) : style
  })
}

/** Replaces formats wherever they are used. */
function changeAllStyles(context: ActionContext, change: (index: number) => CellStyle): void {
  const { workbook } = context
  const known = new Map<number, number>()
  // `change` gets the number of the look itself, one less than what cells store. Cells without a
  // look are passed over.
  const next = (index: number): number => {
    if (!index) return 0
    let changed = known.get(index)
    if (changed === undefined) {
      const style = change(index - 1)
      changed = style === context.looks.full(index - 1) ? index : context.styleIndex(style, index)
      known.set(index, changed)
    }
    return changed
  }
  for (const { key } of workbook.content.sheets) {
    const sheet = workbook.edit(key)
    sheet.cells.forEachIn(WHOLE_SHEET, (row, column) => {
      const index = sheet.cells.style(row, column)
      const changed = next(index)
      if (changed !== index) sheet.cells.setStyle(row, column, changed)
    })
    if (sheet.columns.some(({ style }) => style && next(style) !== style)) {
      sheet.columns = sheet.columns.map((format) => (format.style ? { ...format, style: next(format.style) } : format))
    }
  }
}

/** The style as it looks, without ties to the theme. */
function withoutSources(style: CellStyle): CellStyle {
  // Goes through nested objects and arrays and drops the entries that point to the theme, while
  // the plain values beside them stay. It builds new objects and leaves the given style untouched.
  const strip = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(strip)
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(
      Object.entries(value).flatMap(([name, member]) =>
        name.endsWith('Source') || name === 'scheme' ? [] : [[name, strip(member)]],
      ),
    )
  }
  return strip(style) as CellStyle
}
