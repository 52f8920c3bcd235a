import { type PDFDocument, PDFName, PDFNull, PDFNumber, type PDFPage, PDFString } from '@cantoo/pdf-lib'
import type { NamedPlace, PagePlan } from '../plan'

/** Addresses that lead to a program of the reader's machine, or to a file beside a document that isn't there. */
const OPENED = /^(?:https?|mailto|tel|ftp):/i

const addressOf = (target: string): string | undefined => {
  if (!OPENED.test(target)) return undefined
  try {
    return new URL(target).href
  } catch {
    return undefined
  }
}

/** A bracket would end the text, and what follows would count as part of the file. */
const literalString = (text: string): PDFString => PDFString.of(text.replace(/[\\()]/g, String.raw`\$&`))

/** Makes the links of pages lead where they did on the screen. Those that lead nowhere stay plain text. */
export function addPdfLinks(document: PDFDocument, { pages }: PagePlan): void {
  const { context } = document
  const sheets = document.getPages()
  const places = new Map<string, readonly [PDFPage, NamedPlace]>()
  for (const [index, page] of pages.entries()) {
    for (const place of page.places ?? []) {
      if (!places.has(place.name)) places.set(place.name, [sheets[index]!, place])
    }
  }
  const actionOf = (target: string) => {
    if (!target.startsWith('#')) {
      const address = addressOf(target)
      return address && { A: context.obj({ Type: 'Action', S: 'URI', URI: literalString(address) }) }
    }
    const found = places.get(target.slice(1))
    if (!found) return undefined
    const [sheet, { x, top }] = found
    const [left, above] = [Math.max(0, x), Math.min(sheet.getHeight(), sheet.getHeight() - top)]
    return { Dest: context.obj([sheet.ref, PDFName.of('XYZ'), PDFNumber.of(left), PDFNumber.of(above), PDFNull]) }
  }
  for (const [index, page] of pages.entries()) {
    const sheet = sheets[index]!
    for (const { x, top, width, height, target } of page.links ?? []) {
      const action = actionOf(target)
      if (!action) continue
      const bottom = page.height - top - height
      sheet.node.addAnnot(
        context.register(
          context.obj({
            Type: 'Annot',
            Subtype: 'Link',
            Rect: [x, bottom, x + width, bottom + height],
            Border: [0, 0, 0],
            // Printed like the text that it covers.
            F: 4,
            ...action,
          }),
        ),
      )
    }
  }
}
