/*
 * Reads fill, line and shadow of a shape from its cells into the fields of the diagram model. A
 * colour that the shape states itself comes first; otherwise the theme that it wears is asked with
 * the shape's style choices, and plain defaults serve where it has no theme. Theme indexes are
 * looked up through the groups around the shape and then on the page. Lengths leave here as
 * pixels, angles as degrees, and full opacity is left out of fills and lines.
 */
import type { VsdxDashPattern, VsdxGradient, VsdxLineCap, VsdxShadow } from '@/diagram/model'
import { roundLength } from '@/diagram/model'
import { cellColor } from '../sheet/palette'
import { isSet, numberOf, type ShapeCells } from '../sheet/shape-cells'
import type { DrawingTheme, ThemeChoice } from '../sheet/theme'

/** What a page's shapes take their colours from. */
export interface Paints {
  readonly colors: readonly (string | undefined)[]
  readonly themes: readonly DrawingTheme[]
}

export interface FillFields {
  fill?: string
  fillOpacity?: number
  fillGradient?: VsdxGradient
  fillPatternCode?: number
  fillBackground?: string
  fillBackgroundOpacity?: number
}

export interface LineFields {
  stroke?: string
  strokeWidth?: number
  strokeOpacity?: number
  dashPattern?: VsdxDashPattern
  linePatternCode?: number
  lineCap?: VsdxLineCap
}

const PIXELS = 96
const opacityOf = (transparency: number | undefined) => {
  // Transparency is held between 0 and 1, and a missing one counts as 0. So 0.25 gives 0.75, while
  // an opaque colour gives undefined and leaves no field behind.
  const opacity = roundLength(1 - Math.min(1, Math.max(0, transparency ?? 0)))
  return opacity < 1 ? opacity : undefined
}

/** Numbers that say "as the one above": shapes look at their group, and at last at the page. */
const AS_ABOVE = 65534

/** What the shape or a group around it says; nothing where they leave it to the page. */
export function ownSchemeIndex(shape: ShapeCells, name: string): number | undefined {
  // Goes from the shape outwards and stops at the first index that is a real one, so an inner
  // group wins over an outer one.
  for (let one: ShapeCells | undefined = shape; one; one = one.parent) {
    const index = numberOf(one.text(name))
    if (index !== undefined && index !== AS_ABOVE) return index
  }
  return undefined
}

function schemeIndex(shape: ShapeCells, name: string): number | undefined {
  const { cells } = shape.context.page
  return (
    ownSchemeIndex(shape, name) ??
    numberOf(cells.get(name)?.value) ??
    (name === 'ColorSchemeIndex' ? numberOf(cells.get('ThemeIndex')?.value) : undefined)
  )
}

/** The theme that a shape wears, with the styles that it chooses for one of its sides. */
export function themeOf(
  shape: ShapeCells,
  { themes }: Paints,
  side: 'Fill' | 'Line' | 'Font' | 'Effects',
): { readonly theme: DrawingTheme; readonly choice: ThemeChoice; readonly variation: number } | undefined {
  const index = schemeIndex(shape, 'ColorSchemeIndex') ?? 0
  // Index 0, which also stands in when no index is found, means no theme. An index that none of
  // the themes has takes the first theme instead.
  const theme = index === 0 ? undefined : (themes.find((one) => one.index === index) ?? themes[0])
  if (!theme) return undefined
  const colorCell = side === 'Effects' ? 'QuickStyleShadowColor' : `QuickStyle${side}Color`
  const type = numberOf(shape.text('QuickStyleType')) ?? 0
  // A shape with a BeginX cell is taken for a line, which decides only where QuickStyleType is 0
  // or missing.
  const isLine = shape.numberAt('', '', 'BeginX') !== undefined
  return {
    theme,
    variation: numberOf(shape.text('QuickStyleVariation')) ?? 0,
    choice: {
      colorIndex: numberOf(shape.text(colorCell)) ?? 100,
      styleIndex: numberOf(shape.text(`QuickStyle${side}Matrix`)) ?? 100,
      variationColor: schemeIndex(shape, 'VariationColorIndex') ?? 0,
      variationStyle: schemeIndex(shape, 'VariationStyleIndex') ?? 0,
      isConnector: type === 1 || type === 3 || (type === 0 && isLine),
    },
  }
}

