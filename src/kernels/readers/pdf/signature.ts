import { KernelFailure } from '../../frame'
import {
  addPicture,
  assertAllowed,
  combine,
  isName,
  latin1Bytes,
  type Matrix,
  matrixOf,
  movedBox,
  type NormalizedRect,
  noteChange,
  openStates,
  pageContent,
  PageGeometry,
  pageEntry,
  PdfDict,
  PdfFile,
  PdfName,
  type PdfPage,
  PdfRef,
  PdfStream,
  type PdfValue,
  readBox,
  readPages,
  uprightMatrix,
  writeRevision,
  writeWhole,
} from '../../pdf-core'

export interface SignaturePlace {
  readonly page: number
  readonly box: NormalizedRect
}

/** Draws a picture onto the lower edge of a box of a page, upright as the page is shown. */
export function drawSignature(
  source: PdfFile,
  picture: Uint8Array,
  { page: pageNumber, box }: SignaturePlace,
): Uint8Array {
  if (source.isLocked) throw new KernelFailure('PasswordRequired', 'This PDF is protected by a password.')
  assertAllowed(source, 'changing pages')
  const file = new PdfFile(source.bytes, source.password)
  const page = readPages(file)[pageNumber - 1]
  if (!page?.ref) throw new KernelFailure('InvalidRange', `The document has no page ${pageNumber}.`)
  const geometry = new PageGeometry(file, page)
  if (!geometry.denormalize(box)) throw new KernelFailure('InvalidArgument', 'The signature lies outside of the page.')
  const { ref, width, height, orientation } = addPicture(file, picture)
  const [across, down] = orientation >= 5 ? [height, width] : [width, height]
  const room = { width: box.width * geometry.width, height: box.height * geometry.height }
  const scale = Math.min(room.width / across, room.height / down)
  const [drawnWidth, drawnHeight] = [across * scale, down * scale]
  const left = box.x * geometry.width + (room.width - drawnWidth) / 2
  // On the line that the box stands on.
  const top = box.y * geometry.height + room.height - drawnHeight
  // From the unit square to the box as shown, and from there to the page's own coordinates.
  const origin = geometry.toPage(left, top + drawnHeight)
  const right = geometry.toPage(left + drawnWidth, top + drawnHeight)
  const up = geometry.toPage(left, top)
  const place: Matrix = [right[0] - origin[0], right[1] - origin[1], up[0] - origin[0], up[1] - origin[1], ...origin]
  const matrix = combine(uprightMatrix[orientation]!, place).map(
    (value) => Math.round(value * 1e4) / 1e4,
  ) as unknown as Matrix

  const resources = file.dict(pageEntry(page, 'Resources')) ?? new PdfDict()
  const pictures = file.dict(resources.raw('XObject')) ?? new PdfDict()
  let name = 'Signature'
  for (let index = 2; pictures.has(name); index++) name = `Signature${index}`
  const contents = file.get(page.dict.raw('Contents'))
  const parts: readonly PdfValue[] = Array.isArray(contents)
    ? (contents as readonly PdfValue[])
    : contents === null
      ? []
      : [page.dict.raw('Contents')]
  const end = '\nQ'.repeat(1 + openStates(pageContent(file, page.dict)))
  const stream = (text: string) => file.add(new PdfStream(new PdfDict(), latin1Bytes(text)))
  file.set(
    page.ref,
    page.dict.copy({
      Resources: resources.copy({ XObject: pictures.copy({ [name]: ref }) }),
      // What the page has set must not reach the picture.
      Contents: [stream('q\n'), ...parts, stream(`${end}\nq ${matrix.join(' ')} cm /${name} Do Q\n`)],
    }),
  )
  showInFields(file, page, ref, matrix)
  const now = Date.now()
  noteChange(file, now)
  return file.isRepaired ? writeWhole(file, now) : writeRevision(file, now)
}

/**
 * Fields of a form are drawn above the page, mostly on a colour. Those that the picture stands in show it, too, and have
 * no colour that would hide it when somebody draws them anew.
 */
function showInFields(file: PdfFile, page: PdfPage, picture: PdfRef, matrix: Matrix): void {
  const [left, bottom, right, top] = movedBox(matrix, [0, 0, 1, 1])
  for (const entry of file.list(page.dict.raw('Annots'))) {
    const field = entry instanceof PdfRef && file.dict(entry)
    const box = field && isName(field.raw('Subtype'), 'Widget') && readBox(file, field.raw('Rect'))
    if (!box || box[0] >= right || box[2] <= left || box[1] >= top || box[3] <= bottom) continue
    const frame = file.dict(field.raw('MK'))
    const looks = file.dict(field.raw('AP'))
    const look = file.get(looks?.raw('N'))
    const changes: Record<string, PdfValue> = {}
    if (frame?.has('BG')) changes['MK'] = frame.copy({ BG: undefined })
    if (looks && look instanceof PdfStream) {
      // From what the look draws to where the field stands.
      const drawn = movedBox(matrixOf(file, look.dict.raw('Matrix')), readBox(file, look.dict.raw('BBox')) ?? box)
      const across = (box[2] - box[0]) / (drawn[2] - drawn[0] || 1)
      const up = (box[3] - box[1]) / (drawn[3] - drawn[1] || 1)
      const fit = [across, 0, 0, up, box[0] - drawn[0] * across, box[1] - drawn[1] * up]
      const dict = PdfDict.of({
        Type: PdfName.of('XObject'),
        Subtype: PdfName.of('Form'),
        BBox: [...box],
        Resources: PdfDict.of({ XObject: PdfDict.of({ Field: looks.raw('N'), Signature: picture }) }),
      })
      const content = `q ${fit.join(' ')} cm /Field Do Q\nq ${matrix.join(' ')} cm /Signature Do Q\n`
      changes['AP'] = looks.copy({ N: file.add(new PdfStream(dict, latin1Bytes(content))) })
    }
    file.set(entry, field.copy(changes))
  }
}
