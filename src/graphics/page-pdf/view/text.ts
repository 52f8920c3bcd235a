import type { TextItem } from '../plan'
import { middleColor } from './background-layers'
import { readColor } from './color'
import { directionParts, drawnBracket } from './directions'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'

/** A piece of text where it stands on the screen. */
interface Piece {
  readonly text: string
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
  /** The part of the line's height that lies above the baseline. */
  readonly ascent: number
  readonly hyphenWidth: number
}

const meter = () => document.createElement('canvas').getContext('2d')!
let context: CanvasRenderingContext2D | undefined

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
    context!.font = `72px ${families}`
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

const faces = new WeakMap<CSSStyleDeclaration, Face>()

export function faceOf(style: CSSStyleDeclaration, isSvg: boolean): Face {
  const known = faces.get(style)
  if (known) return known
  context ??= meter()
  const size = parseFloat(style.fontSize)
  context.font = `${style.fontStyle} ${style.fontWeight} ${size}px ${style.fontFamily}`
  const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = context.measureText('x')
  const painted = isSvg ? style.fill : style.getPropertyValue('-webkit-text-fill-color')
  // Letters that let a gradient through are written in the colour of its middle.
  const behind = style.backgroundClip === 'text' ? middleColor(style.backgroundImage) : undefined
  const color = readColor(painted) ?? behind ?? (style.backgroundClip === 'text' ? readColor(style.color) : undefined)
  const face = {
    family: usedFamily(style.fontFamily),
    families: style.fontFamily,
    size,
    weight: Number(style.fontWeight) || 400,
    isItalic: style.fontStyle !== 'normal',
    color: color?.hex ?? '',
    alpha: (color?.alpha ?? 0) * (isSvg ? Number(style.fillOpacity) : 1),
    letterSpacing: parseFloat(style.letterSpacing) || 0,
    ascent: ascent + descent > 0 ? ascent / (ascent + descent) : 0.8,
    hyphenWidth: context.measureText('-').width,
  }
  faces.set(style, face)
  return face
}

const WORDS = /[^\s\u200b]+/g
/** Capitals and the rest, which small capitals draw in another size. */
const CAPITALS = /[\p{Lu}\p{N}\p{P}]+|[^\p{Lu}\p{N}\p{P}]+/gu
const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' })

