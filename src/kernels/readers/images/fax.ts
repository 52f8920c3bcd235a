import UTIF from 'utif2'

/** Runs of white and of black by their codes, as texts of "0" and "1". A code of 64 or more goes on in the next one. */
const { _lens: RUNS } = UTIF.decode as unknown as { readonly _lens: readonly Readonly<Record<string, number>>[] }

const LONGEST_CODE = 13
/** How a line goes on from the one above it. */
const MODES: Readonly<Record<string, number | 'pass' | 'runs'>> = {
  '1': 0,
  '011': 1,
  '000011': 2,
  '0000011': 3,
  '010': -1,
  '000010': -2,
  '0000010': -3,
  '0001': 'pass',
  '001': 'runs',
}

/** Codes by number, with a leading one so that zeros at the front count. */
const tableOf = <Value>(codes: Readonly<Record<string, Value>>): ReadonlyMap<number, Value> =>
  new Map(Object.entries(codes).map(([code, value]) => [Number.parseInt(`1${code}`, 2), value]))
const runTables = RUNS.map(tableOf)
const modeTable = tableOf(MODES)

export interface FaxStrip {
  readonly data: Uint8Array
  readonly start: number
  readonly length: number
  readonly width: number
  /** Whether a byte begins with its lowest bit. */
  readonly isReversed: boolean
  /** "runs": lines of runs that begin at a byte. "ended": each line ends with a mark. "compared": each follows the last. */
  readonly kind: 'runs' | 'ended' | 'compared'
  /** For lines with marks: a bit after the mark tells whether the next one follows the last. */
  readonly isMixed?: boolean
}

class Bits {
  at: number
  private readonly end: number

  constructor(private readonly strip: FaxStrip) {
    const end = Math.min(strip.data.length, strip.start + strip.length)
    this.at = strip.start * 8
    this.end = end * 8
  }

  get isAtEnd(): boolean {
    return this.at >= this.end
  }

  next(): number {
    if (this.isAtEnd) return 0
    const byte = this.strip.data[this.at >>> 3]!
    const place = this.at++ & 7
    return (byte >>> (this.strip.isReversed ? place : 7 - place)) & 1
  }

  /** The value of the next code; nothing where none begins here. */
  code<Value>(table: ReadonlyMap<number, Value>): Value | undefined {
    const from = this.at
    for (let code = 1, length = 0; length < LONGEST_CODE && !this.isAtEnd; length++) {
      code = (code << 1) | this.next()
      const value = table.get(code)
      if (value !== undefined) return value
    }
    this.at = from
    return undefined
  }

  /** A whole run, with the codes that only begin it. */
  run(colour: number): number | undefined {
    let run = 0
    for (;;) {
      const part = this.code(runTables[colour]!)
      if (part === undefined) return undefined
      run += part
      if (part < 64) return run
    }
  }

  /** Moves behind the next mark: at least eleven zeros and a one. */
  skipMark(): boolean {
    for (let zeros = 0; !this.isAtEnd;) {
      if (this.next() === 0) zeros++
      else if (zeros >= 11) return true
      else zeros = 0
    }
    return false
  }
}

/**
 * Unpacks a strip of a fax into lines of one bit for each point, black being 1. Where the data is damaged, the line ends
 * there, and with it the strip unless marks tell where the next line begins.
 */
export function decodeFax(strip: FaxStrip, target: Uint8Array, start: number): void {
  const { kind, width, isMixed = false } = strip
  const bits = new Bits(strip)
  const stride = Math.ceil(width / 8)
  /** Where the colour changes in the line above. */
  let above: number[] = []
  for (let row = start; row + stride <= target.length; row += stride) {
    if (kind === 'ended' && !bits.skipMark()) return
    const follows = kind === 'compared' || (isMixed && bits.next() === 0)
    const line = follows ? followingLine(bits, above, width) : lineOfRuns(bits, width)
    if (line.changes.length > 0) paint(target, row, line.changes, width)
    if (kind !== 'ended' && !line.isWhole) return
    if (kind === 'runs') bits.at = (bits.at + 7) & ~7
    if (bits.isAtEnd) return
    above = line.changes
  }
}

interface Line {
  readonly changes: number[]
  readonly isWhole: boolean
}

function lineOfRuns(bits: Bits, width: number): Line {
  const changes: number[] = []
  for (let at = 0, colour = 0; at < width; colour = 1 - colour) {
    const run = bits.run(colour)
    if (run === undefined) return { changes, isWhole: false }
    at += run
    changes.push(at)
  }
  return { changes, isWhole: true }
}

function followingLine(bits: Bits, above: readonly number[], width: number): Line {
  const changes: number[] = []
  let at = 0
  let isBegun = false
  let index = 0
  while (at < width) {
    const colour = changes.length & 1
    // The next change above to the other colour, to the right of here.
    while (index > 0 && above[index - 1]! > at) index--
    while (index < above.length && (above[index]! < at || (above[index] === at && isBegun) || (index & 1) !== colour)) {
      index++
    }
    const first = above[index] ?? width
    const mode = bits.code(modeTable)
    if (mode === undefined) return { changes, isWhole: false }
    if (mode === 'pass') at = above[index + 1] ?? width
    else if (mode === 'runs') {
      for (const each of [colour, 1 - colour]) {
        const run = bits.run(each)
        if (run === undefined) return { changes, isWhole: false }
        at += run
        changes.push(at)
      }
    } else {
      const next = first + mode
      if (next < at) return { changes, isWhole: false }
      at = next
      changes.push(at)
    }
    isBegun = true
  }
  return { changes, isWhole: true }
}

function paint(target: Uint8Array, row: number, changes: readonly number[], width: number): void {
  for (let index = 0; index < changes.length; index += 2) {
    const end = Math.min(width, changes[index + 1] ?? width)
    for (let x = changes[index]!; x < end; x++) target[row + (x >> 3)]! |= 0x80 >> (x & 7)
  }
}
