import { parseSourceXmlRanges, serializeXmlString, type SourceXmlElement, XmlScanner } from '@/ooxml'
import { inMathAlphabet } from './alphabets'
import { type MathCompatibility, mathCompatibility, normalizeMathAst } from './formula'
import { createMathNode, type MathAst, type MathNode, type MathNodeKind, mathSlot } from './math-ast'
import { fromOmmlProps, ommlElements, ommlProperties } from './omml'

export interface ImportedMath {
  readonly root: MathAst
  readonly compatibility: MathCompatibility
}

const kindsByElement = new Map(Object.entries(ommlElements).map(([kind, element]) => [element, kind as MathNodeKind]))
const propsByElement = new Map(Object.entries(ommlProperties).map(([prop, element]) => [element, prop]))
const texts = new Set(['chr', 'type', 'limLoc', 'pos', 'vertJc', 'begChr', 'sepChr', 'endChr'])

/** The alphabets of the markup by the commands that ask for them. */
const alphabetCommands: Readonly<Record<string, string>> = {
  script: 'mathcal',
  fraktur: 'mathfrak',
  'double-struck': 'mathbb',
  'sans-serif': 'mathsf',
  monospace: 'mathtt',
}

/**
 * Reads an `m:oMathPara` or `m:oMath` element, given as a DOM element or as its source text. What we don't know stays in
 * the tree as it was written.
 */
export function importOmmlMathAst(element: Element | string, rootId = 'math-root-imported'): ImportedMath {
  const source = typeof element === 'string' ? element : serializeXmlString(element)
  const reader = new OmmlReader(source)
  const root = normalizeMathAst(reader.read(rootId))
  return { root, compatibility: mathCompatibility(root) }
}

/** The first equation of a document, with the paragraph that it has of its own. */
export function findOmmlMathElement(document: Document | Element): Element | undefined {
  return Array.from(document.getElementsByTagName('*')).find(
    (element) => element.localName === 'oMathPara' || element.localName === 'oMath',
  )
}

class OmmlReader {
  private readonly elements: readonly SourceXmlElement[]

  constructor(private readonly source: string) {
    this.elements = parseSourceXmlRanges(source)
  }

  read(rootId: string): MathAst {
    const top = this.elements[0]
    if (!top) throw new Error('OMML source holds no element')
    const display = top.localName === 'oMathPara'
    const candidates = this.children(top).flatMap((child) =>
      display && child.localName === 'oMath' ? this.children(child) : [child],
    )
    const paragraph = display ? this.child(top, 'oMathParaPr') : undefined
    const justification = paragraph && this.value(this.child(paragraph, 'jc'))
    return {
      id: rootId,
      kind: 'root',
      children: candidates
        .filter((child) => child.localName !== 'oMathParaPr')
        .map((child, index) => this.convert(child, String(index))),
      display,
      ...(justification && { props: { justification } }),
      sourceXml: this.source.slice(top.startTagStart, top.end),
    }
  }

  private children(element: SourceXmlElement): SourceXmlElement[] {
    return element.children.map((index) => this.elements[index]!)
  }

  private child(element: SourceXmlElement, localName: string): SourceXmlElement | undefined {
    return this.children(element).find((candidate) => candidate.localName === localName)
  }

  private value(element: SourceXmlElement | undefined): string | undefined {
    return element?.attributes.find((attribute) => attribute.localName === 'val')?.value
  }

  private convert(element: SourceXmlElement, path: string): MathNode {
    const children = this.children(element)
    const isRun = element.localName === 'r' && children.every((child) => /^(?:rPr|t)$/.test(child.localName))
    if (isRun) return this.convertRun(children, path)
    const kind = kindsByElement.get(element.localName)
    if (!kind) {
      return createMathNode('opaque', [], {
        id: `math-opaque-${path}`,
        text: this.textOf(element),
        sourceXml: this.source.slice(element.startTagStart, element.end),
      })
    }
    const ignored = [`${element.localName}Pr`, 'ctrlPr', 'argPr']
    const content = children.filter((child) => !ignored.includes(child.localName))
    const read = Object.fromEntries(
      children
        .filter((child) => child.localName === ignored[0])
        .flatMap((child) => this.children(child))
        .flatMap((property) => this.convertProperty(property)),
    )
    const props = fromOmmlProps(kind, read, content.length)
    const node = createMathNode(
      kind,
      content.map((child, index) => this.convert(child, `${path}-${index}`)),
      { id: `math-${kind}-${path}`, ...(Object.keys(props).length > 0 && { props }) },
    )
    return kind === 'function' ? limitFunction(node, path) : node
  }

  private convertProperty(element: SourceXmlElement): [string, string | boolean][] {
    const prop = propsByElement.get(element.localName)
    if (!prop) return []
    const value = this.value(element)
    return [[prop, texts.has(element.localName) ? (value ?? '') : isOn(value)]]
  }

  private convertRun(children: readonly SourceXmlElement[], path: string): MathNode {
    let text = children
      .filter((child) => child.localName === 't')
      .map((child) => this.textOf(child))
      .join('')
    const props: Record<string, string | boolean> = {}
    const style: Record<string, string> = {}
    for (const property of children
      .filter((child) => child.localName === 'rPr')
      .flatMap((child) => this.children(child))) {
      const value = this.value(property)
      if (property.localName === 'sty') {
        if (value === 'p') props.mathStyle = 'p'
        if (value === 'b' || value === 'bi') style['font-weight'] = 'bold'
        if (value === 'i' || value === 'bi') style['font-style'] = 'italic'
      } else if (property.localName === 'nor') {
        props.normalText = isOn(value)
        if (props.normalText) style['font-style'] = 'normal'
      } else if (property.localName === 'scr' && value && Object.hasOwn(alphabetCommands, value)) {
        text = inMathAlphabet(text, alphabetCommands[value]!)
      }
    }
    return createMathNode('run', [], {
      id: `math-run-${path}`,
      text,
      ...(Object.keys(props).length > 0 && { props }),
      ...(Object.keys(style).length > 0 && { style }),
    })
  }

  /** All text in the element, that of nested elements too. */
  private textOf(element: SourceXmlElement): string {
    const xml = new XmlScanner(this.source.slice(element.startTagStart, element.end))
    xml.next()
    return xml.readText()
  }
}

/** A flag that is there is on unless it says otherwise. */
function isOn(value: string | undefined): boolean {
  return value === undefined || /^(?:1|on|true)$/.test(value)
}

/** A function named "lim" is the operator that people type as `\\lim`. */
function limitFunction(node: MathNode, path: string): MathNode {
  const limits: MathNode[] = []
  let name = mathSlot(node, 'functionName')
  while (name.length === 1 && (name[0]!.kind === 'limitLower' || name[0]!.kind === 'limitUpper')) {
    const kind = name[0]!.kind === 'limitLower' ? 'subArgument' : 'superArgument'
    if (limits.some((limit) => limit.kind === kind)) return node
    limits.push(createMathNode(kind, mathSlot(name[0]!, 'limit'), { id: `math-${kind}-${path}` }))
    name = mathSlot(name[0]!, 'base')
  }
  if (name.map((run) => run.text).join('') !== 'lim') return node
  limits.sort((a, b) => (a.kind < b.kind ? -1 : 1))
  const operand = node.children.filter((child) => child.kind === 'base')
  return createMathNode('nary', [...limits, ...operand], { id: `math-nary-${path}`, props: { char: 'lim' } })
}
