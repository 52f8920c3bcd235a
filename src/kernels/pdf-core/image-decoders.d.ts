/*
 * An older release of `pdfjs-dist`: its decoders answer at once, as kernels do. Those of later releases are WebAssembly,
 * which has to be waited for.
 */
declare module 'pdf-image-decoders/image_decoders/pdf.image_decoders.min.js' {
  export class JpegImage {
    constructor(options?: { decodeTransform?: Int32Array | null; colorTransform?: number })
    readonly width: number
    readonly height: number
    readonly numComponents: number
    parse(data: Uint8Array): void
    getData(options: { width: number; height: number; forceRGB?: boolean; isSourcePDF?: boolean }): Uint8ClampedArray
  }
  export class JpxImage {
    readonly width: number
    readonly height: number
    readonly componentsCount: number
    readonly tiles: readonly {
      readonly left: number
      readonly top: number
      readonly width: number
      readonly height: number
      readonly items: Uint8ClampedArray
    }[]
    parse(data: Uint8Array): void
  }
  export class Jbig2Image {
    /** After `parse`. */
    readonly width: number
    readonly height: number
    /** A whole file; gives a byte for each pixel. */
    parse(data: Uint8Array): Uint8ClampedArray
    parseChunks(chunks: readonly { data: Uint8Array; start: number; end: number }[]): Uint8Array
  }
  export function setVerbosityLevel(level: number): void
}
