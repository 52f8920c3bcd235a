import { sampleChart } from '@/graphics/charts'
import { newSmartArtItems } from '@/graphics/smartart'
import type { Box } from '@/graphics/shapes'
import { picturePixels, uprightPicture } from '@/graphics/pictures/view'
import { toDataUrl } from '@/ooxml'
import { selectOnceAdded } from '@/ui/canvas'
import { followGoingOn, type ReadingPictures, type TextsAtWork } from '@/ui/document'
import { transformImage } from '@/ui/tools'
import {
  besideOthers,
  type EditorAction,
  type EditorActions,
  openPlaces,
  type PptxDocument,
  type PptxElement,
  type PptxFill,
  type PptxSlide,
} from '../../model'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import type { ConnectorEnd } from '../stage/connector-ends'
import type { StageTool } from '../stage/gestures'
import type { Point } from '../stage/stage-view'
import type { TextPlace } from '../text/typed-texts'
import { filmPoster, soundPoster } from './media-poster'

export const PICTURE_ACCEPT = 'image/png,image/jpeg,image/gif,image/webp,image/svg+xml,image/bmp,.emf,.wmf,.heic,.heif'
const MEDIA_TYPES: Readonly<Record<string, string>> = {
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
}
/** Systems differ in what they call the types, or don't know them. */
export const MEDIA_ACCEPT = Object.entries(MEDIA_TYPES)
  .flatMap(([ending, type]) => [type, `.${ending}`])
  .join(',')

const mediaTypeOf = ({ name, type }: File): string => MEDIA_TYPES[/[^.]*$/.exec(name)![0].toLowerCase()] ?? type
/** Films and sounds that slides can take. */
export const isMediaFile = (file: File): boolean => Object.values(MEDIA_TYPES).includes(mediaTypeOf(file))

export interface InsertCommands {
  /** Carries the actions out and selects what they brought to the current slide. */
  add(actions: readonly EditorAction[]): boolean
  /** For an action that others of the same step refer to, after so many that have one already. */
  newElementId(before?: number): string
  /** The open place for one of these kinds that something new fills, the selected one first. */
  freePlace(kinds: readonly string[]): FreePlace | undefined
  /** What was drawn with a tool; without a box it gets its usual size at the place. */
  draw(tool: Exclude<StageTool, { kind: 'painter' }>, box: Box | undefined, at: Point): void
  drawLine(tool: Extract<StageTool, { kind: 'line' }>, start: ConnectorEnd, end: ConnectorEnd): void
  /** As large as they are, or as fits the slide. Empty placeholders take one each; without them, a single one comes where it was dropped. */
  pictures(files: readonly Blob[], droppedAt?: Point): Promise<void>
  media(file: File): Promise<void>
  table(rows: number, columns: number): void
  chart(type: string): void
  /** A diagram whose shapes all say `text`. */
  smartArt(layout: string, text: string): void
}

interface Words {
  readonly category: (number: number) => string
  readonly series: (number: number) => string
  /** Of the usual sample: what came in, and what was meant to, in four quarters. */
  readonly sample: () => {
    readonly title: string
    readonly actual: string
    readonly plan: string
    readonly quarters: readonly string[]
  }
}

function nextId({ id: slide, elements }: PptxSlide, before = 0): string {
  const numbers = elements.map(({ id }) => Number(/(\d+)$/.exec(id)?.[1] ?? 0))
  return `${slide}.${Math.max(1, ...numbers) + 1 + before}`
}

/** New pictures leave a border of the slide free. */
const SHARE = 0.8
const MOST_MEDIA = 200 * 2 ** 20

/** Nothing for what browsers can't draw; with `isWhole` also not for photos that are damaged further on. */
export async function pictureSize(file: Blob, isWhole = false): Promise<{ width: number; height: number } | undefined> {
  const url = URL.createObjectURL(file)
  try {
    const image = new Image()
    image.src = url
    // Photos tell their size long before all of them is read.
    await (isWhole
      ? image.decode()
      : new Promise((resolve, reject) => Object.assign(image, { onload: resolve, onerror: reject })))
    return image.naturalWidth ? { width: image.naturalWidth, height: image.naturalHeight } : undefined
  } catch {
    // Metafiles tell their size only when they are drawn.
    return undefined
  } finally {
    URL.revokeObjectURL(url)
  }
}

