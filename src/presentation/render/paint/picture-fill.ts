import type { PptxFillImage, PptxPictureEffects, PptxPictureSource, PptxRect } from '../../model'
import { type ParsedColor, parseCssColor } from './colors'
import type { Size } from './gradients'
import { createNode, px, rounded, setFacts, setStyles } from '../nodes'
import { applyImageEffects } from './picture-effects'
import type { SlideContext } from '../rendering'
import { densityOf } from './picture-density'
import { inlineAddress, isMetafileUrl, type PartResource, shownMetafile } from '../source'

/**
 * Calls back with what stands behind a picture or sound: at once when it is known, later when it has to be read, and
 * with nothing when it is missing.
 */
export function withPart(
  context: SlideContext,
  source: PptxPictureSource,
  use: (resource: PartResource | undefined) => void,
): void {
  const inline = inlineAddress(source, context.parts.source)
  if (inline && isMetafileUrl(inline)) {
    context.pending.push(shownMetafile(inline).then((url) => use(url ? { url } : undefined)))
    return
  }
  if (inline) return use({ url: inline })
  const { relId, sourcePath = context.slidePath } = source
  if (!relId) return use(undefined)
  const known = context.parts.peek(sourcePath, relId)
  if (known) return use(known.value)
  context.pending.push(context.parts.load(sourcePath, relId).then(use))
}

/** Pictures in which a colour was changed, by address and colours. */
const recolored = new Map<string, Promise<string>>()

/** How far a colour may lie from the one that is changed: compressed pictures aren't exact. */
const TOLERANCE = 12

/** The address of the picture with one of its colours shown as another. */
export function recoloredPicture(url: string, { from, to }: NonNullable<PptxPictureEffects['colorChange']>) {
  const key = `${url} ${from} ${to}`
  let made = recolored.get(key)
  if (!made) recolored.set(key, (made = recolor(url, parseCssColor(from), parseCssColor(to))))
  return made
}

async function recolor(url: string, from: ParsedColor | undefined, to: ParsedColor | undefined): Promise<string> {
  const picture = new Image()
  picture.src = url
  await picture.decode()
  const canvas = document.createElement('canvas')
  canvas.width = picture.naturalWidth
  canvas.height = picture.naturalHeight
  const context = canvas.getContext('2d')
  if (!context || !from || !to || canvas.width * canvas.height === 0) return url
  context.drawImage(picture, 0, 0)
  const pixels = context.getImageData(0, 0, canvas.width, canvas.height)
  const { data } = pixels
  for (let i = 0; i < data.length; i += 4) {
    const away = Math.abs(data[i]! - from.r) + Math.abs(data[i + 1]! - from.g) + Math.abs(data[i + 2]! - from.b)
    if (away > TOLERANCE) continue
    data[i] = to.r
    data[i + 1] = to.g
    data[i + 2] = to.b
    data[i + 3] = to.a * 255
  }
  context.putImageData(pixels, 0, 0)
  return canvas.toDataURL()
}

/** Lets the page wait for a picture's pixels, so that captures don't miss them. */
export function trackPicture(context: SlideContext, image: HTMLImageElement): void {
  // A picture that can't be decoded reports itself by its own event.
  context.pending.push(image.decode().catch(() => {}))
}

/** Where the whole picture lies so that the part within the crop fills the frame, in parts of the frame. */
export function croppedBox(crop: PptxRect = {}, frame: PptxRect = {}) {
  const part = (rect: PptxRect, a: 'left' | 'top', b: 'right' | 'bottom') =>
    Math.max(0.001, 1 - (rect[a] ?? 0) - (rect[b] ?? 0))
  const width = part(frame, 'left', 'right') / part(crop, 'left', 'right')
  const height = part(frame, 'top', 'bottom') / part(crop, 'top', 'bottom')
  return {
    left: (frame.left ?? 0) - (crop.left ?? 0) * width,
    top: (frame.top ?? 0) - (crop.top ?? 0) * height,
    width,
    height,
  }
}

