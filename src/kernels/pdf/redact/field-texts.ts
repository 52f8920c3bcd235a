import { KernelFailure } from '@/kernels/frame'
import {
  type Box,
  isDict,
  latin1Bytes,
  matrixOf,
  movedBox,
  PdfDict,
  type PdfFile,
  PdfRef,
  PdfStream,
  readBox,
} from '@/kernels/pdf-core'
import { numbers } from '../drawing'
import type { PdfSource } from '../source'
import { ContentRedactor } from './content'
import { isWithin, meets } from './geometry'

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

/** What stays of a page's fields of which only a part lies under the regions. */
export interface FieldTexts {
  readonly content: string
  readonly drawings: Readonly<Record<string, PdfRef>>
}

/**
 * A field under a region goes with its value. Its other lines were not meant, so they stay as what they look like: a
 * drawing of the page, out of which the marked ones are taken like all else.
 */
export function fieldTexts({ file, pages }: PdfSource, pageNumber: number, regions: readonly Box[]): FieldTexts {
  const drawings: Record<string, PdfRef> = {}
  let content = ''
  for (const entry of file.list(pages[pageNumber - 1]!.dict.raw('Annots'))) {
    const widget = file.dict(entry)
    const rect = readBox(file, widget?.raw('Rect') ?? null)
    if (!widget || !rect || file.name(widget.raw('Subtype')) !== 'Widget' || !isText(file, widget)) continue
    if (!regions.some((region) => meets(rect, region)) || regions.some((region) => isWithin(rect, region))) continue
    const look = file.dict(widget.raw('AP'))?.raw('N') ?? null
    const form = file.get(look)
    const box = form instanceof PdfStream ? readBox(file, form.dict.raw('BBox')) : undefined
    if (!(look instanceof PdfRef) || !(form instanceof PdfStream) || !box) continue
    if (Number(file.get(widget.raw('F'))) & unseen || !isDict(file.get(form.dict.raw('Resources')))) continue
    const [left, bottom, right, top] = movedBox(matrixOf(file, form.dict.raw('Matrix')), box)
    const [across, up] = [(rect[2] - rect[0]) / (right! - left!), (rect[3] - rect[1]) / (top! - bottom!)]
    if (!Number.isFinite(across) || !Number.isFinite(up)) continue
    const name = `VornhallField${Object.keys(drawings).length}`
    const place = numbers(across, 0, 0, up, rect[0] - left! * across, rect[1] - bottom! * up)
    const drawn = `q ${place} cm /${name} Do Q\n`
    if (!isReadable(file, pageNumber, regions, drawn, { [name]: look })) continue
    drawings[name] = look
    content += drawn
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
