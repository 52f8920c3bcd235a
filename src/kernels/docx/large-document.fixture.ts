/*
 * Builds a package of like paragraphs that differ only in number and identifier, each with a bold
 * run and a plain one.
 */
import { createPackage } from './package/new-package'

/** A document of so many paragraphs; about 20 fit on a page. */
export function largeDocument(count = 100_000): Uint8Array<ArrayBuffer> {
  const paragraphs = Array.from({ length: count }, (_, index) => {
    // Counts from 1, so no identifier is zero: index 9 gives 0000000A, and the last of 100,000
    // gives 000186A0.
    const id = (index + 1).toString(16).toUpperCase().padStart(8, '0')
    return (
      `<w:p w14:paraId="${id}"><w:pPr><w:spacing w:after="120"/></w:pPr><w:r><w:rPr><w:b/></w:rPr><w:t xml:space="preserve">Clause ${index} </w:t></w:r>` +
      '<w:r><w:t>binds the parties and their successors in every respect.</w:t></w:r></w:p>'
    )
  })
  return createPackage({ body: paragraphs.join('') })
}
