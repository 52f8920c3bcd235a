import type { DocumentKind } from '../../../tools/documents/kind'
import type { ZipEntry } from '../zip/entry'
import { readZip } from '../zip/reader'
import { assertOfficePackageIntegrity } from './integrity'
import { inspectOfficePackageMacros } from './macros'
import { OpenXmlPackage } from './open-package'
import { buildOpcReferenceGraph } from './reference-graph'
import { SourcePreservingPackage } from './source-package'

/** A package that is saved with one part rewritten. */
export const documents: DocumentKind<SourcePreservingPackage> = {
  extensions: ['docx', 'docm', 'pptx', 'pptm', 'xlsx', 'xlsm', 'vsdx', 'vsdm', 'vssx'],
  open: (bytes) => new SourcePreservingPackage(bytes),
  describe: (source) => Object.fromEntries(source.listParts().map((path) => [path, source.readBytes(path).length])),
  save: (source) => source.save(),
  checks: {
    'all parts but the written one stay packed as they were'(source) {
      const before = readZip(source.save())
      const { saved, written } = withMainPartRewritten(source)
      const after = readZip(saved)
      if ([...before.keys()].join() !== [...after.keys()].join()) throw new Error('other names, or another order')
      for (const [name, entry] of before) {
        if (name !== written && !isCopy(entry, after.get(name)!)) throw new Error(`${name} was packed again`)
      }
    },
    'office programs find nothing to repair'(source, file) {
      if (file.mayBeRefused) return
      assertOfficePackageIntegrity(withMainPartRewritten(source).saved, file.name)
    },
    'references between parts are sound'(source, file) {
      const faults = buildOpcReferenceGraph(source).issues.filter(({ code }) => code !== 'source-xml-unreadable')
      if (faults.length && !file.mayBeRefused) throw new Error(faults[0]!.message)
    },
    async 'macros are as expected'(source, file) {
      const path = file.expected.find((name) => name.endsWith('.vba'))
      if (!path) return
      const expected = new TextDecoder().decode(await file.read(path)).trim()
      const { project, error } = inspectOfficePackageMacros(source.save())
      const code = project?.modules
        .map((module) => module.code)
        .join('\n')
        .trim()
      if (code !== expected.replaceAll('\r\n', '\n')) throw new Error(error ?? `other code: ${code}`)
    },
  },
}

function withMainPartRewritten(source: SourcePreservingPackage): { saved: Uint8Array; written: string } {
  const bytes = source.save()
  const written = new OpenXmlPackage(bytes).mainPart ?? '[Content_Types].xml'
  const copy = new SourcePreservingPackage(bytes)
  copy.mutateText(written, (text) => `${text}\n`)
  return { saved: copy.save(), written }
}

function isCopy(before: ZipEntry, after: ZipEntry): boolean {
  const [old] = before.pack().chunks
  const [copied] = after.pack().chunks
  return old!.length === copied!.length && old!.every((byte, i) => byte === copied![i])
}
