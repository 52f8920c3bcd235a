/*
 * Describes xls files to the document tools: how one is opened, and which checks it has to pass.
 * The checks throw on the first difference and name the stream.
 */
import type { DocumentKind } from '../../../tools/documents/kind'
import { CompoundFileReader } from './reader'
import { writeCompoundFile } from './writer'

/** An older document as the streams that it consists of. */
export const documents: DocumentKind<CompoundFileReader> = {
  extensions: ['xls'],
  open: (bytes) => CompoundFileReader.open(bytes),
  checks: {
    'every stream has its whole length'(file) {
      for (const entry of file.entries) {
        // A broken chain gives fewer bytes instead of an error, so only the length shows it.
        // Entries other than streams are compared with their own size and pass.
        const length = entry.type === 2 ? file.readEntryBytes(entry, entry.size).length : entry.size
        if (length !== entry.size) throw new Error(`${entry.name} has ${length} of ${entry.size} bytes`)
      }
    },
    'streams survive being written'(file) {
      // Streams inside storages are left out: only those at the top are written again.
      const names = file.readRootStorage().flatMap(({ name, type }) => (type === 2 ? [name] : []))
      const streams = names.map((name) => ({ name, bytes: file.readStream(name) }))
      const written = CompoundFileReader.open(writeCompoundFile({ streams }))
      for (const { name, bytes } of streams) {
        const read = written.readStream(name)
        // The lengths come first because some() visits only the bytes that were read, and a
        // shortened copy would pass.
        if (read.length !== bytes.length || read.some((byte, i) => byte !== bytes[i]))
          throw new Error(`${name} differs`)
      }
    },
  },
}
