/*
 * Decodes an image effect and keeps it in the parse state for images drawn later. The record's
 * identifier selects an entry in a table, which gives the size that the parameters must have and
 * the function that reads them. That function gets a reader over the parameters alone, so its
 * offsets start at 0. Unknown identifiers, wrong sizes and values out of bounds end the same way,
 * with no effect set.
 */
import type { BinaryReader } from '../binary-reader'
import type { MetafileImageEffect } from '../drawing-objects'
import type { EmfPlusDecoder } from './parse-state'

type ReadEffect = (reader: BinaryReader) => MetafileImageEffect | undefined

/**
 * NaN fails both comparisons, so a broken real number is turned away without a test of its own.
 */
const isWithin = (value: number, lowest: number, highest: number): boolean => value >= lowest && value <= highest

/** Reads integers that must lie within their bounds. */
const integers =
  <Name extends string>(
    kind: MetafileImageEffect['kind'],
    fields: Readonly<Record<Name, readonly [lowest: number, highest: number]>>,
  ): ReadEffect =>
  (reader) => {
    // The order of the keys is the layout of the data: the first name is read at offset 0, the
    // second at 4. Reordering the fields in a table entry would swap their values.
    const entries = Object.entries<readonly [number, number]>(fields)
    const values = entries.map(([name], index) => [name, reader.i32(index * 4)] as const)
    return entries.every(([, [lowest, highest]], index) => isWithin(values[index]![1], lowest, highest))
      ? ({ kind, ...Object.fromEntries(values) } as MetafileImageEffect)
      : undefined
  }

const PERCENT = [-100, 100] as const
const POSITIVE_PERCENT = [0, 100] as const
const DEGREES = [-180, 180] as const
/**
 * Holds every 32-bit integer, so a field with these bounds is read but never rejected.
 */
const ANY = [-(2 ** 31), 2 ** 31] as const

const reals = (reader: BinaryReader, count: number): number[] =>
  Array.from({ length: count }, (_, index) => reader.f32(index * 4))

interface EffectType {
  /** Bytes of the parameters; a part of `repeated` bytes may follow any number of times. */
  readonly size: number
  /**
   * Without it the size must match exactly.
   */
  readonly repeated?: number
  readonly read: ReadEffect
}

/** By the identifiers that the format defines. */
const EFFECTS: Readonly<Record<string, EffectType>> = {
  '718f2615-7933-40e3-a511-5f68fe14dd74': {
    size: 100,
    read(reader) {
      const matrix = reals(reader, 25)
      // One number that isn't finite drops the whole matrix.
      return matrix.every(Number.isFinite) ? { kind: 'color-matrix', matrix } : undefined
    },
  },
  '633c80a4-1843-482b-9ef2-be2834c5fdd4': {
    size: 8,
    read(reader) {
      const radius = reader.f32(0)
      const expandEdge = reader.u32(4)
      // The flag must be exactly 0 or 1; another number rejects the effect instead of counting as
      // true.
      return isWithin(radius, 0, 255) && expandEdge <= 1
        ? { kind: 'blur', radius, expandEdge: expandEdge === 1 }
        : undefined
    },
  },
  'd3a1dbe1-8ec4-4c17-9f4c-ea97ad1c343d': {
    size: 8,
    read: integers('brightness-contrast', { brightness: [-255, 255], contrast: PERCENT }),
  },
  '537e597d-251e-48da-9664-29ca496b70f8': {
    size: 12,
    read: integers('color-balance', { cyanRed: PERCENT, magentaGreen: PERCENT, yellowBlue: PERCENT }),
  },
  'dd6a0022-58e4-4a67-9d9b-d48eb881a53d': {
    size: 12,
    read: integers('color-curve', { adjustment: [0, 7], channel: [0, 3], intensity: ANY }),
  },
  'a7ce72a9-0f7f-40d7-b3cc-d0c02d5c3212': {
    size: 1024,
    // Four tables of 256 bytes, one for each channel, fill the 1024 bytes exactly.
    read: (reader) => ({
      kind: 'color-lookup-table',
      blue: reader.slice(0, 256),
      green: reader.slice(256, 256),
      red: reader.slice(512, 256),
      alpha: reader.slice(768, 256),
    }),
  },
  '8b2dd6c3-eb07-4d87-a5f0-7108e26a9c5f': {
    size: 12,
    read: integers('hue-saturation-lightness', { hue: DEGREES, saturation: PERCENT, lightness: PERCENT }),
  },
  '99c354ec-2a31-4f3a-8c34-17a803b33a25': {
    size: 12,
    read: integers('levels', { highlight: POSITIVE_PERCENT, midtone: PERCENT, shadow: POSITIVE_PERCENT }),
  },
  '74d29d05-69a4-4266-9549-3cc52836b632': {
    size: 4,
    repeated: 16,
    read(reader) {
      const count = reader.i32(0)
      // The count has to account for the whole length: 2 areas need 4 + 2 * 16 = 36 bytes. This
      // also bounds the array built from it.
      return count >= 0 && reader.length === 4 + count * 16
        ? { kind: 'red-eye', areas: Array.from({ length: count }, (_, index) => reader.rect(4 + index * 16)) }
        : undefined
    },
  },
  '63cbf3ee-c526-402c-8f71-62c540bf5142': {
    size: 8,
    read(reader) {
      const [radius, amount] = reals(reader, 2)
      return isWithin(radius!, 0, 255) && isWithin(amount!, 0, 100)
        ? { kind: 'sharpen', radius: radius!, amount: amount! }
        : undefined
    },
  },
  '1077af00-2848-4441-9489-44ad4c2d7a2c': { size: 8, read: integers('tint', { hue: DEGREES, amount: PERCENT }) },
}

function readIdentifier(reader: BinaryReader): string {
  // Padding keeps leading zeros, so 0x1af in four digits is 01af. The digits come out in lower
  // case, and the table's keys must be too.
  const hex = (value: number, digits: number): string => value.toString(16).padStart(digits, '0')
  // The last eight bytes are written in stored order, unlike the first three groups, which are
  // read as whole numbers.
  const rest = Array.from(reader.slice(8, 8), (byte) => hex(byte, 2)).join('')
  return [hex(reader.u32(0), 8), hex(reader.u16(4), 4), hex(reader.u16(6), 4), rest.slice(0, 4), rest.slice(4)].join(
    '-',
  )
}

function readEffect(reader: BinaryReader): MetafileImageEffect | undefined {
  // The identifier takes 16 bytes and the size of the parameters 4.
  if (reader.length < 20) return undefined
  const size = reader.u32(16)
  const type = EFFECTS[readIdentifier(reader)]
  if (!type || size % 4 !== 0 || !reader.contains(20, size)) return undefined
  const rest = size - type.size
  // A repeated part may fill the rest in whole steps: size 36 against 4 leaves 32, which is two
  // parts of 16. Size 40 leaves 36 and fails.
  if (rest < 0 || (type.repeated ? rest % type.repeated : rest) !== 0) return undefined
  return type.read(reader.child(20, size))
}

/** The effect holds for images drawn later, until the next such record. */
export const readEmfPlusImageEffect: EmfPlusDecoder = ({ data }, state) => {
  // Assigned even when nothing could be read, so that an unsupported effect clears the previous
  // one and doesn't let it act on later images.
  state.imageEffect = readEffect(data)
  const reason = state.imageEffect ? `EMF+ ${state.imageEffect.kind} image effect` : 'Unsupported EMF+ image effect'
  return { kind: 'noop', reason }
}
