/*
 * Finds the image part behind a shape and gives it as a data address that can be shown without the
 * package. The relationship is sought on the shape or the nearest master that holds foreign data,
 * then the part's bytes are encoded once and kept by part path. Where the shape shows only a
 * section of the image, the address is wrapped in an SVG picture of that section.
 */
import { encodeBase64, type OpenXmlPackage, readableBytes } from '@/ooxml'
import { seenPart } from '@/graphics/pictures'
import { numberOf, type ShapeCells } from '../sheet/shape-cells'
import type { Placement } from './frame'
import type { PictureFields } from './shape'

const MEDIA_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  dib: 'image/bmp',
  svg: 'image/svg+xml',
  webp: 'image/webp',
  emf: 'image/emf',
  wmf: 'image/wmf',
  tif: 'image/tiff',
  tiff: 'image/tiff',
}

/** Pictures of a drawing as data addresses, each made once. */
export class Pictures {
  /**
   * From part path to address. `partOf` searches it backwards, so it knows only parts that were
   * read before, and not the addresses of cropped pictures.
   */
  private readonly addresses = new Map<string, string>()

  constructor(private readonly file: OpenXmlPackage) {}

  read(shape: ShapeCells, placement: Placement): PictureFields | { readonly unreadable: string } {
    let owner: ShapeCells | undefined = shape
    while (owner && !owner.sheet.foreign) owner = owner.master
    const id = owner?.sheet.foreign?.relationshipId
    // Relationship ids hold only within their own part, so they are loaded from the part of the
    // sheet that names the picture, which may be a master's.
    const relations = owner ? this.file.loadRelationships(owner.context.partPath) : []
    const svg = shape.rowText('User', 'QrnSvg', 'Value')
    // A vector version named in the shape's user cell comes first; if its id leads nowhere, the
    // ordinary picture is used.
    const related = relations.find((one) => one.id === (svg || id)) ?? relations.find((one) => one.id === id)
    if (!related) return { unreadable: '' }
    // Linked pictures keep their target as it is: nothing is loaded, encoded or cropped.
    if (related.isExternal) return { src: related.target, relationshipId: related.id }
    // An embedded object shows the picture that it was saved with.
    const part = related.kind === 'image' ? related.partPath : this.previewOf(related.partPath)
    const src = part && this.address(part)
    if (!src) return { unreadable: (related.partPath ?? related.target).split('/').at(-1) ?? '' }
    const imageFit = shape.rowText('User', 'QrnImageFit', 'Value')
    // With a fit of its own the picture stays whole.
    if (imageFit === 'contain' || imageFit === 'cover') return { src, imageFit, relationshipId: related.id }
    return { src: cropped(src, shape, placement) ?? src, relationshipId: related.id }
  }

  /** The part that an address was made of. */
  partOf(src: string): string | undefined {
    for (const [part, address] of this.addresses) if (address === src) return part
    return undefined
  }

  private previewOf(part: string | undefined): string | undefined {
    return part && this.file.relatedPart(part, 'image')
  }

  private address(part: string): string | undefined {
    const known = this.addresses.get(part)
    if (known !== undefined) return known
    const mediaType = MEDIA_TYPES[part.split('.').at(-1)!.toLowerCase()]
    const entry = mediaType && this.file.get(part)
    // An unknown file ending, a missing part and an empty one all give undefined, which `read`
    // reports as unreadable with the file's name. Failures are not kept in the map.
    if (!entry) return undefined
    const bytes = readableBytes(entry)
    if (bytes.length === 0) return undefined
    const address = `data:${mediaType};base64,${encodeBase64(bytes)}`
    this.addresses.set(part, address)
    return address
  }
}

/** A picture of which the shape shows a part, as an SVG picture of that part. */
function cropped(src: string, shape: ShapeCells, { width, height }: Placement): string | undefined {
  const number = (name: string) => numberOf(shape.text(name))
  const [imageWidth, imageHeight] = [number('ImgWidth') ?? width, number('ImgHeight') ?? height]
  const [x, y] = [number('ImgOffsetX') ?? 0, number('ImgOffsetY') ?? 0]
  // Differences up to half a percent of the side count as none: 0.01 inch for a side of 2. The
  // lower bound of 0.01 keeps some tolerance for sides of no length.
  const isNear = (a: number, b: number, whole: number) => Math.abs(a - b) <= 0.005 * Math.max(whole, 0.01)
  const isWhole =
    isNear(imageWidth, width, width) &&
    isNear(imageHeight, height, height) &&
    isNear(x, 0, width) &&
    isNear(y, 0, height)
  if (isWhole) return undefined
  const inch = 96
  // The offset is counted from the bottom, the SVG from the top. In a shape 2 inches high, an
  // image of 3 with offset -0.5 starts at 2 + 0.5 - 3 = -0.5 inches, or -48 pixels.
  const picture = {
    x: x * inch,
    y: (height - y - imageHeight) * inch,
    width: imageWidth * inch,
    height: imageHeight * inch,
  }
  return seenPart(src, { width: width * inch, height: height * inch, picture })
}