/** A picture that came from outside, upright for every program. */
export async function pictureDataUrl(file: Blob): Promise<string> {
  const picture = await picturePixels(await uprightPicture(file))
  return toDataUrl(new Uint8Array(await picture.arrayBuffer()), picture.type || 'image/png')
}

/** A picture as the ground of frames, each of which it covers in its own proportions. */
export async function pictureFill(file: Blob): Promise<(frame: Pick<Box, 'width' | 'height'>) => PptxFill> {
  const picture = await uprightPicture(file)
  const [size, src] = [await pictureSize(picture), await pictureDataUrl(picture)]
  return (frame) => {
    if (!size) return { type: 'image', image: { src } }
    const scale = Math.max(frame.width / size.width, frame.height / size.height)
    const [x, y] = [size.width / frame.width, size.height / frame.height].map((share) => (1 - share * scale) / 2)
    // It reaches beyond its frame, which other programs know better than cropped fills.
    return { type: 'image', image: { src, fillRect: { left: x!, right: x!, top: y!, bottom: y! } } }
  }
}

/** A picture as the background of slides, cut to their proportions: some programs squeeze what is larger into them. */
export async function backgroundPicture(file: Blob, slide: Pick<Box, 'width' | 'height'>): Promise<PptxFill> {
  const picture = await uprightPicture(file)
  const { width, height } = (await pictureSize(picture)) ?? slide
  const aspectRatio = slide.width / slide.height
  const isCut = Math.abs(width / height / aspectRatio - 1) > 0.005 && !picture.type.startsWith('image/svg')
  // More pixels than any screen has; what can't be cut stays as it is.
  const options = { crop: { aspectRatio }, maxDimension: 6000, maxSourcePixels: Infinity }
  const cut = isCut ? await transformImage(picture, options).catch(() => undefined) : undefined
  return (await pictureFill(cut?.blob ?? picture))(slide)
}

/** One damaged photo doesn't keep the others away: `failures` are told once those are there. */
export async function readPictures(files: readonly Blob[]) {
  const read: { readonly file: Blob; readonly own: Pick<Box, 'width' | 'height'>; readonly src: string }[] = []
  const failures: unknown[] = []
  for (const file of files) {
    try {
      const picture = await uprightPicture(file)
      const own = (await pictureSize(picture)) ?? { width: 360, height: 270 }
      read.push({ file, own, src: await pictureDataUrl(picture) })
    } catch (error) {
      failures.push(error)
    }
  }
  if (read.length === 0 && failures.length > 0) throw failures[0]
  return { read, failures }
}

const dataUrlOf = async (file: Blob, type = file.type) =>
  toDataUrl(new Uint8Array(await file.arrayBuffer()), type || 'application/octet-stream')

/** In the middle of a room, as large as fits but not larger than `most` times its own size. */
export function fitted(room: Box, own: Pick<Box, 'width' | 'height'>, most = Infinity): Box {
  const factor = Math.min(most, room.width / own.width, room.height / own.height)
  const [width, height] = [own.width * factor, own.height * factor]
  return { x: room.x + (room.width - width) / 2, y: room.y + (room.height - height) / 2, width, height }
}

/** Rooms for several pictures, in rows that fit their area. */
function sideBySide({ x, y, width, height }: Box, count: number): Box[] {
  const rows = Math.ceil(count / Math.min(count, Math.ceil(Math.sqrt((count * width) / height))))
  const columns = Math.ceil(count / rows)
  const gap = count > 1 ? 16 : 0
  const cell = { width: (width - gap * (columns - 1)) / columns, height: (height - gap * (rows - 1)) / rows }
  return Array.from({ length: count }, (_, index) => ({
    x: x + (index % columns) * (cell.width + gap),
    y: y + Math.floor(index / columns) * (cell.height + gap),
    ...cell,
  }))
}

/** An empty placeholder, or a deleted one of the layout, and whether it is made for one picture, which fills it to its edges. */
interface FreePlace {
  readonly placeholderId: string
  readonly box: Box
  readonly isForPicture: boolean
}

