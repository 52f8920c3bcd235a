/*
 * Paints pictures, films and sounds into a frame that crops, flips and outlines them. Both
 * painters build the frame first and fill it from the callbacks of `withPart`, so they can return
 * the element that effects follow whatever becomes of the resource. Pictures try the vector part
 * before the pixels; media show a poster and add a player unless the context asks for posters
 * only. What can't be shown leaves facts on the node and, where no picture stands in for it, a
 * label.
 */
import type { PptxImageElement, PptxMediaElement } from '../../model'
import { isPainted } from '../paint/colors'
import { classOf, createNode, createSvg, setFacts, setStyles } from '../nodes'
import { outlineOf } from '../paint/outline'
import { applyImageEffects } from '../paint/picture-effects'
import {
  addFallback,
  croppedStyles,
  fileNameOf,
  joinDetails,
  recoloredPicture,
  trackPicture,
  withPart,
} from '../paint/picture-fill'
import type { SlideContext } from '../rendering'
import { createLayer, outlineClip, strokeAttributes, strokeOf } from '../paint/shape-layer'
import type { PartResource } from '../source'

const alternativeText = ({ description, title, name }: PptxImageElement | PptxMediaElement) =>
  description ?? title ?? name ?? ''

interface PictureFrame {
  /** The cut-out that holds the picture. */
  readonly frame: HTMLElement
  /** What shadows and the like follow: the frame, or both it and the line around it. */
  readonly whole: HTMLElement
}

/**
 * Builds the frame, appends it to the node and, if the element has a line, wraps both in a
 * `framed-picture`. Callers put content into `frame` and hand `whole` to the effects.
 */
function createFrame(
  context: SlideContext,
  node: HTMLElement,
  element: PptxImageElement | PptxMediaElement,
): PictureFrame {
  const frame = createNode(context.document, 'div', 'picture-frame')
  // Media pass only their size, so their outline is a plain rectangle.
  const shape = element.type === 'image' ? element : { width: element.width, height: element.height }
  const outline = outlineOf(shape)
  // A missing `shapeType` counts as a rectangle, which needs no clip path because the frame
  // already has that form.
  const isCut =
    element.type === 'image' && (element.customGeometry !== undefined || (element.shapeType ?? 'rect') !== 'rect')
  if (isCut) setStyles(frame, { 'clip-path': outlineClip(outline) })
  if (element.type === 'image') {
    if (isPainted(element.fill)) setStyles(frame, { background: element.fill })
    setFacts(node, { shapeType: element.shapeType ?? 'rect' })
  }
  // The flip sits on the frame, so the cut-out is mirrored together with the picture. `flipH`
  // alone gives `scale(-1, 1)`.
  if (element.flipH || element.flipV) {
    setStyles(frame, { transform: `scale(${element.flipH ? -1 : 1}, ${element.flipV ? -1 : 1})` })
  }
  const stroke = strokeOf(element)
  if (!stroke) {
    node.append(frame)
    return { frame, whole: frame }
  }
  // Lines stand around pictures and cover nothing of them.
  const layer = createLayer(context, element, 'outline')
  const look = strokeAttributes(context, layer, stroke, element)
  const { width, height } = element
  const half = stroke.width / 2
  // A rectangle is moved outwards by half the line width: a 100 by 50 picture with a 4 px line
  // gets a path from -2 to 102 and from -2 to 52, so the line ends exactly at the picture's edge.
  // Other outlines can't be widened so simply; they keep their path and get a line of double
  // width.
  const paths = isCut ? outline.paths : [{ d: `M ${-half} ${-half} H ${width + half} V ${height + half} H ${-half} Z` }]
  for (const { d } of paths) {
    const path = createSvg(context.document, 'path', { d, fill: 'none', ...look })
    // The picture hides the inner half.
    if (isCut) path.setAttribute('stroke-width', String(2 * stroke.width))
    layer.append(path)
  }
  const whole = createNode(context.document, 'div', 'framed-picture')
  // The frame must come after the line layer, since it has to cover the inner half of the doubled
  // line.
  whole.append(layer, frame)
  node.append(whole)
  return { frame, whole }
}

/**
 * Adds the `img` for a picture or a poster to the frame. Its source is set at once, or later if a
 * colour has to be replaced first.
 */
