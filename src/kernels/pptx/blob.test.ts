/*
 * Compares two kernels over the same deck: one is given the whole file, the other pulls it in
 * through a read_source callback. Both must answer the same model, apart from its id, and the same
 * resource. The giant kernel must also refuse editing and fail on a file that ends early.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import type { PptxRenderAnswer } from '@/presentation/model'
import { createKernel as createBlobKernel } from './blob'
import { createKernel } from './index'
import { Deck } from './kernel.fixture'

const PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** The host's side: it hands out the file in pieces and copies them into the kernel's memory. */
function reading(bytes: Uint8Array): OfficeKernelInstance {
  // Set inside the factory below, since the import has to exist before the kernel whose memory it
  // writes to.
  let memory: { readonly buffer: ArrayBufferLike } | undefined
  // Past the end of the file the piece is shorter than asked, down to 0 bytes, which BlobSource
  // takes for a failed read.
  const copy = (offset: number, pointer: number, length: number) => {
    const piece = bytes.subarray(offset, offset + length)
    new Uint8Array(memory!.buffer).set(piece, pointer)
    return piece.length
  }
  return OfficeKernelInstance.from(
    (imports) => {
      const exports = createBlobKernel(imports)
      memory = exports.memory as typeof memory
      return exports
    },
    { office_pptx_blob: { read_source: copy } },
  )
}

test('a giant presentation is shown as any other, without being held whole', () => {
  const deck = Deck.create()
  deck.run(
    { type: 'addImage', slideId: '256', src: PNG, x: 0, y: 0 },
    { type: 'updateSpeakerNotes', slideId: '256', text: 'Notes' },
  )
  const bytes = deck.kernel.save()
  const configure = { op: 'configure', renderSnapshot: { detached: true } }
  const whole = OfficeKernelInstance.from(createKernel)
  whole.request(configure)
  const giant = reading(bytes)
  giant.request(configure)
  const expected = whole.open<PptxRenderAnswer>(bytes.slice())
  // Other decks are named after their whole content.
  expect(giant.openBlob(bytes.length)).toEqual({ ...expected, model: { ...expected.model, id: 'preview' } })

  const request = { op: 'readResource', path: 'ppt/media/image1.png', acceptSourceRange: true }
  expect(giant.request(request)).toEqual(whole.request(request))
  expect(() => giant.request({ op: 'undo' })).toThrow('Editing is not supported for presentations of this size.')

  // The host claims the full length but lacks the last 200 bytes, so a read near the end, where
  // the zip directory stands, runs dry.
  const cutShort = reading(bytes.subarray(0, bytes.length - 200))
  expect(() => cutShort.openBlob(bytes.length)).toThrow('could not be read to its end')
})