/** Each free place takes a picture. Those that are left over share the last one with it, or else the middle. */
export function roomsForPictures(places: readonly FreePlace[], count: number, middle: Box) {
  const free = count > places.length ? places.filter(({ isForPicture }) => !isForPicture) : places.slice(0, count)
  const whole = free.slice(0, -1).map(({ box }) => box)
  const shared = sideBySide(free.at(-1)?.box ?? middle, count - whole.length)
  return [...whole, ...shared].map((room, index) => ({ room, place: free[index], isInPlace: free.length > 0 }))
}

/**
 * The open places for one of these kinds, a selected one first. Many decks have none but for text: there a large one that is
 * selected is meant.
 */
export function placesMeant(
  deck: Pick<PptxDocument, 'layouts' | 'slideSize'>,
  slide: Pick<PptxSlide, 'layoutId' | 'elements'>,
  kinds: readonly string[],
  selectedId: string | undefined,
): readonly PptxElement[] {
  const made = openPlaces(deck, slide, kinds)
  if (made.length > 0)
    return made.toSorted((one, other) => Number(other.id === selectedId) - Number(one.id === selectedId))
  return openPlaces(deck, slide, ['body']).filter(
    ({ id, height }) => id === selectedId && height > deck.slideSize.height / 3,
  )
}

/** What a heading at the top of the slide leaves of an area. */
export function belowHeading(area: Box, { elements }: Pick<PptxSlide, 'elements'>, slideHeight: number): Box {
  const heading = elements.find(({ placeholder }) => placeholder?.type === 'title')
  const end = heading ? heading.y + heading.height : 0
  if (end <= area.y || end > slideHeight / 3) return area
  return { ...area, y: end, height: area.y + area.height - end }
}

/** A box with its middle at a place, moved as far as the slide holds it. */
function around({ x, y }: Point, box: Box, slide: { readonly width: number; readonly height: number }): Box {
  const start = (middle: number, length: number, room: number) =>
    Math.max(0, Math.min(middle - length / 2, room - length))
  return { ...box, x: start(x, box.width, slide.width), y: start(y, box.height, slide.height) }
}

