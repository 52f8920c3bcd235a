/*
 * Reads the fill of a shape, line or background into the model, together with a CSS colour or
 * gradient that can stand for it. One function finds the fill element among a shape's properties,
 * and another chooses the reader by that element's name. Colours go through the scope's palette,
 * with the placeholder colour handed down to each reader, while pictures are looked up in the
 * relationships of a given part. An undefined result means that no fill was settled here, which
 * differs from an explicit fill of type none.
 */
import type {
  PptxFill,
  PptxFillImage,
  PptxFillPattern,
  PptxGradient,
  PptxPictureEffects,
  PptxRect,
} from '@/presentation/model'
import { type Color, channelsOf, readColor } from '../theme/color'
import {
  childOf,
  childrenNamed,
  defined,
  extensionOf,
  findIn,
  flagOf,
  isOn,
  numberOf,
  pixelsOf,
  shareOf,
  type XmlElement,
} from '../xml/element'
import type { Scope } from '../read/scope'
import type { SourcePart } from '../read/source-part'
import { cssOfChannels } from '@/graphics/colour'

const FILLS: ReadonlySet<string> = new Set([
  'a:noFill',
  'a:solidFill',
  'a:gradFill',
  'a:blipFill',
  'a:pattFill',
  'a:grpFill',
])

/**
 * Takes the first fill in document order. An `a:noFill` is returned like the others, so callers
 * can tell a fill that is switched off from one that isn't mentioned.
 */
export function fillElementOf(properties: XmlElement | undefined): XmlElement | undefined {
  if (!properties) return undefined
  for (const child of properties.children) if (FILLS.has(child.name)) return child
  return undefined
}

/** A fill as read: `color` also stands for gradients and patterns where one colour is asked for. */
export interface ReadFill extends PptxFill {
  /**
   * Theme reference of a solid colour, kept beside the resolved value in `color`.
   */
  readonly ref?: string
  /** Theme colours of the stops of a gradient, by their place. */
  readonly refs?: Readonly<Record<string, string>>
  /**
   * Set for pattern fills, whose `type` is `solid`.
   */
  readonly pattern?: PptxFillPattern
}

export const NO_FILL: ReadFill = { type: 'none' }

export function readRect(element: XmlElement | undefined): PptxRect | undefined {
  if (!element) return undefined
  const { l, t, r, b } = element.attributes
  // A side of 0 is dropped, as it moves nothing; a rectangle with four such sides becomes
  // undefined.
  const side = (text: string | undefined) => shareOf(text) || undefined
  const rect = defined({ left: side(l), top: side(t), right: side(r), bottom: side(b) })
  return Object.keys(rect).length > 0 ? rect : undefined
}

/** `part` is where relationships of pictures are looked up; themes have their own. */
export function readFill(
  element: XmlElement | undefined,
  scope: Scope,
  placeholder?: Color,
  part: SourcePart = scope.part,
): ReadFill | undefined {
  const { palette } = scope.inheritance
  switch (element?.name) {
    case 'a:noFill':
      return NO_FILL
    case 'a:solidFill': {
      const color = readColor(element, palette, placeholder)
      // A colour that can't be read gives undefined and not `NO_FILL`, so the caller may still
      // look elsewhere.
      return color && { type: 'solid', color: color.css, ...(color.ref && { ref: color.ref }) }
    }
    case 'a:gradFill': {
      const { gradient, refs } = readGradient(element, scope, placeholder)
      // Whoever receives a gradient may count on at least one stop; `readLine` takes the first
      // without checking.
      if (gradient.stops.length === 0) return NO_FILL
      return { type: 'gradient', gradient, color: cssGradient(gradient), ...(refs && { refs }) }
    }
    case 'a:pattFill': {
      const front = readColor(childOf(element, 'a:fgClr'), palette, placeholder)
      const back = readColor(childOf(element, 'a:bgClr'), palette, placeholder)
      const [foreground, background] = [front?.css ?? '#000000', back?.css ?? '#FFFFFF']
      const mean = meanColor(foreground, background)
      const { prst: preset = 'pct50' } = element.attributes
      // The fill passes as solid in the mean of both colours, for painters that know no patterns;
      // `pattern` keeps what is needed to draw the real one.
      return { type: 'solid', color: mean, pattern: { preset, foreground, background, mean } }
    }
    case 'a:blipFill': {
      const image = readFillImage(element, scope, part, placeholder)
      // A picture element without a usable relationship id paints nothing.
      return image ? { type: 'image', image } : NO_FILL
    }
    // `a:grpFill` lands here too: the group's fill isn't known at this point, so the caller has to
    // supply it.
    default:
      return undefined
  }
}

