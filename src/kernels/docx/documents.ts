import type { WordDocument } from '@/word/model'
import type { DocumentKind } from '../../../tools/documents/kind'
import { WordKernel } from './word-kernel'

interface Opened {
  readonly kernel: WordKernel
  readonly model: WordDocument
}

export const documents: DocumentKind<Opened> = {
  extensions: ['docx', 'docm'],
  open(bytes) {
    const kernel = new WordKernel()
    kernel.open(bytes)
    return { kernel, model: kernel.document }
  },
  describe: ({ model }) => model,
  save: ({ kernel }) => kernel.save(),
}
