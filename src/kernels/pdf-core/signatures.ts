/*
 * Takes the certification out of the catalog and the values out of signature fields, walking the
 * form's tree from its top fields. Changed dictionaries are copies, set under their old
 * references.
 */
import type { PdfFile } from './file'
import { PdfRef, type PdfValue } from './objects'

/** A file that is written anew can't keep its signatures: the fields keep their pictures only. */
export function dropSignatures(file: PdfFile): void {
  const root = file.trailer.raw('Root')
  if (root instanceof PdfRef && file.catalog.has('Perms')) file.set(root, file.catalog.copy({ Perms: undefined }))
  const form = file.dict(file.catalog.raw('AcroForm'))
  const visit = (entries: readonly PdfValue[], depth: number) => {
    for (const entry of entries) {
      const field = file.dict(entry)
      // The depth limit ends the walk where `Kids` lead back to a parent.
      if (!field || depth > 50) continue
      if (file.name(field.raw('FT')) === 'Sig' && field.has('V') && entry instanceof PdfRef) {
        file.set(entry, field.copy({ V: undefined }))
      }
      visit(file.list(field.raw('Kids')), depth + 1)
    }
  }
  visit(file.list(form?.raw('Fields')), 0)
}
