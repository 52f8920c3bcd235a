/*
 * Writes the markup for an object of another program, such as a spreadsheet, that a document
 * embeds or links to. writeEmbeddedObject builds one w:object from two halves: a vector shape that
 * shows the picture, placed by styleOf, and an OLEObject element that names the program and,
 * through relationshipOf, the object's own file. One shape id ties the halves together. Sizes come
 * in as pixels and leave as points or twentieths of a point.
 */
import { attributeText, declaredPrefixes } from '@/ooxml'
import type { EmbeddedObject, PictureNode } from '@/word/model'
import { MOST_BEHIND } from '../read/vml'
import type { PartWriter } from './part-writer'
import { tag, writeAttributes } from './property-table'

const PROGRAMS: Readonly<Record<string, string>> = {
  xlsx: 'Excel.Sheet.12',
  docx: 'Word.Document.12',
  pptx: 'PowerPoint.Show.12',
  vsdx: 'Visio.Drawing.15',
}

/**
 * A pixel is 0.75 points, and two decimals are kept: 160 pixels give 120pt. A missing length
 * counts as 0.
 */
const points = (pixels: number | undefined) => `${Math.round((pixels ?? 0) * 75) / 100}pt`

/** A place beside the text as the older vector format says it. */
function styleOf(node: PictureNode): string {
  const size = `width:${points(node.widthPx ?? 160)};height:${points(node.heightPx ?? 80)}`
  const { wrap = 'inline', horizontalPosition, verticalPosition, __docxStackHeight: height = 1 } = node
  if (wrap === 'inline') return size
  const side = (name: string, margin: string, position: typeof horizontalPosition) =>
    position?.align
      ? `mso-position-${name}:${position.align}`
      : `${margin}:${points(position?.offsetPx)};mso-position-${name}:absolute`
  const relative = (name: string, position: typeof horizontalPosition) =>
    position?.relativeTo ? `;mso-position-${name}-relative:${position.relativeTo}` : ''
  const distances = (['top', 'right', 'bottom', 'left'] as const).map(
    (name) => `;mso-wrap-distance-${name}:${points(node.distanceFromTextPx?.[name] ?? 0)}`,
  )
  // Behind the text the z-index has to stay below zero, so it is capped at -1. Other floating
  // objects use their stack height as it is, or 1 without one.
  return (
    `position:absolute;${side('horizontal', 'margin-left', horizontalPosition)}` +
    `;${side('vertical', 'margin-top', verticalPosition)};${size};z-index:${wrap === 'behindText' ? Math.min(-1, height - MOST_BEHIND) : height}` +
    relative('horizontal', horizontalPosition) +
    relative('vertical', verticalPosition) +
    distances.join('')
  )
}

const WRAPS: Readonly<Record<string, string>> = {
  square: 'square',
  tight: 'tight',
  through: 'through',
  topBottom: 'topAndBottom',
}

/** The relationship to the object's own file: one that commands brought, or that of before. */
function relationshipOf(part: PartWriter, { assetId, relationshipId }: EmbeddedObject): string {
  if (assetId === undefined) return relationshipId ?? ''
  const { path, kind } = part.save.media.embeddingOf(assetId)
  return part.relate(kind, path)
}

/** An object of another program, shown by its picture. `picture` is the relationship to that. */
export function writeEmbeddedObject(part: PartWriter, node: PictureNode, picture: string): string {
  const object = node.embeddedObject!
  // Drawing id 7 gives _x0000_i1000007. ObjectID below keeps just the digits of this,
  // _00001000007, so both change together.
  const id = `_x0000_i${1_000_000 + Number(part.drawingId())}`
  const isLinked = object.targetMode === 'External'
  // Wraps without an entry, such as inline and behindText, give undefined, and then no w10:wrap is
  // written.
  const wrap = WRAPS[node.wrap ?? 'inline']
  const facts = writeAttributes({
    Type: isLinked ? 'Link' : 'Embed',
    ProgID: object.progId ?? PROGRAMS[object.packageType ?? ''] ?? 'Package',
    ShapeID: id,
    DrawAspect: object.displayAsIcon ? 'Icon' : 'Content',
    ObjectID: `_${id.replace(/\D/g, '')}`,
    'r:id': relationshipOf(part, object),
  })
  // These are twentieths of a point, 15 to a pixel: the fallback of 160 by 80 pixels becomes 2400
  // by 1200.
  const size = {
    'w:dxaOrig': Math.round((node.widthPx ?? 160) * 15),
    'w:dyaOrig': Math.round((node.heightPx ?? 80) * 15),
  }
  return (
    `<w:object${declaredPrefixes('v o w10')}${writeAttributes(size)}>` +
    `<v:shape id="${id}" style="${attributeText(styleOf(node))}"${writeAttributes({ alt: node.altText })} o:ole="">` +
    `${tag('v:imagedata', { 'r:id': picture, 'o:title': object.fileName ?? '' })}` +
    `${wrap ? tag('w10:wrap', { type: wrap }) : ''}</v:shape><o:OLEObject${facts}/></w:object>`
  )
}
