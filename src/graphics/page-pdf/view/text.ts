import type { TextItem } from '../plan'
import { middleColor } from './background-layers'
import { readColor } from './color'
import { directedParts } from './directions'
import type { ElementFacts } from './element-facts'
import { inMathItalics } from './math-italics'
import type { PageSpace } from './page-space'
import { boxOfText, rangeOf } from './ranges'
import { forgetWordWidths, wordsInLines } from './words-in-lines'

/** A piece of text where it stands on the screen. */
interface Piece {
  readonly text: string
  /** What is read there, where something else is drawn. */
  readonly actualText?: string
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  /** Along the text, where it is stretched to that. */
  readonly length?: number
}

export interface Face {
  readonly family: string
  readonly families: string
  readonly size: number
  readonly weight: number
  readonly isItalic: boolean
  readonly color: string
  readonly alpha: number
  readonly letterSpacing: number
  readonly isKerned: boolean
  /** The part of the line's height that lies above the baseline. */
  readonly ascent: number
  readonly belowMiddle: number
  readonly hyphenWidth: number
  readonly outline?: NonNullable<TextItem['outline']>
}

const meter = () => document.createElement('canvas').getContext('2d')!
let context: CanvasRenderingContext2D | undefined
/** Setting the same font again costs as much as another one. */
let meterFont = ''

/** Open fonts for what a page leaves to the browser or to the interface. */
const GENERIC: Readonly<Record<string, string>> = {
  serif: 'Tinos',
  math: 'Tinos',
  'sans-serif': 'Arimo',
  'system-ui': 'Arimo',
  monospace: 'Cousine',
  'Vornhall Interface': 'Arimo',
  'Vornhall Interface Mono': 'Cousine',
}
const usedFamilies = new Map<string, string>()

/** The first family of a list that there is: letters of others would be as wide as those that stand in for them. */
function usedFamily(list: string): string {
  const known = usedFamilies.get(list)
  if (known !== undefined) return known
  context ??= meter()
  const names = list.match(/"[^"]*"|'[^']*'|[^,]+/g)?.map((name) => name.trim().replace(/^["']|["']$/g, '')) ?? []
  const widthIn = (families: string) => {
    context!.font = meterFont = `72px ${families}`
    return context!.measureText('mmwwiiAgQ@').width
  }
  const isThere = (name: string) =>
    GENERIC[name] !== undefined ||
    ['serif', 'monospace'].some((other) => widthIn(`${JSON.stringify(name)}, ${other}`) !== widthIn(other))
  const found = names.find(isThere) ?? names[0] ?? 'Arial'
  const family = GENERIC[found] ?? found
  usedFamilies.set(list, family)
  return family
}

/** Digits and signs between them stand beside one another as they are, whatever the number. */
const NUMBER = /^[\d.,:%+\-/ ]*$/

/** Tells how wide texts are on one line, in pixels of their style. */
export function createMeter({
  fontStyle,
  fontWeight,
  fontSize,
  fontFamily,
  letterSpacing,
}: CSSStyleDeclaration): (text: string) => number {
  const font = `${fontStyle} ${fontWeight} ${fontSize} ${fontFamily}`
  const spacing = parseFloat(letterSpacing) || 0
  const signs = new Map<string, number>()
  const measure = (text: string) => {
    context ??= meter()
    if (meterFont !== font) context.font = meterFont = font
    return context.measureText(text).width
  }
  const widthOfSign = (sign: string) => {
    let width = signs.get(sign)
    if (width === undefined) signs.set(sign, (width = measure(sign)))
    return width
  }
  return (text) => {
    let width = 0
    if (NUMBER.test(text)) for (const sign of text) width += widthOfSign(sign)
    else width = measure(text)
    return width + spacing * (text.length - 1)
  }
}

interface FontMetrics {
  readonly ascent: number
  /** How far below the middle of its line the page sets the foot of letters. Pixels. */
  readonly belowMiddle: number
  readonly hyphenWidth: number
}
const metrics = new Map<string, FontMetrics>()

/** Fonts may still load between two exports, but not while pages are read. */
export function forgetFonts(): void {
  metrics.clear()
  usedFamilies.clear()
  forgetWordWidths()
}

