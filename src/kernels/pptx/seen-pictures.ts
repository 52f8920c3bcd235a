/*
 * Works out the tones of pictures and remembers them, by package entry for pictures in the file
 * and by address for new ones that carry their own data. A relationship that leads to no entry
 * gives undefined and is not remembered.
 */
import { type PictureTones, pictureTones } from '@/graphics/pictures'
import { type OpenXmlPackage, parseDataUrl, readableBytes, type ZipEntry } from '@/ooxml'
import type { PptxPictureSource } from '@/presentation/model'

/** New pictures that are remembered until they stand in the package. */
const MOST_NEW = 40

/** What the pictures of a deck look like from afar, each looked at once. */
export class SeenPictures {
  /**
   * The tones are wrapped so that a picture without any is told apart from one not yet looked at.
   * The weak keys let results go together with their entries.
   */
  private readonly inPackage = new WeakMap<ZipEntry, { readonly tones: PictureTones | undefined }>()
  private readonly brought = new Map<string, PictureTones | undefined>()

  of({ src, sourcePath, relId }: PptxPictureSource, file: OpenXmlPackage | undefined): PictureTones | undefined {
    if (src !== undefined) return this.ofAddress(src)
    const found = file?.loadRelationships(sourcePath ?? null).find(({ id }) => id === relId)
    const entry = found?.partPath === undefined ? undefined : file!.get(found.partPath.replace(/^\/+/, ''))
    if (!entry) return undefined
    let seen = this.inPackage.get(entry)
    if (!seen) this.inPackage.set(entry, (seen = { tones: pictureTones(readableBytes(entry)) }))
    return seen.tones
  }

  private ofAddress(src: string): PictureTones | undefined {
    // Asks has and not get, since undefined is a valid remembered answer.
    if (!this.brought.has(src)) {
      const { bytes } = parseDataUrl(src) ?? {}
      if (this.brought.size >= MOST_NEW) this.brought.clear()
      this.brought.set(src, bytes && pictureTones(bytes))
    }
    return this.brought.get(src)
  }
}
