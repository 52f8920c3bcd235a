/*
 * Turns paints, lines, effects and depth of the model into DrawingML text. Lengths come in as
 * pixels, shares as fractions and angles as degrees, and small helpers convert each to the whole
 * numbers of the format. Colours all end in colorXml, which prefers a theme reference; callers
 * find that reference by a path such as line.color. The order in which pieces are joined matters,
 * because the schema prescribes the sequence of child elements. Nothing here touches a document:
 * callers parse the text and insert it.
 */
import { tag } from '@/ooxml'
import type {
  PptxEffects,
  PptxFill,
  PptxFillPattern,
  PptxGradient,
  PptxLine,
  PptxPictureEffects,
  PptxRect,
  PptxThreeD,
  ThemeRefs,
} from '@/presentation/model'
import { channelsOf } from '../theme/color'

/**
 * An inch has 914,400 units and 96 pixels, hence 9525 to a pixel: 2 pixels give 19050.
 */
export const emu = (pixels: number): string => String(Math.round(pixels * 9525))
/**
 * Takes a fraction and not a percentage: 0.5 becomes 50000.
 */
const thousandth = (share: number): string => String(Math.round(share * 100_000))

/** A colour by its theme reference, else as digits with their opacity. */
export function colorXml(css: string, ref?: string): string {
  if (ref?.startsWith('theme:')) {
    // The reference theme:accent1+lumMod75+lumOff25 splits into the name accent1 and two changes.
    // Their order is kept, because the format applies them one after the other.
    const [name, ...changes] = ref.slice('theme:'.length).split('+')
    // Only the text and background names differ from those of the format; accents and others pass
    // unchanged.
    const scheme = { text1: 'tx1', text2: 'tx2', background1: 'bg1', background2: 'bg2' }[name!] ?? name!
    const content = changes.map((change) => {
      // A change must begin with a letter, or the match fails and this line throws. Here lumMod75
      // splits into lumMod and 75.
      const [, transform, percent] = /^([a-zA-Z]+)(.*)$/.exec(change)!
      // Hundredths of a degree, or percent.
      const unit = transform === 'hueOff' ? 600 : 1000
      // A lumMod of 75 is written as 75000, a hueOff of 100 as 60000.
      return tag(`a:${transform}`, { val: Math.round(Number(percent) * unit) })
    })
    return tag('a:schemeClr', { val: scheme }, content.join(''))
  }
  const { rgb, alpha } = channelsOf(css)
  // Channels are rounded and padded, so 10 becomes 0a and six digits always result for three
  // channels from 0 to 255.
  const digits = rgb.map((channel) => Math.round(channel).toString(16).padStart(2, '0'))
  // Full opacity is the default and gets no element; an alpha of 0.4 is written as 40000.
  const opacity = alpha < 1 ? tag('a:alpha', { val: thousandth(alpha) }) : ''
  return tag('a:srgbClr', { val: digits.join('').toUpperCase() }, opacity)
}

const refAt = (refs: ThemeRefs | undefined, path: string) => refs?.[path]

/**
 * Edges are fractions of the side: 0.1 becomes 10000. An unset edge stays undefined instead of
 * turning into a number.
 */
export const rectXml = (name: string, { left, top, right, bottom }: PptxRect = {}): string =>
  tag(name, {
    l: left && thousandth(left),
    t: top && thousandth(top),
    r: right && thousandth(right),
    b: bottom && thousandth(bottom),
  })

export function gradientXml(gradient: PptxGradient, refs?: ThemeRefs, path = 'gradient'): string {
  const { stops, type, angle = 90, scaled, flip, rotateWithShape, fillToRect, tileRect } = gradient
  // Positions are percentages, so 50 becomes 50000. References are found by the index of the stop,
  // so reordering stops means renumbering their paths.
  const list = stops.map(({ position, color }, index) =>
    tag('a:gs', { pos: Math.round(position * 1000) }, colorXml(color, refAt(refs, `${path}.stops.${index}.color`))),
  )
  // An angle of 90 in the model is 0 in the format. An angle of 0 gives -90, which the double
  // remainder lifts to 270, written as 16200000.
  const turned = ((((angle - 90) % 360) + 360) % 360) * 60_000
  // Every type but linear becomes a path gradient, which closes in on the centre when no rectangle
  // is given.
  const way =
    type === 'linear'
      ? tag('a:lin', { ang: Math.round(turned), scaled: scaled ?? false })
      : tag(
          'a:path',
          { path: gradient.path ?? 'circle' },
          rectXml('a:fillToRect', fillToRect ?? { left: 0.5, top: 0.5, right: 0.5, bottom: 0.5 }),
        )
  return tag(
    'a:gradFill',
    { flip, rotWithShape: rotateWithShape },
    `<a:gsLst>${list.join('')}</a:gsLst>${way}${tileRect ? rectXml('a:tileRect', tileRect) : ''}`,
  )
}

