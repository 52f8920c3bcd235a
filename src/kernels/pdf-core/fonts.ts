import { Font as StandardMetrics, FontNames } from '@pdf-lib/standard-fonts'
import { readCharacterMap } from './character-map'
import { type Matrix, matrixOf, movedBox, readContent } from './content'
import type { PdfFile } from './file'
import { isDict, isList, isName, type PdfDict, PdfStream, type PdfValue } from './objects'
import { readBox } from './pages'
import { knownCharacters, readUnicodeMap } from './unicode-map'

type Reach = readonly [low: number, high: number]

/** A sign as a text shows it. Lengths are those at size 1. */
export interface ShownGlyph {
  /** Where its code stands in the string. */
  readonly start: number
  readonly end: number
  /** How far the text goes on: to the right, or down in vertical text (then negative). */
  readonly advance: number
  /** The space between words is added to it. */
  readonly isWordSpace: boolean
  readonly text: string | undefined
  /** How far it reaches below and above its line. */
  readonly reach: Reach
  /** Where a sign of vertical text stands: from its origin to the middle of its top. */
  readonly origin?: readonly [number, number]
}

export interface ReadFont {
  readonly isVertical: boolean
  /** Type 3: its signs are drawings. */
  readonly isDrawn: boolean
  glyphs(bytes: Uint8Array): ShownGlyph[]
}

/** Of nearly all letters in nearly all fonts. */
const usualReach: Reach = [-0.2, 0.8]

const standardNames = new Set<string>(Object.values(FontNames))

/** What a font tells about the places of its signs; undefined when it doesn't tell enough. */
export function readFont(file: PdfFile, value: PdfValue): ReadFont | undefined {
  const dict = file.dict(value)
  if (!dict) return undefined
  return isName(dict.raw('Subtype'), 'Type0') ? compositeFont(file, dict) : simpleFont(file, dict)
}

function simpleFont(file: PdfFile, dict: PdfDict): ReadFont | undefined {
  const isDrawn = isName(dict.raw('Subtype'), 'Type3')
  const glyphMatrix = isDrawn ? matrixOf(file, dict.raw('FontMatrix')) : undefined
  const scale = glyphMatrix ? Math.abs(glyphMatrix[0]) : 1 / 1000
  const widths = file.list(dict.raw('Widths')).map((width) => file.number(width))
  const first = file.number(dict.raw('FirstChar')) ?? 0
  const descriptor = file.dict(dict.raw('FontDescriptor'))
  const missing = file.number(descriptor?.raw('MissingWidth'))
  const baseName = (file.name(dict.raw('BaseFont')) ?? '').replace(/^[A-Z]{6}\+/, '')
  const metrics = widths.length ? undefined : standardMetrics(baseName)
  if (!widths.length && !metrics && !isDrawn) return undefined
  const text = readUnicodeMap(file, dict)
  const width = (code: number) => widths[code - first] ?? metrics?.(code) ?? missing ?? 0
  const reach = glyphMatrix ? reachOfDrawings(file, dict, glyphMatrix) : () => usualReach
  return {
    isVertical: false,
    isDrawn,
    glyphs: (bytes) =>
      Array.from(bytes, (code, index) => ({
        start: index,
        end: index + 1,
        advance: width(code) * scale,
        isWordSpace: code === 32,
        text: text(code),
        reach: reach(code),
      })),
  }
}

/** How far each drawing reaches: as it says itself, or else as all of its font do. */
function reachOfDrawings(file: PdfFile, font: PdfDict, matrix: Matrix): (code: number) => Reach {
  const heights = (box: readonly [number, number, number, number]): Reach => {
    const [, low, , high] = movedBox(matrix, box)
    return high > low ? [low, high] : usualReach
  }
  const all = heights(readBox(file, font.raw('FontBBox')) ?? [0, 0, 0, 0])
  const drawings = file.dict(font.raw('CharProcs'))
  const names = drawingNames(file, font)
  const known = new Map<number, Reach>()
  const read = (code: number): Reach => {
    const drawing = file.get(drawings?.raw(names.get(code) ?? ''))
    if (!(drawing instanceof PdfStream)) return all
    const [first] = readContent(file.decode(drawing).data)
    if (first?.operator !== 'd1') return all
    const [, , left, low, right, high] = first.operands.map((value) => (typeof value === 'number' ? value : 0))
    return heights([left!, low!, right!, high!])
  }
  return (code) => {
    const reach = known.get(code) ?? read(code)
    known.set(code, reach)
    return reach
  }
}

