/*
 * Turns the XML of a quick style into a flat appearance record. One style label stands for the
 * whole definition: its fill, line and effect references are read as numbers, and the fields are
 * derived from these unless the root names a value outright. The helpers below read bevel, solid
 * shape and scene, and turn file units into pixels and degrees. Colours and theme fonts depend on
 * the `options` passed in, so the same XML can give different results under another theme.
 */
import { EMU_PER_PIXEL, xmlChild, type XmlElement, xmlShare } from '@/ooxml'
import { attributeOf, find, findAll, ownAttributeOf, present } from '../model/diagram-xml'
import type { DrawingmlSmartArtAppearance } from './appearance'
import { definitionIdOf } from './color-definition'
import { type DrawingmlColorOptions, resolveDrawingmlColorElement, transparencyOf } from './color-element'

const DEFAULT_LINE_WIDTHS = [1, 8 / 3, 4]

/** Reads a `styleDef`: how strongly shapes are filled, outlined and raised. */
export function parseDrawingmlDiagramQuickStyle(
  root: XmlElement,
  options: DrawingmlColorOptions = {},
): DrawingmlSmartArtAppearance {
  const labels = findAll(root, 'dgm:styleLbl')
  // `node1` speaks for the style, then whichever label comes first; a definition without labels is
  // searched from its root.
  const main = labels.find((label) => attributeOf(label, 'name') === 'node1') ?? labels[0] ?? root
  // A missing, empty or non-numeric `idx` gives undefined, while "0" stays 0. The difference
  // matters: a fill of 0 makes the variant `outline`, an unknown one `filled`.
  const index = (name: string) => {
    const text = attributeOf(find(main, name), 'idx')
    return text && Number.isFinite(Number(text)) ? Number(text) : undefined
  }
  // Attributes on the root win over what the references suggest, but only with a value from the
  // list; others fall through to the derived one.
  const choice = <Value extends string>(name: string, values: readonly Value[]) =>
    values.find((value) => value === ownAttributeOf(root, name))
  const [fill, line, effect = 0] = ['a:fillRef', 'a:lnRef', 'a:effectRef'].map(index)
  const font = find(main, 'a:fontRef')
  const outline = find(main, 'a:ln')
  const widths = options.lineStyleWidths ?? DEFAULT_LINE_WIDTHS
  const scene = xmlChild(root, 'dgm:scene3d') ?? find(main, 'dgm:scene3d')
  const shape = find(main, 'dgm:sp3d')
  const slot = attributeOf(font, 'idx')?.toLowerCase()
  // Effect references 0, 1 and 2 pick from the list and 3 or more fall past its end to `intense`.
  // An `a:ln` decides the line width by itself. Otherwise the line reference counts from 1, so
  // with the default widths 2 gives 8 / 3 pixels; 0 or a number past the list gives no width.
  return present({
    quickStyleDefinitionId: definitionIdOf(root),
    variant: choice('variant', ['outline', 'subtle', 'filled']) ?? (fill === 0 ? 'outline' : 'filled'),
    fillMode:
      choice('fillMode', ['gradient', 'solid']) ??
      (find(main, 'a:gradFill') || (fill ?? 0) >= 2 ? 'gradient' : 'solid'),
    effect:
      choice('effect', ['none', 'subtle', 'moderate', 'intense']) ??
      (['none', 'subtle', 'moderate'] as const)[Math.max(0, effect)] ??
      'intense',
    textColor: resolveDrawingmlColorElement(find(font, 'a:srgbClr') ?? find(font, 'a:schemeClr'), options),
    fontFamily: { major: options.majorFontFamily, minor: options.minorFontFamily }[slot ?? ''],
    lineWidth: outline
      ? (Number(attributeOf(outline, 'w')) || 0) / EMU_PER_PIXEL
      : find(main, 'a:lnRef') && ((line ?? 1) > 0 ? (widths[(line ?? 1) - 1] ?? 0) : 0),
    shadow: effect > 0 || Boolean(find(root, 'a:outerShdw')),
    transparency: transparencyOf([...findAll(main, 'a:srgbClr'), ...findAll(main, 'a:schemeClr')]),
    bevel: shape && readBevel(shape),
    lineStyleIndex: line,
    fillStyleIndex: fill,
    shape3d: shape && readShape3d(shape, options),
    scene3d: scene && readScene3d(scene),
  })
}

const pixelsOf = (element: XmlElement | undefined, name: string) => {
  const text = attributeOf(element, name)
  // Undefined means that the attribute is absent, so that callers can put in a default; an
  // unreadable number becomes 0 and keeps that default out.
  return text === undefined ? undefined : Number(text) / EMU_PER_PIXEL || 0
}

function readBevel(shape: XmlElement) {
  const bevel = xmlChild(shape, 'a:bevelT')
  if (!bevel) return undefined
  // The standard's own sizes where nothing is said.
  return {
    preset: attributeOf(bevel, 'prst') ?? 'circle',
    widthPx: pixelsOf(bevel, 'w') ?? 8,
    heightPx: pixelsOf(bevel, 'h') ?? 8,
  }
}

const readShape3d = (shape: XmlElement, options: DrawingmlColorOptions) =>
  present({
    material: attributeOf(shape, 'prstMaterial'),
    extrusionPx: pixelsOf(shape, 'extrusionH'),
    contourPx: pixelsOf(shape, 'contourW'),
    contourColor: resolveDrawingmlColorElement(find(shape, 'a:contourClr')?.children[0], options),
  })

function readScene3d(scene: XmlElement) {
  const camera = find(scene, 'a:camera')
  if (!camera) return undefined
  const light = find(scene, 'a:lightRig')
  const turn = xmlChild(camera, 'a:rot')
  // Angles are stored in 60,000ths of a degree: 5400000 becomes 90.
  const degrees = (element: XmlElement | undefined, name: string) => (Number(attributeOf(element, name)) || 0) / 60_000
  return present({
    camera: attributeOf(camera, 'prst') ?? 'orthographicFront',
    zoom: xmlShare(attributeOf(camera, 'zoom')),
    lightRig: attributeOf(light, 'rig'),
    lightDirection: attributeOf(light, 'dir'),
    lightRotation: find(light, 'a:rot') && degrees(find(light, 'a:rot'), 'rev'),
    rotation: turn && {
      latitude: degrees(turn, 'lat'),
      longitude: degrees(turn, 'lon'),
      revolution: degrees(turn, 'rev'),
    },
  })
}