function metricsOf(font: string): FontMetrics {
  let found = metrics.get(font)
  if (!found) {
    context ??= meter()
    context.font = meterFont = font
    const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = context.measureText('x')
    found = {
      ascent: ascent + descent > 0 ? ascent / (ascent + descent) : 0.8,
      belowMiddle: (ascent - descent) / 2,
      hyphenWidth: context.measureText('-').width,
    }
    metrics.set(font, found)
  }
  return found
}

const faces = new WeakMap<CSSStyleDeclaration, Face>()

export function faceOf(style: CSSStyleDeclaration, isSvg: boolean): Face {
  const known = faces.get(style)
  if (known) return known
  const size = parseFloat(style.fontSize)
  const { fontFamily, fontWeight, fontStyle } = style
  const painted = isSvg ? style.fill : style.getPropertyValue('-webkit-text-fill-color')
  // Letters that let a gradient through are written in the colour of its middle.
  const behind = style.backgroundClip === 'text' ? middleColor(style.backgroundImage) : undefined
  const color = readColor(painted) ?? behind ?? (style.backgroundClip === 'text' ? readColor(style.color) : undefined)
  const outlineWidth = isSvg ? 0 : parseFloat(style.getPropertyValue('-webkit-text-stroke-width')) || 0
  const outlineColor = outlineWidth > 0 ? readColor(style.getPropertyValue('-webkit-text-stroke-color')) : undefined
  const face = {
    ...metricsOf(`${fontStyle} ${fontWeight} ${size}px ${fontFamily}`),
    family: usedFamily(fontFamily),
    families: fontFamily,
    size,
    weight: Number(fontWeight) || 400,
    isItalic: fontStyle !== 'normal',
    color: color?.hex ?? '',
    alpha: (color?.alpha ?? 0) * (isSvg ? Number(style.fillOpacity) : 1),
    letterSpacing: parseFloat(style.letterSpacing) || 0,
    isKerned: style.fontKerning !== 'none',
    ...(outlineColor && { outline: { color: outlineColor.hex, width: outlineWidth } }),
  }
  faces.set(style, face)
  return face
}

/** Marks that only say how a text runs stand between words, too: few fonts have them, and others would draw the words. */
const WORDS = /[^\s\u200b\u200e\u200f\u202a-\u202e\u2060\u2066-\u2069]+/g
/** Capitals and the rest, which small capitals draw in another size. */
const CAPITALS = /[\p{Lu}\p{N}\p{P}]+|[^\p{Lu}\p{N}\p{P}]+/gu
/** Signs that have the room of a letter, and often give half of it away. */
const OPENING = '「『（《【〈〔［｛〖'
const CLOSING = '、。，．」』）》】〉〕］｝〗'
const CENTRED = '・：；'
const EAST_ASIAN_SIGNS = `${OPENING}${CLOSING}${CENTRED}`
const HAS_EAST_ASIAN_SIGN = /[\u3001-\u301f\u30fb\uff01-\uff5d]/
const BETWEEN_SIGNS = new RegExp(`[${EAST_ASIAN_SIGNS}]|[^${EAST_ASIAN_SIGNS}]+`, 'gu')
const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' })

/** Where a sign of that kind stands in less than its whole room. */
function placeOfSign(text: string): TextItem['place'] {
  if (text.length !== 1) return undefined
  if (CLOSING.includes(text)) return 'start'
  if (CENTRED.includes(text)) return 'middle'
  return OPENING.includes(text) ? 'end' : undefined
}

const hyphenated = (text: string) => (text.endsWith('\u00ad') ? `${text.slice(0, -1)}-` : text)

