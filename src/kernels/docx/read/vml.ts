import { EMU_PER_PIXEL } from '@/ooxml'
import {
  blockText,
  type DrawingNode,
  type EmbeddedObject,
  type ObjectPlacement,
  type PictureNode,
  type WordDrawingElement,
} from '@/word/model'
import { childOf, descendants, isOn, type XmlElement } from '../xml/element'
import { nodeId, pathOf, type ReadContext, type SourcePart } from './context'
import { defined } from './formats'

/** Drawings of the older vector format, and objects of other programs, which show a picture in it. */

type Declarations = Readonly<Record<string, string>>

function parseStyle(style: string | undefined): Declarations {
  const found: Record<string, string> = {}
  for (const declaration of (style ?? '').split(';')) {
    const colon = declaration.indexOf(':')
    if (colon > 0) found[declaration.slice(0, colon).trim().toLowerCase()] = declaration.slice(colon + 1).trim()
  }
  return found
}

const UNITS: Readonly<Record<string, number>> = {
  px: 1,
  pt: 96 / 72,
  in: 96,
  cm: 96 / 2.54,
  mm: 9.6 / 2.54,
  pc: 16,
  emu: 1 / EMU_PER_PIXEL,
}

/** A length in pixels; a bare number counts pixels, or a group's own units by `scale`. */
function pixels(value: string | undefined, scale = 1): number | undefined {
  const match = /^([+-]?[\d.]+)\s*([a-z]*)$/i.exec(value ?? '')
  if (!match) return undefined
  const unit = match[2] ? UNITS[match[2].toLowerCase()] : scale
  return unit === undefined ? undefined : Math.round(Number(match[1]) * unit * 1000) / 1000
}

const NAMED: Readonly<Record<string, string>> = {
  black: '#000000',
  white: '#FFFFFF',
  red: '#FF0000',
  green: '#008000',
  blue: '#0000FF',
  yellow: '#FFFF00',
  gray: '#808080',
  silver: '#C0C0C0',
  window: '#FFFFFF',
}

