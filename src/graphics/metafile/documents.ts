/*
 * Registers metafiles and the office packages that may hold them, each with a way to open them and
 * named checks on the result. Both kinds end in `checkRecords`, which fails by throwing; reading
 * with "warn" lets it judge the whole list of warnings.
 */
import { readZip } from '@/ooxml'
import type { DocumentKind } from '../../../tools/documents/kind'
import { type MetafileDocument, parseMetafile } from './index'

/** Records whose drawing has no meaning on a canvas, and drivers' own ones. */
const MAY_BE_UNKNOWN = /^(?:EMR_(?:GLS|DRAWESCAPE|EXTESCAPE|NAMEDESCAPE|HEADER)|WMF_RECORD)/

function checkRecords(name: string, { records, warnings }: MetafileDocument): void {
  if (!records.some(({ command }) => command && command.kind !== 'noop')) throw new Error(`${name} draws nothing.`)
  // The pattern is anchored, so a warning is passed over only for the record name at the start of
  // its message.
  const unknown = warnings.filter(({ message }) => !MAY_BE_UNKNOWN.test(message))
  if (unknown.length > 0) throw new Error(`${name}: ${unknown.length} warnings, such as "${unknown[0]!.message}"`)
}

export const documents: readonly DocumentKind[] = [
  {
    extensions: ['emf', 'wmf'],
    open: (bytes) => parseMetafile(bytes, { errorMode: 'warn' }),
    checks: {
      'all records understood'(document: MetafileDocument, file) {
        if (!file.mayBeRefused) checkRecords(file.name, document)
      },
    },
  },
  {
    extensions: ['docx', 'docm', 'dotx', 'pptx', 'pptm', 'xlsx', 'xlsm', 'vsdx', 'vssx'],
    open: (bytes) => readZip(bytes),
    checks: {
      'pictures in it understood'(entries: ReturnType<typeof readZip>) {
        for (const [name, entry] of entries) {
          // The first picture that fails ends the check for the whole package.
          if (/\.[ew]mf$/i.test(name)) checkRecords(name, parseMetafile(entry.bytes(), { errorMode: 'warn' }))
        }
      },
    },
  },
]