export function pictureEffectsXml(effects: PptxPictureEffects | undefined): string {
  if (!effects) return ''
  const { opacity, biLevelThreshold, blur, colorChange, duotone, grayscale, brightness, contrast } = effects
  // In the model 1 means unchanged, in the format 0: a brightness of 1.2 gives 20000 and 0.7 gives
  // -30000. Unset or unchanged values give false, which drops the attribute below.
  const luminance = (value: number | undefined) =>
    value !== undefined && value !== 1 && Math.round((value - 1) * 100_000)
  const [bright, dark] = [luminance(brightness), luminance(contrast)]
  return (
    (opacity !== undefined && opacity < 1 ? tag('a:alphaModFix', { amt: thousandth(opacity) }) : '') +
    (biLevelThreshold === undefined ? '' : tag('a:biLevel', { thresh: thousandth(biLevelThreshold) })) +
    (blur ? tag('a:blur', { rad: emu(blur) }) : '') +
    (colorChange
      ? `<a:clrChange><a:clrFrom>${colorXml(colorChange.from)}</a:clrFrom><a:clrTo>${colorXml(colorChange.to)}</a:clrTo></a:clrChange>`
      : '') +
    (duotone ? `<a:duotone>${duotone.map((color) => colorXml(color)).join('')}</a:duotone>` : '') +
    (grayscale ? '<a:grayscl/>' : '') +
    (bright || dark ? tag('a:lum', { bright: bright || undefined, contrast: dark || undefined }) : '')
  )
}

/** The markup of a fill. `picture` gives the relationship of a picture's bytes. */
export function fillXml(
  {
    type,
    color,
    gradient,
    image,
    pattern,
  }: Pick<PptxFill, 'type' | 'color' | 'gradient' | 'image'> & {
    readonly pattern?: PptxFillPattern
  },
  refs: ThemeRefs | undefined,
  paths: { readonly color: string; readonly gradient: string },
  picture: (image: NonNullable<PptxFill['image']>) => string | undefined,
): string {
  // Another colour has taken the pattern's place.
  if (type === 'solid' && pattern && pattern.mean === color) {
    // No references are handed on here, so both pattern colours are written as digits.
    const colors = tag('a:fgClr', {}, colorXml(pattern.foreground)) + tag('a:bgClr', {}, colorXml(pattern.background))
    return tag('a:pattFill', { prst: pattern.preset }, colors)
  }
  if (type === 'solid' && color) return `<a:solidFill>${colorXml(color, refAt(refs, paths.color))}</a:solidFill>`
  if (type === 'gradient' && gradient) return gradientXml(gradient, refs, paths.gradient)
  // Also reached by a solid type without a colour or a gradient type without a gradient; both end
  // as no fill.
  if (type !== 'image' || !image) return '<a:noFill/>'
  const relationship = picture(image)
  // Without a relationship there is no picture to point to, so the shape is left unfilled.
  if (!relationship) return '<a:noFill/>'
  const { tile, tileOptions, fillRect, crop, rotateWithShape, effects } = image
  const { scaleX, scaleY, offsetX, offsetY, align, flip } = tileOptions ?? {}
  // A picture is either tiled or stretched. Tiles without options start at the top left in full
  // size, a scale of 1 being 100000.
  const stretch = tile
    ? tag('a:tile', {
        tx: emu(offsetX ?? 0),
        ty: emu(offsetY ?? 0),
        sx: thousandth(scaleX ?? 1),
        sy: thousandth(scaleY ?? 1),
        flip: flip ?? 'none',
        algn: align ?? 'tl',
      })
    : `<a:stretch>${rectXml('a:fillRect', fillRect)}</a:stretch>`
  // The start link: marks a picture outside the package: link:rId5 is written as r:link with rId5,
  // while a plain rId5 goes into r:embed.
  const blip = tag(
    'a:blip',
    { [relationship.startsWith('link:') ? 'r:link' : 'r:embed']: relationship.replace('link:', '') },
    pictureEffectsXml(effects),
  )
  return tag('a:blipFill', { dpi: 0, rotWithShape: rotateWithShape }, `${blip}${rectXml('a:srcRect', crop)}${stretch}`)
}

/** The children and attributes of a line, for an element of that name. */
export function lineXml(name: string, line: PptxLine | undefined, refs?: ThemeRefs, path = 'line'): string {
  // The colour none wins even over a gradient. The element is still written with an empty fill,
  // since leaving it out would let an inherited line show.
  if (!line || line.color === 'none' || (line.color === undefined && !line.gradient))
    return `<${name}><a:noFill/></${name}>`
  const { width, cap, compound, alignment, gradient, color, dash, join, miterLimit, headEnd, tailEnd } = line
  // Past the test above, a line without a gradient is sure to have a colour.
  const paint = gradient
    ? gradientXml(gradient, refs, `${path}.gradient`)
    : `<a:solidFill>${colorXml(color!, refAt(refs, `${path}.color`))}</a:solidFill>`
  // An end of type none is treated like a missing one and gets no element.
  const end = (element: string, one: PptxLine['headEnd']) =>
    one && one.type !== 'none' ? tag(element, { type: one.type, w: one.width, len: one.length }) : ''
  // An unset width leaves the attribute out, so it can still be inherited. Paint, dash, join and
  // ends follow the sequence of the schema.
  return tag(
    name,
    { w: width === undefined ? undefined : emu(width), cap, cmpd: compound, algn: alignment },
    paint +
      (dash ? tag('a:prstDash', { val: dash }) : '') +
      (join ? tag(`a:${join}`, { lim: join === 'miter' && miterLimit ? thousandth(miterLimit) : undefined }) : '') +
      end('a:headEnd', headEnd) +
      end('a:tailEnd', tailEnd),
  )
}

