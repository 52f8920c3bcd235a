/*
 * Translates the items of a planned page into PDF operators and stores them as the content stream
 * of that page. Control runs from `write` through `items`, which calls itself for groups and sends
 * texts and shapes to their own methods. All of them add to one list of operators, so items are
 * awaited one after another: their order in the list is their order on the paper. At the end
 * `pack` empties the list into bytes and leaves the compression to a promise in the shared export,
 * which has to settle before the file is saved.
 */
import {
  clip,
  clipEvenOdd,
  concatTransformationMatrix,
  drawObject,
  drawSvgPath,
  endPath,
  FillRule,
  lineTo,
  moveTo,
  type PDFFont,
  PDFContentStream,
  PDFName,
  type PDFOperator,
  PDFRawStream,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
  rectangle,
  setDashPattern,
  setFillingColor,
  setGraphicsState,
  setLineCap,
  setLineJoin,
  setLineWidth,
  setStrokingColor,
  stroke,
  fill as fillPath,
  LineCapStyle,
  LineJoinStyle,
} from '@cantoo/pdf-lib'
import type { LineItem, PageItem, PathItem, PlanPage, TextItem } from '../plan'
import { gradientOperators, outlineOf } from './gradients'
import { colorOf, type PdfExport } from './pdf-export'
import { deflated } from './pixels'
import { losesLetters, textOperators } from './text'

const LINE_CAPS = { round: LineCapStyle.Round, square: LineCapStyle.Projecting }
const LINE_JOINS = { round: LineJoinStyle.Round, bevel: LineJoinStyle.Bevel }

/** Writes one page. Its coordinates grow downwards, as those of the plan do. */
export class PageWriter {
  /**
   * Holds two sorts of names: opacities under keys such as `0.5 1`, and blend modes under their
   * own name. The number pair keeps the two from clashing.
   */
  private readonly states = new Map<string, PDFName>()
  private readonly fonts = new Map<PDFFont, PDFName>()
  private drawn: PDFOperator[] = []

  constructor(
    private readonly shared: PdfExport,
    private readonly page: PDFPage,
  ) {}

  fontKey(font: PDFFont): PDFName {
    // The page makes a new entry on every call, so the name is remembered and one font gets one
    // entry per page.
    let key = this.fonts.get(font)
    if (!key) this.fonts.set(font, (key = this.page.node.newFontDictionary(font.name, font.ref)))
    return key
  }

  /** Nothing for what is wholly opaque. */
  private opacity(fillOpacity: number, strokeOpacity = fillOpacity): PDFOperator[] {
    // Rounding to thousandths lets nearly equal values share a state: 0.3333 and 0.33341 both
    // become 0.333. It also makes 0.9996 wholly opaque, which needs no state at all.
    const [ca, CA] = [fillOpacity, strokeOpacity].map(
      (value) => Math.round(Math.min(1, Math.max(0, value)) * 1000) / 1000,
    )
    if (ca === 1 && CA === 1) return []
    const id = `${ca} ${CA}`
    let key = this.states.get(id)
    if (!key) {
      const state = this.shared.document.context.obj({ Type: 'ExtGState', ca: ca!, CA: CA! })
      this.states.set(id, (key = this.page.node.newExtGState('GS', state)))
    }
    return [setGraphicsState(key)]
  }

  private blend(mode: string): PDFName {
    let key = this.states.get(mode)
    if (!key) {
      const state = this.shared.document.context.obj({ Type: 'ExtGState', BM: mode })
      this.states.set(mode, (key = this.page.node.newExtGState('GS', state)))
    }
    return key
  }

  async write({ width, height, background, items }: PlanPage): Promise<void> {
    const paper: PageItem = {
      kind: 'rectangle',
      x: 0,
      top: 0,
      width,
      height,
      fill: background ?? '#ffffff',
      opacity: 1,
    }
    // Mirrors the page, as PDF counts from below: on a page 200 high, a top of 30 lands at 170.
    // The paper comes first in the list, so everything else lies on it.
    this.drawn.push(pushGraphicsState(), concatTransformationMatrix(1, 0, 0, -1, 0, height))
    await this.items([paper, ...items])
    this.drawn.push(popGraphicsState())
    this.pack()
  }

  /** What is drawn takes a tenth of the room once it is packed, which happens beside the page's own thread. */
  private pack() {
    const { document, packing } = this.shared
    const { context } = document
    const bytes = PDFContentStream.of(context.obj({}), this.drawn, false).getUnencodedContents()
    this.drawn = []
    // The reference is reserved now, so that the page can point to its contents before they exist.
    // The packed stream is put under it later.
    const contents = context.nextRef()
    this.page.node.set(PDFName.of('Contents'), contents)
    packing.push(
      deflated(bytes).then((packed) =>
        context.assign(contents, PDFRawStream.of(context.obj({ Filter: 'FlateDecode' }), packed)),
      ),
    )
  }