/** Widths of the fonts that files needn't bring, by the codes of the usual encoding. */
function standardMetrics(baseName: string): ((code: number) => number | undefined) | undefined {
  const bold = /bold/i.test(baseName)
  const slanted = /italic|oblique/i.test(baseName)
  const family = /courier/i.test(baseName) ? 'Courier' : /times/i.test(baseName) ? 'Times' : 'Helvetica'
  const style = family === 'Times' ? ['Roman', 'Italic', 'Bold', 'BoldItalic'] : ['', 'Oblique', 'Bold', 'BoldOblique']
  const suffix = style[(bold ? 2 : 0) + (slanted ? 1 : 0)]!
  const name = standardNames.has(baseName) ? baseName : `${family}${suffix && `-${suffix}`}`
  const font = StandardMetrics.load(name as FontNames)
  const { names } = knownCharacters(name === 'Symbol' || name === 'ZapfDingbats' ? name : 'WinAnsi')
  return (code) => font.getWidthOfGlyph(names.get(code) ?? 'space') ?? undefined
}

function compositeFont(file: PdfFile, dict: PdfDict): ReadFont | undefined {
  const map = readCharacterMap(file, dict.raw('Encoding'))
  const descendant = file.dict(file.list(dict.raw('DescendantFonts'))[0])
  if (!map || !descendant) return undefined
  const usual = file.number(descendant.raw('DW')) ?? 1000
  const widths = new Map<number, number>()
  spread(file, descendant.raw('W'), 1, (cid, [width]) => widths.set(cid, width!))
  const [usualTop = 880, usualStep = -1000] = file.numbers(descendant.raw('DW2'), 2) ?? []
  const steps = new Map<number, readonly number[]>()
  if (map.isVertical) spread(file, descendant.raw('W2'), 3, (cid, values) => steps.set(cid, values))
  const textOf = readUnicodeMap(file, dict)
  return {
    isVertical: map.isVertical,
    isDrawn: false,
    glyphs(bytes) {
      const glyphs: ShownGlyph[] = []
      for (let start = 0; start < bytes.length;) {
        const { length, cid } = map.next(bytes, start)
        const end = Math.min(bytes.length, start + length)
        const width = widths.get(cid) ?? usual
        const isWordSpace = length === 1 && bytes[start] === 32
        const reach = usualReach
        const text = textOf(bytes.subarray(start, end).reduce((sum, byte) => sum * 256 + byte, 0))
        if (map.isVertical) {
          const [step = usualStep, x = width / 2, y = usualTop] = steps.get(cid) ?? []
          glyphs.push({ start, end, advance: step / 1000, isWordSpace, text, reach, origin: [x / 1000, y / 1000] })
        } else glyphs.push({ start, end, advance: width / 1000, isWordSpace, text, reach })
        start = end
      }
      return glyphs
    },
  }
}

/** Lists of widths: "first [a b c]" or "first last a". */
function spread(
  file: PdfFile,
  value: PdfValue,
  size: number,
  set: (cid: number, values: readonly number[]) => void,
): void {
  const entries = file.list(value).map((entry) => file.get(entry))
  for (let index = 0; index < entries.length;) {
    const first = entries[index]
    const second = entries[index + 1]
    if (typeof first !== 'number') return
    if (isList(second)) {
      const values = second.map((entry) => file.number(entry) ?? 0)
      for (let at = 0; at + size <= values.length; at += size) set(first + at / size, values.slice(at, at + size))
      index += 2
    } else {
      const values = entries.slice(index + 2, index + 2 + size).map((entry) => (typeof entry === 'number' ? entry : 0))
      if (typeof second !== 'number' || second - first > 0xffff) return
      for (let cid = first; cid <= second; cid++) set(cid, values)
      index += 2 + size
    }
  }
}

/** Type 3 fonts bring drawings instead of outlines. */
export const glyphDrawings = (file: PdfFile, value: PdfValue): PdfDict | undefined => {
  const dict = file.get(value)
  return isDict(dict) && isName(dict.raw('Subtype'), 'Type3') ? file.dict(dict.raw('CharProcs')) : undefined
}

/** The drawing that stands for each code of a Type 3 font, by its name. */
export function drawingNames(file: PdfFile, font: PdfDict): ReadonlyMap<number, string> {
  const names = new Map<number, string>()
  let code = 0
  for (const entry of file.list(file.dict(font.raw('Encoding'))?.raw('Differences'))) {
    const value = file.get(entry)
    if (typeof value === 'number') code = value
    else if (isName(value)) names.set(code++, value.text)
  }
  return names
}
