/*
 * Opens text files by decoding them and saves them by encoding, while the check encodes the
 * decoded text again and compares it with the file's own bytes, so that a lossy round trip throws.
 */
import type { DocumentKind } from '../../../tools/documents/kind'
import { decodeText, encodeTextFile, type DecodedText } from './index'

export const documents: DocumentKind<DecodedText> = {
  extensions: ['csv', 'tsv', 'txt', 'md'],
  open: (bytes) => decodeText(bytes),
  describe: (decoded) => decoded,
  save: encodeTextFile,
  checks: {
    async 'same bytes'(decoded, file) {
      const before = await file.read(file.name)
      const after = encodeTextFile(decoded)
      const at = after.findIndex((byte, index) => byte !== before[index])
      if (at >= 0 || before.length !== after.length) throw new Error(`byte ${at} of ${before.length} differs`)
    },
  },
}