/** The pieces of some characters, one for each line that they stand on. */
function piecesOf(node: Text, start: number, end: number, hyphen?: string): Piece[] {
  const text = node.data.slice(start, end)
  const boxes = rangeOf(node, start, end).getClientRects()
  const [first] = boxes
  if (!first) return []
  if (boxes.length === 1 && !(node.parentElement instanceof SVGElement)) {
    return [{ text, left: first.left, top: first.top, width: first.width, height: first.height }]
  }
  // A stop that hangs behind the line takes no room and is seen all the same.
  if (boxes.length === 1 || [...boxes].filter(({ width }) => width > 0).length === 1) {
    const { left, top, width, height } = boxOfText(node, start, end)
    return [{ text, left, top, width, height }]
  }
  const lines: { text: string; left: number; top: number; right: number; bottom: number }[] = []
  for (const { segment, index } of graphemes.segment(text)) {
    const place = boxOfText(node, start + index, start + index + segment.length)
    const { left, top, right, bottom, height } = place
    const line = lines.at(-1)
    // Lines may lie closer than their letters are high.
    if (line && Math.abs(top - line.top) < height / 2) {
      line.text += segment
      line.left = Math.min(left, line.left)
      line.right = Math.max(right, line.right)
    } else lines.push({ text: segment, left, top, right, bottom })
  }
  return lines.map(({ text: part, left, top, right, bottom }, index) => {
    const isBroken = index < lines.length - 1
    const isHyphenated = isBroken && hyphen !== undefined && /\p{L}$/u.test(part) && !/\p{Lo}$/u.test(part)
    const shown = isHyphenated ? part + hyphen : isBroken ? hyphenated(part) : part
    return { text: shown, left, top, width: right - left, height: bottom - top }
  })
}

/** The place of characters that their drawing stretches to a given length, which ranges leave out. */
function stretchedPiece(node: Text, start: number, end: number): Piece | undefined {
  const element = node.parentElement
  if (!(element instanceof SVGTextContentElement) || !element.hasAttribute('textLength')) return undefined
  const matrix = element.getScreenCTM()
  if (!matrix || end > element.getNumberOfChars()) return undefined
  const { y, height } = element.getExtentOfChar(start)
  const [from, to] = [element.getStartPositionOfChar(start).x, element.getEndPositionOfChar(end - 1).x]
  const middle = new DOMPoint((from + to) / 2, y + height / 2).matrixTransform(matrix)
  const length = (to - from) * Math.hypot(matrix.a, matrix.b)
  return { text: node.data.slice(start, end), left: middle.x, top: middle.y, width: 0, height: 0, length }
}

function transformed(text: string, { textTransform, fontVariantCaps }: CSSStyleDeclaration): string {
  if (textTransform === 'uppercase' || fontVariantCaps === 'small-caps') return text.toLocaleUpperCase()
  if (textTransform === 'lowercase') return text.toLocaleLowerCase()
  return textTransform === 'capitalize' ? text.replace(/^\p{L}/u, (letter) => letter.toLocaleUpperCase()) : text
}

/** A text item, with how it is turned about its middle. */
export interface TurnedText {
  readonly item: TextItem
  /** Around it on the screen. */
  readonly box: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>
  readonly turn?: readonly [number, number, number, number]
}

export interface TextSurroundings {
  /** Of text in a drawing, from its own coordinates to the screen. */
  readonly svg?: DOMMatrix | undefined
  /** Letters of both directions may stand in the same line. */
  readonly mixesDirections: boolean
}

/** The words of a text node. Each has a place of its own, so that lines are as wide as on the screen. */
export function captureText(
  node: Text,
  facts: ElementFacts,
  space: PageSpace,
  { svg, mixesDirections }: TextSurroundings,
): TurnedText[] {
  const { style } = facts
  const face = faceOf(style, svg !== undefined)
  if (!face.alpha && !face.outline) return []
  const isSmallCaps = style.fontVariantCaps === 'small-caps'
  const isVertical = style.writingMode.startsWith('vertical')
  const hyphen = style.hyphens === 'auto' ? '-' : undefined
  const small = { ...face, size: face.size * 0.7 }
  const signs = HAS_EAST_ASIAN_SIGN.test(node.data) ? BETWEEN_SIGNS : undefined
  const cut = isVertical ? STANDING : isSmallCaps ? CAPITALS : signs
  const plain = svg || cut || mixesDirections ? undefined : wordsInLines(node, facts)
  if (plain) return plain.map((word) => placed(word, facts, face, space, svg))
  const texts: TurnedText[] = []
  for (const word of node.data.matchAll(WORDS)) {
    const parts = cut ? [...word[0].matchAll(cut)] : [word]
    for (const part of parts) {
      const start = word.index + (cut ? part.index : 0)
      const isSmall = isSmallCaps && part[0] !== part[0].toLocaleUpperCase()
      const end = start + part[0].length
      const stretched = stretchedPiece(node, start, end)
      const pieces = stretched
        ? [stretched]
        : mixesDirections && !isVertical
          ? directedParts(node, start, end, facts)
          : piecesOf(node, start, end, hyphen)
      for (const piece of pieces) texts.push(placed(piece, facts, isSmall ? small : face, space, svg))
    }
  }
  return texts
}

