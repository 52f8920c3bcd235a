import {
  COPY_TOKEN,
  OFFICE_DRAWING_MIME_TYPE,
  type OfficeDrawingPayload,
  parseOfficeDrawingPayload,
  TEXT_OBJECT,
  TEXT_OBJECTS_MIME_TYPE,
} from '@/graphics/payloads'
import type { DrawingElement } from '@/graphics/shapes'
import { offerChartPicture } from './chart-picture'
import { type ClipboardContent, customFormatsOf, normalizeMimeType } from './clipboard-content'
import type { DrawnPicture } from './drawing-picture'
import { offerShownPictures, offerToSystem } from './system-clipboard'
import { isLastCopy } from './written-copy'

/** The drawings among a copied text, by the names that their places in its HTML have. */
export type DrawnObjects = ReadonlyMap<string, OfficeDrawingPayload>

/** Words without a box, and pictures, which pages show as they are. */
const isToldWhole = ({ kind, fill, fillGradient, stroke, geometry }: DrawingElement): boolean =>
  kind === 'image' || (kind === 'shape' && fill === 'none' && stroke === 'none' && !fillGradient && !geometry)

/**
 * Boxes that lines join, and diagrams, say little by their words alone, and so do most shapes of drawings. Texts name a
 * drawing only by these.
 */
const isDrawn = ({ elements, diagrams = [], source }: OfficeDrawingPayload): boolean =>
  diagrams.some(({ shapes = [] }) => shapes.length > 0) ||
  (source === 'docx' && elements.some(({ kind }) => kind === 'image')) ||
  (source === 'vsdx' && !elements.every(isToldWhole)) ||
  elements.some(({ kind, fromElementId, toElementId, startArrow = 'none', endArrow = 'none' }) => {
    const isArrow = startArrow !== 'none' || endArrow !== 'none'
    return kind === 'connector' && (isArrow || (fromElementId !== undefined && toElementId !== undefined))
  })

/** Boxes and arrows may stand in a text one by one, and tell something only together. */
const isLinesAlone = ({ elements, diagrams = [], charts = [] }: OfficeDrawingPayload): boolean =>
  diagrams.length + charts.length === 0 && elements.every(({ kind }) => kind === 'connector')

/** In pixels. */
const HIGHEST_PAGE = 1500

const pictureOf = async (drawing: OfficeDrawingPayload): Promise<DrawnPicture | undefined> =>
  isDrawn(drawing) ? (await import('./drawing-picture')).drawingPicture(drawing) : undefined

/** Letters that tell what is seen. */
const LONGEST_NAME = 150

function imageOf({ src, width, height }: DrawnPicture, words: string): HTMLImageElement {
  const image = document.createElement('img')
  const line = words.replaceAll(/\s+/g, ' ').trim()
  const alt = line.length > LONGEST_NAME ? `${line.slice(0, LONGEST_NAME)}…` : line
  for (const [name, value] of Object.entries({ src, alt, width, height })) image.setAttribute(name, String(value))
  return image
}

/** The copy with pictures in the places of its drawings; nothing when it has none. */
async function withDrawings(content: ClipboardContent, objects: DrawnObjects): Promise<ClipboardContent | undefined> {
  const own = customFormatsOf(content).find(({ mime }) => normalizeMimeType(mime) === OFFICE_DRAWING_MIME_TYPE)
  const drawing = parseOfficeDrawingPayload(own?.payload)
  if (!drawing && objects.size === 0) return undefined
  const page = new DOMParser().parseFromString(content.html ?? '', 'text/html')
  const { body } = page
  const written = () => `<!DOCTYPE html>${page.documentElement.outerHTML}`
  if (drawing) {
    const picture = await pictureOf(drawing)
    if (!picture) return undefined
    const [only, another] = body.children
    // By its mark an editor knows its own copy again.
    const place = only?.localName === 'div' && !another ? only : body
    place.replaceChildren(imageOf(picture, content.plainText))
    if (!page.querySelector(`[${COPY_TOKEN}]`)) {
      // Other pages of ours ask by this mark for what the picture stands for.
      const marked = page.createElement('div')
      marked.setAttribute(COPY_TOKEN, crypto.randomUUID())
      marked.append(...body.childNodes)
      body.append(marked)
    }
    const data = await (await fetch(picture.src)).blob()
    return { ...content, html: written(), binaryFormats: [{ mime: 'image/png', data }] }
  }
  const places = [...body.querySelectorAll(`[${TEXT_OBJECT}]`)]
  const pictures = new Map<Element, DrawnPicture>()
  if ([...objects.values()].some(isLinesAlone)) {
    const all = customFormatsOf(content).find(({ mime }) => normalizeMimeType(mime) === TEXT_OBJECTS_MIME_TYPE)
    const whole = parseOfficeDrawingPayload(all?.payload)
    const picture = whole && (await pictureOf(whole))
    // Those of several pages have no common look.
    if (!picture || picture.height > HIGHEST_PAGE) return undefined
    const words = places.map((place) => place.textContent).join(' ')
    for (const place of places) place.replaceChildren()
    places[0]!.replaceChildren(imageOf(picture, words))
    return { ...content, html: written() }
  }
  for (const place of places) {
    const object = objects.get(place.getAttribute(TEXT_OBJECT)!)
    const picture = object && (await pictureOf(object))
    if (picture) pictures.set(place, picture)
  }
  for (const [place, picture] of pictures) place.replaceChildren(imageOf(picture, place.textContent))
  return pictures.size > 0 ? { ...content, html: written() } : undefined
}

/**
 * Gives other programs what texts alone don't tell: charts, drawings and vector pictures as they look. The event of a copy
 * can't wait for these.
 */
export async function offerPictures(content: ClipboardContent, objects: DrawnObjects = new Map()): Promise<void> {
  await offerChartPicture(content)
  // Something else may have been copied meanwhile. What can't be drawn has been copied as words.
  const drawn = isLastCopy(content) ? await withDrawings(content, objects).catch(() => undefined) : undefined
  if (drawn && isLastCopy(content)) await offerToSystem(drawn)
  if (isLastCopy(content)) await offerShownPictures(content)
}
