/*
 * Carries out the commands that insert, swap, format and delete pictures, embedded objects and
 * shapes in a paragraph's inline content. An insertion builds a new node and hands it to
 * insertInlines; the other commands first find the node by its id and type, then put a changed
 * copy in its place or delete it. Embedded objects are picture nodes with an embeddedObject
 * member, so they share the lookup and sizing of pictures. The tracking switch on the edit is
 * shared state: format changes, picture.replaceMedia and object updates turn it off before they
 * replace the node.
 */
import {
  type CommandMedia,
  type DocxCommand,
  type EmbeddedObject,
  type InlineNode,
  type Patch,
  type PictureNode,
  resolveParagraphFormats,
  type ShapeNode,
} from '@/word/model'
import { takeCaptionAlong } from '../edit/boxed-captions'
import type { DocumentEdit } from '../edit/document-edit'
import { patchFormat } from '../edit/inline-edit'
import { deleteNode, findNode, type FoundNode, replaceNode } from '../edit/inline-nodes'
import { textWidthAt } from '../edit/text-width'
import { changeObject } from '../track/objects'
import type { CommandFamily } from './family'

const DEFAULT_WIDTH = 240
const DEFAULT_HEIGHT = 150

/** A picture's own size, as its medium tells it. */
function sizeOf(edit: DocumentEdit, { mediaAssets }: CommandMedia, assetId: string): { width: number; height: number } {
  // The command's own media go before the sizes in the settings, one side at a time. A side known
  // from neither becomes NaN, which fails the test for more than 0, and then both sides fall back
  // together to 240 by 150.
  const asset = mediaAssets?.find(({ id }) => id === assetId)
  const known = edit.settings.mediaSize?.(assetId)
  const width = Number(asset?.intrinsicWidthPx ?? known?.width)
  const height = Number(asset?.intrinsicHeightPx ?? known?.height)
  return width > 0 && height > 0 ? { width, height } : { width: DEFAULT_WIDTH, height: DEFAULT_HEIGHT }
}

/** Smaller in proportion where the line is too short. */
function fitted(edit: DocumentEdit, blockId: string, size: { width: number; height: number }) {
  const {
    leftIndentPt = 0,
    rightIndentPt = 0,
    firstLineIndentPt = 0,
  } = resolveParagraphFormats(edit.get('styles'), edit.paragraph(blockId)).paragraphFormat
  // Points times 20 are twentieths of a point, the unit of the text width. A hanging first line
  // has a negative indent and gives no more room, so it counts as 0.
  const indent = (leftIndentPt + rightIndentPt + Math.max(0, firstLineIndentPt)) * 20
  const room = Math.max(240, textWidthAt(edit, blockId) - indent)
  // Fifteen twentieths of a point make one pixel at 96 to the inch. With 9000 of room, which is
  // 600 px, a picture of 1200 by 800 gets the factor 0.5 and becomes 600 by 400. The factor stops
  // at 1, so a small picture is not blown up.
  const factor = Math.min(1, room / 15 / size.width)
  const round = (length: number) => Math.max(1, Math.round(length * factor * 100) / 100)
  return { widthPx: round(size.width), heightPx: round(size.height) }
}

/** How large a picture is in a paragraph; one side that is given draws the other along. */
export function pictureSizeAt(
  edit: DocumentEdit,
  blockId: string,
  command: CommandMedia,
  { assetId, widthPx, heightPx }: { readonly assetId: string; readonly widthPx?: number; readonly heightPx?: number },
) {
  const own = sizeOf(edit, command, assetId)
  // Only a picture with neither side given is fitted to the line; a given side is taken as it is.
  // With an own size of 400 by 200, a width of 100 gives a height of 50.
  if (widthPx === undefined && heightPx === undefined) return fitted(edit, blockId, own)
  const ratio = own.width / own.height
  return { widthPx: widthPx ?? heightPx! * ratio, heightPx: heightPx ?? widthPx! / ratio }
}

function insertPicture(edit: DocumentEdit, command: DocxCommand<'picture.insert'>): void {
  const { at, assetId, format = {} } = command
  const size = fitted(edit, at.blockId, sizeOf(edit, command, assetId))
  const picture: PictureNode = {
    id: command.id ?? edit.ids.next('insert'),
    type: 'inlinePicture',
    src: '',
    assetId,
    ...size,
    wrap: 'inline',
  }
  // The format is laid on after the fitted size, so a width or height in it has the last word.
  edit.insertInlines(at, [patchFormat<PictureNode>(picture, format as Patch<PictureNode>)])
}

