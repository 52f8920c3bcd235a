/*
 * Registers Office packages with the document tooling: how to open one from bytes, describe it,
 * save it and check it. The description maps each part's path to a fingerprint of its bytes, so
 * parts can be compared one by one. Both checks walk the XML parts and throw on the first one that
 * breaks a rule. They run inside a wrapper that swallows errors for files marked as refusable.
 */
import type { DocumentFile, DocumentKind } from '../../../tools/documents/kind'
import { SourcePreservingPackage } from '../package/source-package'
import { prepareSourceMutationTransaction } from '../transaction/transaction'
import { decodeXmlBytes } from '../xml/encoding'
import { createSourceFingerprint } from '../xml/fingerprint'
import { XmlScanner } from '../xml/scanner'
import { parseSourceXmlRanges } from './elements'
import { elementPathOf } from './selector'

/** A package whose parts are read and edited as XML source. */
export const documents: DocumentKind<SourcePreservingPackage> = {
  extensions: ['docx', 'docm', 'dotx', 'pptx', 'pptm', 'potx', 'xlsx', 'xlsm', 'xltx', 'vsdx', 'vssx', 'vstx'],
  open: (bytes) => new SourcePreservingPackage(bytes),
  describe: (source) =>
    Object.fromEntries(source.listParts().map((path) => [path, createSourceFingerprint(source.readBytes(path)).value])),
  save: (source) => source.save(),
  checks: {
    'tokens cover every XML part': refusingHostile((source) => {
      for (const path of xmlParts(source)) {
        const bytes = source.readBytes(path)
        const text = decodeXmlBytes(bytes)
        const whole = new XmlScanner(text)
        // The same part is scanned once as text and once as bytes. Both scanners must agree on
        // kind, start and end, so offsets from the byte scan have to count as offsets into the
        // decoded text.
        const pieces = new XmlScanner(bytes)
        let covered = 0
        while (whole.next()) {
          pieces.next()
          if (whole.start !== covered) throw new Error(`${path}: gap at ${covered}`)
          if (pieces.kind !== whole.kind || pieces.start !== whole.start || pieces.end !== whole.end) {
            throw new Error(`${path}: bytes give another token at ${covered}`)
          }
          covered = whole.end
        }
        // The loop finds gaps between tokens; this finds a tail that no token covers, and a byte
        // scan that still has tokens when the text scan is done.
        if (covered !== text.length || pieces.next()) throw new Error(`${path}: tokens end at ${covered}`)
      }
    }),
    'an edit changes its own characters only': refusingHostile((source) => {
      // Edits go to a package reopened from the saved bytes, so the package handed to the check is
      // not the one being edited.
      const saved = new SourcePreservingPackage(source.save())
      for (const partPath of xmlParts(saved)) {
        const before = saved.readText(partPath)
        const elements = parseSourceXmlRanges(before)
        // Takes the middle element, so that text stands on both sides of the edit: of five
        // elements, index 2. An empty list gives undefined and fails below.
        const element = elements[elements.length >> 1]
        if (!element) throw new Error(`${partPath}: no element`)
        const selector = { name: element.qName, elementPath: elementPathOf(elements, element) }
        // The value `"&"` as it must be written between double quotes, with the blank that sets it
        // off from what precedes it.
        const added = ' source-check="&quot;&amp;&quot;"'
        prepareSourceMutationTransaction(saved, [
          { type: 'xml.attribute.set', partPath, selector, name: 'source-check', value: '"&"' },
        ]).commit()
        const edited = saved.readText(partPath)
        const at = edited.indexOf(added)
        // Cutting the insertion out again must give back the former text character for character.
        if (edited.slice(0, at) + edited.slice(at + added.length) !== before)
          throw new Error(`${partPath}: more changed`)
      }
    }),
  },
}

type Check = (source: SourcePreservingPackage, file: DocumentFile) => void

/** Damaged and hostile parts may be refused. */
function refusingHostile(check: Check): Check {
  return (source, file) => {
    try {
      check(source, file)
    } catch (error) {
      // A TypeError points to a mistake in the program rather than to a bad part, so it gets
      // through even for files that may be refused.
      if (!file.mayBeRefused || error instanceof TypeError) throw error
    }
  }
}

/** Drawings in VML are left out: spreadsheet programs write them with the unclosed tags of HTML. */
function xmlParts(source: SourcePreservingPackage): string[] {
  // Goes by the ending in any letter case, so relationship parts such as `_rels/.rels` are
  // included.
  return source.listParts().filter((path) => /\.(?:xml|rels)$/i.test(path))
}
