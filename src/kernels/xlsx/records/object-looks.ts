/*
 * Recolours charts and shapes when the workbook's theme differs from the one they were read or
 * made with. Each look is worked out twice from its source, under the original and under the
 * present theme, and `replaced` moves to the new look only what still equals the original one, so
 * changes made since then survive. Results are kept per list of objects, and with an unchanged
 * theme the lists are returned as they are.
 */
import type { ChartRecord, DrawingRecord, WorkbookTheme } from '@/spreadsheet/session/model'
import { lookOfNewChart, readChart } from '../objects/chart-reader'
import { readDrawing } from '../objects/drawing-reader'
import { SheetGeometry } from '../objects/sheet-geometry'
import type { SourcePackage } from '../package/read/workbook-reader'
import type { Sheet, Workbook } from '../store'

/** What objects look like under another theme than the one that they were read or made with. */
export class ObjectLooks {
  /**
   * The keys are the lists of charts and drawings themselves, so a list must be replaced rather
   * than changed in place, or its old result would come back. Both themes are fixed for an
   * instance and needn't be part of the key.
   */
  private readonly known = new WeakMap<object, object>()

  constructor(
    private readonly source: Pick<SourcePackage, 'file' | 'charts' | 'sources'>,
    private readonly workbook: Workbook,
    private readonly original: WorkbookTheme,
    private readonly theme: WorkbookTheme,
  ) {}

  charts({ settings: { charts } }: Sheet): readonly ChartRecord[] {
    return this.once(charts, () => charts.map((chart) => this.chart(chart)))
  }

  drawings(sheet: Sheet): readonly DrawingRecord[] {
    const { drawings } = sheet.settings
    return this.once(drawings, () => {
      // Only shapes follow the theme here. Without one, the list stays the same object and the
      // drawing part isn't read.
      if (!drawings.some(({ type }) => type === 'shape')) return drawings
      const [from, to] = [this.original, this.theme].map((theme) => this.shapes(sheet, theme)) as [Shapes, Shapes]
      return drawings.map((drawing): DrawingRecord => {
        const { id, type, style } = drawing
        // Pictures are made when somebody draws them: a copy would do it now.
        return type === 'shape' && from.has(id)
          ? { ...drawing, style: replaced(style, from.get(id), to.get(id)) as DrawingRecord['style'] }
          : drawing
      })
    })
  }

  private once<Objects extends object>(objects: Objects, follow: () => Objects): Objects {
    if (this.theme === this.original) return objects
    let followed = this.known.get(objects)
    if (!followed) this.known.set(objects, (followed = follow()))
    return followed as Objects
  }

  private chart(chart: ChartRecord): ChartRecord {
    if (!chart.look) return chart
    const { file, charts } = this.source
    const source = file.load(charts.get(chart.id) ?? '')
    // Both looks must come from the same source, or they would differ in more than the theme. A
    // chart without a part in the file is compared with the look of a new chart.
    const read = (theme: WorkbookTheme) =>
      source === undefined ? lookOfNewChart(chart, theme) : readChart(source, chart, theme).look
    return { ...chart, look: replaced(chart.look, read(this.original), read(this.theme)) as ChartRecord['look'] }
  }

  /** As the file has them. */
  private shapes(sheet: Sheet, theme: WorkbookTheme): Shapes {
    const { file, sources } = this.source
    // A sheet without a source or a drawing part gives an empty map, and then `drawings` leaves
    // all its shapes as they are.
    const path = sources.get(sheet.key)?.path
    const part = path === undefined ? undefined : file.relatedPart(path, 'drawing')
    const geometry = new SheetGeometry(sheet, this.workbook.rowFormats)
    const drawings = part === undefined ? [] : readDrawing(file, part, sheet.key, theme, geometry).drawings
    return new Map(drawings.map(({ id, style }) => [id, style]))
  }
}

type Shapes = ReadonlyMap<string, DrawingRecord['style']>

/** The value with what it shares with `from` as `to` has it. */
function replaced(value: unknown, from: unknown, to: unknown): unknown {
  // With value { fill: 'red', line: 'black' }, from { fill: 'blue', line: 'black' } and to { fill:
  // 'navy', line: 'white' }, the fill was changed and stays red, and the line becomes white.
  if (value === from) return to
  if (!isObject(value) || !isObject(from) || !isObject(to)) return value
  // Items are paired by position; those beyond the end of `from` stay.
  if (Array.isArray(value)) return value.map((item, index) => replaced(item, from[index], to[index]))
  // Only names that the value has are gone through, so what only `to` has isn't added.
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, replaced(item, from[name], to[name])]))
}

const isObject = (value: unknown): value is Readonly<Record<string | number, unknown>> =>
  typeof value === 'object' && value !== null
