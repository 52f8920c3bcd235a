import type { PixelImage } from '../dib/rgba-dib'
import type { MetafileParseOptions } from '../document'
import type { MetafileSizeOptions } from '../mapping'
import type { SurfaceFactory } from './surface'

export interface MetafileRenderOptions extends MetafileParseOptions, MetafileSizeOptions {
  /** Painted first; without it the picture is transparent. */
  readonly backgroundColor?: string
  /** Forces smooth scaling of bitmaps on or off. */
  readonly imageSmoothing?: boolean
  /** Whatever can't be drawn ends the drawing. Otherwise it's left out. */
  readonly strict?: boolean
  readonly createCanvas?: SurfaceFactory
  readonly decodeImage?: (bytes: Uint8Array, mimeType: string) => Promise<PixelImage>
}
