/*
 * Walks the operator list of one PDF page and keeps a graphics state alongside it, so that text
 * runs and paths can be reported with the matrix, colours, line style and font that hold when they
 * are painted. State operators replace the shared state, save and restore move it on and off a
 * stack, and paint operators turn it into a record. The walk goes to the end of the page even
 * after enough records are collected, because the total and the state both depend on what comes
 * earlier. Path numbers are decoded separately into named commands.
 */
import type { PDFPageProxy } from 'pdfjs-dist'

/**
 * The six numbers a to f of a PDF matrix: x becomes a*x + c*y + e, and y becomes b*x + d*y + f.
 */
type Matrix = readonly [number, number, number, number, number, number]
const identity: Matrix = [1, 0, 0, 1, 0, 0]

/** What `first` does, and then `second`. */
const then = (first: Matrix, second: Matrix): Matrix => [
  first[0] * second[0] + first[1] * second[2],
  first[0] * second[1] + first[1] * second[3],
  first[2] * second[0] + first[3] * second[2],
  first[2] * second[1] + first[3] * second[3],
  first[4] * second[0] + first[5] * second[2] + second[4],
  first[4] * second[1] + first[5] * second[3] + second[5],
]
const at = ([a, b, c, d, e, f]: Matrix, x: number, y: number) => ({ x: a * x + c * y + e, y: b * x + d * y + f })

/**
 * Values in force before any operator has run. They are also the fallback when a restore finds the
 * stack empty.
 */
const initialState = {
  matrix: identity,
  textMatrix: identity,
  lineX: 0,
  lineY: 0,
  leading: 0,
  textRise: 0,
  positionKnown: true,
  fillColor: '#000000' as string | undefined,
  strokeColor: '#000000' as string | undefined,
  lineWidth: 1,
  lineDash: [] as readonly number[],
  lineDashOffset: 0,
  fillAlpha: 1,
  strokeAlpha: 1,
  fontName: undefined as string | undefined,
  fontSize: undefined as number | undefined,
  textRenderingMode: 0,
}
type State = typeof initialState

const longestText = 2000
const longestDash = 128
const mostCommands = 256

/**
 * Sent with each answer, so that a reader does not take a painted record for something visible on
 * the page.
 */
const limitations = [
  'Paint evidence is not final visibility: clipping, masks, blend modes, patterns, optional-content visibility, annotation appearances, images and Type3 glyph programs are not reconstructed.',
  'Path bbox is in top-left PDF points before stroke expansion; commands and lineWidth are in local units, mapped by transform. Text paint runs are not aligned to spans. positionKnown=false omits baseline after uncomputed glyph advances; textMatrix is the last reset, not a current baseline. Match known positions/text/font and page capture.',
  'No underline/strike or revision classification/confidence is inferred. Missing colors indicate an unsupported pattern, not black.',
]

/**
 * The index in this list is the operation code in the path data, so the order must stay as it is.
 * The number tells how many arguments follow the code.
 */
const pathOperations = [
  ['moveTo', 2],
  ['lineTo', 2],
  ['curveTo', 6],
  ['quadraticCurveTo', 4],
  ['closePath', 0],
] as const

/**
 * With neither flag the commands are the whole path. With pathUnavailable, any commands given are
 * those decoded before the data stopped making sense.
 */
export interface PathCommands {
  readonly commands?: readonly { readonly op: string; readonly args: readonly number[] }[]
  readonly pathUnavailable?: true
  readonly pathTruncated?: true
}

/** The renderer's path, one number after the other, as commands. */
export function decodePdfPathCommands(data: ArrayLike<number> | null | undefined): PathCommands {
  if (!data || typeof data.length !== 'number') return { pathUnavailable: true }
  const commands: { op: string; args: readonly number[] }[] = []
  let position = 0
  while (position < data.length) {
    // Tested only while numbers are left, so a path of exactly 256 commands is not called
    // truncated.
    if (commands.length === mostCommands) return { commands, pathTruncated: true }
    // Data of 0, 10, 20, 1, 30, 40 gives moveTo [10, 20], then lineTo [30, 40]: position goes from
    // 0 to 3 to 6.
    const [op, count] = pathOperations[data[position]!] ?? []
    const args = Array.from({ length: count ?? 0 }, (_, index) => data[position + 1 + index]!)
    // An argument past the end of the data reads as undefined and fails the finite test, so a path
    // cut short ends here as well as one with an unknown code.
    if (op === undefined || !args.every(Number.isFinite)) return { commands, pathUnavailable: true }
    commands.push({ op, args })
    position += 1 + count!
  }
  return { commands }
}

