import { expect, it } from 'vitest'
import { decodeFax, type FaxStrip } from './fax'

const MARK = '000000000001'
/** White 2, black 3, white 3; then white 3, black 3, white 2. */
const [FIRST, SECOND] = ['0111' + '10' + '1000', '1000' + '10' + '0111']

/** The lines of a strip of eight points, as texts. */
function lines(codes: string, strip: Pick<FaxStrip, 'kind' | 'isMixed'>, isReversed = false): string[] {
  const bytes = codes.match(/.{1,8}/g)!.map((byte) => {
    const padded = byte.padEnd(8, '0')
    return Number.parseInt(isReversed ? [...padded].reverse().join('') : padded, 2)
  })
  const target = new Uint8Array(2)
  decodeFax({ ...strip, data: Uint8Array.from(bytes), start: 0, length: bytes.length, width: 8, isReversed }, target, 0)
  return Array.from(target, (line) => line.toString(2).padStart(8, '0'))
}

it.each<[name: string, codes: string, strip: Pick<FaxStrip, 'kind' | 'isMixed'>]>([
  ['lines that begin at a byte', FIRST.padEnd(16, '0') + SECOND, { kind: 'runs' }],
  ['lines with marks', MARK + FIRST + MARK + SECOND, { kind: 'ended' }],
  ['a line that follows the last', `${MARK}1${FIRST}${MARK}0` + '011' + '011' + '1', { kind: 'ended', isMixed: true }],
  ['lines that all follow the last', `001${FIRST.slice(0, 6)}1` + '011' + '011' + '1', { kind: 'compared' }],
])('unpacks %s', (_, codes, strip) => {
  expect(lines(codes, strip)).toEqual(['00111000', '00011100'])
  expect(lines(codes, strip, true)).toEqual(['00111000', '00011100'])
})

it('goes on behind the next mark after damage, and ends without one', () => {
  expect(lines(MARK + '0000000011' + MARK + SECOND, { kind: 'ended' })).toEqual(['00000000', '00011100'])
  expect(lines('0000000011', { kind: 'compared' })).toEqual(['00000000', '00000000'])
})
