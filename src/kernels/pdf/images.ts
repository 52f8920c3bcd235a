/*
 * Finds the pictures that one page draws and hands them out in portions, with facts about them and
 * their bytes as base64. `listImages` checks the command, lets `placedImages` walk the page's
 * drawing operators under the current matrix, filters by region, and exports with `exportImage`
 * until the limit or the byte budget is reached. A continuation walks the page again and skips by
 * position, so its cursor is bound to one state of the document and one page.
 */
import { encodePng } from '@/graphics/pictures'
import { encodeBase64 } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import {
  combine,
  identity,
  imagePixels,
  isName,
  type Matrix,
  matrixOf,
  movedBox,
  PageGeometry,
  pageContent,
  pageEntry,
  PdfDict,
  PdfRef,
  PdfStream,
  type PdfValue,
  readContent,
  assertAllowed,
} from '@/kernels/pdf-core'
import type { PdfSource } from './source'

export interface ImagesCommand {
  readonly type: string
  readonly page: number
  readonly region?: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  /**
   * Counts from 0 among the pictures that pass the region; a cursor overrides it.
   */
  readonly from?: number
  readonly limit?: number
  readonly cursor?: string
}

interface PlacedImage {
  readonly id: string
  readonly stream: PdfStream
  /** In points from the top left corner of the page as shown. */
  readonly bbox: { x: number; y: number; width: number; height: number }
  /**
   * How often the page draws this picture; `bbox` stays that of the first time.
   */
  placements: number
}

/**
 * Counted before base64, which adds a third.
 */
const mostBytes = 32 * 2 ** 20
/**
 * Ends forms that draw themselves: the page runs at depth 0, and the innermost form that is still
 * read at depth 24.
 */
const deepestForm = 24

/** The pictures of a page in the order in which they are drawn, each once. */
function placedImages({ file, pages }: PdfSource, pageNumber: number): PlacedImage[] {
  const page = pages[pageNumber - 1]!
  const geometry = new PageGeometry(file, page)
  const found = new Map<number | PdfStream, PlacedImage>()
  const place = (stream: PdfStream, value: PdfValue, matrix: Matrix) => {
    // A shared object is known by its number, whatever name it is drawn by; an inline picture has
    // no number, so its stream object is the key.
    const key = value instanceof PdfRef ? value.number : stream
    const known = found.get(key)
    if (known) {
      known.placements++
      return
    }
    // PDF draws a picture into the unit square, so the moved square is its place. Flipping and
    // turning can swap the corners, hence the minimum and the absolute difference below.
    const [left, bottom, right, top] = movedBox(matrix, [0, 0, 1, 1])
    const [ax, ay] = geometry.toShown(left, bottom)
    const [bx, by] = geometry.toShown(right, top)
    const round = (number: number) => Math.round(number * 100) / 100
    found.set(key, {
      id: value instanceof PdfRef ? value.id : `p${pageNumber}-i${found.size + 1}`,
      stream,
      bbox: {
        x: round(Math.min(ax, bx)),
        y: round(Math.min(ay, by)),
        width: round(Math.abs(ax - bx)),
        height: round(Math.abs(ay - by)),
      },
      placements: 1,
    })
  }
  const walk = (content: Uint8Array, resources: PdfDict, start: Matrix, depth: number) => {
    // The stack belongs to this one content, so a surplus `Q` in a form can't take a state of its
    // caller; on an empty stack the matrix stays.
    const stack: Matrix[] = []
    let matrix = start
    for (const { operator, operands, image } of readContent(content)) {
      if (operator === 'q') stack.push(matrix)
      else if (operator === 'Q') matrix = stack.pop() ?? matrix
      else if (operator === 'cm') matrix = combine(operands.map(Number) as unknown as Matrix, matrix)
      else if (operator === 'BI') place(image!, null, matrix)
      else if (operator === 'Do' && isName(operands[0])) {
        const value = file.dict(resources.raw('XObject'))?.raw(operands[0].text) ?? null
        const drawn = file.get(value)
        if (!(drawn instanceof PdfStream)) continue
        if (isName(drawn.dict.raw('Subtype'), 'Image')) place(drawn, value, matrix)
        else if (depth < deepestForm) {
          // A form without resources of its own uses those of the content that draws it.
          const inner = file.dict(drawn.dict.raw('Resources')) ?? resources
          walk(file.decode(drawn).data, inner, combine(matrixOf(file, drawn.dict.raw('Matrix')), matrix), depth + 1)
        }
      }
    }
  }
  walk(pageContent(file, page.dict), file.dict(pageEntry(page, 'Resources')) ?? new PdfDict(), identity, 0)
  return [...found.values()]
}

