import type { PdfFile } from './file'
import { deflate } from './filters'
import { isDict, latin1, latin1Bytes, PdfName, PdfRef, PdfStream } from './objects'
import { dateString } from './strings'

/** Notes when the document was changed, in its information and in its metadata where they tell that. */
export function noteChange(file: PdfFile, now: number): void {
  const info = file.trailer.raw('Info')
  const dict = file.get(info)
  if (info instanceof PdfRef && isDict(dict)) file.set(info, dict.copy({ ModDate: dateString(now) }))
  const metadata = file.catalog.raw('Metadata')
  const stream = file.get(metadata)
  if (!(metadata instanceof PdfRef) || !(stream instanceof PdfStream)) return
  const text = latin1(file.decode(stream).data)
  const date = `${new Date(now).toISOString().slice(0, 19)}Z`
  const changed = text.replaceAll(
    /(<xmp:(?:ModifyDate|MetadataDate)>|\sxmp:(?:ModifyDate|MetadataDate)=")[^<"]*/g,
    (_, start: string) => start + date,
  )
  if (changed === text) return
  // Metadata is stored plainly, so that other programs find it without reading the file.
  const isPlain = !stream.dict.has('Filter')
  const data = latin1Bytes(changed)
  const entries = stream.dict.copy({
    Filter: isPlain ? undefined : PdfName.of('FlateDecode'),
    DecodeParms: undefined,
  })
  file.set(metadata, new PdfStream(entries, isPlain ? data : deflate(data)))
}