/** Of vertical text these letters stand upright, each below the one before; all others lie on their side. */
const UPRIGHT = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}、。，．！？：；]/u
const STANDING = new RegExp(
  `${UPRIGHT.source}|[${OPENING}${CLOSING}]|[^${UPRIGHT.source.slice(1, -1)}${OPENING}${CLOSING}]+`,
  'gu',
)
/** Stops stand at the upper right instead of the lower left. */
const STOP = /^[、。，．]$/
const STOP_SHIFT = 0.6
/** Fonts that have these at the left of level text have them at the right of upright lines. */
const MARK = /^[！？：；]$/

/** How far the middle of a sign lies left of that of its room, in ems. */
function offCentre(text: string, { fontStyle, fontWeight, fontFamily }: CSSStyleDeclaration): number {
  context ??= meter()
  context.font = meterFont = `${fontStyle} ${fontWeight} 100px ${fontFamily}`
  const { width, actualBoundingBoxLeft: left, actualBoundingBoxRight: right } = context.measureText(text)
  return (width - right + left) / 200
}

/** From the baseline of an ideograph up to its middle, in ems. */
const IDEOGRAPH_MIDDLE = 0.38

function placed(
  piece: Piece,
  { style, turn, zoom, opacity, underlinedBy, struckBy }: ElementFacts,
  face: Face,
  space: PageSpace,
  svg: DOMMatrix | undefined,
): TurnedText {
  const { scale } = space
  const stretch = svg ? Math.sqrt(Math.abs(svg.a * svg.d - svg.b * svg.c)) || 1 : zoom
  const matrix = svg ? new DOMMatrix([svg.a / stretch, svg.b / stretch, svg.c / stretch, svg.d / stretch, 0, 0]) : turn
  const isVertical = style.writingMode.startsWith('vertical')
  const isSideways = isVertical && !UPRIGHT.test(piece.text)
  const isStanding = isVertical && !isSideways
  const all = isSideways ? (matrix ?? new DOMMatrix()).multiply(new DOMMatrix([0, 1, -1, 0, 0, 0])) : matrix
  const isTurned = all !== undefined && (Math.abs(all.b) > 1e-3 || all.a < 0 || all.d < 0)
  const text = transformed(piece.text.replaceAll('\u00ad', ''), style)
  const size = face.size * stretch
  let { width, height } = piece
  const line = size * 1.2
  if (piece.length !== undefined) {
    width = piece.length
    height = line
  } else if (isTurned) {
    // Of a turned text the screen tells only the box around it.
    const [across, down] = [Math.abs(all.a), Math.abs(all.b)]
    width = across > down ? (piece.width - line * down) / across : (piece.height - line * across) / down
    height = line
  }
  const place = placeOfSign(piece.text)
  let middleX = piece.left + piece.width / 2
  let middleY = piece.top + piece.height / 2
  if (isStanding) {
    // The box of a letter that stands in vertical text is as wide as its line. Signs may have less than a whole height.
    middleY = piece.top + (place === 'start' ? size : piece.height - face.letterSpacing * stretch) / 2
    width = size
    if (STOP.test(piece.text)) {
      middleX += size * STOP_SHIFT
      middleY -= size * STOP_SHIFT
    } else if (MARK.test(piece.text)) middleX += 2 * size * offCentre(piece.text, style)
  }
  const hasHyphen = piece.text.endsWith('-') && style.hyphens === 'auto'
  const spacing = isStanding ? 0 : face.letterSpacing * stretch
  const drawnWidth = Math.max(0, width - spacing) + (hasHyphen ? face.hyphenWidth * stretch : 0)
  const isVariable = style.textTransform === 'math-auto'
  const variable = isVariable ? inMathItalics(text) : undefined
  const actualText = variable === undefined ? piece.actualText : text
  const item: TextItem = {
    kind: 'text',
    text: variable ?? text,
    ...(actualText !== undefined && { actualText }),
    x: space.x(middleX - width / 2),
    baseline: space.y(isStanding ? middleY + size * IDEOGRAPH_MIDDLE : middleY - height / 2 + height * face.ascent),
    width: drawnWidth * scale,
    ...(place && !isStanding && { place }),
    fontFamily: face.family,
    cssFontFamily: face.families,
    fontSize: size * scale,
    fontWeight: face.weight,
    fontStyle: face.isItalic ? 'italic' : 'normal',
    color: face.color,
    opacity: opacity * face.alpha,
    ...(face.isKerned && { isKerned: true }),
    ...(spacing && { letterSpacing: spacing * scale }),
    ...(face.outline && { outline: { ...face.outline, width: face.outline.width * stretch * scale } }),
    // Of straight text the lines are drawn by themselves, spaces included.
    ...(isTurned && underlinedBy && { underline: width * scale }),
    ...(isTurned && struckBy && { strikethrough: width * scale }),
  }
  return isTurned ? { item, box: piece, turn: [all.a, all.b, all.c, all.d] } : { item, box: piece }
}

