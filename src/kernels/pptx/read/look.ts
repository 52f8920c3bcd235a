/*
 * Works out fill, line, effects and depth of a shape from its properties, those it inherits and
 * the theme entries its style names. Callers pass the properties nearest first, and that order
 * decides which source wins. `readShapeFill` also serves groups, which pass their fill down to the
 * shapes inside. Colours that refer to the theme are gathered under the path of the member they
 * belong to.
 */
import type { PptxEffects, PptxFill, PptxFillPattern, PptxLine, PptxThreeD, ThemeRefs } from '@/presentation/model'
import { readEffects, readThreeD } from '../drawing/effects'
import { fillElementOf, type ReadFill, readFill } from '../drawing/fill'
import { readLine } from '../drawing/line'
import { readWantedPaint } from '../text/run-style'
import { type Color, readColor } from '../theme/color'
import { childNamed, childOf, defined, numberOf, type XmlElement } from '../xml/element'
import type { Scope } from './scope'

interface StyleRef {
  readonly index: number
  readonly color: Color | undefined
}

function styleRef(style: XmlElement | undefined, name: string, scope: Scope): StyleRef | undefined {
  const reference = childOf(style, name)
  const index = numberOf(reference?.attributes.idx)
  // Style numbers start at 1, so 0 means no theme entry and gives undefined, as a missing
  // reference does.
  return reference && index ? { index, color: readColor(reference, scope.inheritance.palette) } : undefined
}

/**
 * Stops at the first source that yields something; later sources are not merged in.
 */
function firstIn<T>(sources: readonly XmlElement[], find: (source: XmlElement) => T | undefined): T | undefined {
  for (const source of sources) {
    const found = find(source)
    if (found !== undefined) return found
  }
  return undefined
}

/** A fill that a style or a background names by its number. */
export function readThemeFill(index: number, color: Color | undefined, scope: Scope): ReadFill | undefined {
  const { fills, backgrounds, part } = scope.inheritance.theme
  // Both lists count from one, backgrounds after an offset of 1000: 3 is `fills[2]` and 1002 is
  // `backgrounds[1]`. A number beyond the list gives an undefined element.
  const element = index > 1000 ? backgrounds[index - 1001] : fills[index - 1]
  // The theme's part goes along because relationship ids, such as a picture's, count only within
  // the part that holds them.
  return readFill(element, scope, color, part)
}

/** The fill of a shape by its properties, those it inherits and its style. */
export function readShapeFill(
  properties: readonly XmlElement[],
  style: XmlElement | undefined,
  scope: Scope,
  groupFill?: ReadFill,
): ReadFill | undefined {
  // The nearest fill element decides alone; the style is asked only when no properties have one.
  const element = firstIn(properties, fillElementOf)
  // Outside a filled group this gives undefined, and the style's fill is not used in its place.
  if (element?.name === 'a:grpFill') return groupFill
  if (element) return readFill(element, scope)
  const reference = styleRef(style, 'a:fillRef', scope)
  return reference && readThemeFill(reference.index, reference.color, scope)
}

interface Paint {
  readonly fill?: string
  readonly fillGradient?: PptxFill['gradient']
  readonly fillImage?: PptxFill['image']
  readonly fillPattern?: PptxFillPattern
  readonly border?: string
  readonly borderWidth?: number
  readonly line?: PptxLine
  readonly themeRefs?: ThemeRefs
}

export interface ShapeLook extends Paint, PptxEffects {
  readonly threeD?: PptxThreeD
}

/**
 * Puts the path before each name, so a ref 'x' under 'line.gradient' is listed as
 * 'line.gradient.x'.
 */
const refsUnder = (path: string, refs: ThemeRefs | undefined) =>
  Object.entries(refs ?? {}).map(([name, ref]) => [`${path}.${name}`, ref] as const)

/** Everything about a shape's look but its outline and its text. */
export function readShapeLook(
  properties: readonly XmlElement[],
  style: XmlElement | undefined,
  scope: Scope,
  groupFill?: ReadFill,
): ShapeLook {
  const fill = readShapeFill(properties, style, scope, groupFill)
  const lineStyle = styleRef(style, 'a:lnRef', scope)
  // Lines go in from nearest to farthest, with the theme's line last. Properties without `a:ln`
  // leave undefined entries in the list.
  const found = readLine(
    [...properties.map((one) => childOf(one, 'a:ln')), lineStyle && scope.inheritance.theme.lines[lineStyle.index - 1]],
    scope,
    lineStyle?.color,
  )
  // Only the first properties count here, so an inherited line never supplies the wanted paint.
  const ownLine = childOf(properties[0], 'a:ln')
  const wantedPaint = ownLine && found && readWantedPaint(ownLine, scope)
  const effectStyle = styleRef(style, 'a:effectRef', scope)
  const themeEffects = effectStyle && scope.inheritance.theme.effects[effectStyle.index - 1]
  const ownEffects = firstIn(properties, (one) => childOf(one, 'a:effectLst'))
  // The nearest effect list replaces the theme's as a whole. Even an empty `a:effectLst` counts as
  // found, which is how a shape switches off the effects of its style.
  const effects = readEffects(ownEffects ?? childOf(themeEffects, 'a:effectLst'), scope, effectStyle?.color)
  // Scene and depth are looked up separately, so one may come from the shape and the other from
  // the theme.
  const scene = firstIn(properties, (one) => childOf(one, 'a:scene3d')) ?? childOf(themeEffects, 'a:scene3d')
  const depth = firstIn(properties, (one) => childOf(one, 'a:sp3d')) ?? childOf(themeEffects, 'a:sp3d')
  // The line's one ref appears twice because its colour is given twice, as `border` and inside
  // `line`.
  const refs = Object.fromEntries([
    ...(fill?.ref ? [['fill', fill.ref] as const] : []),
    ...refsUnder('fillGradient', fill?.refs),
    ...(found?.ref
      ? ([
          ['border', found.ref],
          ['line.color', found.ref],
        ] as const)
      : []),
    ...refsUnder('line.gradient', found?.refs),
    ...Object.entries(effects?.refs ?? {}),
  ])
  // A fill of type 'none' gives no colour. `wantedPaint` is added to a copy, so the line that was
  // read stays unchanged.
  return defined({
    fill: fill?.type === 'none' ? undefined : fill?.color,
    fillGradient: fill?.gradient,
    fillImage: fill?.image,
    fillPattern: fill?.pattern,
    border: found?.line.color,
    borderWidth: found?.line.width,
    line: found && (wantedPaint ? { ...found.line, wantedPaint } : found.line),
    ...effects?.effects,
    threeD: scene || depth ? readThreeD(scene, depth, scope) : undefined,
    themeRefs: Object.keys(refs).length > 0 ? refs : undefined,
  })
}

/** The colour and font that a shape's style gives its text. */
export function readStyleFont(style: XmlElement | undefined, scope: Scope) {
  const reference = childNamed(style, 'fontRef')
  if (!reference) return undefined
  const { idx } = reference.attributes
  const color = readColor(reference, scope.inheritance.palette)
  // '+mj-lt' and '+mn-lt' are the format's names for the theme's major and minor Latin fonts. Any
  // other `idx` gives no font, but the colour still counts.
  return { color, font: idx === 'major' ? '+mj-lt' : idx === 'minor' ? '+mn-lt' : undefined }
}
