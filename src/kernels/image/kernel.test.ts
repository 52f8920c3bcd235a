/*
 * Drives the kernel through its exports as a host does: bytes go into the kernel's memory,
 * requests go in as values, and a status tells whether the output is an answer or an error. `open`
 * wraps that exchange and hands back a few functions for the tests. The pictures are bare headers
 * put together by hand, which is enough because the kernel reads sizes and doesn't decode pixels.
 */
import { describe, expect, it } from 'vitest'
import { createKernel } from '.'

type Exports = Record<string, (...values: unknown[]) => unknown>

/**
 * Only the lowest byte of the length is filled in, so a body may have at most 255 bytes. The four
 * zeros at the end stand where the checksum belongs, which isn't computed.
 */
const chunk = (type: string, body: readonly number[]) => [
  0,
  0,
  0,
  body.length,
  ...Buffer.from(type),
  ...body,
  0,
  0,
  0,
  0,
]
/**
 * Signature and header chunk only. Sizes fill the lower two of their four bytes: 640 becomes 0, 0,
 * 2, 128.
 */
const png = (width: number, height: number) => [
  137,
  80,
  78,
  71,
  13,
  10,
  26,
  10,
  ...chunk('IHDR', [0, 0, width >> 8, width & 255, 0, 0, height >> 8, height & 255, 8, 6, 0, 0, 0]),
]
/**
 * Highest byte first: 640 gives 2 and 128.
 */
const word = (value: number) => [value >> 8, value & 255]
/** An orientation of 6 lies on its side. */
const jpeg = (width: number, height: number, orientation = 1) => [
  0xff,
  0xd8,
  0xff,
  0xe1,
  ...word(2 + 6 + 8 + 2 + 12),
  ...Buffer.from('Exif\0\0MM'),
  0,
  42,
  0,
  0,
  0,
  8,
  0,
  1,
  0x01,
  0x12,
  0,
  3,
  0,
  0,
  0,
  1,
  ...word(orientation),
  0,
  0,
  0xff,
  0xc0,
  ...word(11),
  8,
  ...word(height),
  ...word(width),
  1,
  1,
  0x11,
  0,
]

function open(bytes: readonly number[], configuration = {}) {
  const kernel = createKernel() as Exports
  const { buffer } = kernel.memory as unknown as { buffer: ArrayBuffer }
  // The output is fetched in both cases, since a failed call leaves its error there. Throwing it
  // lets tests look at its `code`.
  const answer = (status: unknown) => {
    const value = kernel.office_output_value!()
    if (status !== 0) throw value
    return value
  }
  const request = (value: object) => answer(kernel.office_request_value!(value))
  // Goes before the picture is opened, and opening keeps the read-only mode it sets.
  request({ op: 'configure', ...configuration })
  const offset = kernel.office_alloc!(bytes.length) as number
  // Asks for the buffer again after the allocation: a memory that grows replaces its buffer, and
  // bytes written to the old one would be lost.
  new Uint8Array(kernel.memory ? (kernel.memory as unknown as { buffer: ArrayBuffer }).buffer : buffer).set(
    bytes,
    offset,
  )
  const opened = answer(kernel.office_open!(offset, bytes.length))
  const execute = (commands: object | readonly object[], baseRevision?: number) =>
    (request({ op: 'execute', commands, baseRevision }) as { result: Record<string, any> }).result
  return { opened, request, execute, save: () => answer(kernel.office_save!()) }
}

