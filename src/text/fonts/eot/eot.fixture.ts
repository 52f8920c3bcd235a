/*
 * Builds small compressed EOT files for the tests. Table bytes go through packContainer, which
 * assembles a font, packs it and the two program streams as separate blocks and writes down where
 * they begin; wrapEot then puts the file header in front. Each block gets a fresh PackingTree,
 * whose nodes are reordered after every symbol, so the code for a byte depends on all bytes before
 * it.
 */
import { assembleSfnt, sfntChecksum, viewOf } from '../sfnt'

/** Big-endian bytes from numbers: [width in bytes, value, ...] groups flattened by the caller. */
export function words(...values: readonly number[]): number[] {
  // Keeps the low 16 bits, so negative values come out in two's complement: -250 gives 255, 6.
  return values.flatMap((value) => [(value >> 8) & 0xff, value & 0xff])
}

/** Packs bytes as a block of literals, the plainest form a packer may choose. */
export function packBlock(bytes: Uint8Array): Uint8Array {
  const tree = new PackingTree(bytes.length)
  return tree.pack(bytes)
}

/** The packer's side of the adaptive tree, kept as plain lists so that it shares nothing with the decoder. */
class PackingTree {
  private readonly symbols: number
  private readonly nodes: { weight: number; symbol?: number; kids?: [number, number] }[]
  private readonly parents: number[]

  constructor(size: number) {
    let digits = 1
    // The alphabet grows with the size: 2000 bytes need 4 digits, since 8 ** 3 is 512 and 8 ** 4
    // is 4096, which gives 291 symbols.
    while (8 ** digits < size) digits += 1
    this.symbols = 259 + 8 * digits
    // Node 1 is the root and node 0 stays out of use; inner nodes fill the places below `symbols`,
    // leaves the rest. `parents` belongs to places, not to nodes, so a swap has to mend it.
    this.nodes = Array.from({ length: 2 * this.symbols }, (_, at) =>
      at < this.symbols ? { weight: 0, kids: [2 * at, 2 * at + 1] } : { weight: 1, symbol: at - this.symbols },
    )
    this.parents = this.nodes.map((_, at) => Math.floor(at / 2))
    for (let at = this.symbols - 1; at > 0; at -= 1) {
      this.nodes[at]!.weight = this.nodes[2 * at]!.weight + this.nodes[2 * at + 1]!.weight
    }
    const copies = 256 + 8 * digits
    const first = [256, 257, ...Array<number>(12).fill(copies), ...Array<number>(6).fill(copies + 1)]
    for (const symbol of first) this.raise(this.find(symbol))
  }

  pack(bytes: Uint8Array): Uint8Array {
    // One 0 bit, then the length in 24 bits, highest first. An empty block is just these 25 bits,
    // padded to 4 zero bytes.
    const bits = [0, ...Array.from({ length: 24 }, (_, at) => (bytes.length >> (23 - at)) & 1)]
    for (const byte of bytes) {
      const leaf = this.find(byte)
      const path: number[] = []
      for (let at = leaf; at !== 1; at = this.parents[at]!)
        path.unshift(this.nodes[this.parents[at]!]!.kids!.indexOf(at))
      bits.push(...path)
      // Raising comes after the path is taken, because a reader cannot know the symbol, and move
      // its leaf, before it has followed the path.
      this.raise(leaf)
    }
    return Uint8Array.from({ length: Math.ceil(bits.length / 8) }, (_, at) =>
      Number.parseInt(
        bits
          .slice(8 * at, 8 * at + 8)
          .join('')
          .padEnd(8, '0'),
        2,
      ),
    )
  }

  private find(symbol: number): number {
    return this.nodes.findIndex((node) => node.symbol === symbol)
  }

  private raise(position: number): void {
    let at = position
    while (at !== 1) {
      const weight = this.nodes[at]!.weight
      let first = at
      // Swapping with the foremost node of equal weight before adding 1 keeps the weights from
      // rising towards the back.
      while (first > 1 && this.nodes[first - 1]!.weight === weight) first -= 1
      ;[this.nodes[at], this.nodes[first]] = [this.nodes[first]!, this.nodes[at]!]
      for (const moved of [at, first]) for (const kid of this.nodes[moved]!.kids ?? []) this.parents[kid] = moved
      at = first
      this.nodes[at]!.weight += 1
      at = this.parents[at]!
    }
    this.nodes[1]!.weight += 1
  }
}

export interface PackedFont {
  readonly tables: Readonly<Record<string, readonly number[]>>
  readonly pushes?: readonly number[]
  readonly code?: readonly number[]
}

/** A compressed container with the given packed tables in its first block. */
export function packContainer({ tables, pushes = [], code = [] }: PackedFont): Uint8Array {
  const font = assembleSfnt(
    0x00010000,
    Object.entries(tables).map(([tag, bytes]) => {
      const data = Uint8Array.from(bytes)
      return { tag, data, checksum: sfntChecksum(data) }
    }),
  )
  const blocks = [font, Uint8Array.from(pushes), Uint8Array.from(code)].map(packBlock)
  const second = 10 + blocks[0]!.length
  const third = second + blocks[1]!.length
  const header = [3, 0, 0, 0, second >> 16, ...words(second), third >> 16, ...words(third)]
  return Uint8Array.from([...header, ...blocks.flatMap((block) => [...block])])
}

/** An EOT file around font data. */
export function wrapEot(data: Uint8Array, flags: number): Uint8Array {
  const file = new Uint8Array(82 + data.length)
  const view = viewOf(file)
  view.setUint32(0, file.length, true)
  view.setUint32(4, data.length, true)
  view.setUint32(8, 0x00020001, true)
  view.setUint32(12, flags, true)
  view.setUint16(34, 0x504c, true)
  file.set(data, 82)
  return file
}

const zeros = (count: number) => Array<number>(count).fill(0)

/** The tables of a small font whose glyphs are given in packed form. */
export function smallFont(glyphs: readonly (readonly number[])[]): Record<string, number[]> {
  const hhea = zeros(36)
  // Low byte of the last 16-bit number: one advance width, to match the single entry in `hmtx`.
  hhea[35] = 1
  return {
    head: [...zeros(18), ...words(1000), ...zeros(34)],
    hhea,
    hmtx: words(500, 0),
    maxp: [0, 1, 0, 0, ...words(glyphs.length), ...zeros(26)],
    glyf: glyphs.flat(),
  }
}