export function readFill(shape: ShapeCells, paints: Paints): FillFields {
  const patternText = shape.text('FillPattern')
  // "Themed", a missing value and one that is no number all count as pattern 1, a plain fill.
  const pattern = patternText === 'Themed' ? 1 : (numberOf(patternText) ?? 1)
  if (pattern === 0) return { fill: 'none' }
  const text = shape.text('FillForegnd')
  const own = cellColor(text, paints.colors)
  const opacity = opacityOf(numberOf(shape.text('FillForegndTrans')))
  const gradientText = shape.text('FillGradientEnabled')
  // Tells a shape that switches gradients on or off itself from one that leaves it to the theme.
  // With an explicit 0 it keeps its theme's colour but not the theme's gradient.
  const decidesGradient = gradientText !== undefined && gradientText !== 'Themed'
  if (decidesGradient && isSet(gradientText)) {
    const fillGradient = readGradient(shape, paints)
    // A gradient without a usable stop falls through to the plain colours. `fill` holds the first
    // stop's colour beside the gradient.
    if (fillGradient) return { fill: fillGradient.stops[0]!.color, fillGradient }
  }
  // Without a colour of its own the shape takes the theme's, or white if it has no theme. The
  // pattern is not looked at again on this path.
  if (own === undefined) {
    const worn = themeOf(shape, paints, 'Fill')
    if (!worn) return { fill: '#ffffff', ...(opacity !== undefined && { fillOpacity: opacity }) }
    const { color: themed, gradient } = worn.theme.fill(worn.choice)
    if (!themed) return { fill: 'none' }
    const color = worn.theme.standingOut(themed, 'fill', worn.variation)
    // The shape's own transparency wins over the opacity of the theme's colour.
    const fillOpacity = opacity ?? (color.opacity < 1 ? color.opacity : undefined)
    return {
      fill: color.color,
      ...(fillOpacity !== undefined && { fillOpacity }),
      ...(gradient &&
        !decidesGradient && {
          fillGradient: {
            angle: gradient.angle,
            stops: gradient.stops.map((stop) => ({
              position: stop.position,
              color: stop.color,
              ...(stop.opacity < 1 && { opacity: stop.opacity }),
            })),
          },
        }),
    }
  }
  const fields: FillFields = { fill: own }
  if (opacity !== undefined) fields.fillOpacity = opacity
  if (pattern < 2) return fields
  const background = cellColor(shape.text('FillBkgnd'), paints.colors) ?? '#ffffff'
  const backgroundOpacity = opacityOf(numberOf(shape.text('FillBkgndTrans')))
  // Patterns from 25 on become gradients between the two colours; those below keep their code and
  // the background.
  if (pattern >= 25) {
    fields.fillGradient = olderGradient(pattern, own, background)
    return fields
  }
  fields.fillPatternCode = Math.round(pattern)
  fields.fillBackground = background
  if (backgroundOpacity !== undefined) fields.fillBackgroundOpacity = backgroundOpacity
  return fields
}

function readGradient(shape: ShapeCells, { colors }: Paints): VsdxGradient | undefined {
  const background = cellColor(shape.text('FillBkgnd'), colors)
  const stops = shape.rows('FillGradient').flatMap(({ key }) => {
    const color = cellColor(shape.rowText('FillGradient', key, 'GradientStopColor'), colors) ?? background
    // A stop without a colour takes the fill's background. One that still has no colour, or has no
    // position, is dropped.
    const position = shape.rowNumber('FillGradient', key, 'GradientStopPosition')
    if (color === undefined || position === undefined) return []
    const opacity = opacityOf(numberOf(shape.rowText('FillGradient', key, 'GradientStopColorTrans')))
    return [
      { position: roundLength(Math.min(1, Math.max(0, position))), color, ...(opacity !== undefined && { opacity }) },
    ]
  })
  if (!stops.length) return undefined
  // Radians become degrees and are then turned round: a quarter turn of 90 gives 270. The outer
  // remainder brings 360 back to 0, and a negative angle such as -90 ends at 90.
  const angle = ((numberOf(shape.text('FillGradientAngle')) ?? 0) * 180) / Math.PI
  // The file counts angles against the clock.
  return { angle: roundLength((360 - (angle % 360)) % 360), stops }
}

export const OLDER_ANGLES: Readonly<Record<number, number>> = {
  25: 0,
  28: 90,
  27: 180,
  30: 270,
  31: 45,
  32: 135,
  34: 225,
  33: 315,
  29: 90,
  36: 45,
  37: 135,
  38: 315,
  39: 225,
}

/** Patterns 25 to 40 run from one colour to the other: across, from the corners, or from the middle. */
function olderGradient(pattern: number, from: string, to: string): VsdxGradient {
  // Mirrored patterns have the background at both ends and the foreground at 0.5; the others run
  // straight from foreground to background.
  const isMirrored = [26, 29, 35, 40].includes(pattern)
  const ends = [
    { position: 0, color: isMirrored ? to : from },
    { position: 1, color: to },
  ]
  const stops = isMirrored ? [ends[0]!, { position: 0.5, color: from }, ends[1]!] : ends
  return { angle: OLDER_ANGLES[pattern] ?? 0, stops }
}