export function useInsertCommands(
  deck: DeckBinding,
  selection: DeckSelection,
  startTyping: (elementId: string, cell?: TextPlace['cell']) => void,
  words: Words,
  /** The new elements are there, and selected. */
  onAdded: () => void = () => {},
  texts: TextsAtWork = { flush() {}, ownSteps: deck.ownSteps, carets: () => [] },
  readingPictures: ReadingPictures = (reading) => reading,
): InsertCommands {
  const slideId = () => selection.slide.value?.id
  const chosen = () => [slideId(), ...selection.elementIds.value].join(' ')
  const elementIds = () => new Set(selection.slide.value?.elements.map(({ id }) => id))

  function add(actions: readonly EditorAction[]): boolean {
    const before = elementIds()
    // What comes may take the number of a place that makes way for it.
    for (const action of actions)
      if (action.type === 'deleteSelection') action.elementIds?.forEach((id) => before.delete(id))
    if (!deck.run(actions)) {
      // What is typed next is meant for the new element, not for the one that was selected before.
      selection.select([])
      selectLater()
      return false
    }
    selection.select([...elementIds()].filter((id) => !before.has(id)))
    onAdded()
    return true
  }

  function selectLater() {
    const { value: session } = deck.session
    if (!session?.coauthoring?.isPreparing()) return
    selectOnceAdded({
      subscribe: (listener) => session.subscribe(({ origin }) => listener(origin === 'remote')),
      elementIds: () => [...elementIds()],
      place: () => `${deck.ownSteps()} ${chosen()}`,
      select(added) {
        selection.select(added)
        onAdded()
      },
    })
  }

  /** Open places of the slide give their room to what takes them; a selected one comes first. */
  function placesFor(kinds: readonly string[], slide = selection.slide.value, selected = selection.elements.value) {
    const { value: document } = deck.document
    const places = document && slide ? placesMeant(document, slide, kinds, selected[0]?.id) : []
    return places.map(({ id: placeholderId, x, y, width, height, placeholder }): FreePlace => {
      return { box: { x, y, width, height }, placeholderId, isForPicture: placeholder?.type === 'pic' }
    })
  }
  const placeFor = (...asked: Parameters<typeof placesFor>) => placesFor(...asked).at(0)

  const filling = (place: ReturnType<typeof placeFor>) => place && { placeholderId: place.placeholderId }

  /** As large as wished, if the slide has room for it. */
  function middleOf(width: number, height: number) {
    const size = deck.document.value!.slideSize
    const scale = Math.min(1, (size.width * SHARE) / width, (size.height * SHARE) / height)
    const box = { width: width * scale, height: height * scale }
    return { x: (size.width - box.width) / 2, y: (size.height - box.height) / 2, ...box }
  }
  /** That, but not quite on what the slide has. */
  const freeMiddle = (width: number, height: number, slide = selection.slide.value) =>
    besideOthers(slide?.elements ?? [], middleOf(width, height))

  /** Beside the slide's edge a text gets narrower, and then begins further left. */
  function textPlaceAt(x: number, y: number) {
    const { width: end } = deck.document.value!.slideSize
    const width = x < end ? Math.min(240, Math.max(160, end - x)) : 240
    return { x: x < end ? Math.min(x, end - width) : x, y, width }
  }

  function sampleOf(type: string): Pick<EditorActions['addChart'], 'title' | 'categories' | 'series'> {
    const sample = sampleChart(type, words)
    // Other kinds need numbers of their own.
    if (sample.series.length < 3 || type === 'stock') return sample
    const { title, actual, plan, quarters } = words.sample()
    return {
      title,
      categories: quarters,
      series: [
        { name: actual, values: [12, 18, 15, 24] },
        { name: plan, values: [10, 16, 20, 22] },
      ],
    }
  }

  const commands: InsertCommands = {
    add,
    newElementId: (before) => nextId(selection.slide.value!, before),
    freePlace: (kinds) => placeFor(kinds),
    draw(tool, box, { x, y }) {
      const id = slideId()
      if (id === undefined || tool.kind === 'line') return
      if (tool.kind === 'text') {
        // A box that was only clicked grows with its text.
        const place = box && box.width > 12 ? { x: box.x, y: box.y, width: box.width } : textPlaceAt(x, y)
        if (add([{ type: 'addTextBox', slideId: id, text: '', height: 40, ...place }]))
          startTyping(selection.elementIds.value[0]!)
        return
      }
      const isClick = !box || box.width < 4 || box.height < 4
      const place = isClick ? { x: x - 72, y: y - 48, width: 144, height: 96 } : box
      add([{ type: 'addShape', slideId: id, shapeType: tool.shapeType, ...place }])
    },
    drawLine({ connectorType, hasArrow }, start, end) {
      const id = slideId()
      if (id === undefined) return
      const anchorOf = ({ elementId, side, connectionIndex }: ConnectorEnd) =>
        elementId === undefined ? undefined : { elementId, ...(side && { side }), connectionIndex }
      const [startAnchor, endAnchor] = [anchorOf(start), anchorOf(end)]
      const lineId = commands.newElementId()
      const line = {
        type: 'addLine',
        slideId: id,
        id: lineId,
        x1: start.x,
        y1: start.y,
        x2: end.x,
        y2: end.y,
        connectorType,
        ...(startAnchor && { startAnchor }),
        ...(endAnchor && { endAnchor }),
      } as EditorActions['addLine']
      const head = { type: 'updateElementStyle', slideId: id, elementIds: [lineId], lineTailEnd: 'triangle' } as const
      add([line, ...(hasArrow ? [head] : [])])
    },
    async pictures(files, droppedAt) {
      const { value: session } = deck.session
      const id = slideId()
      const size = deck.document.value?.slideSize
      if (id === undefined || !size) return
      const hasGoneOnSince = followGoingOn(texts, chosen)
      const { value: selected } = selection.elements
      const { read: loaded, failures } = await readingPictures(readPictures(files))
      // Large photos take a while: the presentation may be another one by now, and their place taken.
      if (deck.session.value !== session) return
      const hasGoneOn = hasGoneOnSince()
      const slide = deck.document.value?.slides.find((one) => one.id === id)
      if (!slide) return
      const actions: EditorAction[] = []
      const places = placesFor(['pic', 'obj'], slide, selected)
      const middle = middleOf(size.width, size.height)
      // One picture may be meant for the whole slide, several are shown beside each other.
      const free = loaded.length > 1 ? belowHeading(middle, slide, size.height) : middle
      const rooms = roomsForPictures(places, loaded.length, free)
      for (const [index, { file, own, src }] of loaded.entries()) {
        const { room, place, isInPlace } = rooms[index]!
        const box = place?.isForPicture ? place.box : fitted(room, own, isInPlace ? Infinity : 1)
        const name = file instanceof File ? file.name : undefined
        const elementId = nextId(slide, index)
        actions.push({
          type: 'addImage',
          slideId: id,
          src,
          ...(isInPlace
            ? box
            : droppedAt && loaded.length === 1
              ? around(droppedAt, box, size)
              : besideOthers(slide.elements, box)),
          ...(place && { id: elementId, placeholderId: place.placeholderId }),
          ...(name && { name }),
        })
        // Places for pictures are filled to their edges.
        if (place?.isForPicture) {
          const size = { imageWidth: own.width, imageHeight: own.height }
          actions.push({ type: 'updateImageCrop', slideId: id, elementId, mode: 'fill', ...size })
        }
      }
      if (hasGoneOn) deck.run(actions)
      else add(actions)
      if (failures.length > 0) throw failures[0]
    },
    async media(file) {
      const { value: session } = deck.session
      const id = slideId()
      if (id === undefined) return
      if (file.size > MOST_MEDIA) throw Object.assign(new Error('The file is too large.'), { code: 'mediaTooLarge' })
      const mediaType = mediaTypeOf(file)
      const kind = mediaType.startsWith('audio/') ? 'audio' : 'video'
      const hasGoneOnSince = followGoingOn(texts, chosen)
      const { value: selected } = selection.elements
      const [src, poster] = await Promise.all([
        dataUrlOf(file, mediaType),
        kind === 'audio' ? soundPoster() : filmPoster(file),
      ])
      if (deck.session.value !== session) return
      const hasGoneOn = hasGoneOnSince()
      const film = kind === 'video' ? poster : undefined
      const slide = deck.document.value?.slides.find((one) => one.id === id)
      if (!slide) return
      const place = film && placeFor(['media', 'obj'], slide, selected)
      const box = film && (place ? fitted(place.box, film) : freeMiddle(film.width, film.height, slide))
      const action: EditorAction = {
        type: 'addMedia',
        slideId: id,
        kind,
        src,
        mediaType,
        name: file.name,
        ...(poster && { posterSrc: poster.src }),
        ...box,
        ...filling(place),
      }
      if (hasGoneOn) deck.run([action])
      else add([action])
    },
    table(rows, columns) {
      const id = slideId()
      const size = deck.document.value?.slideSize
      if (id === undefined || !size) return
      const place = placeFor(['obj', 'tbl'])
      const width = Math.min(size.width * SHARE, Math.max(160 * columns, 320))
      const box = place
        ? { x: place.box.x, y: place.box.y, width: place.box.width, height: 40 * rows }
        : { width, height: 40 * rows }
      const values = Array.from({ length: rows }, () => Array.from({ length: columns }, () => ''))
      if (!add([{ type: 'addTable', slideId: id, values, ...box, ...filling(place) }])) return
      const tableId = selection.elementIds.value[0]!
      selection.selectCells(tableId, 0, 0)
      startTyping(tableId, { row: 0, column: 0 })
    },
    chart(type) {
      const id = slideId()
      if (id === undefined) return
      const place = placeFor(['obj', 'chart'])
      const box = place?.box ?? freeMiddle(640, 400)
      add([{ type: 'addChart', slideId: id, chartType: type, ...sampleOf(type), ...box, ...filling(place) }])
    },
    smartArt(layout, text) {
      const id = slideId()
      if (id === undefined) return
      const place = placeFor(['obj', 'dgm'])
      const box = place?.box ?? freeMiddle(640, 400)
      const items = newSmartArtItems(layout, text)
      add([{ type: 'addSmartArt', slideId: id, layout, items, ...box, ...filling(place) } as EditorAction])
    },
  }
  return commands
}
