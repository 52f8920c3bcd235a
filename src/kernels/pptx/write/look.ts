/*
 * Brings the outline, fill, line, effects and depth of an element from what was read to what is
 * wanted. Each aspect is compared on its own and its markup is replaced only where it differs, so
 * untouched parts keep their original form. After removing the old fill, line or effects, the code
 * reads the look again to learn what the style, layout or master would show in their place. That
 * decides whether an explicit empty value has to be written. Opacity is worked into the colours
 * before any of this, so comparisons and markup use the same faded values.
 */
import { isEqual } from '@/schema'
import type { PptxConnector, PptxElement, PptxElementBase, PptxPaint, ThemeRefs } from '@/presentation/model'
import { fieldsWrittenWith } from '../element-fields'
import { readOutline } from '../read/shape'
import { readShapeLook, type ShapeLook } from '../read/look'
import { channelsOf } from '../theme/color'
import { cssOfChannels, keepWantedFill } from '@/graphics/colour'
import { type EditableElement, fragment } from '../xml/editable'
import { childNamed, type XmlElement } from '../xml/element'
import { effectsXml, fillXml, lineXml, threeDXml } from './markup'
import { customGeometryXml, presetGeometryXml } from './outline'
import type { PartWriter } from './part-writer'
import { letterFill } from './run-style'

/**
 * The schema allows one of these at a time in the shape properties, so all are removed before a
 * new one goes in.
 */
const FILLS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill']
const OUTLINE = fieldsWrittenWith('outline')
// With a gradient, the plain colour only repeats it.
const FILL = fieldsWrittenWith('fill').filter((field) => field !== 'fill')
const EFFECTS = fieldsWrittenWith('effects')
/**
 * Effects outside this set are not part of the model, so writeLook carries them over when it
 * rebuilds the list.
 */
const KNOWN_EFFECTS: ReadonlySet<string> = new Set(
  'a:outerShdw a:prstShdw a:innerShdw a:glow a:softEdge a:reflection'.split(' '),
)

type Wanted = PptxElement & PptxPaint

/**
 * Keeps the references at a path or below it: the start line takes line and line.color, but
 * fillGradient does not count as below fill.
 */
const refsOf = (refs: ThemeRefs | undefined, ...starts: readonly string[]) =>
  Object.fromEntries(
    Object.entries(refs ?? {}).filter(([path]) => starts.some((one) => path === one || path.startsWith(`${one}.`))),
  )

/** The format has no transparency of a whole shape: its colours take it over. */
function faded(element: Wanted): Wanted {
  const { opacity } = element
  // Other types pass through unchanged, their opacity not being worked into colours here.
  if (opacity === undefined || (element.type !== 'text' && element.type !== 'shape')) return element
  const fade = (css: string | undefined) => {
    // A CSS gradient has no single colour to fade and stays as it is.
    if (!css || css.includes('gradient')) return css
    const { rgb, alpha } = channelsOf(css)
    // Opacity multiplies what the colour already has: an alpha of 0.8 at opacity 0.5 gives 0.4.
    return cssOfChannels({ rgb, alpha: alpha * opacity })
  }
  const [fill, color] = [fade(element.fill), fade(element.line?.color)]
  const fadedRef = (path: string) => {
    const ref = element.themeRefs?.[path]
    // The reference needs the same change, because colorXml ignores the CSS colour where a theme
    // reference exists. At opacity 0.5, theme:accent1 becomes theme:accent1+alpha50.
    return ref && `${ref}+alpha${Math.round(opacity * 1000) / 10}`
  }
  const refs = { fill: fadedRef('fill'), 'line.color': fadedRef('line.color') }
  return {
    ...element,
    ...(fill !== undefined && { fill }),
    ...(element.line && { line: { ...element.line, ...(color !== undefined && { color }) } }),
    themeRefs: {
      ...element.themeRefs,
      ...(refs.fill && { fill: refs.fill }),
      ...(refs['line.color'] && { 'line.color': refs['line.color'] }),
    },
  }
}

