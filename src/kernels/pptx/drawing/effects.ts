/*
 * Reads shadows, glow, soft edges, reflection and three-dimensional settings into the presentation
 * model. Colours are resolved against the palette in the scope, and effects also carry theme
 * references beside the resolved values. Both exported readers answer undefined when nothing
 * usable was found, so callers needn't tell an empty result from a missing one.
 */
import type { PptxBevel, PptxEffects, PptxShadow, PptxThreeD } from '@/presentation/model'
import { type Color, readColor } from '../theme/color'
import { childOf, defined, numberOf, pixelsOf, shareOf, type XmlElement } from '../xml/element'
import type { Scope } from '../read/scope'

/**
 * Keeps three decimals, so that the cosine of a right angle gives an offset of 0 and not a tiny
 * fraction.
 */
const round = (value: number) => Math.round(value * 1000) / 1000

function readShadow(
  element: XmlElement | undefined,
  scope: Scope,
  placeholder: Color | undefined,
): { shadow: PptxShadow; ref?: string } | undefined {
  // No element means no shadow, whereas an element without a readable colour still gives a black
  // one.
  if (!element) return undefined
  const color = readColor(element, scope.inheritance.palette, placeholder)
  const distance = pixelsOf(element.attributes.dist) ?? 0
  // From 60,000ths of a degree to radians: 5400000 is 90 degrees, which puts the whole distance
  // into `offsetY`, downwards.
  const direction = ((numberOf(element.attributes.dir) ?? 0) / 60_000 / 180) * Math.PI
  return {
    shadow: {
      color: color?.css ?? '#000000',
      blur: pixelsOf(element.attributes.blurRad) ?? 0,
      offsetX: round(distance * Math.cos(direction)),
      offsetY: round(distance * Math.sin(direction)),
    },
    ...(color?.ref && { ref: color.ref }),
  }
}

/** Reads an `a:effectLst`. */
export function readEffects(
  list: XmlElement | undefined,
  scope: Scope,
  placeholder?: Color,
): { readonly effects: PptxEffects; readonly refs?: Readonly<Record<string, string>> } | undefined {
  if (!list || list.children.length === 0) return undefined
  // An outer shadow wins over a preset one, and the preset is read in the same way, by its colour,
  // distance and direction.
  const outer = readShadow(childOf(list, 'a:outerShdw') ?? childOf(list, 'a:prstShdw'), scope, placeholder)
  const inner = readShadow(childOf(list, 'a:innerShdw'), scope, placeholder)
  const glow = childOf(list, 'a:glow')
  const glowColor = readColor(glow, scope.inheritance.palette, placeholder)
  const reflection = childOf(list, 'a:reflection')?.attributes
  // The keys are paths into `effects`, so a reference can be matched to the colour it belongs to.
  const refs = defined({ 'shadow.color': outer?.ref, 'innerShadow.color': inner?.ref, 'glow.color': glowColor?.ref })
  const effects: PptxEffects = defined({
    shadow: outer?.shadow,
    innerShadow: inner?.shadow,
    glow: glow && { color: glowColor?.css ?? '#000000', radius: pixelsOf(glow.attributes.rad) ?? 0 },
    softEdge: pixelsOf(childOf(list, 'a:softEdge')?.attributes.rad),
    reflection:
      reflection &&
      defined({
        blur: pixelsOf(reflection.blurRad),
        distance: pixelsOf(reflection.dist),
        startOpacity: shareOf(reflection.stA),
        endOpacity: shareOf(reflection.endA),
      }),
  })
  // The test counts keys, so it depends on `defined` leaving out what is undefined.
  if (Object.keys(effects).length === 0) return undefined
  return { effects, ...(Object.keys(refs).length > 0 && { refs: refs as Record<string, string> }) }
}

function readBevel(element: XmlElement | undefined): PptxBevel | undefined {
  if (!element) return undefined
  const { w, h, prst } = element.attributes
  // A bevel that is present but gives no size is 8 pixels each way and round; an explicit size of
  // 0 stays 0, because `??` replaces missing values alone.
  return { width: pixelsOf(w) ?? 8, height: pixelsOf(h) ?? 8, type: prst ?? 'circle' }
}

/** Reads the scene and the depth of a shape. */
export function readThreeD(
  scene: XmlElement | undefined,
  depth: XmlElement | undefined,
  scope: Scope,
): PptxThreeD | undefined {
  const camera = childOf(scene, 'a:camera')
  const rotation = childOf(camera, 'a:rot')?.attributes
  const rig = childOf(scene, 'a:lightRig')?.attributes
  // A turn of 0 is left out like a missing one; 2700000 gives 45.
  const angle = (text: string | undefined) => {
    const value = numberOf(text)
    return value ? value / 60_000 : undefined
  }
  // No placeholder is passed here, unlike for the effects, and theme references are dropped: just
  // the resolved colour is kept.
  const color = (name: string) => readColor(childOf(depth, name), scope.inheritance.palette)?.css
  const { extrusionH, contourW, prstMaterial } = depth?.attributes ?? {}
  // A front camera without a rotation shows the shape as it is, so the camera and the light are
  // left out. Otherwise such a scene alone would make a shape count as three-dimensional. An
  // `a:rot` element is enough to keep them, even if its angles are 0.
  const flat = camera?.attributes.prst === 'orthographicFront' && !rotation
  const threeD = defined({
    camera: flat ? undefined : camera?.attributes.prst,
    rotateX: angle(rotation?.lat),
    rotateY: angle(rotation?.lon),
    rotateZ: angle(rotation?.rev),
    fieldOfView: angle(camera?.attributes.fov),
    zoom: shareOf(camera?.attributes.zoom),
    lightRig: flat ? undefined : rig?.rig,
    lightDirection: flat ? undefined : rig?.dir,
    material: prstMaterial,
    extrusionHeight: pixelsOf(extrusionH) || undefined,
    extrusionColor: color('a:extrusionClr'),
    contourWidth: pixelsOf(contourW) || undefined,
    contourColor: color('a:contourClr'),
    bevelTop: readBevel(childOf(depth, 'a:bevelT')),
    bevelBottom: readBevel(childOf(depth, 'a:bevelB')),
  })
  return Object.keys(threeD).length > 0 ? threeD : undefined
}