const DASHES: ReadonlyMap<number, VsdxDashPattern> = new Map([
  ...[2, 7, 8, 9, 14, 15, 16, 21, 22, 23].map((code) => [code, 'dash'] as const),
  ...[3, 10, 17].map((code) => [code, 'dot'] as const),
])

/**
 * Codes of 2 and more that the table doesn't list are drawn as dashDot.
 */
export const dashPatternOf = (code: number): VsdxDashPattern => (code < 2 ? 'solid' : (DASHES.get(code) ?? 'dashDot'))

const LINE_CAPS: readonly VsdxLineCap[] = ['round', 'square', 'extended']

export function readLine(shape: ShapeCells, paints: Paints): LineFields {
  const patternText = shape.text('LinePattern')
  const pattern = patternText === 'Themed' ? 1 : (numberOf(patternText) ?? 1)
  if (pattern === 0) return { stroke: 'none' }
  const worn = themeOf(shape, paints, 'Line')
  const themed = worn?.theme.line(worn.choice)
  // Stays undefined both without a theme and where the theme has no line colour. The stroke below
  // tells these apart: black in the first case, none in the second.
  const themedColor = worn && themed?.color && worn.theme.standingOut(themed.color, 'line', worn.variation)
  const own = cellColor(shape.text('LineColor'), paints.colors)
  // Inches, from the shape, then the theme, then 0.01, which is 0.96 pixels.
  const width = numberOf(shape.text('LineWeight')) ?? themed?.width ?? 0.01
  // The theme's opacity counts only while the colour is the theme's too. `opacityOf` expects
  // transparency, so an opacity of 0.4 goes in as 0.6 and comes out as 0.4.
  const opacity =
    opacityOf(numberOf(shape.text('LineColorTrans'))) ??
    (own ? undefined : opacityOf(1 - (themed?.color?.opacity ?? 1)))
  // Cap 0 is left out of the result, and a number beyond the list is drawn round.
  const cap = numberOf(shape.text('LineCap'))
  return {
    stroke: own ?? themedColor?.color ?? (worn ? 'none' : '#000000'),
    strokeWidth: roundLength(width * PIXELS),
    ...(opacity !== undefined && { strokeOpacity: opacity }),
    ...(pattern > 1 && { dashPattern: dashPatternOf(pattern), linePatternCode: Math.round(pattern) }),
    ...(cap !== undefined && cap > 0 && { lineCap: LINE_CAPS[cap] ?? 'round' }),
  }
}

export function readShadow(shape: ShapeCells, paints: Paints): VsdxShadow | undefined {
  const pattern = shape.text('ShdwPattern')
  if (pattern === undefined || pattern === '0') return undefined
  if (pattern === 'Themed') {
    const worn = themeOf(shape, paints, 'Effects')
    const shadow = worn?.theme.shadow(worn.choice)
    if (!shadow || shadow.opacity <= 0) return undefined
    return {
      angle: shadow.angle,
      distancePx: roundLength(shadow.distance * PIXELS),
      blurPx: roundLength(shadow.blur * PIXELS),
      color: shadow.color,
      opacity: roundLength(shadow.opacity),
    }
  }
  const { cells } = shape.context.page
  // Type 0, or none, takes the offsets of the page; any other type those of the shape itself.
  const isPageDefault = (numberOf(shape.text('ShapeShdwType')) ?? 0) === 0
  const offset = (axis: 'X' | 'Y') =>
    (isPageDefault ? numberOf(cells.get(`ShdwOffset${axis}`)?.value) : shape.number(`ShapeShdwOffset${axis}`)) ?? 0
  // The file counts y upwards and the angle here is measured with y downwards, hence the minus.
  // Offsets of 0.125 and -0.125 inches give (0.125, 0.125): 45 degrees and about 17 pixels.
  const [x, y] = [offset('X'), -offset('Y')]
  return {
    angle: roundLength((Math.atan2(y, x) * 180) / Math.PI),
    distancePx: roundLength(Math.hypot(x, y) * PIXELS),
    blurPx: roundLength((shape.number('ShapeShdwBlur') ?? 0) * PIXELS),
    color: cellColor(shape.text('ShdwForegnd'), paints.colors) ?? '#000000',
    opacity: opacityOf(numberOf(shape.text('ShdwForegndTrans'))) ?? 1,
  }
}
