/*
 * Ties packaged Office documents into the document tool: how to open, list and save them, and
 * which checks each one must pass. Opening keeps the raw bytes beside the parsed package, because
 * the macro and integrity checks start from the bytes as they came. Two checks save the package
 * with its main part rewritten and hold the result against what was opened. Two others go through
 * the XML parts one by one, with the scanner and the editor. A check passes by returning and fails
 * by throwing.
 */
import type { DocumentFile, DocumentKind } from '../../../tools/documents/kind'
import { EditablePart } from '../xml/editable'
import { decodeXmlBytes } from '../xml/encoding'
import { XmlScanner } from '../xml/scanner'
import type { ZipEntry } from '../zip/entry'
import { readZip } from '../zip/reader'
import { assertOfficePackageIntegrity } from './integrity'
import { inspectOfficePackageMacros } from './macros'
import { OpenXmlPackage } from './open-package'
import { PackageEditor } from './package-editor'

interface Opened {
  readonly bytes: Uint8Array
  readonly file: OpenXmlPackage
}

/** A package of which one part is rewritten, and whose XML is read and edited in place. */
export const documents: DocumentKind<Opened> = {
  extensions: ['docx', 'docm', 'dotx', 'pptx', 'pptm', 'potx', 'xlsx', 'xlsm', 'xltx', 'vsdx', 'vsdm', 'vssx', 'vstx'],
  open: (bytes) => ({ bytes, file: new OpenXmlPackage(bytes) }),
  describe: ({ file }) => Array.from(file.entries.values(), ({ name, size }) => [name, size]),
  save: ({ file }) => new PackageEditor(file, undefined).finish(),
  checks: {
    'all parts but the written one stay packed as they were'({ file }) {
      const { saved, written } = withMainPartRewritten(file)
      const after = readZip(saved)
      // The picture of what it showed before goes, with what names it.
      const gone = new Set(
        file.loadRelationships(null).flatMap((one) => (one.kind === 'thumbnail' ? [one.partPath] : [])),
      )
      const kept = [...file.entries].filter(([name]) => !gone.has(name))
      // Joining the names in stored order makes a moved entry fail as well as a lost or added one.
      // It also lets the loop below look up each name without a test.
      if (kept.map(([name]) => name).join() !== [...after.keys()].join()) {
        throw new Error('other names, or another order')
      }
      for (const [name, entry] of kept) {
        // The package relationships and the content types may differ only if a thumbnail went,
        // since both can name it. Otherwise they must be copies like the rest, unless one of them
        // is the written part.
        const isWritten = name === written || (gone.size > 0 && /^(?:_rels\/\.rels|\[Content_Types\]\.xml)$/.test(name))
        if (!isWritten && !isCopy(entry, after.get(name)!)) throw new Error(`${name} was packed again`)
      }
    },
    'office programs find nothing to repair'({ bytes, file }, { name, mayBeRefused }) {
      if (!mayBeRefused) assertOfficePackageIntegrity(withMainPartRewritten(file).saved, name, bytes)
    },
    async 'macros are as expected'({ bytes }, document) {
      // Documents with no expected `.vba` file pass without their macros being looked at.
      const path = document.expected.find((name) => name.endsWith('.vba'))
      if (!path) return
      const expected = new TextDecoder().decode(await document.read(path)).trim()
      const { project, error } = inspectOfficePackageMacros(bytes)
      const code = project?.modules
        .map((module) => module.code)
        .join('\n')
        .trim()
      // Only the expected text has its line ends changed to `\n`, so the module code must come
      // with these already. If there is no project, `code` is undefined, which equals no text, and
      // the error of the inspection is thrown.
      if (code !== expected.replaceAll('\r\n', '\n')) throw new Error(error ?? `other code: ${code}`)
    },
    'tokens cover every XML part': refusingHostile((name, bytes) => {
      // Two scanners run in step, one over the decoded text and one over the bytes, and must agree
      // on kind, start and end of each token. `covered` is where the last token ended: after one
      // that ends at 4, the next must start at 4.
      const text = decodeXmlBytes(bytes)
      const whole = new XmlScanner(text)
      const pieces = new XmlScanner(bytes)
      let covered = 0
      while (whole.next()) {
        pieces.next()
        if (whole.start !== covered) throw new Error(`${name}: gap at ${covered}`)
        if (pieces.kind !== whole.kind || pieces.start !== whole.start || pieces.end !== whole.end) {
          throw new Error(`${name}: bytes give another token at ${covered}`)
        }
        covered = whole.end
      }
      // Catches text after the last token, and a byte scanner that still has tokens when the text
      // scanner is done.
      if (covered !== text.length || pieces.next()) throw new Error(`${name}: tokens end at ${covered}`)
    }),
    'an edit changes its own characters only': refusingHostile((name, bytes) => {
      const before = decodeXmlBytes(bytes)
      const part = new EditablePart(before)
      let element = part.root
      // Goes down through the middle child at each level, index 2 of 5 or 0 of 1, until an element
      // has no child elements.
      while (element.children.length > 0) element = element.children[element.children.length >> 1]!
      // The value holds a quote and an ampersand, so the edit must escape both to give the text in
      // `added`.
      element.set('checked', '"&"')
      const edited = part.write()
      const added = ' checked="&quot;&amp;&quot;"'
      const at = edited.indexOf(added)
      if (edited.slice(0, at) + edited.slice(at + added.length) !== before) throw new Error(`${name}: more changed`)
    }),
  },
}

function withMainPartRewritten(file: OpenXmlPackage): { saved: Uint8Array; written: string } {
  const written = file.mainPart ?? '[Content_Types].xml'
  const editor = new PackageEditor(file, undefined)
  // XML allows white space after the root element, so a line break at the end changes the part but
  // leaves it well-formed.
  editor.write(written, `${editor.text(written)}\n`)
  return { saved: editor.finish(), written }
}

/**
 * Compares the packed bytes, not the content: equal content that was compressed anew may pack
 * differently, and that must show.
 */
function isCopy(before: ZipEntry, after: ZipEntry): boolean {
  const [old] = before.pack().chunks
  const [copied] = after.pack().chunks
  return old!.length === copied!.length && old!.every((byte, i) => byte === copied![i])
}

/**
 * Looks at each XML part. Damaged and hostile ones may be refused. Drawings in VML are left out: spreadsheet programs
 * write them with the unclosed tags of HTML.
 */
function refusingHostile(check: (name: string, bytes: Uint8Array) => void) {
  return ({ file }: Opened, { mayBeRefused }: DocumentFile) => {
    try {
      for (const entry of file.entries.values()) {
        if (/\.(?:xml|rels)$/i.test(entry.name)) check(entry.name, entry.bytes())
      }
    } catch (error) {
      // A TypeError is passed on even for files that may be refused, as it points to a mistake in
      // the code rather than to a refusal. Any other error ends the walk for such a file, so its
      // later parts aren't looked at.
      if (!mayBeRefused || error instanceof TypeError) throw error
    }
  }
}
