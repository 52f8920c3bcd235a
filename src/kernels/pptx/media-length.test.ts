/*
 * Checks mediaLength against tiny files put together byte by byte, one row for each kind, with the
 * milliseconds expected.
 */
import { expect, test } from 'vitest'
import { mediaLength } from './media-length'

/**
 * A string gives one byte for each letter, while numbers and arrays of numbers go in as they are.
 */
const text = (...parts: readonly (string | number | readonly number[])[]) =>
  parts.flatMap((part) => (typeof part === 'string' ? Array.from(part, (letter) => letter.charCodeAt(0)) : part))
/**
 * Divides instead of shifting, because shifts in JavaScript stop at 32 bits and some fields here
 * have eight bytes. For example, 600 gives 0, 0, 2, 88.
 */
const big = (value: number, size = 4) => Array.from({ length: size }, (_, at) => Math.floor(value / 256 ** (size - 1 - at)) % 256) // prettier-ignore
const little = (value: number, size = 4) => big(value, size).toReversed()
const none = (count: number) => Array<number>(count).fill(0)

test.each([
  ['MP4', text(big(12), 'ftyp', none(4), big(36), 'moov', big(28), 'mvhd', none(12), big(600), big(1500)), 2500],
  ['long MP4', text(big(8), 'ftyp', big(48), 'moov', big(40), 'mvhd', 1, none(19), big(1000), big(9000, 8)), 9000],
  ['WAVE', text('RIFF', none(4), 'WAVEfmt ', little(16), none(8), little(8000), none(4), 'data', little(12_000)), 1500],
  [
    'WebM',
    text(
      [0x1a, 0x45, 0xdf, 0xa3, 0x80, 0x18, 0x53, 0x80, 0x67, 0x9f, 0x15, 0x49, 0xa9, 0x66, 0x9a],
      [0x2a, 0xd7, 0xb1, 0x83, ...big(1_000_000, 3), 0x44, 0x89, 0x84, 0x45, 0x1c, 0x40, 0x00],
    ),
    2500,
  ],
  ['Opus', text('OggS', none(22), 1, 8, 'OpusHead', 'OggS', 0, 0, little(96_000, 8), none(4)), 2000],
  ['MP3', text('ID3', none(6), 2, none(2), 0xff, 0xfb, 0x90, 0, none(15_996)), 1000],
  ['MP3 with changing rates', text(0xff, 0xfb, 0x90, 0, none(32), 'Xing', big(1), big(125)), 3265],
  ['others', text('0&²u', none(40)), undefined],
  ['nothing', [], undefined],
] as const)('the length of %s', (_, bytes, expected) => {
  const length = mediaLength(new Uint8Array(bytes))
  // The frames of the changing rates give 125 * 1152 / 44100 seconds, about 3265.3 ms, hence the
  // rounding. An undefined length passes through.
  expect(length && Math.round(length)).toBe(expected)
})
