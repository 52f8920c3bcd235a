import { changePdf } from './changed-pdf'

export interface ImagePage {
  readonly bytes: Uint8Array
  /** Size of the page in points. */
  readonly width: number
  readonly height: number
  /** "image/png" unless stated. */
  readonly mime?: string
}

const mostBytes = 128 << 20

/** A PDF with one page for each picture. */
export const imagesToPdf = (
  pages: readonly ImagePage[],
  { title, creator }: { title?: string; creator?: string } = {},
): Promise<Uint8Array<ArrayBuffer>> =>
  changePdf({ bytes: packPages(pages, { title, creator }), configuration: { imagePages: true } })

/** Length of the header, the header as JSON, then the pictures one after the other. */
export function packPages(pages: readonly ImagePage[], names: { title?: string; creator?: string }): Uint8Array {
  const header = new TextEncoder().encode(
    JSON.stringify({
      ...names,
      pages: pages.map(({ bytes, width, height, mime = 'image/png' }) => ({
        length: bytes.length,
        width,
        height,
        mime,
      })),
    }),
  )
  const size = pages.reduce((sum, { bytes }) => sum + bytes.length, 4 + header.length)
  if (size > mostBytes) throw new RangeError('PDF images exceed their byte budget.')
  const container = new Uint8Array(size)
  new DataView(container.buffer).setUint32(0, header.length, true)
  container.set(header, 4)
  let offset = 4 + header.length
  for (const { bytes } of pages) {
    container.set(bytes, offset)
    offset += bytes.length
  }
  return container
}
