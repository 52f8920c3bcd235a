import { EMU_PER_PIXEL, OFFICE_DOCUMENT_RELATIONSHIPS_NS } from '@/ooxml'
import { normalizeDiagramColor } from '../style/color-element'
import type { DrawingmlDiagramNode } from './diagram-data'
import {
  append,
  attributeOf,
  childOf,
  childrenOf,
  createElement,
  find,
  findAll,
  insertInOrder,
  remove,
} from './diagram-xml'
import { changedPieces } from './changed-pieces'
import { drawingmlDiagramNodeIsAssistant } from './structure'

/** Writes the attributes that have a value onto the point's properties. */
export function writeProperties(point: Element, properties: Readonly<Record<string, string>>): boolean {
  const element = childOf(point, 'dgm:prSet')
  const changed = Object.entries(properties).filter(([name, value]) => value && attributeOf(element, name) !== value)
  for (const [name, value] of element ? changed : []) element!.setAttribute(name, value)
  return Boolean(element) && changed.length > 0
}

/** A point with an empty text, or with the text's lines. */
export function createPoint(
  near: Element,
  attributes: Readonly<Record<string, string | undefined>>,
  text = '',
): Element {
  const point = createElement(near, 'dgm:pt', attributes)
  const body = createElement(near, 'dgm:t')
  for (const name of ['a:bodyPr', 'a:lstStyle']) body.appendChild(createElement(near, name))
  append(point, createElement(near, 'dgm:prSet'), createElement(near, 'dgm:spPr'), body)
  for (const line of text.split('\n')) body.appendChild(createParagraph(near, line))
  return point
}

/** A paragraph with that text. What another one says and looks like stays as far as the text does. */
export function createParagraph(near: Element, text: string, like?: Element): Element {
  const texts = childrenOf(like, 'a:r').flatMap((run) => childOf(run, 'a:t') ?? [])
  if (text && texts.length > 1 && !childrenOf(like).some((child) => /^(?:br|fld)$/.test(child.localName))) {
    const paragraph = like!.cloneNode(true) as Element
    const pieces = changedPieces(
      texts.map((one) => one.textContent),
      text,
    )
    for (const [index, run] of childrenOf(paragraph, 'a:r').entries()) {
      if (pieces[index]) childOf(run, 'a:t')!.textContent = pieces[index]
      else remove(run)
    }
    return paragraph
  }
  const paragraph = createElement(near, 'a:p')
  const properties = childOf(like, 'a:pPr')
  if (properties) paragraph.appendChild(properties.cloneNode(true))
  const runProperties = find(like, 'a:rPr')
  if (!text) {
    paragraph.appendChild(
      childOf(like, 'a:endParaRPr')?.cloneNode(true) ?? createElement(near, 'a:endParaRPr', { lang: 'en-US' }),
    )
    return paragraph
  }
  const run = createElement(near, 'a:r')
  if (runProperties) run.appendChild(runProperties.cloneNode(true))
  const characters = createElement(near, 'a:t')
  characters.textContent = text
  run.appendChild(characters)
  paragraph.appendChild(run)
  return paragraph
}

export function createNodePoint(near: Element, node: DrawingmlDiagramNode, modelId: string): Element {
  const type = drawingmlDiagramNodeIsAssistant(node) ? 'asst' : undefined
  const point = createPoint(near, { modelId, type }, node.text)
  const { styleLabel, styleIndex, presentationName, pictureSource, placeholder } = node
  const values = {
    presStyleLbl: styleLabel,
    presStyleIdx: styleIndex === undefined ? undefined : String(styleIndex),
    presName: pictureSource && presentationName,
    phldr: placeholder === undefined ? undefined : placeholder ? '1' : '0',
  }
  const properties = childOf(point, 'dgm:prSet')!
  for (const [name, value] of Object.entries(values)) if (value) properties.setAttribute(name, value)
  writeFormat(point, node)
  return point
}

/** Each line becomes a paragraph that looks like the first one did. Nothing happens without such a point. */
export function updateDrawingmlDiagramNodeText(model: Element, modelId: string, text: string): boolean {
  const point = findAll(model, 'dgm:pt').find((one) => attributeOf(one, 'modelId') === modelId)
  if (!point) return false
  let body = childOf(point, 'dgm:t')
  if (!body) {
    body = createElement(point, 'dgm:t')
    body.appendChild(createElement(point, 'a:bodyPr'))
    insertInOrder(point, body, ['dgm:extLst'])
  }
  const old = childrenOf(body, 'a:p')
  const paragraphs = text.split('\n').map((line, i) => createParagraph(point, line, old[i] ?? old[0]))
  old.forEach(remove)
  append(body, ...paragraphs)
  return true
}

const SHAPE_FILLS = ['a:ln', 'a:effectLst', 'a:effectDag', 'a:scene3d', 'a:sp3d', 'a:extLst']
const RUN_FILLS = [
  'a:effectLst',
  'a:effectDag',
  'a:highlight',
  'a:uLnTx',
  'a:uLn',
  'a:uFillTx',
  'a:uFill',
  'a:latin',
  'a:ea',
  'a:cs',
  'a:sym',
  'a:hlinkClick',
  'a:hlinkMouseOver',
  'a:rtl',
  'a:extLst',
]
const OUTLINE_PARTS = [
  'a:prstDash',
  'a:custDash',
  'a:round',
  'a:bevel',
  'a:miter',
  'a:headEnd',
  'a:tailEnd',
  'a:extLst',
]
const FILLS = ['a:solidFill', 'a:noFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill']

