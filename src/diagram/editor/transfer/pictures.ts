/*
 * Turns image files into data URLs with a name and a size, and puts them into the drawing as new
 * pictures or in place of old ones. Every command goes through `load`, which reads all files first
 * and gives nothing if one fails or the drawing has changed too much meanwhile. Because reading
 * takes time, pages and elements are looked up again afterwards, and only then are actions run.
 * Failures while reading end at `onError`, not at the caller.
 */
import { uprightPicture } from '@/graphics/pictures/view'
import { toDataUrl } from '@/ooxml'
import { followGoingOn, type ReadingPictures, type TextsAtWork } from '@/ui/document'
import type { Point, VsdxAction, VsdxImage, VsdxPage } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { cleanSvg } from './svg-cleaning'

export const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/svg+xml'] as const

/**
 * Compared with the file as given. A file of exactly this size still passes.
 */
const MOST_BYTES = 20 * 2 ** 20
/**
 * Width times height: 8000 by 5000 just passes, 8001 by 5000 doesn't.
 */
const MOST_PIXELS = 40_000_000
/** New pictures are made no larger. */
const ROOM = { width: 320, height: 240 }

/**
 * Each value ends a text key, as in `vsdx.picture.damaged`, so a new one needs a text under its
 * key too.
 */
export type PictureProblem = 'invalidSvg' | 'empty' | 'tooLarge' | 'tooManyPixels' | 'unsupported' | 'damaged'

export class PictureError extends Error {
  /** Of the text that says it in the reader's language. */
  readonly key: string

  constructor(problem: PictureProblem) {
    super(`The picture can't be used: ${problem}`)
    this.key = `vsdx.picture.${problem}`
    this.name = 'PictureError'
  }
}

export interface LoadedPicture {
  readonly src: string
  readonly name: string
  readonly width: number
  readonly height: number
}

export interface PictureCommands {
  /** Adds the pictures and selects them, unless the person has gone on by then; gives their ids. */
  insert(files: readonly Blob[], at?: Point): Promise<readonly string[]>
  /** Puts the file in the place of the selected picture, which keeps its box. */
  replace(file: Blob): Promise<void>
  /** Other files for pictures anywhere in the drawing, as one step. Their boxes stay. Nothing changes when one can't be read. */
  replaceAll(files: readonly { readonly target: PictureTarget; readonly file: Blob }[]): Promise<void>
}

export interface PictureTarget {
  readonly pageId: number
  readonly elementId: string
}

const ENDINGS: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  svg: 'image/svg+xml',
}

/**
 * The declared type wins, without parameters such as `; charset=utf-8`. The ending counts only
 * when none is declared: `a.png` declared as `text/plain` is refused.
 */
function mediaTypeOf(file: Blob): string | undefined {
  const declared = file.type.split(';')[0]!.trim().toLowerCase()
  const ending = file instanceof File ? file.name.split('.').pop()!.toLowerCase() : ''
  const type = declared || ENDINGS[ending]
  return (PICTURE_TYPES as readonly (string | undefined)[]).includes(type) ? type : undefined
}

/** Fails with a `PictureError`. */
export async function loadPicture(file: Blob): Promise<LoadedPicture> {
  const picture = await uprightPicture(file)
  const type = mediaTypeOf(picture)
  // The order decides which problem is told: an empty file of an unknown type is unsupported, not
  // empty.
  if (!type) throw new PictureError('unsupported')
  if (!file.size) throw new PictureError('empty')
  if (file.size > MOST_BYTES) throw new PictureError('tooLarge')
  // Only the last ending goes: `ship.v2.png` becomes `ship.v2`, while `.png` leaves nothing and
  // falls back to `Picture`.
  const name = (file instanceof File ? file.name : '').replace(/\.[^.]*$/, '').trim() || 'Picture'
  let bytes: Uint8Array = new Uint8Array(await picture.arrayBuffer())
  let size: { readonly width: number; readonly height: number }
  if (type === 'image/svg+xml') {
    const root = cleanSvg(new TextDecoder().decode(bytes))
    if (!root) throw new PictureError('invalidSvg')
    size = root.size
    // The cleaned text replaces the bytes of the file, so the data URL carries none of what
    // `cleanSvg` took out.
    bytes = new TextEncoder().encode(root.text)
  } else size = await measure(picture)
  // Stands behind both branches because an SVG can claim any size in its attributes.
  if (size.width * size.height > MOST_PIXELS) throw new PictureError('tooManyPixels')
  return { src: toDataUrl(bytes, type), name, ...size }
}

async function measure(file: Blob): Promise<{ width: number; height: number }> {
  const url = URL.createObjectURL(file)
  try {
    const image = new Image()
    image.src = url
    await image.decode()
    return { width: image.naturalWidth, height: image.naturalHeight }
  } catch {
    throw new PictureError('damaged')
  } finally {
    // Runs after success and failure alike. Without it the browser would hold the file for as long
    // as the page lives.
    URL.revokeObjectURL(url)
  }
}

