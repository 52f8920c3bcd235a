/*
 * Makes PDFs out of pictures: a page for each picture in a container, or a single page for one
 * picture. Both ways start from an empty file, embed the pictures in it and pass them with their
 * page sizes to writePages, which adds the pages, fills the page tree and returns the bytes. The
 * sizes come from the container's header, or are derived from the pixels of the single picture.
 */
import { KernelFailure } from '../../frame'
import {
  addPicture,
  type EmbeddedPicture,
  latin1Bytes,
  PdfDict,
  PdfFile,
  PdfName,
  type PdfRef,
  PdfStream,
  textString,
  uprightMatrix,
  writeWhole,
} from '../../pdf-core'

/**
 * Compared with the whole container, header included: 134,217,728 bytes.
 */
const mostContainerBytes = 128 * 2 ** 20
const pointsPerPixel = 0.75
/** The longer side of A4: who prints a photo wants it on paper, not on a poster. */
const longestPage = 842

interface ContainerHeader {
  readonly title?: string
  readonly creator?: string
  readonly pages: readonly { readonly length: number; readonly width: number; readonly height: number }[]
}

/** A document without pages. */
const emptyFile = () =>
  new PdfFile(
    latin1Bytes(
      '%PDF-1.5\n1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n2 0 obj\n<</Type/Pages/Kids[]/Count 0>>\nendobj\n',
    ),
  )

interface PicturePage {
  readonly picture: EmbeddedPicture
  readonly width: number
  readonly height: number
}

function writePages(file: PdfFile, pages: readonly PicturePage[], names: { title?: string; creator?: string }) {
  // emptyFile writes Pages as a reference, which the cast relies on. Pages need this reference as
  // their parent before the tree is filled.
  const parent = file.catalog.raw('Pages') as PdfRef
  const round = (value: number) => Math.round(value * 1e4) / 1e4
  const refs = pages.map(({ picture, width, height }) => {
    const matrix = uprightMatrix[picture.orientation]!
    // In a PDF matrix the even positions act on x and the odd ones on y, hence width and height in
    // turn. An identity matrix on a page of 600 by 400 becomes 600 0 0 400 0 0, which stretches
    // the unit square of the image over the page.
    const scaled = matrix.map((value, index) => round(value * (index % 2 ? height : width)))
    return file.add(
      PdfDict.of({
        Type: PdfName.of('Page'),
        Parent: parent,
        MediaBox: [0, 0, round(width), round(height)],
        Resources: PdfDict.of({ XObject: PdfDict.of({ Im: picture.ref }) }),
        Contents: file.add(new PdfStream(new PdfDict(), latin1Bytes(`q ${scaled.join(' ')} cm /Im Do Q`))),
      }),
    )
  })
  // Replaces the empty tree once the references of all pages are known.
  file.set(parent, PdfDict.of({ Type: PdfName.of('Pages'), Kids: refs, Count: refs.length }))
  const { title, creator } = names
  if (title !== undefined || creator !== undefined) {
    const info = { Title: title, Creator: creator }
    // An empty title or creator gets no entry.
    const entries = Object.entries(info).flatMap(([key, text]) => (text ? [[key, textString(text)] as const] : []))
    file.trailer.entries.set('Info', file.add(PdfDict.of(Object.fromEntries(entries))))
  }
  return writeWhole(file, 0)
}

/** A container: the length of its header, the header as JSON, and the pictures one after the other. */
export function pdfOfPages(bytes: Uint8Array): Uint8Array {
  if (bytes.length > mostContainerBytes) {
    throw new KernelFailure(
      'LimitExceeded',
      `The pictures have ${bytes.length} bytes; ${mostContainerBytes} are possible.`,
    )
  }
  const { title, creator, pages, start } = readHeader(bytes)
  if (!pages.length) throw new KernelFailure('InvalidArgument', 'A PDF needs at least one page.')
  const file = emptyFile()
  let position = start
  const placed = pages.map(({ length, width, height }) => {
    const picture = addPicture(file, bytes.subarray(position, position + length))
    // readHeader has made sure that the lengths add up to the end of the container, so these
    // slices adjoin and leave no bytes over.
    position += length
    return { picture, width, height }
  })
  return writePages(file, placed, { ...(title !== undefined && { title }), ...(creator !== undefined && { creator }) })
}

function readHeader(bytes: Uint8Array): ContainerHeader & { start: number } {
  const wrong = () => new KernelFailure('InvalidArgument', 'The container of pictures is damaged.')
  if (bytes.length < 4) throw wrong()
  // The offset matters because the bytes may be a view into a larger buffer. The length is
  // little-endian: 2C 01 00 00 is 300, so the pictures start at 304.
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true)
  let header: ContainerHeader
  try {
    header = JSON.parse(new TextDecoder().decode(bytes.subarray(4, 4 + length))) as ContainerHeader
  } catch {
    throw wrong()
  }
  const isSize = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value > 0
  const isSound =
    Array.isArray(header.pages) && header.pages.every((page) => [page.length, page.width, page.height].every(isSize))
  // The sum must match exactly: 4 + 300 + 1000 + 2000 needs 3304 bytes. An unsound page list gives
  // -1, which no length equals, and so ends in the same error.
  const total = isSound ? header.pages.reduce((sum, page) => sum + page.length, 4 + length) : -1
  if (total !== bytes.length) throw wrong()
  return { ...header, start: 4 + length }
}

/** One page as large as its picture on screen, or as a sheet of paper. */
export function pdfOfImage(bytes: Uint8Array): Uint8Array {
  const file = emptyFile()
  const picture = addPicture(file, bytes)
  // Orientations from 5 on swap the axes, so stored 4000 by 3000 pixels stand upright as 3000 by
  // 4000.
  const isTurned = picture.orientation >= 5
  const [across, down] = isTurned ? [picture.height, picture.width] : [picture.width, picture.height]
  // 800 by 600 pixels keep the factor 0.75 and give 600 by 450 points. 4000 by 3000 are held to
  // 842 / 4000 and give 842 by 631.5.
  const scale = Math.min(pointsPerPixel, longestPage / Math.max(across, down))
  return writePages(file, [{ picture, width: across * scale, height: down * scale }], {})
}