function color(value: string | undefined, absent: string): string {
  const word = (value ?? '').split(/\s/)[0]!.toLowerCase()
  if (/^#[0-9a-f]{6}$/.test(word)) return word.toUpperCase()
  if (/^#[0-9a-f]{3}$/.test(word)) return word.replace(/[^#]/g, '$&$&').toUpperCase()
  return NAMED[word] ?? absent
}

const SHAPES: Readonly<Record<string, string>> = {
  'v:rect': 'rect',
  'v:roundrect': 'roundRect',
  'v:oval': 'ellipse',
  'v:shape': 'rect',
  'v:line': 'line',
  'v:polyline': 'rect',
  'v:curve': 'rect',
  'v:arc': 'arc',
}

function readPlacement(style: Declarations, wrap: XmlElement | undefined): ObjectPlacement {
  if (style.position !== 'absolute') return { wrap: 'inline' }
  const isBehind = Number(style['z-index'] ?? 0) < 0
  const kinds: Readonly<Record<string, ObjectPlacement['wrap']>> = {
    square: 'square',
    tight: 'tight',
    through: 'through',
    topAndBottom: 'topBottom',
  }
  const relative = (name: string, absent: string) => {
    const value = style[`mso-position-${name}-relative`]
    return value === undefined || value === 'text' ? absent : value.replace(/-area$/, '')
  }
  const align = (name: string) => {
    const value = style[`mso-position-${name}`]
    return value && value !== 'absolute' ? { align: value } : undefined
  }
  return {
    wrap: kinds[wrap?.attributes.type ?? ''] ?? (isBehind ? 'behindText' : 'inFrontText'),
    horizontalPosition: {
      relativeTo: relative('horizontal', 'column'),
      ...(align('horizontal') ?? { offsetPx: pixels(style['margin-left'] ?? style.left) ?? 0 }),
    },
    verticalPosition: {
      relativeTo: relative('vertical', 'paragraph'),
      ...(align('vertical') ?? { offsetPx: pixels(style['margin-top'] ?? style.top) ?? 0 }),
    },
    ...(isBehind && { __docxBehindDocument: true }),
  }
}

export function readVml(
  context: ReadContext,
  part: SourcePart,
  element: XmlElement,
  path: string,
  _run: XmlElement,
): PictureNode | DrawingNode {
  const index = element.children.findIndex((child) => child.name in SHAPES || child.name === 'v:group')
  const shape = element.children[index]
  const style = parseStyle(shape?.attributes.style)
  const object = childOf(element, 'o:OLEObject')
  const common = {
    ...readPlacement(style, childOf(shape, 'w10:wrap')),
    ...defined({
      widthPx: pixels(style.width) ?? pixels(twips(element.attributes['w:dxaOrig'])),
      heightPx: pixels(style.height) ?? pixels(twips(element.attributes['w:dyaOrig'])),
      altText: shape?.attributes.alt,
    }),
    sourceType: 'vmlPicture' as const,
    sourcePath: path,
  }
  const image = childOf(shape, 'v:imagedata')
  if (image || object) {
    const relationshipId = image?.attributes['r:id'] ?? image?.attributes['o:relid']
    return {
      id: nodeId('drawing', path),
      type: 'inlinePicture',
      src: '',
      ...common,
      ...(relationshipId !== undefined && { relationshipId }),
      ...(object && { embeddedObject: readObject(part, object) }),
    }
  }
  const elements: WordDrawingElement[] = []
  if (shape) {
    const at = pathOf(path, index)
    new VmlReader(context, part, elements).read(shape, at, {
      x: 0,
      y: 0,
      scaleX: 1,
      scaleY: 1,
      whole: { width: common.widthPx ?? 0, height: common.heightPx ?? 0 },
    })
  }
  return { id: nodeId('drawing', path), type: 'inlineDrawing', elements, ...common }
}

const twips = (value: string | undefined) => (value === undefined ? undefined : `${Number(value) / 20}pt`)

function readObject(part: SourcePart, object: XmlElement): EmbeddedObject {
  const { 'r:id': relationshipId, ProgID: progId, Type: type, DrawAspect: aspect } = object.attributes
  const target = part.relationships.get(relationshipId ?? '')
  return defined<EmbeddedObject>({
    relationshipId,
    progId,
    targetMode: target?.isExternal || type === 'Link' ? 'External' : undefined,
    linkTarget: target?.isExternal ? target.target : undefined,
    partPath: target?.partPath,
    fileName: target?.partPath?.split('/').at(-1),
    packageType: target?.kind,
    editable: target?.kind === 'package' ? true : undefined,
    displayAsIcon: aspect === 'Icon' || undefined,
  })
}

interface VmlFrame {
  /** The group's own coordinates, and how many pixels one of its units takes. */
  readonly x: number
  readonly y: number
  readonly scaleX: number
  readonly scaleY: number
  /** Set for the outermost shape, which fills the drawing. */
  readonly whole?: { readonly width: number; readonly height: number }
}

class VmlReader {
  constructor(
    private readonly context: ReadContext,
    private readonly part: SourcePart,
    private readonly elements: WordDrawingElement[],
  ) {}

  read(shape: XmlElement, path: string, frame: VmlFrame): void {
    const { attributes, name } = shape
    const style = parseStyle(attributes.style)
    const box = frame.whole
      ? { x: 0, y: 0, ...frame.whole }
      : {
          x: ((pixels(style.left ?? style['margin-left']) ?? 0) - frame.x) * frame.scaleX,
          y: ((pixels(style.top ?? style['margin-top']) ?? 0) - frame.y) * frame.scaleY,
          width: (pixels(style.width) ?? 0) * frame.scaleX,
          height: (pixels(style.height) ?? 0) * frame.scaleY,
        }
    if (name === 'v:group') {
      const [width = 1000, height = 1000] = numbers(attributes.coordsize)
      const [x = 0, y = 0] = numbers(attributes.coordorigin)
      const scaleX = box.width / (width || 1)
      const scaleY = box.height / (height || 1)
      const inner = { x: x - box.x / (scaleX || 1), y: y - box.y / (scaleY || 1), scaleX, scaleY }
      for (const [index, child] of shape.children.entries()) {
        if (child.name in SHAPES || child.name === 'v:group') this.read(child, pathOf(path, index), inner)
      }
      return
    }
    const isStroked = attributes.stroked === undefined || isOn(attributes.stroked.replace(/^f$/, 'false'))
    const isFilled = attributes.filled === undefined || isOn(attributes.filled.replace(/^f$/, 'false'))
    const stroke = isStroked ? color(attributes.strokecolor, '#000000') : 'none'
    const common = {
      id: nodeId('element', path),
      zIndex: this.elements.length,
      ...(attributes.id && { name: attributes.id }),
      stroke,
      strokeWidth: isStroked ? (pixels(attributes.strokeweight) ?? 1) : 0,
    }
    if (name === 'v:line') {
      const [x1 = 0, y1 = 0] = points(attributes.from)
      const [x2 = 0, y2 = 0] = points(attributes.to)
      const lineStroke = childOf(shape, 'v:stroke')?.attributes
      this.elements.push({
        ...common,
        kind: 'connector',
        connectorType: 'straight',
        x: (x1 - frame.x) * frame.scaleX,
        y: (y1 - frame.y) * frame.scaleY,
        width: (x2 - x1) * frame.scaleX,
        height: (y2 - y1) * frame.scaleY,
        ...(lineStroke?.startarrow && { startArrow: lineStroke.startarrow }),
        ...(lineStroke?.endarrow && { endArrow: lineStroke.endarrow }),
      })
      return
    }
    const image = childOf(shape, 'v:imagedata')
    if (image) {
      const relationshipId = image.attributes['r:id']
      this.elements.push({
        ...common,
        kind: 'image',
        ...box,
        src: '',
        ...(relationshipId !== undefined && { relationshipId }),
      })
      return
    }
    const rotation = Number(style.rotation)
    this.elements.push({
      ...common,
      kind: 'shape',
      ...box,
      ...(rotation && { rotation }),
      shapeType: SHAPES[name]!,
      fill: isFilled ? color(attributes.fillcolor, '#FFFFFF') : 'none',
      ...this.text(shape, path),
    })
  }

  private text(shape: XmlElement, path: string) {
    const box = shape.children.findIndex((child) => child.name === 'v:textbox')
    const content = shape.children[box]?.children.findIndex((child) => child.name === 'w:txbxContent') ?? -1
    if (content < 0) {
      const string = descendants(shape, 'v:textpath')[0]?.attributes.string
      return string === undefined ? {} : { text: string }
    }
    const at = pathOf(pathOf(path, box), content)
    const textBlocks = this.context.readBlocks(shape.children[box]!.children[content]!.children, at, this.part)
    return { textBlocks, text: textBlocks.map(blockText).join('\n') }
  }
}

const numbers = (text: string | undefined) => (text ? text.split(',').map(Number) : [])
const points = (text: string | undefined) => (text ?? '').split(',').map((one) => pixels(one.trim()) ?? 0)