/** What a page paints, in order, with the colours and lines in force. */
export async function readPdfPaintEvidence(page: PDFPageProxy, from: number, limit: number) {
  const { OPS } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const paintNames = new Map(Object.entries(OPS as Record<string, number>).map(([name, code]) => [code, name]))
  // Mode 0 turns annotations off, so the list holds only the operators of the page's own content.
  const { fnArray, argsArray } = await page.getOperatorList({ annotationMode: 0 })
  // At scale 1 this maps PDF space, where y grows upwards, to points from the top left corner,
  // page rotation included.
  const toPage = page.getViewport({ scale: 1 }).transform as unknown as Matrix
  const values: unknown[] = []
  const stack: State[] = []
  let state: State = initialState
  let total = 0
  // Makes a new object each time. The stack holds references to earlier states, so changing one in
  // place would spoil what a later restore brings back.
  const set = (changes: Partial<State>) => (state = { ...state, ...changes })
  // Counts as well as answers, so it must be called exactly once for each paint. Paints outside
  // the window still raise the total.
  const isShown = () => {
    const index = total++
    return index >= from && values.length < limit
  }
  const paintOf = () => {
    const { fillColor, strokeColor, fillAlpha, strokeAlpha } = state
    return { fillColor, strokeColor, fillAlpha, strokeAlpha }
  }

  for (const [operatorIndex, code] of fnArray.entries()) {
    const args = (argsArray[operatorIndex] ?? []) as any[]
    switch (code) {
      case OPS.save:
      case OPS.beginGroup:
        stack.push(state)
        break
      case OPS.paintFormXObjectBegin:
        stack.push(state)
        // The form's own matrix applies first and the surrounding one after it; the other order
        // would misplace scaled or rotated forms.
        if (args[0]) set({ matrix: then(args[0] as Matrix, state.matrix) })
        break
      case OPS.restore:
      case OPS.endGroup:
      case OPS.paintFormXObjectEnd:
        state = stack.pop() ?? initialState
        break
      case OPS.transform:
        set({ matrix: then(args as unknown as Matrix, state.matrix) })
        break
      case OPS.setFillRGBColor:
        set({ fillColor: String(args[0]) })
        break
      case OPS.setStrokeRGBColor:
        set({ strokeColor: String(args[0]) })
        break
      case OPS.setFillTransparent:
        set({ fillColor: 'transparent' })
        break
      case OPS.setStrokeTransparent:
        set({ strokeColor: 'transparent' })
        break
      case OPS.setFillColorN:
        // The colour is dropped instead of keeping the last plain one, which would be reported
        // wrongly for a pattern.
        set({ fillColor: undefined })
        break
      case OPS.setStrokeColorN:
        set({ strokeColor: undefined })
        break
      case OPS.setLineWidth:
        set({ lineWidth: args[0] as number })
        break
      case OPS.setDash:
        set({ lineDash: args[0] as number[], lineDashOffset: args[1] as number })
        break
      case OPS.setFont:
        set({ fontName: args[0] as string, fontSize: args[1] as number })
        break
      case OPS.setTextRenderingMode:
        set({ textRenderingMode: args[0] as number })
        break
      case OPS.setGState:
        // One graphics state operator can carry several settings. Keys not named here leave the
        // state as it was.
        for (const [key, value] of args[0] as [string, any][]) {
          if (key === 'ca') set({ fillAlpha: value as number })
          else if (key === 'CA') set({ strokeAlpha: value as number })
          else if (key === 'LW') set({ lineWidth: value as number })
          else if (key === 'D') set({ lineDash: value[0] as number[], lineDashOffset: value[1] as number })
          else if (key === 'Font') set({ fontName: value[0] as string, fontSize: value[1] as number })
        }
        break
      case OPS.beginText:
        set({ textMatrix: identity, lineX: 0, lineY: 0, positionKnown: true })
        break
      case OPS.setTextMatrix: {
        const [matrix] = args as [Matrix | number]
        // The matrix may come as six separate arguments or as one array-like value; both end up as
        // six plain numbers.
        const textMatrix = (typeof matrix === 'number' ? args : Array.from(matrix)) as unknown as Matrix
        set({ textMatrix, lineX: 0, lineY: 0, positionKnown: true })
        break
      }
      case OPS.setLeading:
        // Negated because y grows upwards: a leading of 14 is stored as -14, so that nextLine can
        // add it to move down.
        set({ leading: -(args[0] as number) })
        break
      case OPS.setTextRise:
        set({ textRise: args[0] as number })
        break
      case OPS.moveText:
      case OPS.setLeadingMoveText:
        // Here the vertical offset is already signed, so it is stored without negation: a move by
        // -14 makes the next line go down 14 too.
        if (code === OPS.setLeadingMoveText) set({ leading: args[1] as number })
        set({ lineX: state.lineX + (args[0] as number), lineY: state.lineY + (args[1] as number), positionKnown: true })
        break
      case OPS.nextLine:
        set({ lineY: state.lineY + state.leading, positionKnown: true })
        break
      case OPS.showText:
        if (isShown()) values.push(textPaint(args[0] as unknown[], operatorIndex))
        // Set after the run is recorded. The widths of its glyphs are not added up, so a second
        // run without a new position gets no baseline.
        set({ positionKnown: false })
        break
      case OPS.constructPath:
        // A path without a box is neither listed nor counted.
        if (args[2] && isShown()) values.push(pathPaint(args, operatorIndex))
        break
    }
  }

  function textPaint(run: readonly unknown[], operatorIndex: number) {
    // Entries without a unicode value, such as spacing numbers, add nothing to the text.
    const text = run.map((glyph) => (glyph as { unicode?: string } | null)?.unicode ?? '').join('')
    const { textMatrix, lineX, lineY, textRise, positionKnown, fontName, fontSize, textRenderingMode } = state
    const transform = then(state.matrix, toPage)
    return {
      kind: 'textPaint',
      positionKnown,
      ...(positionKnown && { baseline: at(then(textMatrix, transform), lineX, lineY + textRise) }),
      textMatrix,
      transform,
      operatorIndex,
      text: text.slice(0, longestText),
      ...(text.length > longestText && { textTruncated: true, textLength: text.length }),
      fontName,
      fontSize,
      ...paintOf(),
      textRenderingMode,
    }
  }

  // Takes the box in local units and reports it in page points, while the commands stay local and
  // need the transform.
  function pathPaint([paint, data, box]: any[], operatorIndex: number) {
    const transform = then(state.matrix, toPage)
    const [left, bottom, right, top] = box as [number, number, number, number]
    // All four corners are mapped because a rotation or flip changes which one is the smallest.
    // With a transform of [1, 0, 0, -1, 0, 800], the box 10, 20, 110, 70 becomes x 10, y 730,
    // width 100, height 50.
    const corners = [
      at(transform, left, bottom),
      at(transform, right, bottom),
      at(transform, left, top),
      at(transform, right, top),
    ]
    const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
    const [x, y] = [Math.min(...xs), Math.min(...ys)]
    const { lineWidth, lineDash, lineDashOffset } = state
    return {
      kind: 'path',
      operatorIndex,
      paint: paintNames.get(paint as number) ?? 'unknown',
      bbox: { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y },
      transform,
      ...decodePdfPathCommands((data as [ArrayLike<number> | null])[0]),
      lineWidth,
      lineDash: lineDash.slice(0, longestDash),
      ...(lineDash.length > longestDash && { lineDashTruncated: true, lineDashLength: lineDash.length }),
      lineDashOffset,
      ...paintOf(),
    }
  }

  // A start past the end is pulled back to the total, which gives an empty answer that is not
  // truncated. With 120 paints, from 50 and limit 50, next is 100 and nextFrom is given.
  const first = Math.min(from, total)
  const next = first + values.length
  return {
    source: "The operators of the page's content, as the PDF renderer lists them.",
    truncated: next < total,
    total,
    from: first,
    returned: values.length,
    values,
    ...(next < total && { nextFrom: next }),
    limitations,
  }
}
