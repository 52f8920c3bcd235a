/*
 * Translates cell fills between the file's XML and four fields of `CellStyle`. Reading sets `fill`
 * to one colour that stands for the whole and keeps the details of a pattern or gradient beside
 * it. Writing compares `fill` with those details: they are used only while they still agree with
 * it, else a solid fill is written. `isPatch` must be the same in both directions, because it
 * decides which of the two pattern colours carries a solid fill.
 */
import type { CellStyle, FillGradient } from '@/spreadsheet/session/model'
import { attributeText } from '@/ooxml'
import { childOf, childrenOf, numberOf, type XmlNode } from '../package/xml-tree'
import { type Palette, readColor, writeColor } from './color'

type Fill = Pick<CellStyle, 'fill' | 'fillSource' | 'fillPattern' | 'fillGradient'>

/**
 * Reads a `fill` element. `fill` is the colour that stands for all of it: a pattern's foreground, a gradient's first
 * stop. In a format that is laid over others a solid fill has its colour in the background.
 */
export function readFill(node: XmlNode | undefined, palette: Palette, isPatch = false): Fill {
  const gradient = childOf(node, 'gradientFill')
  if (gradient) return readGradient(gradient, palette)
  const pattern = childOf(node, 'patternFill')
  // A patch may leave the type out and still mean a solid fill; in an ordinary format a missing
  // type means no fill.
  const type = pattern?.attributes.patternType ?? (isPatch ? 'solid' : 'none')
  if (!pattern || type === 'none') return {}
  const foreground = readColor(childOf(pattern, 'fgColor'), palette)
  const background = readColor(childOf(pattern, 'bgColor'), palette)
  if (type === 'solid') {
    const color = isPatch ? (background ?? foreground) : foreground
    // A solid fill without a readable colour is black in an ordinary format, but in a patch it
    // leaves the format below as it is.
    if (!color) return isPatch ? {} : { fill: '#000000' }
    return { fill: color.color, ...(color.source ? { fillSource: color.source } : {}) }
  }
  // The black default goes into both `fill` and the pattern's foreground, so that the two agree
  // when `writeFill` compares them.
  const front = foreground ?? { color: '#000000' }
  return {
    fill: front.color,
    ...(foreground?.source ? { fillSource: foreground.source } : {}),
    fillPattern: {
      type,
      foreground: front.color,
      ...(foreground?.source ? { foregroundSource: foreground.source } : {}),
      ...(background ? { background: background.color } : {}),
      ...(background?.source ? { backgroundSource: background.source } : {}),
    },
  }
}

function readGradient(node: XmlNode, palette: Palette): Fill {
  const stops = childrenOf(node, 'stop').map((stop) => {
    const color = readColor(childOf(stop, 'color'), palette)
    return {
      position: numberOf(stop.attributes.position) ?? 0,
      color: color?.color ?? '#000000',
      ...(color?.source ? { colorSource: color.source } : {}),
    }
  })
  // The first stop supplies `fill`, so a gradient without stops counts as no fill.
  if (!stops[0]) return {}
  const side = (name: 'left' | 'right' | 'top' | 'bottom') => {
    const value = numberOf(node.attributes[name])
    return value === undefined ? {} : { [name]: value }
  }
  const fillGradient: FillGradient =
    node.attributes.type === 'path'
      ? { type: 'path', ...side('left'), ...side('right'), ...side('top'), ...side('bottom'), stops }
      : { type: 'linear', degree: numberOf(node.attributes.degree) ?? 0, stops }
  return { fill: stops[0].color, ...(stops[0].colorSource ? { fillSource: stops[0].colorSource } : {}), fillGradient }
}

/** A `fill` element; empty when the style has no fill. */
export function writeFill(style: CellStyle, isPatch = false): string {
  const { fill, fillSource, fillPattern: pattern, fillGradient: gradient } = style
  if (!fill) return ''
  // A `fill` that was changed alone wins over an older gradient: if the first stop is #FF0000 and
  // `fill` is now #00FF00, this test fails and, unless a pattern matches, solid green is written.
  if (gradient && gradient.stops[0]?.color === fill) return `<fill>${writeGradient(gradient)}</fill>`
  if (pattern && (pattern.foreground ?? '#000000') === fill) {
    return (
      `<fill><patternFill patternType="${attributeText(pattern.type)}">` +
      writeColor('fgColor', pattern.foreground, pattern.foregroundSource) +
      writeColor('bgColor', pattern.background, pattern.backgroundSource) +
      '</patternFill></fill>'
    )
  }
  // No pattern type is written here: `readFill` takes a patch without one as solid and looks for
  // its colour in the background first.
  if (isPatch) return `<fill><patternFill>${writeColor('bgColor', fill, fillSource)}</patternFill></fill>`
  return `<fill><patternFill patternType="solid">${writeColor('fgColor', fill, fillSource)}<bgColor indexed="64"/></patternFill></fill>`
}

function writeGradient({ type, degree, left, right, top, bottom, stops }: FillGradient): string {
  // Zeros are left out along with missing values: `left` 0.5 with `top` 0 gives only the `left`
  // attribute. A missing degree reads back as 0. The degree of a path gradient is never written.
  const attributes = Object.entries({ degree: type === 'linear' ? degree : undefined, left, right, top, bottom })
    .filter(([, value]) => value !== undefined && value !== 0)
    .map(([name, value]) => ` ${name}="${value}"`)
    .join('')
  const content = stops.map(
    ({ position, color, colorSource }) =>
      `<stop position="${position}">${writeColor('color', color, colorSource)}</stop>`,
  )
  return `<gradientFill${type === 'path' ? ' type="path"' : ''}${attributes}>${content.join('')}</gradientFill>`
}