function showPicture(
  context: SlideContext,
  frame: HTMLElement,
  element: PptxImageElement | PptxMediaElement,
  url: string,
): HTMLImageElement {
  const image = createNode(context.document, 'img', element.type === 'image' ? 'image' : 'media-poster', {
    ...croppedStyles(element.crop, element.fillRect),
  })
  image.alt = alternativeText(element)
  image.draggable = false
  const { colorChange } = element.imageEffects ?? {}
  if (colorChange) {
    // What can't be read is shown as it is.
    const changed = recoloredPicture(url, colorChange).catch(() => url)
    // The entry in `pending` settles only after the new source is set and decoded. A failed decode
    // is swallowed here, so one broken picture doesn't reject the entry.
    context.pending.push(changed.then((address) => (image.src = address)).then(() => image.decode().catch(() => {})))
  } else image.src = url
  applyImageEffects(image, element.imageEffects)
  frame.append(image)
  // A recoloured picture has no source yet at this point and already has its own entry in
  // `pending`.
  if (!colorChange) trackPicture(context, image)
  return image
}

function resourceFacts(node: HTMLElement, resource: PartResource): void {
  setFacts(node, {
    resourcePath: resource.path,
    resourceTargetMode: resource.targetMode,
    resourceContentType: resource.contentType,
    resourceNativeImageFormat: resource.nativeImageFormat,
    resourceNativeImageWidth: resource.nativeImageWidth,
    resourceNativeImageHeight: resource.nativeImageHeight,
  })
}

/** Draws a picture: the vector form when there is one, else the pixels. */
export function paintImage(context: SlideContext, node: HTMLElement, element: PptxImageElement): HTMLElement {
  setFacts(node, {
    relId: element.relId,
    sourceMode: element.sourceMode,
    svgRelId: element.svgRelId,
    imageLayerRelId: element.imageLayerRelId,
    imageLayerPath: element.imageLayerPath,
    crop: element.crop,
  })
  const { frame, whole } = createFrame(context, node, element)
  // Shows a resource or explains why it can't. `kind` ends up as the fact `renderedImageSource`,
  // which tells whether `inline`, `raster` or `svg` was used.
  const show = (resource: PartResource | undefined, kind: string) => {
    if (!resource?.url || resource.browserSupportedImage === false) {
      const isUnsupported = resource?.browserSupportedImage === false
      setFacts(node, isUnsupported ? { resourceUnsupportedFormat: true } : { resourceMissing: true })
      const detail = joinDetails(resource?.contentType, fileNameOf(resource?.path ?? element.mediaPath))
      const label = isUnsupported ? 'Image format unsupported' : 'Image unavailable'
      return addFallback(context, frame, 'image', label, detail)
    }
    resourceFacts(node, resource)
    setFacts(node, { renderedImageSource: kind })
    const image = showPicture(context, frame, element, resource.url)
    // Setting the source before adding this listener loses nothing: the browser reports load
    // errors in a later task.
    image.addEventListener('error', () => {
      setFacts(image, { loadError: true })
      image.hidden = true
      addFallback(context, frame, 'image', 'Image unavailable', fileNameOf(resource.path))
    })
  }
  const raster = () => withPart(context, element, (resource) => show(resource, element.src ? 'inline' : 'raster'))
  // Inline data goes before the vector part, so `svgRelId` counts only when `src` is empty.
  if (!element.svgRelId || element.src) raster()
  else {
    withPart(context, { relId: element.svgRelId, sourcePath: element.sourcePath }, (resource) => {
      if (resource?.url) return show(resource, 'svg')
      // Recorded on the node because the pixels drawn next would otherwise hide that the vector
      // part was absent.
      setFacts(node, { svgMissing: true, svgFallback: 'raster' })
      raster()
    })
  }
  return whole
}

/** Draws a film or sound: its first picture, and a player where it can be played. */
export function paintMedia(context: SlideContext, node: HTMLElement, element: PptxMediaElement): HTMLElement {
  setFacts(node, {
    relId: element.relId,
    mediaKind: element.kind,
    sourceMode: element.sourceMode,
    mediaType: element.mediaType,
    autoplay: element.autoplay,
    loop: element.loop,
    muted: element.muted,
    showControls: element.showControls,
    volume: element.volume,
    trimStartMs: element.trimStartMs,
    trimEndMs: element.trimEndMs,
  })
  const { frame, whole } = createFrame(context, node, element)
  const { posterRelId, posterSrc, sourcePath } = element
  if (posterRelId || posterSrc) {
    withPart(context, { relId: posterRelId, src: posterSrc, sourcePath }, (poster) => {
      if (poster?.url && poster.browserSupportedImage !== false) showPicture(context, frame, element, poster.url)
      else setFacts(node, { posterMissing: true })
    })
  }
  // In this mode the media part isn't even requested, so no facts about missing or unsupported
  // media appear.
  if (context.media === 'poster') return whole
  withPart(context, element, (resource) => {
    if (resource?.url && resource.browserSupportedMedia !== false) {
      return addPlayer(context, frame, element, resource.url)
    }
    const { fallbackRelId, sourcePath } = element
    // The fallback part is tried only after the main one proved missing or unplayable. If both
    // fail, the report is about the main one, so `resource` and not `other` is passed on.
    if (!fallbackRelId) return missingMedia(context, node, element, resource)
    withPart(context, { relId: fallbackRelId, sourcePath }, (other) => {
      if (!other?.url || other.browserSupportedMedia === false) return missingMedia(context, node, element, resource)
      setFacts(node, {
        resourceFallbackRelId: fallbackRelId,
        resourceFallbackReason: resource ? 'unsupported-format' : 'missing',
      })
      addPlayer(context, frame, element, other.url)
    })
  })
  return whole
}

