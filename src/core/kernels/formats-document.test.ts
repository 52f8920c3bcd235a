/*
 * Checks how a format document and its kernel talk to each other. Most tests pass `createPainter`
 * as the constructor's fourth argument, so a small in-process kernel stands in for the loaded one
 * and `loadFormatsKernel()` isn't needed. A paint request travels from the document into that
 * kernel, back out through the imported colour function to the provider, and returns the status
 * and reply the kernel saw. The word search runs on the real kernel, and the picture test only
 * reads the bytes that `packPages` lays out.
 */
import { describe, expect, test } from 'vitest'
import { defineKernel, KernelFailure } from '@/kernels/frame'
import {
  FormatsKernelDocument,
  loadFormatsKernel,
  searchFormatsText,
  type FormatsColorProvider,
} from './formats-document'
import { packPages } from './image-pages'

/** Asks its host for a colour, as the kernel does while it renders. */
const createPainter = defineKernel((frame) => {
  const { color } = frame.imports.vornhall_ofd_host_v1 as unknown as { color: (...offsets: number[]) => number }
  return {
    requests: {
      // The document's constructor sends this request itself, so a kernel that didn't know it
      // couldn't be wrapped at all.
      configure: () => ({}),
      // Uploads go on only for version 1; with 2, `setPart` stops before it writes any bytes.
      preparePart: () => ({ extensionVersion: 2 }),
      fail({ code }: { code: string }) {
        throw new KernelFailure(code, 'No.')
      },
      paint() {
        const request = new TextEncoder().encode('{"components":[0.5],"type":"GRAY","bitsPerComponent":8}')
        const offset = frame.memory.alloc(request.length)
        frame.memory.view(offset, request.length).set(request)
        // Room for two 32-bit numbers, the reply's address and then its length, which the host
        // fills in.
        const slot = frame.memory.alloc(8)
        const status = color(offset, request.length, slot)
        // Read through the current buffer only after the call, because the host allocates the
        // reply in this same memory.
        const [address, length] = new Uint32Array(frame.memory.buffer, slot, 2)
        return { status, reply: JSON.parse(new TextDecoder().decode(frame.memory.view(address!, length!))) }
      },
    },
  }
})

describe('colours that the kernel asks for', () => {
  const paint = (provider?: (document: FormatsKernelDocument) => FormatsColorProvider) => {
    const document = new FormatsKernelDocument('ofd', undefined, {}, createPainter)
    document.setColorProvider(provider?.(document))
    return document.request({ op: 'paint' })
  }
  const fail = (message: string) => () => () => {
    throw new Error(message)
  }
  // Errors thrown in a provider, the document's own refusals included, reach the kernel as status
  // 1 with a message instead of escaping from `request`. In the first row 0.5 * 200 gives 100.
  test.each([
    [
      'an answer',
      () =>
        ({ components: [gray] }) => [gray! * 200, 0, 255],
      0,
      [100, 0, 255],
    ],
    ['four numbers', () => () => [1, 2, 3, 4], 1, { error: 'Invalid colorConverter RGB result.' }],
    ['a number too large', () => () => [0, 0, 256], 1, { error: 'Invalid colorConverter RGB result.' }],
    ['no number', () => () => [0, NaN, 0], 1, { error: 'Invalid colorConverter RGB result.' }],
    ['nobody to ask', undefined, 1, { error: 'No OFD color provider is configured.' }],
    ['a long failure', fail('x'.repeat(5000)), 1, { error: 'x'.repeat(4096) }],
    ['a silent failure', fail(''), 1, { error: 'OFD color provider failed.' }],
    [
      'a call back into the document',
      (document) => () => document.request({ op: 'paint' }),
      1,
      { error: 'OFD color providers cannot re-enter their rendering document.' },
    ],
    [
      'closing the document',
      (document) => () => (document.close(), [0, 0, 0]),
      1,
      { error: 'OFD color providers cannot close their rendering document.' },
    ],
  ] satisfies [string, ((document: FormatsKernelDocument) => FormatsColorProvider) | undefined, number, unknown][])(
    '%s',
    (_, provider, status, reply) => {
      expect(paint(provider)).toEqual({ status, reply })
    },
  )
})

test('errors tell bad input from exceeded limits', () => {
  const document = new FormatsKernelDocument('ofd', undefined, {}, createPainter)
  const refused = (code: string) => {
    try {
      return document.request({ op: 'fail', code })
    } catch (error) {
      const { name, message, code: carried } = error as Error & { code: string }
      return [name, message, carried]
    }
  }
  expect(refused('BinaryData')).toEqual(['TypeError', 'No.', 'BinaryData'])
  expect(refused('InvalidRange')).toEqual(['RangeError', 'No.', 'InvalidRange'])
  expect(refused('NotFound')).toEqual(['Error', 'No.', 'NotFound'])
  // The painter answers with version 2, hence the refusal.
  expect(() => document.setPart('a.xml', new Uint8Array())).toThrow('Unsupported OFD binary upload extension.')
  document.close()
  expect(() => document.save()).toThrow('The document kernel is closed.')
})

test('the real kernel finds words', async () => {
  // Both calls share one pending promise. Matching ignores case, and `to` is exclusive: the second
  // word fills 18 to 21.
  await Promise.all([loadFormatsKernel(), loadFormatsKernel()])
  expect(searchFormatsText('Once upon a time, ONCE', 'once')).toEqual([
    { from: 0, to: 4 },
    { from: 18, to: 22 },
  ])
})

test('pictures travel to the kernel behind a header', () => {
  const bytes = packPages([{ bytes: new Uint8Array([7, 8]), width: 595, height: 842 }], { title: 'T' })
  const length = new DataView(bytes.buffer).getUint32(0, true)
  expect(JSON.parse(new TextDecoder().decode(bytes.subarray(4, 4 + length)))).toEqual({
    title: 'T',
    pages: [{ length: 2, width: 595, height: 842, mime: 'image/png' }],
  })
  expect([...bytes.subarray(4 + length)]).toEqual([7, 8])
  // One picture of 70 MiB fits the budget of 128 MiB, two don't. The sum is checked before the
  // container is allocated.
  const huge = { bytes: new Uint8Array(70 << 20), width: 1, height: 1 }
  expect(() => packPages([huge, huge], {})).toThrow('PDF images exceed their byte budget.')
})
