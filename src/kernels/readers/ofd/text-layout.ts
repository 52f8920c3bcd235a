import { attribute, children, numberOf, numbersOf, type OfdElement, ownText } from './markup'
import type { OfdFont } from './fonts'

/** A glyph or a character at its place in the object's space, in millimetres. */
export interface PlacedGlyph {
  readonly text: string
  /** Of the font that the document brings; nothing where the system draws the character. */
  readonly glyph: number | undefined
  readonly x: number
  readonly y: number
  readonly advance: number
}

/** Characters that share a baseline. */
export interface TextLine {
  readonly glyphs: readonly PlacedGlyph[]
  /** The document doesn't say where each character stands: the system's font decides. */
  readonly isFree: boolean
}

/** The steps to the next characters, where "g 3 5" means 5 three times. */
export function readSteps(text: string | undefined): number[] {
  const tokens = text?.match(/g|[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi) ?? []
  const steps: number[] = []
  for (let at = 0; at < tokens.length; at++) {
    if (tokens[at]!.toLowerCase() === 'g') {
      const [count, step] = [Number(tokens[at + 1]), Number(tokens[at + 2])]
      for (let index = 0; index < Math.min(count, 100_000); index++) steps.push(step)
      at += 2
    } else steps.push(Number(tokens[at]))
  }
  return steps.filter(Number.isFinite)
}

interface Unit {
  readonly text: string
  readonly glyph: number | undefined
}

/** Characters, and glyphs where the object names them. Several characters may share one, and the other way round. */
function unitsOf(object: OfdElement, texts: readonly string[], font: OfdFont): Unit[][] {
  const transforms = children(object, 'CGTransform').map((transform) => ({
    start: numberOf(attribute(transform, 'CodePosition')) ?? 0,
    codes: numberOf(attribute(transform, 'CodeCount')) ?? 1,
    glyphs: children(transform, 'Glyphs').flatMap((glyphs) => numbersOf(ownText(glyphs))),
  }))
  let position = 0
  return texts.map((text) => {
    const characters = Array.from(text)
    const units: Unit[] = []
    for (let index = 0; index < characters.length;) {
      const place = position + index
      const transform = transforms.find(({ start, codes }) => place >= start && place < start + codes)
      const isWhole = transform && place === transform.start && index + transform.codes <= characters.length
      const isOneToOne = transform?.glyphs.length === transform?.codes
      if (!transform || (isOneToOne ? !font.program : !isWhole)) {
        const glyph = font.program?.glyphOf(characters[index]!.codePointAt(0)!) || undefined
        units.push({ text: characters[index++]!, glyph })
      } else if (isOneToOne) {
        const glyph = font.program!.numbered(transform.glyphs[place - transform.start]!)
        units.push({ text: characters[index++]!, glyph })
      } else {
        const covered = characters.slice(index, index + transform.codes).join('')
        transform.glyphs.forEach((named, at) => {
          units.push({ text: at ? '' : covered, glyph: font.program?.numbered(named) })
        })
        index += transform.codes
      }
    }
    position += characters.length
    return units
  })
}

const isWide = (text: string) =>
  /[\u{1100}-\u{11ff}\u{2e80}-\u{a4cf}\u{ac00}-\u{d7af}\u{f900}-\u{faff}\u{fe30}-\u{fe4f}\u{ff00}-\u{ff60}\u{20000}-\u{3ffff}]/u.test(
    text,
  )

function advanceOf({ text, glyph }: Unit, { program }: OfdFont): number {
  const own = glyph === undefined ? undefined : program?.advance(glyph)
  return own === undefined ? (isWide(text) ? 1 : 0.5) : own / program!.unitsPerEm
}

/** Where the characters of a text object stand. */
export function layOutText(object: OfdElement, font: OfdFont): TextLine[] {
  const size = numberOf(attribute(object, 'Size')) ?? 3.53
  const stretch = numberOf(attribute(object, 'HScale')) ?? 1
  const direction = numberOf(attribute(object, 'ReadDirection')) ?? 0
  const [across, down] = [Math.cos((direction * Math.PI) / 180), Math.sin((direction * Math.PI) / 180)]
  const codes = children(object, 'TextCode')
  const units = unitsOf(object, codes.map(textOf), font)
  let [startX, startY] = [0, 0]
  return codes.map((code, index) => {
    startX = numberOf(attribute(code, 'X')) ?? startX
    startY = numberOf(attribute(code, 'Y')) ?? startY
    const [stepsX, stepsY] = [readSteps(attribute(code, 'DeltaX')), readSteps(attribute(code, 'DeltaY'))]
    const hasSteps = stepsX.length + stepsY.length > 0
    let [x, y] = [startX, startY]
    const glyphs = units[index]!.map((unit, at): PlacedGlyph => {
      const advance = advanceOf(unit, font) * size * stretch
      const place = { text: unit.text, glyph: unit.glyph, x, y, advance }
      x += hasSteps ? (stepsX[at] ?? stepsX.at(-1) ?? 0) : advance * across
      y += hasSteps ? (stepsY[at] ?? stepsY.at(-1) ?? 0) : advance * down
      return place
    })
    return { glyphs, isFree: !hasSteps && direction === 0 }
  })
}

/** Line breaks and the blanks around them come from how the file is laid out. */
const textOf = (code: OfdElement) =>
  ownText(code)
    .replaceAll(/^\s*\n\s*|\s*\n\s*$/g, '')
    .replaceAll(/[\r\n\t]/g, ' ')
