/*
 * Turns the elements of a diagram's drawing node into the markup of a drawing part. They are
 * sorted by depth first, and each then becomes one shape: taken over from the stored drawing when
 * one is given and the shape still says the same there, or else written anew. Writing a picture
 * also relates the part at `path` to its target through the editor of the save, so the functions
 * change the package besides returning text.
 */
import { drawingmlDiagramModelId } from '@/graphics/smartart'
import { declaredPrefixes, editableFragment, EditablePart, escapeXml10Text } from '@/ooxml'
import type { DrawingNode, WordDrawingElement } from '@/word/model'
import type { PartWriter } from '../write/part-writer'
import { hex, tag, writeAttributes } from '../write/property-table'
import { emu, isConnector, writeLook } from '../write/shape'
import { saysTheSame } from '../write/source'

const ANCHORS = { top: 't', middle: 'ctr', bottom: 'b' } as const
/**
 * The keys are plain strings, so an alignment that isn't listed gives undefined.
 */
const ALIGNMENTS: Readonly<Record<string, string>> = { left: 'l', center: 'ctr', right: 'r', justify: 'just' }

/** A drawing as it was read: its text, and what was made of it. */
export interface StoredDrawing {
  readonly text: string
  readonly elements: readonly WordDrawingElement[]
}

/**
 * What a diagram looks like, for programs that don't lay it out themselves. Shapes that look as they did in the stored drawing
 * stay as they are there, with the theme's colours and the letters of single words.
 */
export function writeDiagramDrawing(
  part: PartWriter,
  path: string,
  { elements }: DrawingNode,
  stored?: StoredDrawing,
): string {
  // Sorting a copy leaves the node's own order alone. An element without a zIndex counts as 0, and
  // equal ones keep their order: 2, none, 1 becomes none, 1, 2.
  const sorted = elements.toSorted((a, b) => (a.zIndex ?? 0) - (b.zIndex ?? 0))
  const names = sorted.map(({ diagramShapeId }) => diagramShapeId)
  // A text and the shape behind it may have the same name.
  const isOwnName = (name: string | undefined) => name !== undefined && names.indexOf(name) === names.lastIndexOf(name)
  // A name that is missing or shared gives way to an id made from the element's own id, so two
  // shapes don't both claim it. Of {A}, {A}, {B} only {B} is used as it is.
  const write = (element: WordDrawingElement) =>
    writeElement(
      part,
      path,
      element,
      isOwnName(element.diagramShapeId) ? element.diagramShapeId! : drawingmlDiagramModelId(element.id),
    )
  const drawing = stored && new EditablePart(stored.text)
  const tree = drawing?.root.child('dsp:spTree')
  // Only shapes that stand directly in the tree are exchanged here. With a group in it, or without
  // a tree, the whole part is written anew below.
  if (drawing && tree && stored && !tree.child('dsp:grpSp')) {
    const keptShape = (element: WordDrawingElement) => {
      const { diagramShapeId: name } = element
      // The name must single out one shape on both sides; otherwise it isn't known which stored
      // shape to keep.
      const before = isOwnName(name) && stored.elements.filter(({ diagramShapeId }) => diagramShapeId === name)
      return before && before.length === 1 && saysTheSame(before[0], element)
        ? tree.child('dsp:sp', 'modelId', name)
        : undefined
    }
    // `write` runs just for shapes that aren't kept, so a kept picture isn't related a second
    // time.
    const shapes = sorted.map((element) => keptShape(element) ?? editableFragment(write(element)))
    // What isn't a shape, such as the group's properties, stays and comes first. Stored shapes
    // that no element keeps drop out here.
    tree.setChildren([...tree.children.filter(({ name }) => name !== 'dsp:sp'), ...shapes])
    return drawing.write()
  }
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>' +
    `<dsp:drawing${declaredPrefixes('dgm dsp a r')}><dsp:spTree>` +
    '<dsp:nvGrpSpPr><dsp:cNvPr id="0" name=""/><dsp:cNvGrpSpPr/></dsp:nvGrpSpPr><dsp:grpSpPr/>' +
    `${sorted.map(write).join('')}</dsp:spTree></dsp:drawing>`
  )
}