/** A picture as a file of its own: a plain JPEG as it is, anything else as PNG. */
function exportImage({ file }: PdfSource, stream: PdfStream) {
  const { dict } = stream
  const decoded = file.decode(stream)
  // A JPEG file can't carry these three entries, so a picture with one of them goes through its
  // pixels instead.
  const isPlain = !dict.has('SMask') && !dict.has('Mask') && !dict.has('Decode')
  const space = file.get(dict.raw('ColorSpace'))
  // An array such as [/ICCBased stream] tells its number of channels in `N`; 4 are treated like
  // DeviceCMYK.
  const isCmyk = isName(space, 'DeviceCMYK') || file.number(file.dict(file.list(space)[1])?.raw('N')) === 4
  if (decoded.filter === 'DCTDecode' && isPlain && !isCmyk) {
    return { bytes: decoded.data, mimeType: 'image/jpeg', extension: 'jpg' }
  }
  const picture = imagePixels(file, stream)
  if (!picture) return undefined
  const { width, height } = picture.image
  return { bytes: encodePng(picture.pixels, width, height), mimeType: 'image/png', extension: 'png', width, height }
}

const invalid = (member: string, message: string) =>
  new KernelFailure('InvalidArgument', message, { path: member, commandIndex: 0 })

/** The pictures of one page; `cursorKey` tells continuations of this document from others. */
export function listImages(source: PdfSource, command: ImagesCommand, cursorKey: string) {
  source.assertUnlocked()
  assertAllowed(source.file, 'extracting pages')
  const { page, region, limit = 8, cursor } = command
  if (!Number.isInteger(page) || !source.pages[page - 1])
    throw invalid('page', `Choose a page from 1 to ${source.pageCount}.`)
  if (!Number.isInteger(limit) || limit < 1 || limit > 16)
    throw invalid('limit', 'The limit is a whole number from 1 to 16.')
  // With session `s`, epoch 3 and page 2 the key is `s:3:2:`, and the cursor `s:3:2:8` goes on at
  // the ninth picture. A change to the document raises the epoch and so voids the cursor.
  const key = `${cursorKey}:${page}:`
  if (cursor !== undefined && !(cursor.startsWith(key) && /^\d+$/.test(cursor.slice(key.length)))) {
    throw invalid(
      'cursor',
      'Cursor belongs to a different session or query. Restart without cursor; keep the command and filters unchanged when continuing.',
    )
  }
  const from = cursor === undefined ? (command.from ?? 0) : Number(cursor.slice(key.length))
  if (!Number.isInteger(from) || from < 0) throw invalid('from', 'The first picture is a whole number from 0.')
  // A picture that merely touches the edge of the region doesn't count.
  const images = placedImages(source, page).filter(
    ({ bbox }) =>
      !region ||
      (bbox.x < region.x + region.width &&
        bbox.x + bbox.width > region.x &&
        bbox.y < region.y + region.height &&
        bbox.y + bbox.height > region.y),
  )
  const values: unknown[] = []
  const assets: unknown[] = []
  let size = 0
  for (const { id, stream, bbox, placements } of images.slice(from, from + limit)) {
    const { file } = source
    const exported = exportImage(source, stream)
    const bytes = exported?.bytes ?? stream.data
    // The first picture goes out whatever its size, or a continuation would never get past it.
    // With 20 and 15 MiB the second one waits for the next call.
    if (values.length && size + bytes.length > mostBytes) break
    size += bytes.length
    const space = file.get(stream.dict.raw('ColorSpace'))
    // Filters are undone in order, so the last one names the format of the picture itself.
    const filters = file.get(stream.dict.raw('Filter'))
    const facts = {
      width: exported?.width ?? file.number(stream.dict.raw('Width')) ?? 0,
      height: exported?.height ?? file.number(stream.dict.raw('Height')) ?? 0,
    }
    const mimeType = exported?.mimeType ?? 'application/octet-stream'
    values.push({
      id,
      page,
      ...facts,
      bbox,
      placements,
      colorSpace: (isName(space) ? space.text : file.name(file.list(space)[0])) ?? '',
      filter: (isName(filters) ? filters.text : file.name(file.list(filters).at(-1))) ?? '',
      bytes: bytes.length,
      mimeType,
      ...(!exported && { error: 'The picture has an unknown format.' }),
    })
    // Stands at the same index as its entry in `values`.
    assets.push({ base64: encodeBase64(bytes), mimeType, extension: exported?.extension ?? 'bin', ...facts })
  }
  const next = from + values.length
  const hasMore = next < images.length
  const value = {
    page,
    total: images.length,
    from,
    returned: values.length,
    truncated: hasMore,
    ...(hasMore && { nextFrom: next, nextCursor: `${key}${next}` }),
    values,
  }
  return { value, assets }
}