/** Outline, fill, line and effects of a shape, picture or connector. `inherited` are the shapes of layout and master. */
export function writeLook(
  node: EditableElement,
  element: Wanted,
  found: PptxElementBase & PptxPaint,
  inherited: readonly XmlElement[],
  part: PartWriter,
): void {
  const wanted = faded(element)
  const name = `${node.name.slice(0, node.name.indexOf(':'))}:spPr`
  // Called only where something is about to change, so an unchanged element gains no empty shape
  // properties.
  const holder = () => node.ensure(name)
  // Reads the node as it stands at the time of the call, its own properties ahead of the inherited
  // ones. The result is therefore useful only after the old markup has been removed.
  const read = (): ShapeLook => {
    const sources = [node, ...inherited].map((one) => childNamed(one, 'spPr')).filter((one) => one !== undefined)
    return readShapeLook(sources, childNamed(node, 'style'), part.scope)
  }
  writeOutline(node, wanted, found, inherited, holder)
  if (found.useBackgroundFill !== wanted.useBackgroundFill) {
    node.set('useBgFill', wanted.useBackgroundFill ? '1' : undefined)
  }

  // The plain colour may differ while a gradient is wanted, but theme references of both must
  // still agree.
  const isSameFill =
    FILL.every((field) => isEqual(found[field], wanted[field])) &&
    (found.fill === wanted.fill || wanted.fillGradient !== undefined) &&
    isEqual(refsOf(found.themeRefs, 'fill', 'fillGradient'), refsOf(wanted.themeRefs, 'fill', 'fillGradient'))
  // The fill of a film is its picture.
  if (!isSameFill && element.type !== 'media') {
    const properties = holder()
    properties.remove(...FILLS)
    const { fill, fillGradient, fillImage, fillPattern } = wanted
    // A picture wins over a gradient and a gradient over a colour, so leftovers of another kind do
    // no harm.
    const type = fillImage
      ? 'image'
      : fillGradient
        ? 'gradient'
        : fill && fill !== 'none' && fill !== 'transparent'
          ? 'solid'
          : 'none'
    // The element's own fill is gone by now, so this is what would show through from style, layout
    // or master.
    const below = read()
    const hasOther = below.fill !== undefined || below.fillImage !== undefined
    // No fill at all needs markup only where something would show through; otherwise leaving it
    // out is enough.
    if (type !== 'none' || hasOther) {
      const record = {
        type,
        ...(fill && { color: fill }),
        ...(fillGradient && { gradient: fillGradient }),
        ...(fillImage && { image: fillImage }),
        ...(fillPattern && { pattern: fillPattern }),
      } as const
      // These are the starts of the reference paths: the first stop of a gradient is looked up as
      // fillGradient.stops.0.color.
      const paths = { color: 'fill', gradient: 'fillGradient' }
      properties.insert(fragment(fillXml(record, wanted.themeRefs, paths, (image) => part.relateMedia(image))))
    }
  }

  const isSameLine =
    isEqual(found.line, wanted.line) && isEqual(refsOf(found.themeRefs, 'line'), refsOf(wanted.themeRefs, 'line'))
  if (!isSameLine) {
    const properties = holder()
    properties.remove('a:ln')
    // A line no longer wanted is simply left out, unless one would still be inherited; then an
    // explicit empty line must cover it.
    if (wanted.line) {
      const line = properties.insert(fragment(lineXml('a:ln', wanted.line, wanted.themeRefs)))
      const { wantedPaint } = wanted.line
      if (wantedPaint) keepWantedFill(line, letterFill(wantedPaint).write())
    } else if (read().line) properties.insert(fragment('<a:ln><a:noFill/></a:ln>'))
  }

  if (EFFECTS.some((field) => !isEqual(found[field], wanted[field]))) {
    const properties = holder()
    // Has to be collected before the list is removed, or effects unknown to the model would be
    // lost.
    const others = properties.child('a:effectLst')?.children.filter((one) => !KNOWN_EFFECTS.has(one.name)) ?? []
    properties.remove('a:effectLst')
    const below = read()
    // If what shines through already matches, no list is needed. Otherwise even an empty list is
    // written, since it switches off inherited effects.
    if (EFFECTS.some((field) => !isEqual(below[field], wanted[field])) || others.length > 0) {
      const list = fragment(effectsXml(wanted, wanted.themeRefs))
      for (const one of others) list.insert(one)
      properties.insert(list)
    }
  }

  if (!isEqual(found.threeD, wanted.threeD)) {
    const properties = holder()
    properties.remove('a:scene3d', 'a:sp3d')
    // Either part may be an empty string, which stands for no element and cannot be parsed as one.
    for (const markup of threeDXml(wanted.threeD)) if (markup) properties.insert(fragment(markup))
  }
}

const CONNECTORS = { straight: 'straightConnector1', elbow: 'bentConnector3', curved: 'curvedConnector3' } as const

/**
 * An explicit preset wins over the type; with neither, the result is straightConnector1.
 */
const presetOf = (connector: PptxConnector | undefined): string =>
  connector?.preset ?? CONNECTORS[connector?.type ?? 'straight']

function writeOutline(
  node: EditableElement,
  wanted: Wanted,
  found: PptxElementBase & PptxPaint,
  inherited: readonly XmlElement[],
  holder: () => EditableElement,
): void {
  const isConnector = node.name.endsWith(':cxnSp')
  const connector = wanted.type === 'shape' ? presetOf(wanted.connector) : undefined
  const foundConnector = presetOf((found as Partial<Extract<PptxElement, { type: 'shape' }>>).connector)
  // The connector preset counts only for p:cxnSp nodes, as other shapes take their outline from
  // shapeType.
  const isSame =
    OUTLINE.every((field) => isEqual(found[field], wanted[field])) && (!isConnector || connector === foundConnector)
  const properties = childNamed(node, 'spPr')
  const hasOutline = properties?.children.some(({ name }) => name === 'a:prstGeom' || name === 'a:custGeom')
  // Even an unchanged element goes on from here if it has no outline of its own and nothing to
  // inherit one from; it then gets a preset such as rect.
  if (isSame && (hasOutline || inherited.length > 0)) return
  const place = holder()
  place.remove('a:prstGeom', 'a:custGeom')
  // A custom outline wins over any preset and is written without asking what is inherited.
  if (wanted.customGeometry) {
    place.insert(fragment(customGeometryXml(wanted.customGeometry)))
    return
  }
  // A p:cxnSp node must come with an element of type shape, as only that gives a connector preset
  // above.
  const preset = isConnector ? connector! : (wanted.shapeType ?? 'rect')
  const below = readOutline(
    inherited.map((one) => childNamed(one, 'spPr')).filter((one) => one !== undefined),
    1,
    1,
  )
  // A preset equal to that of the layout or master is left out, so the element goes on following
  // them. Both shape and adjustments have to agree.
  const isInherited =
    inherited.length > 0 &&
    isEqual(below.shapeType, wanted.shapeType) &&
    isEqual(below.shapeAdjustments, wanted.shapeAdjustments)
  if (!isInherited) place.insert(fragment(presetGeometryXml(preset, wanted.shapeAdjustments)))
}
