import { KernelFailure } from '@/kernels/frame'
import { type Box, isDict, latin1Bytes, PdfDict, type PdfFile, type PdfRef, readBox } from '@/kernels/pdf-core'
import type { PdfSource } from '../source'
import { ContentRedactor } from './content'
import { isWithin } from './geometry'
import { drawnLook } from './look'
import { isMeant, isWritten } from './meant'

/** Hidden, or not shown on screens. */
const unseen = 2 | 32

function isText(file: PdfFile, widget: PdfDict): boolean {
  let field: PdfDict | undefined = widget
  for (let depth = 0; field && depth < 20; depth++) {
    if (field.has('FT')) return file.name(field.raw('FT')) === 'Tx'
    field = file.dict(field.raw('Parent'))
  }
  return false
}

/** What stays of a page's fields and written words of which only a part lies under the regions. */
export interface FieldTexts {
  readonly content: string
  readonly drawings: Readonly<Record<string, PdfRef>>
}

/**
 * A field under a region goes with its value, and written words with their note. The rest of their text was not meant, so
 * it stays as what it looks like: a drawing of the page, out of which the marked part is taken like all else.
 */
export function fieldTexts({ file, pages }: PdfSource, pageNumber: number, regions: readonly Box[]): FieldTexts {
  const drawings: Record<string, PdfRef> = {}
  let content = ''
  for (const entry of file.list(pages[pageNumber - 1]!.dict.raw('Annots'))) {
    const place = file.dict(entry)
    const rect = readBox(file, place?.raw('Rect') ?? null)
    if (!place || !rect) continue
    if (!isWritten(file, place) && (file.name(place.raw('Subtype')) !== 'Widget' || !isText(file, place))) continue
    if (regions.some((region) => isWithin(rect, region)) || !isMeant(file, pageNumber, regions, place)) continue
    const name = `VornhallField${Object.keys(drawings).length}`
    const drawn = drawnLook(file, place, name)
    if (!drawn || Number(file.get(place.raw('F'))) & unseen) continue
    if (!isDict(file.get(file.dict(drawn.look)?.raw('Resources') ?? null))) continue
    if (!isReadable(file, pageNumber, regions, drawn.content, { [name]: drawn.look })) continue
    drawings[name] = drawn.look
    content += drawn.content
  }
  return { content, drawings }
}

/** Whether the marked part of a drawing can be taken out of it. What can't be read goes as a whole. */
function isReadable(
  file: PdfFile,
  pageNumber: number,
  regions: readonly Box[],
  content: string,
  drawings: FieldTexts['drawings'],
): boolean {
  try {
    const resources = PdfDict.of({ XObject: PdfDict.of(drawings) })
    new ContentRedactor(file, pageNumber, regions, true).rewrite(latin1Bytes(content), resources)
    return true
  } catch (error) {
    if (error instanceof KernelFailure) return false
    throw error
  }
}