describe('image kernel', () => {
  it.each([
    ['PNG', png(640, 480), { width: 640, height: 480, mimeType: 'image/png' }],
    ['JPEG', jpeg(640, 480), { width: 640, height: 480, mimeType: 'image/jpeg' }],
    ['a JPEG on its side', jpeg(640, 480, 6), { width: 480, height: 640, mimeType: 'image/jpeg' }],
  ])('reads the size of %s from its header', (_name, bytes, expected) => {
    expect(open(bytes).opened).toEqual(expected)
  })

  // The cut header ends after 20 bytes: 8 of signature, 8 of length and type, 4 of width, so the
  // height is missing.
  it.each([
    ['another kind', [...Buffer.from('GIF89a..........')]],
    ['a header cut short', png(640, 480).slice(0, 20)],
    ['a size of nothing', png(0, 480)],
  ])('refuses %s', (_name, bytes) => {
    expect(() => open(bytes)).toThrow(expect.objectContaining({ code: 'UnsupportedFormat' }))
  })

  it('takes a batch as one step, and undoes it', () => {
    const { execute, request, save } = open(png(1000, 500))
    const crop = { left: 0.1, top: 0.1, right: 0.1, bottom: 0.1 }
    const result = execute(
      [
        { type: 'image.crop.set', crop },
        { type: 'image.rotation.set', rotation: 90 },
      ],
      0,
    )
    expect(result).toMatchObject({ wrote: true, revision: 1, affectedIds: ['image'] })
    // A tenth off each side makes 1000 × 500 into 800 × 400, and the quarter turn swaps the two.
    // Any entry of `values` would do, as all carry the result of the whole batch.
    expect(result.values[1].outputSize).toEqual({ width: 400, height: 800 })
    expect(save).toThrow('rendered by the image pipeline')
    expect(request({ op: 'undo' })).toBe(true)
    // The revision goes on to 2 rather than back to 0, and the undone batch can be redone.
    expect(request({ op: 'status' })).toEqual({ revision: 2, canUndo: false, canRedo: true })
    // Saving works again because the current state has no edits.
    expect(save()).toHaveLength(png(1000, 500).length)
  })

  it('keeps what one command set when the next sets something else', () => {
    const { execute, request } = open(png(10, 10))
    // Each write names the revision that the one before it led to: 0, 1, 2.
    execute({ type: 'image.adjustments.set', adjustments: { blur: 3 } }, 0)
    execute({ type: 'image.adjustments.set', adjustments: { sepia: 1 } }, 1)
    execute({ type: 'image.output.set', maxDimension: 5 }, 2)
    expect(request({ op: 'state' })).toMatchObject({ state: { adjustments: { blur: 3, sepia: 1 }, maxDimension: 5 } })
    // The same value once more changes nothing, so the revision stays at 3.
    expect(execute({ type: 'image.output.set', maxDimension: 5 }, 3)).toMatchObject({ noop: true, revision: 3 })
  })

  // A fresh kernel stands at revision 0, so a write based on 4 conflicts, and one without a base
  // is refused too.
  it.each([
    ['a write without a revision', { type: 'image.state.reset' }, undefined, 'InvalidArgument'],
    ['a write on an old revision', { type: 'image.state.reset' }, 4, 'RevisionConflict'],
    ['a rotation of a whole turn', { type: 'image.rotation.set', rotation: 360 }, 0, 'InvalidArgument'],
    ['no field at all', { type: 'image.flip.set' }, 0, 'InvalidArgument'],
    ['reads among writes', [{ type: 'image.get' }, { type: 'image.state.reset' }], 0, 'InvalidArgument'],
    ['a fit among reads', [{ type: 'image.get' }, { type: 'view.fit' }], 0, 'InvalidArgument'],
  ])('refuses %s', (_name, commands, baseRevision, code) => {
    expect(() => open(png(10, 10)).execute(commands, baseRevision)).toThrow(expect.objectContaining({ code }))
  })

  it('offers and does nothing but reading where the picture is read-only', () => {
    const { execute, request } = open(png(10, 10), { readonly: true })
    expect(() => execute({ type: 'image.state.reset' }, 0)).toThrow(expect.objectContaining({ code: 'ReadOnly' }))
    const { commands } = request({ op: 'manifest' }) as { commands: { effect: string }[] }
    // Four, as many as the kernel has entries in its table of reads.
    expect(commands.map(({ effect }) => effect)).toEqual(['read', 'read', 'read', 'read'])
  })
})
