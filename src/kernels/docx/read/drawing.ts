/*
 * Turns a drawing element into a node for the document. Name, size and placement are read from the
 * frame once and shared by all results. The content then decides the way: pictures and newer
 * charts return early as picture nodes, while diagrams, charts and shapes end in a drawing node.
 * For the latter a ShapeReader gathers the elements, and an advanced object is added where there
 * is one.
 */
import type { AdvancedObject, DrawingNode, ObjectPlacement, PictureNode } from '@/word/model'
import { childOf, descendants, findIn, pixelsOfEmu, shareOf, switchOf, type XmlElement } from '../xml/element'
import { nodeId, pathOf, type ReadContext, type SourcePart } from './context'
import { defined } from './formats'
import { readChart } from './chart'
import { readDiagram } from './diagram'
import { readPlacement } from './placement'
import { readExtendedChart } from './extended-chart'
import { sizeByPage } from './page-share'
import { ShapeReader, turnOf, WHOLE, wholeBox } from './shape'

/** Reads a `w:drawing`: a picture, a chart, a diagram, or shapes. */
export function readDrawing(
  context: ReadContext,
  part: SourcePart,
  element: XmlElement,
  path: string,
  run: XmlElement,
): PictureNode | DrawingNode {
  // The first child is taken as the frame, whatever its name. Without one the drawing is inline
  // and has no size.
  const frame = element.children[0]
  const size = childOf(frame, 'wp:extent')?.attributes
  const facts = childOf(frame, 'wp:docPr')?.attributes
  const placement: ObjectPlacement = frame ? readPlacement(frame) : { wrap: 'inline' }
  // Spread order counts: a size given as a share of the page comes after the fixed one and
  // replaces members of the same name.
  const common = {
    ...placement,
    ...defined({
      name: facts?.name || undefined,
      altText: facts?.descr || facts?.title || undefined,
      widthPx: pixelsOfEmu(size?.cx),
      heightPx: pixelsOfEmu(size?.cy),
    }),
    ...(frame && sizeByPage(part, frame, context.endingSection)),
    sourceType: 'drawing' as const,
    sourcePath: path,
  }
  const graphic = findIn(frame, 'a:graphic', 'a:graphicData')
  const content = graphic?.children[0]
  if (content?.name === 'pic:pic') return readPicture(content, path, common, run)
  if (content?.name === 'cx:chart') {
    const relationshipId = content.attributes['r:id']
    // The picture node keeps its relationship id even where the chart cannot be read, so the link
    // to the part is not lost.
    const extendedChart = readExtendedChart(context, part, relationshipId)
    return {
      id: nodeId('drawing', path),
      type: 'inlinePicture',
      src: '',
      ...common,
      ...(relationshipId !== undefined && { relationshipId }),
      ...(extendedChart && { extendedChart }),
    }
  }
  const width = common.widthPx ?? 0
  const height = common.heightPx ?? 0
  const shapes = new ShapeReader(context, part)
  const effect = childOf(frame, 'wp:effectExtent')?.attributes
  // The path of the content follows its real position in the tree: frame, graphic, graphic data,
  // first child. With a:graphic as the frame's fifth child, the indices added are 0, 4, 0 and 0.
  const at = [0, indexIn(frame, 'a:graphic'), 0, 0].reduce<string>(pathOf, path)
  let advancedObject: AdvancedObject | undefined
  if (content?.name === 'dgm:relIds') {
    const diagram = readDiagram(context, part, content, at, { width, height })
    advancedObject = diagram.advancedObject
    // Elements of a diagram go through the same ShapeReader, so that connected() below treats them
    // like other shapes.
    shapes.elements.push(...diagram.elements)
  } else if (content?.name === 'c:chart') advancedObject = readChart(context, part, content)
  else if (content?.name === 'wps:wsp' || content?.name === 'wp:wsp') {
    // A single shape fills the frame, so its box comes from the drawing's extent and its own
    // transform adds just the turn.
    shapes.read(content, at, WHOLE, undefined, { ...turnOf(content), ...wholeBox(width, height) })
  } else if (content?.name === 'wpg:wgp') shapes.readMembers(content, at, WHOLE)
  else if (content) shapes.readAll(content, at, WHOLE)
  return {
    id: nodeId('drawing', path),
    type: 'inlineDrawing',
    elements: shapes.connected(),
    ...common,
    ...(effect && {
      effectExtentPx: {
        top: pixelsOfEmu(effect.t) ?? 0,
        right: pixelsOfEmu(effect.r) ?? 0,
        bottom: pixelsOfEmu(effect.b) ?? 0,
        left: pixelsOfEmu(effect.l) ?? 0,
      },
    }),
    ...(content?.name === 'wpg:wgp' && { container: 'group' as const }),
    ...(advancedObject && { advancedObject }),
  }
}

/**
 * Clamps the -1 of a failed search to 0, so that the path stays valid even without the element.
 */
const indexIn = (element: XmlElement | undefined, name: string) =>
  Math.max(0, element?.children.findIndex((child) => child.name === name) ?? 0)

function readPicture(
  picture: XmlElement,
  path: string,
  common: Omit<Partial<PictureNode>, 'id' | 'type'>,
  run: XmlElement,
): PictureNode {
  const fill = childOf(picture, 'pic:blipFill')
  const blip = childOf(fill, 'a:blip')
  // A picture stored in the package goes before a linked one.
  const relationshipId = blip?.attributes['r:embed'] ?? blip?.attributes['r:link']
  // The SVG is kept beside the ordinary picture, not in its place.
  const svgRelationshipId = descendants(blip, 'asvg:svgBlip')[0]?.attributes['r:embed']
  const cut = childOf(fill, 'a:srcRect')?.attributes
  const share = (value: string | undefined) => shareOf(value) ?? 0
  // Sides without a value count as 0, and a crop of four zeros is left out of the node. A cut of
  // 0.1 at the top alone gives 0.1, 0, 0 and 0.
  const crop = cut && { top: share(cut.t), right: share(cut.r), bottom: share(cut.b), left: share(cut.l) }
  return {
    id: nodeId('drawing', path),
    type: 'inlinePicture',
    src: '',
    ...common,
    ...(relationshipId !== undefined && { relationshipId }),
    ...(svgRelationshipId !== undefined && { svgRelationshipId }),
    ...(crop && Object.values(crop).some((side) => side !== 0) && { crop }),
    ...turnOf(picture),
    ...(switchOf(childOf(run, 'w:rPr'), 'w:vanish') && { runHidden: true }),
  }
}