const mediaName = ({ kind }: PptxMediaElement) => (kind === 'audio' ? 'Audio' : 'Video')

function missingMedia(
  context: SlideContext,
  node: HTMLElement,
  element: PptxMediaElement,
  resource?: PartResource,
): void {
  setFacts(node, resource ? { resourceUnsupportedFormat: true } : { resourceMissing: true })
  // The slide keeps its picture; a player that can't play would only cover it.
  if (node.querySelector('img')) return
  addFallback(
    context,
    node,
    'media',
    `${mediaName(element)} ${resource ? 'format unsupported' : 'unavailable'}`,
    resource?.contentType,
  )
}

/** In pixels. */
const LEAST_FOR_CONTROLS = 240

/** Players stop nearly where they were sent to. */
const NEARLY = 0.05

/** Only what is between these seconds plays, from its start, also when it plays again. */
function playWithin(player: HTMLMediaElement, start: number, end: number): void {
  // Without trimming the player needs no listeners.
  if (start <= 0 && end === Infinity) return
  // The tolerance keeps a seek from repeating itself: with a start of 10 s, a player that lands on
  // 9.98 counts as arrived, while 9.9 is sent to the start again.
  const isBefore = () => player.currentTime < start - NEARLY
  // The comparison is negated on purpose: `duration` is NaN before the metadata is there, and then
  // the seek must still happen. Only a known duration shorter than the start prevents it.
  const toStart = () => {
    // Somebody may have put a shorter one in its place.
    if (!(player.duration < start)) player.currentTime = start
  }
  player.addEventListener('loadedmetadata', () => isBefore() && toStart())
  // After a pause at the end, playing again would stop at once; with an end of 20 s, any position
  // from 19.95 on goes back to the start.
  player.addEventListener('play', () => (isBefore() || player.currentTime >= end - NEARLY) && toStart())
  // A looping player can leave the range in two ways: by reaching `end`, or by the browser's own
  // loop, which jumps to 0 and so before `start`. Both lead back to the start. `timeupdate` comes
  // only a few times a second, so playback may run slightly past the end.
  player.addEventListener('timeupdate', () => {
    if (player.currentTime >= end && !player.loop) player.pause()
    else if (player.currentTime >= end || (player.loop && isBefore())) toStart()
  })
}

/** The player lies over the poster and shows itself when it plays. */
function addPlayer(context: SlideContext, frame: HTMLElement, element: PptxMediaElement, url: string): void {
  const { kind, crop, fillRect, volume, trimStartMs, trimEndMs } = element
  const player = createNode(
    context.document,
    kind,
    'media-player',
    kind === 'video' ? croppedStyles(crop, fillRect) : {},
  )
  // Metadata gives a film its size and lets a trimmed start be sought before playing; a sound
  // loads nothing until it is needed.
  player.preload = kind === 'video' ? 'metadata' : 'none'
  player.src = url
  // The picture of a sound has no room for them, and plays when it is clicked.
  const hasRoom = kind === 'video' || element.width >= LEAST_FOR_CONTROLS
  // In this mode the player is silent and has no controls, whatever the element says.
  const isFollowing = context.media === 'muted'
  player.controls = element.showControls !== false && hasRoom && !isFollowing
  player.loop = element.loop === true
  player.muted = element.muted === true || isFollowing
  // Browsers throw on a volume outside 0 to 1, so 1.5 becomes 1.
  if (volume !== undefined) player.volume = Math.max(0, Math.min(1, volume))
  if (player instanceof HTMLVideoElement) player.playsInline = true
  // Both values are positions from the beginning in milliseconds, so 1500 becomes 1.5 s. An end of
  // 0 or none means that it plays to its own end.
  playWithin(player, (trimStartMs ?? 0) / 1000, trimEndMs ? trimEndMs / 1000 : Infinity)
  // The class is added when playing begins and isn't taken off on a pause.
  player.addEventListener('play', () => player.classList.add(classOf('media-playing')))
  player.addEventListener('error', () => {
    setFacts(player, { loadError: true })
    player.hidden = true
    // With a poster in the frame, hiding the player is enough, as the poster shows again.
    if (!frame.querySelector('img')) addFallback(context, frame, 'media', `${mediaName(element)} unavailable`)
  })
  frame.append(player)
}
