/*
 * Checks a set of edits and either names the texts that need fonts or writes the changed file. A
 * caller first uses planEdit to learn which text will be drawn, then passes the fonts to applyEdit
 * with the same edits. Both refuse a locked source and run the same checks.
 */
import { KernelFailure } from '@/kernels/frame'
import { writeRevision, writeWhole, noteChange } from '@/kernels/pdf-core'
import { annotationTexts, type AnnotationOperation, editAnnotations } from './annotations/edit'
import { editFields, type FieldEdit, fieldTexts } from './form/edit'
import { PdfSource } from './source'
import { EditFonts, type SentFonts } from './text/fonts'

/** Either values for form fields, or changes to annotations. */
export interface PdfEdits {
  readonly fields?: readonly FieldEdit[]
  readonly annotations?: readonly AnnotationOperation[]
}

const mostOperations = 10_000

function checkEdits({ fields, annotations }: PdfEdits): void {
  const count = (fields ?? annotations)?.length
  // Refuses both lists together, even if they are empty, and also neither. A single empty list
  // passes with a count of 0.
  if (!Array.isArray(fields ?? annotations) || count === undefined || (fields && annotations)) {
    throw new KernelFailure('InvalidArgument', 'An edit has either fields or annotations.', { path: 'edits' })
  }
  if (count > mostOperations) {
    throw new KernelFailure('LimitExceeded', `An edit has ${count} operations; ${mostOperations} are possible.`)
  }
}

/** The text that will be drawn, for which the caller finds fonts. */
export function planEdit(source: PdfSource, edits: PdfEdits) {
  source.assertUnlocked()
  checkEdits(edits)
  return {
    formText: edits.fields ? fieldTexts(source, edits.fields) : null,
    freeText: edits.annotations ? annotationTexts(source, edits.annotations) : null,
  }
}

/** The file with the changes; the source stays as it is. */
export function applyEdit(source: PdfSource, edits: PdfEdits, now: number, sent: SentFonts): Uint8Array<ArrayBuffer> {
  source.assertUnlocked()
  checkEdits(edits)
  // A second source over the same bytes takes the changes, so that objects already read by the
  // first one aren't touched.
  const changed = new PdfSource(source.file.bytes, source.password, source.characterMaps)
  const { file } = changed
  const fonts = new EditFonts(file, sent)
  if (edits.fields) editFields(changed, edits.fields, fonts)
  if (edits.annotations) editAnnotations(changed, edits.annotations, fonts, now)
  // Finishing the fonts waits until the edits have used them, and has to come before writing, as
  // does the note of the change.
  fonts.finish()
  noteChange(file, now)
  return file.isRepaired ? writeWhole(file, now) : writeRevision(file, now)
}
