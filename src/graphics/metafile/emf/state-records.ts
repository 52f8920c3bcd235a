/*
 * Decodes the records that change the state of playback, such as mapping, modes, transforms, save
 * and restore. The decoders only translate fields into commands and apply nothing themselves.
 * Settings that Canvas can't express become no-ops with a reason, yet many of them still have
 * their length checked, so that a damaged record isn't taken for a known one. The fields start at
 * offset 8, behind the type and size of the record.
 */
import { gdiColor } from '../color'
import type { MetafileCommand } from '../command'
import { type EmfDecoder, type EmfDecoders, MAX_COUNT } from './decoder'

type Simple<Field> = Extract<MetafileCommand, Field>['kind']

const point =
  (kind: 'set-window-origin' | 'set-viewport-origin' | 'set-brush-origin'): EmfDecoder =>
  (reader) => ({ kind, point: reader.point(8) })

const size =
  (kind: 'set-window-extent' | 'set-viewport-extent'): EmfDecoder =>
  (reader) => ({ kind, size: reader.size(8) })

/**
 * The two excluded kinds also have a mode but keep it elsewhere, at 32 and at 20, next to further
 * fields. The cast is needed because `kind` is a union here, which TypeScript doesn't match to a
 * single command type.
 */
const mode =
  (kind: Exclude<Simple<{ readonly mode: number }>, 'modify-world-transform' | 'flood-fill'>): EmfDecoder =>
  (reader) =>
    ({ kind, mode: reader.u32(8) }) as MetafileCommand

const scale =
  (kind: 'scale-window-extent' | 'scale-viewport-extent'): EmfDecoder =>
  (reader) => ({ kind, xNum: reader.i32(8), xDenom: reader.i32(12), yNum: reader.i32(16), yDenom: reader.i32(20) })

/** Nothing to draw, if so many bytes stand in the record. */
export const noop =
  (reason: string, bytes = 0): EmfDecoder =>
  (reader) => {
    // The bytes are counted from offset 8, so a value of 4 asks for a record of at least 12 bytes.
    reader.require(8, bytes)
    return { kind: 'noop', reason }
  }

export const NO_COLOR_MANAGEMENT = 'ICC color-management state is not exposed by Canvas'
const NO_FONT_MAPPING = 'Font mapper UFI state is not exposed by Canvas'

/** A name and data, their sizes one behind the other, follow the fixed part of the record. */
const profile =
  (sizes: number): EmfDecoder =>
  (reader) => {
    // Both sizes take 8 bytes, and the rest belongs to the name and the data. In a record of 60
    // bytes with the sizes at 12, 40 remain; a name of 24 leaves 16 for the data. The name is
    // tested first, so the subtraction below can't go negative.
    const rest = reader.length - sizes - 8
    const name = reader.u32(sizes)
    return name > rest || reader.u32(sizes + 4) > rest - name
      ? undefined
      : { kind: 'noop', reason: NO_COLOR_MANAGEMENT }
  }

export const STATE_RECORDS: EmfDecoders = {
  9: size('set-window-extent'),
  10: point('set-window-origin'),
  11: size('set-viewport-extent'),
  12: point('set-viewport-origin'),
  13: point('set-brush-origin'),
  16: noop('Font mapper flags are not exposed by Canvas'),
  17: (reader) => ({ kind: 'set-map-mode', mode: reader.i32(8) }),
  18: mode('set-background-mode'),
  19: mode('set-poly-fill-mode'),
  20: mode('set-rop2'),
  21: mode('set-stretch-mode'),
  23(reader) {
    // The structure starts at 8 with its own size. Its 24 bytes end at 32, just behind the last
    // field read, redGreenTint at 30.
    if (reader.length < 32 || reader.u16(8) < 24) return undefined
    return {
      kind: 'set-color-adjustment',
      adjustment: {
        flags: reader.u16(10),
        illuminant: reader.u16(12),
        redGamma: reader.u16(14),
        greenGamma: reader.u16(16),
        blueGamma: reader.u16(18),
        referenceBlack: reader.u16(20),
        referenceWhite: reader.u16(22),
        contrast: reader.i16(24),
        brightness: reader.i16(26),
        colorfulness: reader.i16(28),
        redGreenTint: reader.i16(30),
      },
    }
  },
  25: (reader) => ({ kind: 'set-background-color', color: gdiColor(reader.u32(8)) }),
  31: scale('scale-viewport-extent'),
  32: scale('scale-window-extent'),
  33: () => ({ kind: 'save' }),
  34: (reader) => ({ kind: 'restore', relative: reader.i32(8) }),
  35: (reader) => ({ kind: 'set-world-transform', matrix: reader.matrix(8) }),
  // Six floats of the matrix fill bytes 8 to 31, which puts the mode at 32.
  36: (reader) => ({ kind: 'modify-world-transform', matrix: reader.matrix(8), mode: reader.u32(32) }),
  58: (reader) => ({ kind: 'set-miter-limit', limit: reader.f32(8) }),
  98: noop('ICM mode'),
  100: noop(NO_COLOR_MANAGEMENT, 4),
  101: noop(NO_COLOR_MANAGEMENT, 4),
  107: noop('Printer document boundary'),
  109: noop(NO_FONT_MAPPING, 8),
  112: profile(12),
  113: profile(12),
  115: mode('set-layout'),
  119(reader) {
    const count = reader.u32(8)
    // Each element takes 8 bytes behind a fixed part of 20, so a record of 60 bytes holds at most
    // 5.
    return count > MAX_COUNT || count > (reader.length - 20) / 8 ? undefined : { kind: 'noop', reason: NO_FONT_MAPPING }
  },
  121: profile(16),
}