function setFill(owner: Element, color: string, followers: readonly string[]): boolean {
  const digits = normalizeDiagramColor(color)
  if (!digits && color !== 'transparent') return false
  childrenOf(owner)
    .filter((child) => FILLS.includes(`a:${child.localName}`))
    .forEach(remove)
  const fill = createElement(owner, digits ? 'a:solidFill' : 'a:noFill')
  if (digits) fill.appendChild(createElement(owner, 'a:srgbClr', { val: digits }))
  insertInOrder(owner, fill, followers)
  return true
}

/** Fills a point's shape with the picture of that relationship. */
export function setPicture(point: Element, relationshipId: string | undefined): void {
  const shape = shapeOf(point)
  childrenOf(shape, 'a:blipFill').forEach(remove)
  if (relationshipId === undefined) return
  childrenOf(shape)
    .filter((child) => FILLS.includes(`a:${child.localName}`))
    .forEach(remove)
  const blip = createElement(point, 'a:blip')
  blip.setAttributeNS(OFFICE_DOCUMENT_RELATIONSHIPS_NS, 'r:embed', relationshipId)
  const stretch = createElement(point, 'a:stretch')
  stretch.appendChild(createElement(point, 'a:fillRect'))
  const fill = createElement(point, 'a:blipFill')
  append(fill, blip, stretch)
  insertInOrder(shape, fill, SHAPE_FILLS)
}

const shapeOf = (point: Element) =>
  childOf(point, 'dgm:spPr') ?? insertInOrder(point, createElement(point, 'dgm:spPr'), ['dgm:t', 'dgm:extLst'])

export function writeFormat(point: Element, node: DrawingmlDiagramNode): boolean {
  const { fillColor, lineColor, lineWidth, textColor, fontFamily, fontSize, bold } = node
  const hasShape = [fillColor, lineColor, lineWidth].some((value) => value !== undefined)
  const hasText = [textColor, fontFamily, fontSize, bold].some((value) => value !== undefined)
  if (hasShape) {
    const shape = shapeOf(point)
    if (fillColor !== undefined) setFill(shape, fillColor, SHAPE_FILLS)
    if (lineColor !== undefined || lineWidth !== undefined) {
      const line = childOf(shape, 'a:ln') ?? insertInOrder(shape, createElement(point, 'a:ln'), SHAPE_FILLS.slice(1))
      if (lineWidth !== undefined) line.setAttribute('w', String(Math.round(Math.max(0, lineWidth) * EMU_PER_PIXEL)))
      if (lineColor !== undefined) setFill(line, lineColor, OUTLINE_PARTS)
    }
  }
  for (const run of hasText ? findAll(point, 'a:r') : []) {
    const properties = childOf(run, 'a:rPr') ?? run.insertBefore(createElement(run, 'a:rPr'), run.firstChild)
    if (fontSize !== undefined) properties.setAttribute('sz', String(Math.round(Math.max(1, fontSize) * 75)))
    if (bold !== undefined) properties.setAttribute('b', bold ? '1' : '0')
    if (textColor !== undefined) setFill(properties, textColor, RUN_FILLS)
    if (fontFamily !== undefined) {
      const latin =
        childOf(properties, 'a:latin') ??
        insertInOrder(properties, createElement(run, 'a:latin'), RUN_FILLS.slice(RUN_FILLS.indexOf('a:ea')))
      latin.setAttribute('typeface', fontFamily)
    }
  }
  return hasShape || hasText
}

const RUN_FORMATS = ['a:solidFill', 'a:gradFill', 'a:noFill', 'a:latin', 'a:ea', 'a:cs']

/** Pictures are content and stay. */
export function clearFormat(point: Element): boolean {
  const gone = childrenOf(childOf(point, 'dgm:spPr')).filter(({ localName }) => localName !== 'blipFill')
  let isChanged = gone.length > 0
  for (const properties of findAll(point, 'a:rPr')) {
    gone.push(...childrenOf(properties).filter((child) => RUN_FORMATS.includes(`a:${child.localName}`)))
    for (const name of ['sz', 'b', 'i', 'u'].filter((attribute) => properties.hasAttribute(attribute))) {
      properties.removeAttribute(name)
      isChanged = true
    }
  }
  gone.forEach(remove)
  return isChanged || gone.length > 0
}

/** Sets a variable such as the direction for the layout below a point. */
export function setLayoutVariable(point: Element, name: string, value: string): boolean {
  const properties =
    childOf(point, 'dgm:prSet') ?? point.insertBefore(createElement(point, 'dgm:prSet'), point.firstChild)
  const variables =
    childOf(properties, 'dgm:presLayoutVars') ??
    insertInOrder(properties, createElement(point, 'dgm:presLayoutVars'), ['dgm:style'])
  // The standard wants them in this order.
  const order = [
    'orgChart',
    'chMax',
    'chPref',
    'bulletEnabled',
    'dir',
    'hierBranch',
    'animOne',
    'animLvl',
    'resizeHandles',
  ]
  const after = order.slice(order.indexOf(name.slice(4)) + 1).map((one) => `dgm:${one}`)
  const variable = childOf(variables, name) ?? insertInOrder(variables, createElement(point, name), after)
  if (attributeOf(variable, 'val') === value) return false
  variable.setAttribute('val', value)
  return true
}
