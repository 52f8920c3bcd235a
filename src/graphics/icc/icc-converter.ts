import { ColourLibrary } from './colour-library'
import { createInkConverter, type InkConverter } from './ink-table'

export interface IccColourSource {
  readonly profile?: Uint8Array
}

type Rgb = [red: number, green: number, blue: number]

/** The layouts in which the library takes a colour, by the number of its components. */
const INPUT_KINDS: Readonly<Record<number, number>> = { 1: 3, 4: 5 }
const RGB = 0

/** Turns colours into those of the screen, through the profile that a document brings. */
export class IccConverter {
  private readonly transforms = new Map<Uint8Array, Map<number, number>>()
  private readonly inks = new Map<Uint8Array, InkConverter | undefined>()
  private isClosed = false

  constructor(private readonly library: ColourLibrary) {}

  /** Components run from 0 to 1, the answer from 0 to 255. */
  convert(components: readonly number[], source: IccColourSource = {}): Rgb {
    if (this.isClosed) throw new Error('ICC converter is closed.')
    const [first = 0, second = 0, third = 0, black = 0] = components
    if (!source.profile) {
      if (components.length === 1) return [255 * first, 255 * first, 255 * first]
      const inks = [first, second, third]
      const isInk = components.length === 4
      return inks.map((value) => 255 * (isInk ? (1 - value) * (1 - black) : value)) as Rgb
    }
    if (components.length === 4) {
      const inks = this.inksOf(source.profile)
      if (inks) return inks(first, second, third, black).map(Math.round) as Rgb
    }
    const kind = INPUT_KINDS[components.length] ?? RGB
    const transform = this.transformOf(source.profile, kind)
    const bytes = [first, second, third, black].map((value) => Math.min(255, Math.max(0, Math.round(value * 255))))
    const color = this.library.convert(transform, kind === RGB ? 3 : components.length, bytes)
    return [(color >>> 16) & 255, (color >>> 8) & 255, color & 255]
  }

  /** The library mixes inks too roughly and loses the drawing of shadows, so their usual kind of table is read here. */
  private inksOf(profile: Uint8Array): InkConverter | undefined {
    if (!this.inks.has(profile)) this.inks.set(profile, createInkConverter(profile))
    return this.inks.get(profile)
  }

  private transformOf(profile: Uint8Array, kind: number): number {
    const known = this.transforms.get(profile) ?? new Map<number, number>()
    let transform = known.get(kind)
    if (transform === undefined) {
      transform = this.library.createTransform(profile, kind)
      if (transform === 0) throw new Error('Invalid or unsupported OFD ICC profile.')
      known.set(kind, transform)
      this.transforms.set(profile, known)
    }
    return transform
  }

  dispose(): void {
    this.isClosed = true
    for (const kinds of this.transforms.values()) {
      for (const transform of kinds.values()) this.library.releaseTransform(transform)
    }
    this.transforms.clear()
    this.inks.clear()
  }
}

/** Each converter has memory of its own. The library's code is loaded once, when it's first needed. */
export async function createIccConverter(loadCode?: () => Promise<BufferSource>): Promise<IccConverter> {
  return new IccConverter(await ColourLibrary.create(loadCode))
}
