import { encodeBase64, escapeHtml } from '@/ooxml'

export interface PictureFrame {
  /** In pixels. */
  readonly width: number
  readonly height: number
  /** Where the whole picture lies, from the frame's upper left corner on. */
  readonly picture?: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  readonly flipH?: boolean
  readonly flipV?: boolean
  /** Path data within the frame: nothing is seen outside of it. */
  readonly outline?: string
  /** Drawn along the outline, on its inner side. */
  readonly line?: { readonly color: string; readonly width: number }
  /** The colour of the picture, "#rrggbb", that lets through what lies behind. */
  readonly clearColor?: string
  /** The steps of an SVG filter that changes the picture's colours. */
  readonly recoloring?: string
  /** From 0, invisible, to 1. */
  readonly opacity?: number
}

interface SizedPicture {
  readonly src: string
  /** In pixels. */
  readonly width: number
  readonly height: number
}

/** What is cut off at each side, as shares of the whole picture. */
export interface PictureCrop {
  readonly left?: number | undefined
  readonly top?: number | undefined
  readonly right?: number | undefined
  readonly bottom?: number | undefined
}

/** Where the whole picture lies when a frame of this size shows what is left of it; nothing for one that is whole. */
export function croppedPlace(
  { left = 0, top = 0, right = 0, bottom = 0 }: PictureCrop,
  size: { readonly width: number; readonly height: number },
): PictureFrame['picture'] {
  if (!left && !top && !right && !bottom) return undefined
  const width = size.width / Math.max(0.02, 1 - left - right)
  const height = size.height / Math.max(0.02, 1 - top - bottom)
  return { x: -left * width, y: -top * height, width, height }
}

/** Browsers don't draw these. */
const UNKNOWN = /^data:image\/(?:emf|wmf|tiff|x-)/i

const canStandInSvg = ({ src, width, height }: SizedPicture): boolean =>
  width > 0 && height > 0 && /^data:image\//i.test(src) && !UNKNOWN.test(src)

/** How far each part of a colour may lie from the one that lets through: compressed pictures aren't exact. */
const TOLERANCE = 4

function clearFilter(color: string): string {
  const table = (at: number) => {
    const part = Number.parseInt(color.slice(at, at + 2), 16)
    const isNear = (_: unknown, level: number) => (Math.abs(level - part) <= TOLERANCE ? 1 : 0)
    return `type="discrete" tableValues="${Array.from({ length: 256 }, isNear).join(' ')}"`
  }
  return (
    '<filter id="c" x="0" y="0" width="1" height="1" color-interpolation-filters="sRGB">' +
    `<feComponentTransfer><feFuncR ${table(1)}/><feFuncG ${table(3)}/><feFuncB ${table(5)}/></feComponentTransfer>` +
    '<feColorMatrix values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 -1 -1 -1 0 3" result="kept"/>' +
    '<feComposite in="SourceGraphic" in2="kept" operator="in"/></filter>'
  )
}

/** What a frame shows of a picture, as an SVG picture of that part. Nothing for a `src` that can't stand in one. */
export function seenPart(
  src: string,
  { width, height, picture = { x: 0, y: 0, width, height }, ...look }: PictureFrame,
): string | undefined {
  const { flipH, flipV, outline, line, clearColor, recoloring, opacity = 1 } = look
  if (!canStandInSvg({ src, width, height })) return undefined
  const place = `x="${picture.x}" y="${picture.y}" width="${picture.width}" height="${picture.height}"`
  const flip = `translate(${flipH ? width : 0} ${flipV ? height : 0}) scale(${flipH ? -1 : 1} ${flipV ? -1 : 1})`
  const turn = flipH || flipV ? ` transform="${flip}"` : ''
  const clear = clearColor && /^#[\da-f]{6}$/i.test(clearColor) ? clearFilter(clearColor) : ''
  const filter = clear && ' filter="url(#c)"'
  const shown = `${clear}<image href="${escapeHtml(src)}" ${place} preserveAspectRatio="none"${turn}${filter}/>`
  const recolor =
    recoloring &&
    `<filter id="r" x="0" y="0" width="1" height="1" color-interpolation-filters="sRGB">${recoloring}</filter>`
  const image =
    recolor || opacity < 1
      ? `${recolor ?? ''}<g opacity="${opacity}"${recolor ? ' filter="url(#r)"' : ''}>${shown}</g>`
      : shown
  const path = outline && `<path d="${escapeHtml(outline)}"`
  // The outer half of the line is cut off.
  const edge =
    path && line && `${path} fill="none" stroke="${escapeHtml(line.color)}" stroke-width="${2 * line.width}"/>`
  const text =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" preserveAspectRatio="none">` +
    (path ? `<clipPath id="o">${path}/></clipPath><g clip-path="url(#o)">${image}${edge ?? ''}</g>` : image) +
    '</svg>'
  return svgUrl(text)
}

const svgUrl = (text: string) => `data:image/svg+xml;base64,${encodeBase64(new TextEncoder().encode(text))}`

/** A picture turned by degrees, for those that know no turns: as large as the box around it. */
export function turnedPicture(picture: SizedPicture, rotation = 0): SizedPicture {
  const { src, width, height } = picture
  if (rotation % 360 === 0 || !canStandInSvg(picture)) return picture
  const angle = (rotation * Math.PI) / 180
  const [down, across] = [Math.abs(Math.sin(angle)), Math.abs(Math.cos(angle))]
  const box = {
    width: Math.round(width * across + height * down),
    height: Math.round(width * down + height * across),
  }
  const place = `x="${-width / 2}" y="${-height / 2}" width="${width}" height="${height}"`
  const turn = `transform="translate(${box.width / 2} ${box.height / 2}) rotate(${rotation})"`
  const text =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${box.width}" height="${box.height}">` +
    `<image href="${escapeHtml(src)}" ${place} preserveAspectRatio="none" ${turn}/></svg>`
  return { src: svgUrl(text), ...box }
}
