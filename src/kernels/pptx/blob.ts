/*
 * Opens a presentation through the host's read_source instead of from bytes in memory. openBlob
 * reads the deck for its answer and keeps the BlobSource; readResource then opens a package over
 * that source for its own request.
 */
import { defineKernel, KernelFailure } from '@/kernels/frame'
import { BlobSource } from './blob-source'
import { DeckReader } from './read/deck'
import { readResource, type ResourceRequest } from './resources'
import { renderAnswer } from './snapshot'

interface Configuration {
  readonly renderSnapshot?: {
    readonly paragraphAnchorAttributes?: readonly string[]
    readonly referencedLayoutsOnly?: boolean
    readonly resourcesOnly?: boolean
  }
}

/** Shows presentations that are too large to be held whole. */
export const createKernel = defineKernel((frame) => {
  let source: BlobSource | undefined
  let configuration: Configuration = {}
  return {
    openBlob(length) {
      const { renderSnapshot = {} } = configuration
      // A configuration counts for one opening; the next one starts from the defaults unless
      // configure is called again.
      configuration = {}
      const next = new BlobSource(frame, length)
      const { paragraphAnchorAttributes = [], referencedLayoutsOnly = false, resourcesOnly } = renderSnapshot
      // No slides are read here, but readResource works afterwards.
      if (resourcesOnly) {
        source = next
        return {}
      }
      const reader = new DeckReader(next.open(), { anchorAttributes: paragraphAnchorAttributes, referencedLayoutsOnly })
      const answer = renderAnswer(reader.read('preview'), reader)
      // Set last, so that a file that fails to be read leaves the former presentation open.
      source = next
      return answer
    },
    requests: {
      configure: (next: Configuration) => {
        configuration = next
      },
      readResource: (request: ResourceRequest) => {
        if (!source) throw new KernelFailure('NotOpen', 'No presentation is open. Open one first.')
        return readResource(source.open(), request, source.findRange)
      },
    },
    unknownRequest: () => new KernelFailure('NotSupported', 'Editing is not supported for presentations of this size.'),
  }
})