/** The picture on the page, made smaller if need be, around the point or in the middle. Several lie beside each other. */
function placePicture(picture: LoadedPicture, page: VsdxPage, at: Point | undefined, index: number) {
  // At least 1, since the scale divides by these.
  const [pictureWidth, pictureHeight] = [Math.max(1, picture.width), Math.max(1, picture.height)]
  // 1600 by 600 gives the smallest of 1, 0.2 and 0.4, hence 320 by 120. The 1 keeps small pictures
  // from growing.
  const scale = Math.min(1, ROOM.width / pictureWidth, ROOM.height / pictureHeight)
  const [width, height] = [Math.max(1, pictureWidth * scale), Math.max(1, pictureHeight * scale)]
  const middle = at ?? { x: page.width / 2, y: page.height / 2 }
  // Each further picture is moved by 16, then held on the page: 320 wide on a page of 800, a place
  // of 630 becomes 480. A picture larger than the page starts at 0.
  const inside = (place: number, room: number) => Math.min(Math.max(0, room), Math.max(0, place + 16 * index))
  return {
    x: inside(middle.x - width / 2, page.width - width),
    y: inside(middle.y - height / 2, page.height - height),
    width,
    height,
  }
}

const top = ({ elements }: VsdxPage) => elements.reduce((highest, { zIndex }) => Math.max(highest, zIndex + 1), 0)

type Ports = Pick<DiagramEditor, 'session' | 'pages' | 'page' | 'selection' | 'isReadOnly' | 'run' | 'nextIdentity'>

/** @param onError Called with what went wrong; nothing is inserted then. */
export function usePictures(
  editor: Ports,
  onError: (error: unknown) => void,
  texts: TextsAtWork,
  readingPictures: ReadingPictures = (reading) => reading,
): PictureCommands {
  // Number of the newest `replace`. An older one that finishes reading later sees another number
  // and gives up.
  let latest = 0

  /** Nothing when the drawing, the page or the right to write is gone by then. */
  async function load(files: readonly Blob[]) {
    // Remembered before the reading, to notice afterwards whether another drawing has been opened.
    const { value: session } = editor.session
    const pageId = editor.page.value?.id
    if (editor.isReadOnly.value || !files.length || pageId === undefined) return undefined
    const hasGoneOn = followGoingOn(texts, () =>
      [editor.page.value?.id, ...editor.selection.elementIds.value].join(' '),
    )
    try {
      // One failing file rejects them all. The results keep the order of the files, on which
      // `replaceAll` relies.
      const pictures = await readingPictures(Promise.all(files.map(loadPicture)))
      const page = editor.pages.value.find(({ id }) => id === pageId)
      const isCurrent = editor.session.value === session && !editor.isReadOnly.value
      return page && isCurrent ? { pictures, page, hasGoneOn: hasGoneOn() } : undefined
    } catch (error) {
      onError(error)
      return undefined
    }
  }

  /** Puts them onto the page, and selects them unless the person has gone on. */
  function put(actions: readonly VsdxAction[], hasGoneOn: boolean): readonly string[] {
    const done = editor.run(actions, { keepsSelection: hasGoneOn })
    if (!done || done.noop) return []
    if (!hasGoneOn) editor.selection.select(done.createdIds)
    return done.createdIds
  }

  const record = ({ src, name }: LoadedPicture) =>
    ({ ...editor.nextIdentity('image'), kind: 'image', name, altText: name, rotation: 0, src }) as const

  return {
    async insert(files, at) {
      const loaded = await load(files)
      if (!loaded) return []
      const { pictures, page, hasGoneOn } = loaded
      const highest = top(page)
      const images = pictures.map((picture, index): VsdxImage => ({
        ...record(picture),
        ...placePicture(picture, page, at, index),
        zIndex: highest + index,
      }))
      return put(
        images.map((image) => ({ type: 'image.insert', pageId: page.id, image })),
        hasGoneOn,
      )
    },
    async replace(file) {
      const old = editor.selection.elements.value[0]
      if (old?.kind !== 'image') return
      const mine = ++latest
      const loaded = await load([file])
      if (!loaded || mine !== latest) return
      const { pictures, page, hasGoneOn } = loaded
      // Taken from the page as it is now: the picture may have been moved, turned or deleted
      // during the reading.
      const now = page.elements.find(({ id }) => id === old.id)
      if (now?.kind !== 'image') return
      const { x, y, width, height, rotation, opacity, altText, zIndex, groupId } = now
      // Values of `undefined` are left out, or they would overwrite those of `record`. A picture
      // without `altText` thus gets the new file's name.
      const kept = Object.fromEntries(
        Object.entries({ rotation, opacity, altText, groupId }).filter(([, value]) => value !== undefined),
      )
      const image: VsdxImage = { ...record(pictures[0]!), ...kept, x, y, width, height, zIndex }
      // Both actions go into one run, so the old picture isn't deleted without its successor being
      // inserted.
      put(
        [
          { type: 'elements.delete', pageId: page.id, elementIds: [now.id] },
          { type: 'image.insert', pageId: page.id, image },
        ],
        hasGoneOn,
      )
    },
    async replaceAll(files) {
      const loaded = await load(files.map(({ file }) => file))
      if (!loaded) return
      const actions = files.flatMap(({ target: { pageId, elementId } }, index): VsdxAction[] => {
        const page = editor.pages.value.find(({ id }) => id === pageId)
        const element = page?.elements.find(({ id }) => id === elementId)
        // A target that is gone by now is passed over, and the others still change.
        if (element?.kind !== 'image') return []
        return [{ type: 'element.update', pageId, elementId, changes: { src: loaded.pictures[index]!.src } }]
      })
      editor.run(actions)
    },
  }
}
