/*
 * Draws bent text as SVG paths over the plain text. Letters are first laid out flat with the
 * outlines of an open font, then a function from flat pixels to box pixels moves their points,
 * either between two edges or along an ellipse. Fonts load asynchronously, so the drawing is a
 * promise in the context's pending list, and until it is done the node holds just the plain text.
 * The font resolver and the parsed fonts are shared by all calls.
 */
import { type FontResolver, splitFamilyList } from '@/text/fonts'
import { type FontProgram, readFontProgram } from '@/text/glyphs'
import { createOpenFontResolver } from '@/text/fonts/view'
import type { PptxElementBase, PptxPaint, PptxRun, PptxTextBody } from '../../model'
import { isPainted } from '../paint/colors'
import { resolveFieldText } from './fields'
import { fontStack } from './fonts'
import { type Size, svgGradient } from '../paint/gradients'
import { classOf, createSvg, nextSerial } from '../nodes'
import type { SlideContext } from '../rendering'
import { runFontSize } from './run'
import { type TextCourse, type Warp, warpOf } from './warp-shapes'

type WarpedText = PptxElementBase & PptxPaint & PptxTextBody

let openFonts: FontResolver | undefined
/**
 * Parsed fonts by their bytes. A font that gave no program is kept as undefined, hence the check
 * with has: get alone would have it parsed again for every run.
 */
const programs = new WeakMap<Uint8Array, FontProgram | undefined>()

/** The outlines of the open font that stands for the run's. */
async function programOf(run: PptxRun, text: string): Promise<FontProgram | undefined> {
  openFonts ??= createOpenFontResolver()
  const [weight, style] = [run.bold ? 700 : 400, run.italic ? ('italic' as const) : ('normal' as const)]
  for (const family of splitFamilyList(fontStack(run, text))) {
    const { source } = await openFonts.resolve({
      format: 'pptx',
      family,
      weight,
      style,
      characters: text,
      purpose: 'export',
    })
    if (!(source instanceof Uint8Array)) continue
    if (!programs.has(source)) programs.set(source, readFontProgram(source))
    const program = programs.get(source)
    // Glyph 0 is a font's sign for a missing letter, so one such letter rules the family out and
    // the next is tried. White space needs no glyph, as it shows nothing.
    if (program && [...text].every((letter) => letter.trim() === '' || program.glyphOf(letter.codePointAt(0)!) > 0))
      return program
  }
  return undefined
}

/**
 * A letter in the flat layout: x and baseline are pixels from the block's top left corner, while
 * the outline stays in font units until it is bent.
 */
interface Letter {
  readonly run: PptxRun
  /** Outline in font units, upwards, from the letter's own origin. */
  readonly outline: string
  readonly x: number
  readonly baseline: number
  /** Pixels for a font unit. */
  readonly scale: number
}

interface Block {
  readonly letters: readonly Letter[]
  readonly width: number
  readonly height: number
}

/** Parts of the font size above and below the baseline that count for the height of the first and last line. */
const [ASCENT, DESCENT, LINE] = [0.78, 0.22, 1.2]

