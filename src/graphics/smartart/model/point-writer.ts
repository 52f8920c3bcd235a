import { EMU_PER_PIXEL, type EditableElement, newEditableElement } from '@/ooxml'
import { normalizeDiagramColor } from '../style/color-element'
import { changedPieces } from './changed-pieces'
import type { DrawingmlDiagramNode } from './diagram-data'
import { find, findAll } from './diagram-xml'
import { drawingmlDiagramNodeIsAssistant } from './structure'

/** Writes the attributes that have a value onto the point's properties. */
export function writeProperties(point: EditableElement, properties: Readonly<Record<string, string>>): void {
  const element = point.child('dgm:prSet')
  for (const [name, value] of Object.entries(properties)) if (value) element?.set(name, value)
}

/** A point with an empty text, or with the text's lines. */
export function createPoint(attributes: Readonly<Record<string, string | undefined>>, text = ''): EditableElement {
  const body = ['a:bodyPr', 'a:lstStyle'].map((name) => newEditableElement(name))
  return newEditableElement('dgm:pt', attributes, [
    newEditableElement('dgm:prSet'),
    newEditableElement('dgm:spPr'),
    newEditableElement('dgm:t', {}, [...body, ...text.split('\n').map((line) => createParagraph(line))]),
  ])
}

/** A paragraph with that text. What another one says and looks like stays as far as the text does. */
export function createParagraph(text: string, like?: EditableElement): EditableElement {
  const hasText = (run: EditableElement) => run.child('a:t') !== undefined
  const runs = like?.all('a:r').filter(hasText) ?? []
  if (text && runs.length > 1 && !like!.child('a:br') && !like!.child('a:fld')) {
    const paragraph = like!.copy()
    const pieces = changedPieces(
      runs.map((run) => run.child('a:t')!.text),
      text,
    )
    for (const [index, run] of paragraph.all('a:r').filter(hasText).entries()) {
      if (pieces[index]) run.child('a:t')!.setText(pieces[index])
      else paragraph.drop(run)
    }
    return paragraph
  }
  const properties = like?.child('a:pPr')?.copy()
  const content = text
    ? newEditableElement('a:r', {}, [
        ...(find(like, 'a:rPr') ? [find(like, 'a:rPr')!.copy()] : []),
        newEditableElement('a:t', {}, [], text),
      ])
    : (like?.child('a:endParaRPr')?.copy() ?? newEditableElement('a:endParaRPr', { lang: 'en-US' }))
  return newEditableElement('a:p', {}, properties ? [properties, content] : [content])
}

export function createNodePoint(node: DrawingmlDiagramNode, modelId: string): EditableElement {
  const point = createPoint({ modelId, type: drawingmlDiagramNodeIsAssistant(node) ? 'asst' : undefined }, node.text)
  const { styleLabel, styleIndex, presentationName, pictureSource, placeholder } = node
  writeProperties(point, {
    presStyleLbl: styleLabel ?? '',
    presStyleIdx: String(styleIndex ?? ''),
    presName: (pictureSource && presentationName) ?? '',
    phldr: placeholder === undefined ? '' : placeholder ? '1' : '0',
  })
  writeFormat(point, node)
  return point
}

/** Each line becomes a paragraph that looks like the one in its place did, or like the first. */
export function writeText(point: EditableElement, text: string): void {
  const body = point.child('dgm:t') ?? point.insert(newEditableElement('dgm:t', {}, [newEditableElement('a:bodyPr')]))
  const old = body.all('a:p')
  const paragraphs = text.split('\n').map((line, index) => createParagraph(line, old[index] ?? old[0]))
  body.setChildren([...body.children.filter(({ name }) => name !== 'a:p'), ...paragraphs])
}

const FILLS = ['a:solidFill', 'a:noFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill']

function setFill(owner: EditableElement, color: string): void {
  const digits = normalizeDiagramColor(color)
  if (!digits && color !== 'transparent') return
  owner.remove(...FILLS)
  const content = digits ? [newEditableElement('a:srgbClr', { val: digits })] : []
  owner.insert(newEditableElement(digits ? 'a:solidFill' : 'a:noFill', {}, content))
}

/** Fills a point's shape with the picture of that relationship, or takes away the one that it has. */
export function setPicture(point: EditableElement, relationshipId: string | undefined): void {
  const shape = point.ensure('dgm:spPr')
  if (relationshipId === undefined) {
    shape.remove('a:blipFill')
    return
  }
  const blip = newEditableElement('a:blip', { 'r:embed': relationshipId })
  const stretch = newEditableElement('a:stretch', {}, [newEditableElement('a:fillRect')])
  shape.remove(...FILLS).insert(newEditableElement('a:blipFill', {}, [blip, stretch]))
}

export function writeFormat(point: EditableElement, node: DrawingmlDiagramNode): void {
  const { fillColor, lineColor, lineWidth, textColor, fontFamily, fontSize, bold } = node
  if (fillColor !== undefined) setFill(point.ensure('dgm:spPr'), fillColor)
  if (lineColor !== undefined || lineWidth !== undefined) {
    const line = point.ensure('dgm:spPr').ensure('a:ln')
    if (lineWidth !== undefined) line.set('w', Math.round(Math.max(0, lineWidth) * EMU_PER_PIXEL))
    if (lineColor !== undefined) setFill(line, lineColor)
  }
  if ([textColor, fontFamily, fontSize, bold].every((value) => value === undefined)) return
  for (const run of findAll(point, 'a:r')) {
    const properties = run.child('a:rPr') ?? newEditableElement('a:rPr')
    if (!run.child('a:rPr')) run.setChildren([properties, ...run.children])
    if (fontSize !== undefined) properties.set('sz', Math.round(Math.max(1, fontSize) * 75))
    if (bold !== undefined) properties.set('b', bold)
    if (textColor !== undefined) setFill(properties, textColor)
    if (fontFamily !== undefined) properties.ensure('a:latin').set('typeface', fontFamily)
  }
}

/** Pictures are content and stay. */
export function clearFormat(point: EditableElement): void {
  const shape = point.child('dgm:spPr')
  shape?.setChildren(shape.children.filter(({ name }) => name === 'a:blipFill'))
  for (const properties of findAll(point, 'a:rPr')) {
    properties.remove('a:solidFill', 'a:gradFill', 'a:noFill', 'a:latin', 'a:ea', 'a:cs')
    for (const name of ['sz', 'b', 'i', 'u']) properties.set(name, undefined)
  }
}

/** Sets a variable such as the direction for the layout below a point. */
export function setLayoutVariable(point: EditableElement, name: string, value: string): void {
  point.ensure('dgm:prSet').ensure('dgm:presLayoutVars').ensure(name).set('val', value)
}
