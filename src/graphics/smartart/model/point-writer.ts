import { EMU_PER_PIXEL, type EditableElement, newEditableElement } from '@/ooxml'
import { beginsRightToLeft } from '@/text/scripts'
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

/** What stands between two line breaks of a paragraph. */
interface Line {
  readonly runs: readonly EditableElement[]
  readonly end?: EditableElement
}

const textOfRun = (run: EditableElement): string => run.child('a:t')?.text ?? ''
const textOfLine = ({ runs }: Line): string => runs.map(textOfRun).join('')

function linesOf(paragraph: EditableElement | undefined): readonly Line[] {
  const lines: Line[] = []
  let runs: EditableElement[] = []
  for (const part of paragraph?.children ?? []) {
    if (part.name === 'a:br') {
      lines.push({ runs, end: part })
      runs = []
    } else if (part.child('a:t')) runs.push(part)
  }
  return [...lines, { runs }]
}

/** For each line of a text, the one that it was before, or the nearest. */
function linesBefore(before: readonly string[], now: readonly string[]): readonly number[] {
  const most = Math.min(before.length, now.length)
  let [head, tail] = [0, 0]
  while (head < most && before[head] === now[head]) head++
  while (tail < most - head && before.at(-1 - tail) === now.at(-1 - tail)) tail++
  return now.map((_, index) =>
    index >= now.length - tail
      ? index + before.length - now.length
      : Math.max(0, Math.min(index, before.length - tail - 1)),
  )
}

/** The words of a line in its runs. What comes in looks like what stood there. */
function changedRuns(text: string, line: Line | undefined, look: EditableElement | undefined): EditableElement[] {
  const create = (words: string, properties: EditableElement | undefined) =>
    newEditableElement('a:r', {}, [
      ...(properties ? [properties.copy()] : []),
      newEditableElement('a:t', {}, [], words),
    ])
  if (!text) return []
  if (!line?.runs.length) return [create(text, look)]
  const pieces = changedPieces(line.runs.map(textOfRun), text)
  return line.runs.flatMap((run, index) => {
    const words = pieces[index]!
    if (words === textOfRun(run)) return words ? [run.copy()] : []
    return words ? [create(words, run.child('a:rPr'))] : []
  })
}

/** The format of another paragraph, with the direction of the text. */
function propertiesFor(text: string, like: EditableElement | undefined): readonly EditableElement[] {
  const isRightToLeft = beginsRightToLeft(text)
  const properties = like?.child('a:pPr')?.copy() ?? (isRightToLeft ? newEditableElement('a:pPr') : undefined)
  if (isRightToLeft !== undefined) properties?.set('rtl', isRightToLeft ? 1 : undefined)
  return properties ? [properties] : []
}

/** The look of letters for where there are none, or the other way round. Links go with their words. */
const lookAs = (name: 'a:rPr' | 'a:endParaRPr', { attributes, children }: EditableElement): EditableElement =>
  newEditableElement(
    name,
    attributes,
    children.flatMap((child) => (child.name.startsWith('a:hlink') ? [] : [child.copy()])),
  )

/** A paragraph with that text. What another one says and looks like stays as far as the text does. */
export function createParagraph(text: string, like?: EditableElement): EditableElement {
  const end = like?.child('a:endParaRPr')
  const letters = find(like, 'a:rPr')
  const look = letters ?? (end && lookAs('a:rPr', end))
  const old = linesOf(like)
  const lines = text.split('\n')
  const before = linesBefore(old.map(textOfLine), lines)
  const content = lines.flatMap((line, index) => {
    const above = index > 0 ? old[before[index - 1]!]?.end?.copy() : undefined
    const lineBreak = index > 0 ? [above ?? newEditableElement('a:br', {}, look ? [look.copy()] : [])] : []
    return [...lineBreak, ...changedRuns(line, old[before[index]!], look)]
  })
  const empty = () => (look ? lookAs('a:endParaRPr', look) : newEditableElement('a:endParaRPr', { lang: 'en-US' }))
  const last = text ? end?.copy() : empty()
  return newEditableElement('a:p', {}, [...propertiesFor(text, like), ...content, ...(last ? [last] : [])])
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

/** Each line becomes a paragraph that looks like the one in its place did, or stays a line of it. */
export function writeText(point: EditableElement, text: string): void {
  const body = point.child('dgm:t') ?? point.insert(newEditableElement('dgm:t', {}, [newEditableElement('a:bodyPr')]))
  const old = body.all('a:p')
  const before = old.flatMap((paragraph) => linesOf(paragraph).map((line) => ({ paragraph, text: textOfLine(line) })))
  const lines = text.split('\n')
  const found = linesBefore(
    before.map((line) => line.text),
    lines,
  ).map((index) => before[index]?.paragraph)
  const paragraphs: { readonly like: EditableElement | undefined; readonly lines: string[] }[] = []
  for (const [index, line] of lines.entries()) {
    const [like, last] = [found[index], paragraphs.at(-1)]
    if (last && last.like === like && like?.child('a:br')) last.lines.push(line)
    else paragraphs.push({ like, lines: [line] })
  }
  body.setChildren([
    ...body.children.filter(({ name }) => name !== 'a:p'),
    ...paragraphs.map((one) => createParagraph(one.lines.join('\n'), one.like ?? old[0])),
  ])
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

/** Pictures are content: no colour takes their place. */
export function writeFormat(point: EditableElement, node: Partial<DrawingmlDiagramNode>): void {
  const { fillColor, lineColor, lineWidth, textColor, fontFamily, fontSize, bold } = node
  const shape = point.child('dgm:spPr')
  if (fillColor !== undefined && !shape?.child('a:blipFill')) setFill(point.ensure('dgm:spPr'), fillColor)
  if (lineColor !== undefined || lineWidth !== undefined) {
    const line = point.ensure('dgm:spPr').ensure('a:ln')
    if (lineWidth !== undefined) line.set('w', Math.round(Math.max(0, lineWidth) * EMU_PER_PIXEL))
    if (lineColor !== undefined) setFill(line, lineColor)
  }
  if ([textColor, fontFamily, fontSize, bold].every((value) => value === undefined)) return
  const looks = findAll(point, 'a:r').map((run) => {
    const properties = run.child('a:rPr') ?? newEditableElement('a:rPr')
    if (!run.child('a:rPr')) run.setChildren([properties, ...run.children])
    return properties
  })
  // What is typed into an empty shape later looks like its end.
  for (const properties of looks.length > 0 ? looks : findAll(point, 'a:endParaRPr')) {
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
  for (const properties of findAll(point, 'a:rPr', 'a:endParaRPr')) {
    properties.remove('a:solidFill', 'a:gradFill', 'a:noFill', 'a:latin', 'a:ea', 'a:cs')
    for (const name of ['sz', 'b', 'i', 'u']) properties.set(name, undefined)
  }
}

/** Sets a variable such as the direction for the layout below a point. */
export function setLayoutVariable(point: EditableElement, name: string, value: string): void {
  point.ensure('dgm:prSet').ensure('dgm:presLayoutVars').ensure(name).set('val', value)
}
