import type { PDFDocument, PDFFont } from '@cantoo/pdf-lib'
import * as fontkit from 'fontkit'
import { failureMessage } from '../resolution'
import { fontOutlineKind } from '../sfnt'
import { checkEmbeddingPermission, type FontRun, postScriptNameOf } from './face'
import { stripAatTables } from './program'
import { layOutOnce } from './quick-layout'

/** Told to the user, unless it is mere information. */
export interface PdfFontDiagnostic {
  readonly kind: 'font' | 'text'
  readonly severity?: 'info'
  readonly fontFamily: string
  readonly message: string
}

/** How many subsets each document has: their names must differ. */
const subsetCounts = new WeakMap<PDFDocument, number>()

/**
 * Embeds the characters that the document will use of a font program. A TrueType font that can't be cut down is
 * embedded whole; one with PostScript outlines would be damaged by that, so its failure is passed on.
 */
export async function embedFontProgram(
  document: PDFDocument,
  bytes: Uint8Array,
  run: Pick<FontRun, 'fontFamily'>,
  isEmbeddingConfirmed: boolean,
  diagnostics: PdfFontDiagnostic[],
): Promise<PDFFont> {
  const { fontFamily } = run
  const program = stripAatTables(bytes)
  checkEmbeddingPermission(program, fontFamily, isEmbeddingConfirmed)
  document.registerFontkit(fontkit)
  const name = postScriptNameOf(program)
  try {
    const count = subsetCounts.get(document) ?? 0
    const font = await document.embedFont(program, { subset: true, customName: `${subsetTag(count)}+${name}` })
    subsetCounts.set(document, count + 1)
    layOutOnce(font)
    return font
  } catch (error) {
    if (fontOutlineKind(program) !== 'truetype') throw error
    const font = await document.embedFont(program, { subset: false })
    const reason = failureMessage(error)
    const message = `${fontFamily} could not be subsetted (${reason}), so the whole face was embedded and this PDF is larger than usual.`
    diagnostics.push({ kind: 'font', severity: 'info', fontFamily, message })
    return font
  }
}

/** Six capital letters mark the name of a subset. */
function subsetTag(index: number): string {
  return Array.from({ length: 6 }, (_, place) =>
    String.fromCharCode(65 + (Math.floor(index / 26 ** (5 - place)) % 26)),
  ).join('')
}