function shadowXml(name: string, shadow: NonNullable<PptxEffects['shadow']>, ref: string | undefined): string {
  const { blur, offsetX, offsetY, color } = shadow
  // The angle runs clockwise from the right, as y grows downwards: offsets 0 and 4 give 90
  // degrees, written as 5400000. Adding 360 lifts negative angles, so 0 and -4 give 270.
  const direction = ((Math.atan2(offsetY, offsetX) * 180) / Math.PI + 360) % 360
  return tag(
    name,
    {
      blurRad: emu(blur),
      dist: emu(Math.hypot(offsetX, offsetY)),
      dir: Math.round(direction * 60_000),
      ...(name === 'a:outerShdw' && { algn: 'ctr', rotWithShape: 0 }),
    },
    colorXml(color, ref),
  )
}

/** Soft edges, glows, shadows and reflections; an empty list switches off what would be inherited. */
export function effectsXml(effects: PptxEffects, refs?: ThemeRefs): string {
  // The sequence glow, inner shadow, outer shadow, reflection, soft edge is that of the schema and
  // must stay.
  const { glow, innerShadow, shadow, reflection, softEdge } = effects
  const content =
    (glow ? tag('a:glow', { rad: emu(glow.radius) }, colorXml(glow.color, refAt(refs, 'glow.color'))) : '') +
    (innerShadow ? shadowXml('a:innerShdw', innerShadow, refAt(refs, 'innerShadow.color')) : '') +
    (shadow ? shadowXml('a:outerShdw', shadow, refAt(refs, 'shadow.color')) : '') +
    (reflection
      ? tag('a:reflection', {
          blurRad: emu(reflection.blur ?? 0),
          stA: thousandth(reflection.startOpacity ?? 0.5),
          endA: thousandth(reflection.endOpacity ?? 0),
          endPos: 50_000,
          dist: emu(reflection.distance ?? 0),
          dir: 5_400_000,
          sy: -100_000,
          algn: 'bl',
          rotWithShape: 0,
        })
      : '') +
    (softEdge ? tag('a:softEdge', { rad: emu(softEdge) }) : '')
  return `<a:effectLst>${content}</a:effectLst>`
}

/**
 * Brings any angle into the range from 0 up to 360 before scaling: -30 becomes 330, written as
 * 19800000. An unset angle counts as 0.
 */
const angle = (degrees: number | undefined) => Math.round(((((degrees ?? 0) % 360) + 360) % 360) * 60_000)

/** Scene and depth of a shape. */
export function threeDXml(threeD: PptxThreeD | undefined): readonly [scene: string, depth: string] {
  if (!threeD) return ['', '']
  const { camera = 'orthographicFront', rotateX, rotateY, rotateZ, fieldOfView, zoom } = threeD
  // The rotation element requires all three angles, so one set angle brings the others along as 0.
  const isTurned = rotateX !== undefined || rotateY !== undefined || rotateZ !== undefined
  const rotation = isTurned ? tag('a:rot', { lat: angle(rotateX), lon: angle(rotateY), rev: angle(rotateZ) }) : ''
  const view = tag(
    'a:camera',
    { prst: camera, fov: fieldOfView && angle(fieldOfView), zoom: zoom && thousandth(zoom) },
    rotation,
  )
  // The schema demands a light rig beside the camera, so one is written even when the model names
  // none.
  const light = tag('a:lightRig', { rig: threeD.lightRig ?? 'threePt', dir: threeD.lightDirection ?? 't' })
  const bevel = (name: string, one: PptxThreeD['bevelTop']) =>
    one ? tag(name, { w: one.width && emu(one.width), h: one.height && emu(one.height), prst: one.type }) : ''
  const { extrusionHeight, extrusionColor, contourWidth, contourColor, material } = threeD
  // Bevels come before the colours, as the schema wants it.
  const depth = tag(
    'a:sp3d',
    {
      extrusionH: extrusionHeight && emu(extrusionHeight),
      contourW: contourWidth && emu(contourWidth),
      prstMaterial: material,
    },
    bevel('a:bevelT', threeD.bevelTop) +
      bevel('a:bevelB', threeD.bevelBottom) +
      (extrusionColor ? `<a:extrusionClr>${colorXml(extrusionColor)}</a:extrusionClr>` : '') +
      (contourColor ? `<a:contourClr>${colorXml(contourColor)}</a:contourClr>` : ''),
  )
  // The comparison relies on tag giving an element without attributes and content exactly this
  // short form. An empty string tells the caller to insert nothing.
  return [`<a:scene3d>${view}${light}</a:scene3d>`, depth === '<a:sp3d/>' ? '' : depth]
}
