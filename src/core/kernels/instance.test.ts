/*
 * Runs `OfficeKernelInstance` against tiny kernels built in place, to pin down how calls, answers,
 * errors and bytes cross between host and kernel. The echo kernel is driven twice, once with the
 * exports that pass values and once without them, and must behave alike both ways. The remaining
 * tests cover the version check, plain-text errors, reading a blob through host imports, and
 * closing.
 */
import { describe, expect, test, vi } from 'vitest'
import { defineKernel, KernelFailure } from '@/kernels/frame'
import { OfficeKernelInstance } from './instance'

/** Keeps bytes and gives them back. */
const createEcho = defineKernel((frame) => {
  let held: Uint8Array<ArrayBuffer> = new Uint8Array()
  return {
    open(bytes) {
      held = bytes
      return { length: bytes.length }
    },
    openBlob(length) {
      const offset = frame.memory.alloc(length)
      const read = frame.imports.source!.read as unknown as (offset: number, pointer: number, length: number) => number
      // The view is taken after the read and covers only the bytes it reported. `slice` copies
      // them out, since the buffer is freed on the next line.
      held = frame.memory.view(offset, read(0, offset, length)).slice()
      frame.memory.dealloc(offset)
      return { length: held.length }
    },
    save: () => held,
    requests: {
      echo: (request: { value: unknown }) => ({ value: request.value }),
      nothing: () => null,
      fail() {
        throw new KernelFailure('NotFound', 'No such slide.', { path: 'slides/4' })
      },
      // An ordinary error, not a `KernelFailure`, so it brings no code of its own.
      crash() {
        throw new TypeError('x is undefined')
      },
    },
  }
})

/**
 * Without these optional exports the instance falls back to writing JSON and file bytes into
 * kernel memory and parsing the output from there. The spread makes a copy, so the kernel's own
 * export object keeps them.
 */
const withoutValues = (...args: Parameters<typeof createEcho>) => {
  const exports: Record<string, unknown> = { ...createEcho(...args) }
  for (const name of ['office_output_value', 'office_request_value', 'office_open_owned']) delete exports[name]
  return exports
}

const bytes = (...values: number[]) => new Uint8Array(values)

describe.each([
  ['by values', createEcho],
  ['by JSON bytes', withoutValues],
])('an instance driven %s', (_, create) => {
  test('opens, answers and saves', () => {
    const kernel = OfficeKernelInstance.from(create)
    expect(kernel.open(bytes(1, 2, 3))).toEqual({ length: 3 })
    expect(kernel.request({ op: 'echo', value: { text: 'ü漢\u0000', list: [1, null] } })).toEqual({
      value: { text: 'ü漢\u0000', list: [1, null] },
    })
    expect(kernel.request({ op: 'nothing' })).toBe(null)
    const saved = kernel.save()
    expect(saved).toEqual(bytes(1, 2, 3))
    // Writing to the saved bytes must not reach the bytes the kernel holds, so the next save still
    // starts with 1.
    saved[0] = 9
    expect(kernel.save()).toEqual(bytes(1, 2, 3))
  })

  test('reports failures and goes on', () => {
    const kernel = OfficeKernelInstance.from(create)
    const refusal = (op: string) => {
      try {
        return kernel.request({ op })
      } catch (error) {
        const { name, code, message, details } = error as Record<string, unknown>
        return { name, code, message, details }
      }
    }
    const name = 'OfficeKernelError'
    expect(refusal('fail')).toEqual({
      name,
      code: 'NotFound',
      message: 'No such slide.',
      details: { path: 'slides/4' },
    })
    expect(refusal('crash')).toEqual({ name, code: 'KernelError', message: 'x is undefined', details: undefined })
    // Every plain object inherits `toString`, so this name would slip through a lookup that didn't
    // stick to the kernel's own requests.
    expect(refusal('toString')).toMatchObject({ code: 'NotSupported', message: 'Unknown kernel request: toString.' })
    // The same instance still answers after three failures, with none of their output left over.
    expect(refusal('nothing')).toBe(null)
  })
})

test('an interface of another version is refused before the hook sees it', async () => {
  const other = defineKernel(() => ({ requests: {} }), { version: 2 })
  expect(() => OfficeKernelInstance.from(other)).toThrow('Unsupported office kernel ABI 2 (expected 1)')
})

test('error output that is no record becomes the message', () => {
  const kernel = OfficeKernelInstance.from(
    defineKernel((frame) => ({
      requests: {},
      exports: {
        // The second function supplies the error output. It is plain text instead of a JSON
        // record, so the text itself becomes the message and the code is the general one.
        office_save: () =>
          frame.call(
            () => {
              throw new Error('disk')
            },
            () => 'The disk is full',
          ),
      },
    })),
  )
  expect(() => kernel.save()).toThrow(expect.objectContaining({ code: 'KernelError', message: 'The disk is full' }))
})

test('a kernel reads a blob source through the imports of its host', () => {
  // The host gets an address, not a buffer, and has to write into the kernel's memory itself.
  const read = vi.fn((_offset: number, pointer: number, length: number) => {
    new Uint8Array(memory().buffer, pointer, length).fill(7)
    return length
  })
  let exports: ReturnType<typeof createEcho>
  // Looked up at each call, because `exports` is assigned only when the factory runs, after this
  // line.
  const memory = () => exports.memory as { buffer: ArrayBuffer }
  const kernel = OfficeKernelInstance.from((imports) => (exports = createEcho(imports)), { source: { read } })
  expect(kernel.openBlob(70_000)).toEqual({ length: 70_000 })
  expect(kernel.save().every((byte) => byte === 7)).toBe(true)
  // 2 ** 32 is one more than the largest length allowed. All three are refused before the kernel
  // is called, so `read` has still run just once, for the 70,000 bytes.
  for (const length of [2 ** 32, 1.5, -1]) {
    expect(() => kernel.openBlob(length)).toThrow('Blob length exceeds the office browser ABI limit')
  }
  expect(read).toHaveBeenCalledOnce()
  const plain = OfficeKernelInstance.from(defineKernel(() => ({ requests: {} })))
  expect(() => plain.openBlob(1)).toThrow('This office kernel cannot open a Blob source')
})

test('a closed instance refuses everything', () => {
  const kernel = OfficeKernelInstance.from(createEcho)
  kernel.close()
  // The size reads as 0 after closing, while requests throw.
  expect(kernel.memoryBytes).toBe(0)
  expect(() => kernel.request({ op: 'echo' })).toThrow('The office kernel instance is closed')
})