function writeElement(part: PartWriter, path: string, element: WordDrawingElement, modelId: string): string {
  const picture = element.kind === 'image' ? pictureOf(part, path, element) : undefined
  // An image is written as an unpainted shape, so that its look holds the empty fill which the
  // picture replaces below. When no picture is found, that empty fill stays.
  const shown: WordDrawingElement =
    element.kind === 'image' ? { ...element, kind: 'shape', fill: 'none', stroke: 'none', strokeWidth: 0 } : element
  const plain = writeLook(shown, 'dsp:spPr', undefined)
  // The first fill is that of the shape.
  const look = picture
    ? plain.replace(
        '<a:noFill/>',
        `<a:blipFill>${tag('a:blip', { 'r:embed': picture })}<a:stretch><a:fillRect/></a:stretch></a:blipFill>`,
      )
    : plain
  const names = tag('dsp:cNvPr', { id: 0, name: '', descr: element.altText })
  const text = element.text && !isConnector(element) ? writeText(element) : ''
  return `<dsp:sp modelId="${modelId}"><dsp:nvSpPr>${names}<dsp:cNvSpPr/></dsp:nvSpPr>` + `${look}${text}</dsp:sp>`
}

/** The relationship of the drawing's part to a picture. */
function pictureOf(part: PartWriter, path: string, element: WordDrawingElement): string | undefined {
  // Sources are tried in order: an asset, a data address, then a relationship. A relationship id
  // holds only within its own part, so its target is looked up there and related anew from `path`.
  const { editor, file, media } = part.save
  const { assetId, src, relationshipId, partPath = part.path } = element
  if (assetId !== undefined) return editor.relate(path, 'image', media.partOf(assetId))
  if (src?.startsWith('data:')) return editor.relate(path, 'image', media.partOfData(src))
  const known = file.loadRelationships(partPath).find(({ id }) => id === relationshipId)
  return known && editor.relate(path, 'image', known.partPath ?? known.target, known.isExternal)
}

function writeText(element: WordDrawingElement): string {
  const {
    text = '',
    textFormat = {},
    textAlignment = 'left',
    verticalAlignment = 'top',
    textMargins: margins,
  } = element
  const { fontSizePt, fontFamily, bold, italic, color } = textFormat
  const frame = writeAttributes({
    wrap: 'square',
    lIns: emu(margins?.left ?? 4),
    tIns: emu(margins?.top ?? 2),
    rIns: emu(margins?.right ?? 4),
    bIns: emu(margins?.bottom ?? 2),
    anchor: ANCHORS[verticalAlignment],
  })
  // Sizes are in whole hundredths of a point: 10.5 becomes 1050.
  const run = writeAttributes({
    sz: fontSizePt === undefined ? undefined : Math.round(fontSizePt * 100),
    b: bold,
    i: italic,
  })
  const paint = hex(color) ? `<a:solidFill><a:srgbClr val="${hex(color)}"/></a:solidFill>` : ''
  const look = `<a:rPr${run}>${paint}${fontFamily ? tag('a:latin', { typeface: fontFamily }) : ''}</a:rPr>`
  // Each line becomes a paragraph with a single run, all in the same letters. An empty line still
  // gives a paragraph, so the number of lines is kept.
  const paragraphs = text
    .split('\n')
    .map(
      (line) =>
        `<a:p>${tag('a:pPr', { algn: ALIGNMENTS[textAlignment] })}<a:r>${look}<a:t>${escapeXml10Text(line)}</a:t></a:r></a:p>`,
    )
  return `<dsp:txBody><a:bodyPr${frame}><a:noAutofit/></a:bodyPr><a:lstStyle/>${paragraphs.join('')}</dsp:txBody>`
}