/** Styles of a picture or film inside its frame. */
export function croppedStyles(crop?: PptxRect, frame?: PptxRect) {
  const percent = (value: number) => `${rounded(value * 100)}%`
  const { left, top, width, height } = croppedBox(crop, frame)
  return { left: percent(left), top: percent(top), width: percent(width), height: percent(height) }
}

const ALIGNMENTS: Readonly<Record<string, string>> = {
  tl: '0 0',
  t: 'center top',
  tr: 'right top',
  l: 'left center',
  ctr: 'center',
  r: 'right center',
  bl: 'left bottom',
  b: 'center bottom',
  br: 'right bottom',
}

/** Paints a node's background with a picture: stretched, cropped or tiled. */
export function paintPicture(
  context: SlideContext,
  node: HTMLElement,
  image: PptxFillImage,
  size: Size,
  crop: PptxRect | undefined = image.crop,
  /** What the picture is, for those who can't see it. */
  kind: 'Image fill' | 'Slide background' = 'Image fill',
): void {
  setFacts(node, { fillImageRelId: image.relId, fillImageSourcePath: image.sourcePath, fillRect: image.fillRect })
  applyImageEffects(node, image.effects)
  withPart(context, image, (resource) => {
    const { url } = resource ?? {}
    if (!url || resource?.browserSupportedImage === false) {
      setFacts(node, { fillImageMissing: true })
      const detail = joinDetails(resource?.contentType, fileNameOf(resource?.path))
      return addFallback(context, node, 'fill-image', `${kind} unavailable`, detail)
    }
    setStyles(node, { 'background-image': `url(${JSON.stringify(url)})` })
    const picture = new Image()
    picture.src = url
    trackPicture(context, picture)
    if (!image.tile) {
      const { left, top, width, height } = croppedBox(crop, image.fillRect)
      setStyles(node, {
        'background-repeat': 'no-repeat',
        'background-size': `${px(width * size.width)} ${px(height * size.height)}`,
        'background-position': `${px(left * size.width)} ${px(top * size.height)}`,
      })
      return
    }
    const { scaleX = 1, scaleY = 1, offsetX = 0, offsetY = 0, align = 'tl' } = image.tileOptions ?? {}
    const [x, y = 'center'] = (ALIGNMENTS[align] ?? '0 0').split(' ')
    setStyles(node, {
      'background-repeat': 'repeat',
      'background-position':
        offsetX || offsetY
          ? `calc(${position(x!)} + ${px(offsetX)}) calc(${position(y)} + ${px(offsetY)})`
          : `${x} ${y}`,
    })
    // Tiles are as large as the picture says, which is known once it is there.
    const place = async () => {
      const [density] = await Promise.all([densityOf(url), picture.decode()])
      const width = (resource?.nativeImageWidth || picture.naturalWidth * density) * scaleX
      const height = (resource?.nativeImageHeight || picture.naturalHeight * density) * scaleY
      if (width > 0 && height > 0) setStyles(node, { 'background-size': `${px(width)} ${px(height)}` })
    }
    // A picture that can't be decoded keeps its own size.
    context.pending.push(place().catch(() => {}))
  })
}

const position = (word: string) =>
  ({ left: '0%', top: '0%', center: '50%', right: '100%', bottom: '100%' })[word] ?? '0%'

/** A box in place of what can't be shown; one of a kind is enough. */
export function addFallback(context: SlideContext, node: HTMLElement, kind: string, label: string, detail?: string) {
  if (node.querySelector(`:scope > .qrn-kit-pptx-${kind}-fallback`)) return
  const box = createNode(context.document, 'div', `${kind}-fallback`)
  box.classList.add('qrn-kit-pptx-fallback')
  const text = createNode(context.document, 'div', 'fallback-label')
  text.textContent = label
  box.append(text)
  if (detail) {
    const small = createNode(context.document, 'div', 'fallback-detail')
    small.textContent = detail
    box.append(small)
  }
  node.append(box)
}

/** Details of a missing part in one line. */
export const joinDetails = (...parts: readonly (string | undefined)[]): string => parts.filter(Boolean).join(' · ')

export const fileNameOf = (path: string | undefined): string | undefined =>
  path &&
  (path
    .replace(/[?#].*$/s, '')
    .replace(/\/+$/, '')
    .split('/')
    .pop() ||
    path)