/** The text as it would stand without a warp, line by line. */
async function layOut(context: SlideContext, { paragraphs }: WarpedText): Promise<Block | undefined> {
  const lines: { letters: Letter[]; width: number; align: string }[] = []
  let [baseline, height] = [0, 0]
  for (const { runs, align = 'l' } of paragraphs) {
    // A paragraph without runs counts as size 1, since the maximum of nothing would be minus
    // infinity.
    const size = Math.max(...runs.map((run) => runFontSize(run, 1)), 1)
    // Every paragraph is one line. Two lines of size 20 have baselines at 15.6 and 39.6, and the
    // block is 39.6 + 4.4 = 44 high.
    baseline = lines.length === 0 ? size * ASCENT : baseline + size * LINE
    height = baseline + size * DESCENT
    const letters: Letter[] = []
    let x = 0
    for (const run of runs) {
      // Line breaks become spaces, because a paragraph isn't split into lines here.
      const shown = resolveFieldText(run, context).replaceAll('\n', ' ')
      const text = run.capitalization === 'all' ? shown.toUpperCase() : shown
      const program = await programOf(run, text)
      // One run without a usable font gives up the whole block, so that warped and plain text
      // never mix.
      if (!program) return undefined
      const scale = runFontSize(run, 1) / program.unitsPerEm
      for (const letter of text) {
        const glyph = program.glyphOf(letter.codePointAt(0)!)
        letters.push({ run, outline: program.outline(glyph), x, baseline, scale })
        // A glyph without an advance takes half an em. Character spacing of 3 adds 4 pixels, after
        // the last letter too.
        x += (program.advance(glyph) ?? program.unitsPerEm / 2) * scale + ((run.characterSpacing ?? 0) * 4) / 3
      }
    }
    lines.push({ letters, width: x, align })
  }
  const width = Math.max(0, ...lines.map((line) => line.width))
  // Nothing to draw, and the width is a divisor later on. A width above 0 also means that there is
  // at least one letter.
  if (!(width > 0)) return undefined
  const letters = lines.flatMap((line) => {
    // Lines are aligned within the widest one: a line of 60 in a block of 100 moves by 20 when
    // centred and by 40 when set right. Other alignments stay at the left.
    const shift = line.align === 'ctr' ? (width - line.width) / 2 : line.align === 'r' ? width - line.width : 0
    return line.letters.map((letter) => ({ ...letter, x: letter.x + shift }))
  })
  return { letters, width, height }
}

type Place = (x: number, y: number) => readonly [number, number]

/**
 * Scales the flat block to parts from 0 to 1 and the warped result to the box, so the text fills
 * the box whatever its font size.
 */
const between = ({ warp }: { readonly warp: Warp }, block: Block, box: Size): Place => {
  return (x, y) => {
    const [u, v] = warp(x / block.width, y / block.height)
    return [u * box.width, v * box.height]
  }
}

/** Along an ellipse, in the middle of its way; the baseline lies on the line. */
function along({ from, sweep }: TextCourse, block: Block, box: Size): Place {
  const [a, b] = [box.width / 2, box.height / 2]
  // Length of the arc in pixels: the swept share of an ellipse's circumference, by a common
  // approximation. A box of 200 x 200 and a sweep of 180 give about 314.
  const way = (Math.abs(sweep) / 360) * Math.PI * (3 * (a + b) - Math.sqrt((3 * a + b) * (a + 3 * b)))
  const baseline = block.letters[0]!.baseline
  return (x, y) => {
    // The text's middle lies at 0.5 of the arc. Text isn't shrunk: if it is longer than the arc,
    // it runs past 0 and 1. A text 100 wide on an arc of 314 starts at about 0.34.
    const part = 0.5 + (x - block.width / 2) / way
    const angle = ((from + sweep * part) * Math.PI) / 180
    const [cosine, sine] = [Math.cos(angle), Math.sin(angle)]
    const length = Math.hypot(b * cosine, a * sine) || 1
    // With a positive sweep letters point away from the centre, with a negative one towards it,
    // which keeps them upright along the lower half.
    const out = (baseline - y) * (sweep > 0 ? 1 : -1)
    return [a + a * cosine + (out * b * cosine) / length, b + b * sine + (out * a * sine) / length]
  }
}

/** Pieces into which each side of a letter is cut, so that it can bend. */
const PIECES = 6