  private async items(items: readonly PageItem[]): Promise<void> {
    for (const item of items) {
      // Checked before every item, nested ones too, so an abort takes effect between two items and
      // not in the middle of one.
      this.shared.signal?.throwIfAborted()
      if (item.kind === 'group') {
        // Matrix, clips and blend mode last until the state is popped, so nothing leaks out of the
        // group. The matrix comes before the clips, whose coordinates are therefore those inside
        // the group. If both clips are given, what shows is where they overlap.
        this.drawn.push(pushGraphicsState())
        if (item.transform) this.drawn.push(concatTransformationMatrix(...item.transform))
        if (item.clip) {
          const { x, top, width, height } = item.clip
          this.drawn.push(rectangle(x, top, width, height), clip(), endPath())
        }
        if (item.outline !== undefined) {
          this.drawn.push(...outlineOf(item.outline), item.isEvenOdd ? clipEvenOdd() : clip(), endPath())
        }
        if (item.blend) this.drawn.push(setGraphicsState(this.blend(item.blend)))
        await this.items(item.items)
        this.drawn.push(popGraphicsState())
      } else if (item.kind === 'text') await this.text(item)
      else this.drawn.push(pushGraphicsState(), ...(await this.operators(item)), popGraphicsState())
    }
  }

  private async text(item: TextItem): Promise<void> {
    const { shared } = this
    const font = shared.drawText && (await shared.resolveFont(item))
    // A picture is asked for just when the font found would lose letters. If none comes back, the
    // text is written with operators all the same, and what to do about the letters is left to
    // `textOperators`.
    const picture = font && losesLetters(font, item.text) ? await shared.drawText?.(item) : undefined
    if (picture) return this.items([picture])
    const operators = await textOperators(item, shared, (one) => this.fontKey(one))
    this.drawn.push(pushGraphicsState(), ...this.opacity(item.opacity), ...operators, popGraphicsState())
  }

  private async operators(item: Exclude<PageItem, { kind: 'group' | 'text' }>): Promise<PDFOperator[]> {
    switch (item.kind) {
      case 'rectangle': {
        const { x, top, width, height, fill, opacity } = item
        return [...this.opacity(opacity), setFillingColor(colorOf(fill)), rectangle(x, top, width, height), fillPath()]
      }
      case 'line':
        return this.line(item)
      case 'path':
        return this.path(item)
      case 'image': {
        const image = await this.shared.resolveImage(item)
        if (!image) return []
        const key = this.page.node.newXObject('Image', image)
        const { x, top, width, height, opacity } = item
        // An image fills the unit square with its top at 1, and the page is already mirrored, so
        // the height is negative to set it upright. With top 10 and height 50, its lower edge goes
        // to 60 and its upper edge to 10.
        return [
          ...this.opacity(opacity),
          concatTransformationMatrix(width, 0, 0, -height, x, top + height),
          drawObject(key),
        ]
      }
    }
  }

  private line({ x1, top1, x2, top2, thickness, color, opacity, dashArray }: LineItem): PDFOperator[] {
    return [
      ...this.opacity(opacity),
      setStrokingColor(colorOf(color)),
      setLineWidth(thickness),
      ...(dashArray ? [setDashPattern([...dashArray], 0)] : []),
      setLineCap(LineCapStyle.Butt),
      moveTo(x1, top1),
      lineTo(x2, top2),
      stroke(),
    ]
  }

  private path(item: PathItem): PDFOperator[] {
    const { path, transform, isEvenOdd, fillOpacity, stroke: line, strokeWidth, strokeOpacity, dashArray } = item
    // A gradient is painted by its own operators, before the path is drawn again for its border
    // alone. Therefore `fill` stays undefined then: a colour here would cover the gradient.
    const gradient = typeof item.fill === 'object' ? item.fill : undefined
    const fill = gradient ? undefined : (item.fill as string | undefined)
    return [
      ...this.opacity(fillOpacity, strokeOpacity),
      concatTransformationMatrix(...transform),
      ...(gradient ? gradientOperators(gradient, path, isEvenOdd === true, this.page) : []),
      // The library turns paths upside down, for pages that count from below.
      concatTransformationMatrix(1, 0, 0, -1, 0, 0),
      ...(item.lineJoin ? [setLineJoin(LINE_JOINS[item.lineJoin])] : []),
      ...drawSvgPath(path, {
        x: 0,
        y: 0,
        scale: 1,
        color: fill ? colorOf(fill) : undefined,
        borderColor: line ? colorOf(line) : undefined,
        borderWidth: line ? strokeWidth : 0,
        ...(dashArray?.length && { borderDashArray: [...dashArray] }),
        ...(isEvenOdd && { fillRule: FillRule.EvenOdd }),
        ...(item.lineCap && { borderLineCap: LINE_CAPS[item.lineCap] }),
      }),
    ]
  }
}