/**
 * Averages each channel and the opacity: alphas of 1 and 0.5 give 0.75.
 */
function meanColor(one: string, other: string): string {
  const [a, b] = [channelsOf(one), channelsOf(other)]
  const rgb = a.rgb.map((channel, index) => (channel + b.rgb[index]!) / 2) as [number, number, number]
  return cssOfChannels({ rgb, alpha: (a.alpha + b.alpha) / 2 })
}

export function readGradient(
  element: XmlElement,
  scope: Scope,
  placeholder?: Color,
): { readonly gradient: PptxGradient; readonly refs?: Readonly<Record<string, string>> } {
  const refs: Record<string, string> = {}
  // Stops are sorted before they are numbered, so that the index in a key of `refs` matches the
  // place in the finished list. Stops without a readable colour drop out earlier and leave no
  // gaps. Stops at the same position keep their document order, which hard colour edges depend on.
  const stops = childrenNamed(childOf(element, 'a:gsLst'), 'a:gs')
    .flatMap((stop) => {
      const color = readColor(stop, scope.inheritance.palette, placeholder)
      // Positions are percentages with three decimals: a share of 0.333333 becomes 33.333.
      return color ? [{ position: Math.round((shareOf(stop.attributes.pos) ?? 0) * 100_000) / 1000, color }] : []
    })
    .sort((a, b) => a.position - b.position)
    .map(({ position, color }, index) => {
      if (color.ref) refs[`stops.${index}.color`] = color.ref
      return { position, color: color.css }
    })
  const linear = childOf(element, 'a:lin')
  const path = childOf(element, 'a:path')
  // The file counts angles from left to right, CSS from bottom to top, hence the 90 degrees added:
  // an `ang` of 0 becomes 90, and 18900000 is 315, which becomes 405 and wraps to 45. Path
  // gradients have no angle.
  const gradient: PptxGradient = defined({
    type: path ? ('path' as const) : ('linear' as const),
    stops,
    angle: path ? undefined : ((numberOf(linear?.attributes.ang) ?? 0) / 60_000 + 90) % 360,
    scaled: linear && isOn(linear.attributes.scaled) ? true : undefined,
    path: path ? ((path.attributes.path ?? 'shape') as PptxGradient['path']) : undefined,
    fillToRect: readRect(childOf(path, 'a:fillToRect')),
    flip: element.attributes.flip && element.attributes.flip !== 'none' ? element.attributes.flip : undefined,
    rotateWithShape: flagOf(element.attributes.rotWithShape),
    tileRect: readRect(childOf(element, 'a:tileRect')),
  })
  return { gradient, ...(Object.keys(refs).length > 0 && { refs }) }
}

/** The gradient as a page paints it. */
export function cssGradient({ type, stops, angle = 90, path, fillToRect }: PptxGradient): string {
  const list = stops.map(({ position, color }) => `${color} ${position}%`).join(', ')
  // CSS angles are clockwise as well, so the stored angle can be used as it is.
  if (type === 'linear') return `linear-gradient(${Math.round(angle * 1000) / 1000}deg, ${list})`
  const { left = 0, right = 0, top = 0, bottom = 0 } = fillToRect ?? {}
  // The middle of the inner rectangle, whose sides are insets: left 0.5 and right 0.5 give 50%,
  // left 1 and right 0 give 100%. Missing sides count as 0, which is why `readRect` may drop them.
  const [x, y] = [((left + 1 - right) / 2) * 100, ((top + 1 - bottom) / 2) * 100]
  // CSS has no rectangular gradient, so paths other than circles are approximated by an ellipse.
  const shape = path === 'circle' ? 'circle farthest-corner' : 'ellipse farthest-corner'
  return `radial-gradient(${shape} at ${Math.round(x)}% ${Math.round(y)}%, ${list})`
}