/** Small text that a style sheet centres above an element's own. */
export function captureTextAbove(element: Element, text: string, facts: ElementFacts, space: PageSpace): TextItem[] {
  const style = getComputedStyle(element, '::before')
  const face = faceOf(facts.style, false)
  if (!text || !face.alpha || style.display === 'none') return []
  const size = parseFloat(style.fontSize)
  context ??= meter()
  context.font = meterFont = `${face.weight} ${size}px ${style.fontFamily}`
  const { left, right, top, bottom } = element.getBoundingClientRect()
  const { scale } = space
  const height = size * facts.zoom
  const itemOf = (piece: string, middleX: number, baseline: number): TextItem => {
    const width = context!.measureText(piece).width * facts.zoom
    return {
      kind: 'text',
      text: piece,
      x: space.x(middleX - width / 2),
      baseline: space.y(baseline),
      width: width * scale,
      fontFamily: usedFamily(style.fontFamily),
      cssFontFamily: style.fontFamily,
      fontSize: height * scale,
      fontWeight: face.weight,
      fontStyle: 'normal',
      color: face.color,
      opacity: facts.opacity * face.alpha,
    }
  }
  if (!facts.style.writingMode.startsWith('vertical')) return [itemOf(text, (left + right) / 2, top - size * 0.05)]
  // Beside vertical text it stands at the right, each letter below the one before.
  const letters = Array.from(text)
  const first = (top + bottom - letters.length * height) / 2
  return letters.map((letter, index) =>
    itemOf(letter, right + height / 2, first + (index + 0.5 + IDEOGRAPH_MIDDLE) * height),
  )
}

/** Text that a style sheet puts behind an element's own, such as the dots before a page number. */
export function captureTextBehind(element: Element, text: string, facts: ElementFacts, space: PageSpace): TextItem[] {
  const style = getComputedStyle(element, '::after')
  const face = faceOf(facts.style, false)
  if (!text || !face.alpha || style.display === 'none') return []
  const { left, top, height, width } = element.getBoundingClientRect()
  const start = (parseFloat(style.left) || 0) * facts.zoom
  const { scale } = space
  return [
    {
      kind: 'text',
      text,
      x: space.x(left + start),
      // The box may be lower than its letters.
      baseline: space.y(top + height / 2 + face.belowMiddle * facts.zoom),
      width: Math.max(0, width - start) * scale,
      fontFamily: face.family,
      cssFontFamily: face.families,
      fontSize: face.size * facts.zoom * scale,
      fontWeight: face.weight,
      fontStyle: 'normal',
      color: face.color,
      opacity: facts.opacity * face.alpha,
    },
  ]
}