/** The pieces of some characters, one for each line that they stand on. */
function piecesOf(node: Text, start: number, end: number, hyphen?: string): Piece[] {
  const range = document.createRange()
  const measure = (from: number, to: number) => {
    range.setStart(node, from)
    range.setEnd(node, to)
    return range.getBoundingClientRect()
  }
  const whole = measure(start, end)
  // Lines may lie closer than their letters are high.
  const isOneLine = [...range.getClientRects()].every(({ top, height }) => Math.abs(top - whole.top) < height / 2)
  const text = node.data.slice(start, end)
  if (isOneLine) return whole.width > 0 ? [{ ...boxOf(whole), text }] : []

  const lines: { text: string; left: number; top: number; right: number; bottom: number }[] = []
  for (const { segment, index } of graphemes.segment(text)) {
    const { left, top, right, bottom, height } = measure(start + index, start + index + segment.length)
    const line = lines.at(-1)
    if (line && Math.abs(top - line.top) < height / 2) {
      Object.assign(line, {
        text: line.text + segment,
        left: Math.min(left, line.left),
        right: Math.max(right, line.right),
      })
    } else lines.push({ text: segment, left, top, right, bottom })
  }
  return lines.map(({ text: part, left, top, right, bottom }, index) => {
    const isBroken = hyphen !== undefined && index < lines.length - 1 && /\p{L}$/u.test(part) && !/\p{Lo}$/u.test(part)
    return { text: isBroken ? part + hyphen : part, left, top, width: right - left, height: bottom - top }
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

const boxOf = ({ left, top, width, height }: DOMRect) => ({ left, top, width, height })

function transformed(text: string, { textTransform, fontVariantCaps }: CSSStyleDeclaration): string {
  if (textTransform === 'uppercase' || fontVariantCaps === 'small-caps') return text.toLocaleUpperCase()
  if (textTransform === 'lowercase') return text.toLocaleLowerCase()
  return textTransform === 'capitalize' ? text.replace(/^\p{L}/u, (letter) => letter.toLocaleUpperCase()) : text
}

/** A text item, with how it is turned about its middle. */
export interface TurnedText {
  readonly item: TextItem
  readonly turn?: readonly [number, number, number, number]
}

/** The words of a text node. Each has a place of its own, so that lines are as wide as on the screen. */
export function captureText(node: Text, facts: ElementFacts, space: PageSpace, svgScale?: DOMMatrix): TurnedText[] {
  const { style } = facts
  const face = faceOf(style, svgScale !== undefined)
  if (!face.alpha) return []
  const isSmallCaps = style.fontVariantCaps === 'small-caps'
  const isVertical = style.writingMode.startsWith('vertical')
  const hyphen = style.hyphens === 'auto' ? '-' : undefined
  const small = { ...face, size: face.size * 0.7 }
  const directed = isVertical ? undefined : directionParts(node.data, style)
  const pieces: { piece: Piece; face: Face }[] = []
  for (const word of node.data.matchAll(WORDS)) {
    const cut = isVertical ? STANDING : (directed ?? (isSmallCaps ? CAPITALS : undefined))
    const parts = cut ? [...word[0].matchAll(cut)] : [word]
    for (const part of parts) {
      const start = word.index + (cut ? part.index : 0)
      const isSmall = isSmallCaps && part[0] !== part[0].toLocaleUpperCase()
      const end = start + part[0].length
      const stretched = stretchedPiece(node, start, end)
      for (const piece of stretched ? [stretched] : piecesOf(node, start, end, hyphen)) {
        const text = directed && end === start + 1 ? drawnBracket(node, start, style) : piece.text
        pieces.push({ piece: { ...piece, text }, face: isSmall ? small : face })
      }
    }
  }
  return pieces.map(({ piece, face: own }) => placed(piece, facts, own, space, svgScale))
}

/** Of vertical text these letters stand upright, each below the one before; all others lie on their side. */
const UPRIGHT = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}、。，．！？：；]/u
const STANDING = new RegExp(`${UPRIGHT.source}|[^${UPRIGHT.source.slice(1, -1)}]+`, 'gu')
/** Stops stand at the upper right instead of the lower left. */
const STOP = /^[、。，．]$/
const STOP_SHIFT = 0.6
/** From the baseline of an ideograph up to its middle, in ems. */
const IDEOGRAPH_MIDDLE = 0.38

function placed(
  piece: Piece,
  { style, turn, opacity, underlinedBy, struckBy }: ElementFacts,
  face: Face,
  space: PageSpace,
  svg: DOMMatrix | undefined,
): TurnedText {
  const { scale } = space
  const stretch = svg ? Math.sqrt(Math.abs(svg.a * svg.d - svg.b * svg.c)) || 1 : 1
  const matrix = svg ? new DOMMatrix([svg.a / stretch, svg.b / stretch, svg.c / stretch, svg.d / stretch, 0, 0]) : turn
  const isVertical = style.writingMode.startsWith('vertical')
  const isSideways = isVertical && !UPRIGHT.test(piece.text)
  const isStanding = isVertical && !isSideways
  const all = isSideways ? (matrix ?? new DOMMatrix()).multiply(new DOMMatrix([0, 1, -1, 0, 0, 0])) : matrix
  const isTurned = all !== undefined && (Math.abs(all.b) > 1e-3 || all.a < 0 || all.d < 0)
  const text = transformed(piece.text.replaceAll('\u00ad', ''), style)
  let { width, height } = piece
  const line = face.size * stretch * 1.2
  if (piece.length !== undefined) {
    width = piece.length
    height = line
  } else if (isTurned) {
    // Of a turned text the screen tells only the box around it.
    const [across, down] = [Math.abs(all.a), Math.abs(all.b)]
    width = across > down ? (piece.width - line * down) / across : (piece.height - line * across) / down
    height = line
  }
  // The box of a letter that stands in vertical text is as wide as its line.
  if (isStanding) width = piece.height
  const shift = isStanding && STOP.test(piece.text) ? face.size * stretch * STOP_SHIFT : 0
  const [middleX, middleY] = [piece.left + piece.width / 2 + shift, piece.top + piece.height / 2 - shift]
  const hasHyphen = piece.text.endsWith('-') && style.hyphens === 'auto'
  const drawnWidth = Math.max(0, width - face.letterSpacing * stretch) + (hasHyphen ? face.hyphenWidth * stretch : 0)
  const item: TextItem = {
    kind: 'text',
    text,
    x: space.x(middleX - width / 2),
    baseline: space.y(
      isStanding ? middleY + face.size * stretch * IDEOGRAPH_MIDDLE : middleY - height / 2 + height * face.ascent,
    ),
    width: drawnWidth * scale,
    fontFamily: face.family,
    cssFontFamily: face.families,
    fontSize: face.size * stretch * scale,
    fontWeight: face.weight,
    // A variable of an equation is slanted by itself.
    fontStyle: face.isItalic || (style.textTransform === 'math-auto' && /^\p{L}$/u.test(text)) ? 'italic' : 'normal',
    color: face.color,
    opacity: opacity * face.alpha,
    ...(face.letterSpacing && { letterSpacing: face.letterSpacing * stretch * scale }),
    // Of straight text the lines are drawn by themselves, spaces included.
    ...(isTurned && underlinedBy && { underline: width * scale }),
    ...(isTurned && struckBy && { strikethrough: width * scale }),
  }
  return isTurned ? { item, turn: [all.a, all.b, all.c, all.d] } : { item }
}

/** Small text that a style sheet centres above an element's own. */
export function captureTextAbove(element: Element, text: string, facts: ElementFacts, space: PageSpace): TextItem[] {
  const style = getComputedStyle(element, '::before')
  const face = faceOf(facts.style, false)
  if (!text || !face.alpha || style.display === 'none') return []
  const size = parseFloat(style.fontSize)
  context ??= meter()
  context.font = `${face.weight} ${size}px ${style.fontFamily}`
  const { width } = context.measureText(text)
  const { left, right, top } = element.getBoundingClientRect()
  const { scale } = space
  return [
    {
      kind: 'text',
      text,
      x: space.x((left + right - width) / 2),
      baseline: space.y(top - size * 0.05),
      width: width * scale,
      fontFamily: usedFamily(style.fontFamily),
      cssFontFamily: style.fontFamily,
      fontSize: size * scale,
      fontWeight: face.weight,
      fontStyle: 'normal',
      color: face.color,
      opacity: facts.opacity * face.alpha,
    },
  ]
}

/** Text that a style sheet puts behind an element's own, such as the dots before a page number. */
export function captureTextBehind(element: Element, text: string, facts: ElementFacts, space: PageSpace): TextItem[] {
  const style = getComputedStyle(element, '::after')
  const face = faceOf(facts.style, false)
  if (!text || !face.alpha || style.display === 'none') return []
  const { left, top, height, width } = element.getBoundingClientRect()
  const start = parseFloat(style.left) || 0
  const { scale } = space
  return [
    {
      kind: 'text',
      text,
      x: space.x(left + start),
      baseline: space.y(top + height * face.ascent),
      width: Math.max(0, width - start) * scale,
      fontFamily: face.family,
      cssFontFamily: face.families,
      fontSize: face.size * scale,
      fontWeight: face.weight,
      fontStyle: 'normal',
      color: face.color,
      opacity: facts.opacity * face.alpha,
    },
  ]
}