/** The bytes of a picture: where they are, or the address of a linked one. */
export function readPicture(
  blip: XmlElement | undefined,
  part: SourcePart,
): Pick<PptxFillImage, 'relId' | 'sourcePath' | 'mediaPath' | 'sourceMode' | 'src'> | undefined {
  // An embedded picture is preferred to a linked one when both are named.
  const embedded = blip?.attributes['r:embed'] || undefined
  const relId = embedded ?? (blip?.attributes['r:link'] || undefined)
  if (!relId) return undefined
  // Relationship ids are unique within one part only, so `part` must be the one that holds the
  // blip. An unknown id still gives a result, with `relId` but without a path or address.
  const relationship = part.relationships.get(relId)
  return defined({
    relId,
    sourcePath: part.path,
    mediaPath: relationship?.partPath,
    sourceMode: embedded ? ('embed' as const) : ('link' as const),
    src: relationship?.isExternal && /^https?:/i.test(relationship.target) ? relationship.target : undefined,
  })
}

function readFillImage(
  element: XmlElement,
  scope: Scope,
  part: SourcePart,
  placeholder?: Color,
): PptxFillImage | undefined {
  // The blip names the picture and holds its effects; the siblings `a:tile`, `a:stretch` and
  // `a:srcRect` say how it is laid out.
  const blip = childOf(element, 'a:blip')
  const picture = readPicture(blip, part)
  if (!picture) return undefined
  const tile = childOf(element, 'a:tile')
  const { sx, sy, tx, ty, algn, flip } = tile?.attributes ?? {}
  // `tile` records that the element is there, even if it has no attributes and `tileOptions` is
  // empty.
  return defined({
    ...picture,
    useLocalDpi: flagOf(extensionOf(blip, 'a14:useLocalDpi')?.attributes.val),
    rotateWithShape: flagOf(element.attributes.rotWithShape),
    fillRect: readRect(findIn(element, 'a:stretch', 'a:fillRect')),
    crop: readRect(childOf(element, 'a:srcRect')),
    tile: tile ? true : undefined,
    tileOptions: tile && {
      ...defined({
        scaleX: shareOf(sx),
        scaleY: shareOf(sy),
        offsetX: pixelsOf(tx),
        offsetY: pixelsOf(ty),
        align: algn,
        flip: flip && flip !== 'none' ? flip : undefined,
      }),
    },
    effects: readPictureEffects(blip, scope, placeholder),
  })
}

/** Themes tint their pictures with the colour that a shape or slide asks for. */
export function readPictureEffects(
  blip: XmlElement | undefined,
  scope: Scope,
  placeholder?: Color,
): PptxPictureEffects | undefined {
  if (!blip || blip.children.length === 0) return undefined
  const { palette } = scope.inheritance
  const duotone = childOf(blip, 'a:duotone')
  // `readColor` looks for a colour inside an element, so each child is wrapped alone in a copy of
  // the duotone. Unreadable colours vanish from the list.
  const colors = duotone?.children.flatMap(
    (color) => readColor({ ...duotone, children: [color] }, palette, placeholder) ?? [],
  )
  const luminance = childOf(blip, 'a:lum')?.attributes
  const change = childOf(blip, 'a:clrChange')
  // Replacing a colour needs both ends; with one missing, the change is left out.
  const [from, to] = ['a:clrFrom', 'a:clrTo'].map((name) => readColor(childOf(change, name), palette, placeholder)?.css)
  // A duotone needs exactly two colours. Brightness and contrast are stored as differences and
  // become factors around 1: a share of 0.2 gives 1.2, and -0.2 gives 0.8.
  const effects = defined({
    grayscale: childOf(blip, 'a:grayscl') ? true : undefined,
    biLevelThreshold: shareOf(childOf(blip, 'a:biLevel')?.attributes.thresh),
    duotone: colors?.length === 2 ? ([colors[0]!.css, colors[1]!.css] as const) : undefined,
    colorChange: from !== undefined && to !== undefined ? { from, to } : undefined,
    brightness: luminance?.bright === undefined ? undefined : 1 + (shareOf(luminance.bright) ?? 0),
    contrast: luminance?.contrast === undefined ? undefined : 1 + (shareOf(luminance.contrast) ?? 0),
    blur: pixelsOf(childOf(blip, 'a:blur')?.attributes.rad),
    opacity: shareOf(childOf(blip, 'a:alphaModFix')?.attributes.amt),
  })
  return Object.keys(effects).length > 0 ? effects : undefined
}