/** Another medium in a picture. What was read of the old one no longer holds. */
function replacePicture(
  edit: DocumentEdit,
  command: DocxCommand<'picture.replace'> | DocxCommand<'picture.replaceMedia'>,
): void {
  const { pictureId, assetId } = command
  const found = findNode(edit, pictureId, 'Picture', 'inlinePicture')
  const { relationshipId: _, svgRelationshipId: __, extendedChart: ___, embeddedObject: ____, ...rest } = found.node
  const next: PictureNode = { ...rest, src: '', assetId }
  // The same picture in another quality.
  if (command.type === 'picture.replaceMedia') {
    // Size, crop and outline stay as they were, and the swap is not recorded as a change.
    edit.isTracked = false
    return replaceNode(edit, found, [next])
  }
  const { width, height } = sizeOf(edit, command, assetId)
  // The width on the page stays and the height follows the new medium: 300 wide with a medium of
  // 400 by 200 gives a height of 150.
  const { widthPx = DEFAULT_WIDTH } = found.node
  // Neither what was cut off nor the outline fits another picture.
  const { crop: _____, wrapPolygon: ______, ...whole } = next
  const { altText = whole.altText } = command
  const picture: PictureNode = {
    ...whole,
    ...(altText !== undefined && { altText }),
    widthPx,
    heightPx: Math.round(((widthPx * height) / width) * 100) / 100,
  }
  // The callback builds the old picture again under the id it is given; found.node still holds the
  // old state here, and the caption step below needs it too.
  changeObject(edit, found, picture, (id) => ({ ...found.node, id }))
  takeCaptionAlong(edit, found.node, picture)
}

function insertObject(edit: DocumentEdit, command: DocxCommand<'embeddedObject.insert'>): void {
  const { at, assetId, object } = command
  const own = fitted(edit, at.blockId, sizeOf(edit, command, assetId))
  // Each side falls back to the fitted size by itself, so a given width does not draw the height
  // along as it does in pictureSizeAt.
  const { widthPx = own.widthPx, heightPx = own.heightPx } = command
  const embeddedObject: EmbeddedObject = { ...object, editable: true }
  const node: PictureNode = {
    id: command.id ?? edit.ids.next('insert'),
    type: 'inlinePicture',
    src: '',
    assetId,
    widthPx,
    heightPx,
    wrap: 'inline',
    ...(object.fileName !== undefined && { name: object.fileName }),
    embeddedObject,
  }
  edit.insertInlines(at, [node])
}

function change<Node extends InlineNode>(edit: DocumentEdit, found: FoundNode<Node>, patch: Patch<Node>): void {
  edit.isTracked = false
  const next = patchFormat<Node>(found.node, patch)
  replaceNode(edit, found, [next])
  takeCaptionAlong(edit, found.node, next)
}

export const objectCommands = {
  'picture.insert': insertPicture,
  'picture.replace': replacePicture,
  'picture.replaceMedia': replacePicture,
  'picture.format': (edit, { pictureId, format }) =>
    change(edit, findNode(edit, pictureId, 'Picture', 'inlinePicture'), format as Patch<PictureNode>),
  'picture.delete': (edit, { pictureId }) => deleteNode(edit, findNode(edit, pictureId, 'Picture', 'inlinePicture')),

  'embeddedObject.insert': insertObject,
  'embeddedObject.update'(edit, { nodeId, assetId, picture }) {
    const found = findNode(edit, nodeId, 'Object', 'inlinePicture')
    const { relationshipId: _, partPath: __, ...rest } = found.node.embeddedObject ?? {}
    const embeddedObject = { ...rest, assetId }
    // Without a new picture only the data behind the object changes, and size, crop and the
    // picture shown stay.
    if (!picture) return change<PictureNode>(edit, found, { embeddedObject })
    edit.isTracked = false
    // The new picture's members come after the old ones and win over them, but embeddedObject
    // comes last, so the picture can't displace the updated object.
    const { relationshipId: ___, svgRelationshipId: ____, crop: _____, ...shown } = found.node
    replaceNode(edit, found, [{ ...shown, src: '', ...picture, embeddedObject }])
  },

  'shape.insert'(edit, { at, shapeType, text }) {
    // The kind is told by its name in any case of letters: "straightConnector1" gives a flat
    // shape, 2 high and without fill, while "rect" gives a white box of 160 by 80.
    const isLine = /line|connector/i.test(shapeType)
    const shape: ShapeNode = {
      id: edit.ids.next('insert'),
      type: 'inlineShape',
      shapeType,
      widthPx: 160,
      heightPx: isLine ? 2 : 80,
      wrap: 'inline',
      fill: isLine ? 'none' : '#FFFFFF',
      stroke: '#000000',
      ...(text !== undefined && { text }),
    }
    edit.insertInlines(at, [shape])
  },
  'shape.format': (edit, { shapeId, format }) =>
    change(edit, findNode(edit, shapeId, 'Shape', 'inlineShape'), format as Patch<ShapeNode>),
  'shape.delete': (edit, { shapeId }) => deleteNode(edit, findNode(edit, shapeId, 'Shape', 'inlineShape')),
} satisfies CommandFamily