/** The outline with every point moved to its place. */
function bent({ outline, x: left, baseline, scale }: Letter, place: Place): string {
  let data = ''
  let [x, y, startX, startY] = [0, 0, 0, 0]
  const put = (command: string, px: number, py: number) => {
    // Font outlines count upwards and the page downwards, so y is subtracted from the baseline.
    const [toX, toY] = place(left + px * scale, baseline - py * scale)
    data += `${command}${Math.round(toX * 100) / 100} ${Math.round(toY * 100) / 100}`
  }
  const draw = (points: readonly (readonly [number, number])[]) => {
    // The pen's place is the first control point, so the same steps serve straight lines and
    // curves. Straight lines are cut as well, or they would stay straight in a bent text.
    const all = [[x, y] as const, ...points]
    for (let piece = 1; piece <= PIECES; piece += 1) {
      const t = piece / PIECES
      // The point on a curve of any degree, by halving between its control points.
      let level = all
      while (level.length > 1) {
        level = level.slice(1).map(([bx, by], i) => {
          const [ax, ay] = level[i]!
          return [ax + (bx - ax) * t, ay + (by - ay) * t] as const
        })
      }
      put('L', level[0]![0], level[0]![1])
    }
    ;[x, y] = points.at(-1)!
  }
  // Expects relative commands in lower case, with one segment for each line or curve command.
  for (const [, command, list] of outline.matchAll(/([a-z])([^a-z]*)/gi)) {
    const numbers = (list!.match(/-?(?:\d+\.?\d*|\.\d+)/g) ?? []).map(Number)
    if (command === 'm') {
      ;[x, y] = [x + numbers[0]!, y + numbers[1]!]
      ;[startX, startY] = [x, y]
      put('M', x, y)
    } else if (command === 'z') {
      // The closing side is drawn in pieces too, since Z alone would close it with a straight
      // line. It also takes the pen back to the start, from which a following m counts.
      draw([[startX, startY]])
      data += 'Z'
    } else if (command === 'h') draw([[x + numbers[0]!, y]])
    else if (command === 'v') draw([[x, y + numbers[0]!]])
    else {
      const points = Array.from(
        { length: numbers.length / 2 },
        (_, i) => [numbers[2 * i]!, numbers[2 * i + 1]!] as const,
      )
      // All pairs count from the segment's start, not from one another: at (10, 0), q 5 5 10 0
      // gives the points (15, 5) and (20, 0).
      const [fromX, fromY] = [x, y]
      draw(points.map(([dx, dy]) => [fromX + dx, fromY + dy] as const))
    }
  }
  return data
}

/**
 * Draws text that fills its shape or runs along a line, over the plain text, which stays for editing and reading aloud.
 * Without a font whose outlines may be read the plain text is shown.
 */
export function paintTextWarp(context: SlideContext, node: HTMLElement, element: WarpedText): void {
  const { textWarp, width, height, padding = {} } = element
  const shape = textWarp && warpOf(textWarp.type, textWarp.adjustments)
  if (!shape) return
  const { left = 9.6, top = 4.8, right = 9.6, bottom = 4.8 } = padding
  const box = { width: Math.max(1, width - left - right), height: Math.max(1, height - top - bottom) }
  const draw = async () => {
    const block = await layOut(context, element)
    if (!block) return
    const place = 'warp' in shape ? between(shape, block, box) : along(shape.course, block, box)
    const layer = createSvg(context.document, 'svg', {
      class: classOf('layer', 'text-warp'),
      viewBox: `${-left} ${-top} ${width} ${height}`,
      preserveAspectRatio: 'none',
      'aria-hidden': 'true',
    })
    const outlines = new Map<PptxRun, string>()
    // Letters of a run are joined into one path, so each run needs one fill and one stroke.
    for (const letter of block.letters) outlines.set(letter.run, (outlines.get(letter.run) ?? '') + bent(letter, place))
    for (const [run, d] of outlines) {
      const { fillGradient, color = '#000000', outline } = run
      // References by url(#id) are looked up in the whole document, so ids must differ between
      // texts and slides.
      const id = `qrn-kit-pptx-gradient-${nextSerial()}`
      if (fillGradient) layer.append(svgGradient(context.document, id, fillGradient, box))
      layer.append(
        createSvg(context.document, 'path', {
          d,
          fill: fillGradient ? `url(#${id})` : isPainted(color) ? color : 'none',
          ...(outline && { stroke: outline.color ?? color, 'stroke-width': outline.width ?? 1 }),
        }),
      )
    }
    // Comes after everything that can fail, so a failed drawing leaves the node as it was.
    node.classList.add(classOf('has-warp'))
    node.append(layer)
  }
  // Where the font can't be fetched, the plain text stays.
  context.pending.push(draw().catch(() => {}))
}
