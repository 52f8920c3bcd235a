import { matrixOf, movedBox, type PdfDict, type PdfFile, PdfRef, PdfStream, readBox } from '@/kernels/pdf-core'
import { numbers } from '../drawing'

/** The look of a field or another annotation, and the content that draws it by this name where it stands on the page. */
export function drawnLook(
  file: PdfFile,
  annotation: PdfDict,
  name: string,
): { readonly look: PdfRef; readonly content: string } | undefined {
  const rect = readBox(file, annotation.raw('Rect'))
  const look = file.dict(annotation.raw('AP'))?.raw('N') ?? null
  const form = file.get(look)
  const box = form instanceof PdfStream ? readBox(file, form.dict.raw('BBox')) : undefined
  if (!rect || !(look instanceof PdfRef) || !(form instanceof PdfStream) || !box) return undefined
  const [left, bottom, right, top] = movedBox(matrixOf(file, form.dict.raw('Matrix')), box)
  const [across, up] = [(rect[2] - rect[0]) / (right! - left!), (rect[3] - rect[1]) / (top! - bottom!)]
  if (!Number.isFinite(across) || !Number.isFinite(up)) return undefined
  const place = numbers(across, 0, 0, up, rect[0] - left! * across, rect[1] - bottom! * up)
  return { look, content: `q ${place} cm /${name} Do Q\n` }
}
