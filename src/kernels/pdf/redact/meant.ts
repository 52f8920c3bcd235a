import { KernelFailure } from '@/kernels/frame'
import { type Box, latin1Bytes, PdfDict, type PdfFile, readBox } from '@/kernels/pdf-core'
import { ContentRedactor } from './content'
import { meets } from './geometry'
import { drawnLook } from './look'

/** Whether something that lies on a page, not in it, is among what the regions cover. */
export function isMeant(file: PdfFile, pageNumber: number, regions: readonly Box[], annotation: PdfDict): boolean {
  const isTouched = placesOf(file, annotation).some((place) => regions.some((region) => meets(place, region)))
  return isTouched && !isBeside(file, pageNumber, regions, annotation)
}

/** Text that somebody has written onto the page. */
export const isWritten = (file: PdfFile, annotation: PdfDict) => file.name(annotation.raw('Subtype')) === 'FreeText'

/**
 * Where an annotation lies: each of the lines that it marks, or its whole box. Who draws over a word reaches a little into
 * what stands beside it, and more into the lines above and below; never so far that a letter of theirs goes.
 */
function placesOf(file: PdfFile, annotation: PdfDict): readonly (readonly number[])[] {
  const points = file.list(annotation.raw('QuadPoints')).map((value) => file.number(value) ?? 0)
  const lines = Array.from({ length: Math.floor(points.length / 8) }, (_, index) => {
    const line = points.slice(index * 8, index * 8 + 8)
    const [xs, ys] = [line.filter((_, at) => at % 2 === 0), line.filter((_, at) => at % 2 === 1)]
    return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)] as const
  })
  const box = readBox(file, annotation.raw('Rect'))
  const isLine = lines.length > 0 || ['Link', 'Widget'].includes(file.name(annotation.raw('Subtype')) ?? '')
  return (lines.length || !box ? lines : [box]).map(([left, bottom, right, top]) => {
    const [width, height] = [right - left, top - bottom]
    const x = Math.min(isLine && width <= height ? 3 : 0.5, width / 6)
    const y = Math.min(isLine && width >= height ? 3 : 0.5, height / 6)
    return [left + x, bottom + y, right - x, top - y]
  })
}

/** Written words are shorter than their box: where none of them lies under the regions, they stay. */
function isBeside(file: PdfFile, pageNumber: number, regions: readonly Box[], annotation: PdfDict): boolean {
  const drawn = isWritten(file, annotation) && drawnLook(file, annotation, 'Words')
  if (!drawn) return false
  const resources = PdfDict.of({ XObject: PdfDict.of({ Words: drawn.look }) })
  try {
    return !new ContentRedactor(file, pageNumber, regions).rewrite(latin1Bytes(drawn.content), resources).isChanged
  } catch (error) {
    // What can't be read may lie there.
    if (error instanceof KernelFailure) return false
    throw error
  }
}
