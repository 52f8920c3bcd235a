/*
 * Reads Office Math Markup into a math tree. OmmlReader parses the source once and converts it
 * from the top down: runs become text with properties and style, known elements become nodes
 * through the inverted export tables, and the rest becomes opaque nodes that hold their piece of
 * the source. Ids are built from the place of an element among its siblings, so the same markup
 * gives the same ids on each reading. The tree is then normalized, and its compatibility is judged
 * on that result.
 */
import { parseXmlElement, type XmlElement } from '@/ooxml'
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
/**
 * The values of these are kept as text; other known properties are read as flags by isOn.
 */
const texts = new Set(['chr', 'type', 'limLoc', 'pos', 'vertJc', 'begChr', 'sepChr', 'endChr'])

/** The alphabets of the markup by the commands that ask for them. */
const alphabetCommands: Readonly<Record<string, string>> = {
  script: 'mathcal',
  fraktur: 'mathfrak',
  'double-struck': 'mathbb',
  'sans-serif': 'mathsf',
  monospace: 'mathtt',
}

/** Reads the text of an `m:oMathPara` or `m:oMath` element. What we don't know stays in the tree as it was written. */
export function importOmmlMathAst(source: string, rootId = 'math-root-imported'): ImportedMath {
  const reader = new OmmlReader(source)
  const root = normalizeMathAst(reader.read(rootId))
  return { root, compatibility: mathCompatibility(root) }
}

/** Equations come with any prefix, or with none that is declared. */
const localName = ({ name }: XmlElement): string => /[^:}]*$/.exec(name)![0]

const childNamed = ({ children }: XmlElement, name: string) => children.find((child) => localName(child) === name)

/**
 * Accepts the attribute with any prefix or none, but not a longer name that merely ends in "val".
 */
const valueOf = (element: XmlElement | undefined): string | undefined =>
  Object.entries(element?.attributes ?? {}).find(([name]) => /(?:^|[:}])val$/.test(name))?.[1]

/** All text in the element, that of nested elements too. */
const textOf = ({ text, children }: XmlElement): string => text + children.map(textOf).join('')

class OmmlReader {
  constructor(private readonly source: string) {}

  read(rootId: string): MathAst {
    const top = parseXmlElement(this.source)
    const display = localName(top) === 'oMathPara'
    // Several equations in one paragraph are laid end to end, so the tree has a single list of
    // children.
    const candidates = top.children.flatMap((child) =>
      display && localName(child) === 'oMath' ? child.children : [child],
    )
    const paragraph = display ? childNamed(top, 'oMathParaPr') : undefined
    const justification = paragraph && valueOf(childNamed(paragraph, 'jc'))
    // The paragraph properties are taken out before numbering, so the first node of the equation
    // has path "0".
    return {
      id: rootId,
      kind: 'root',
      children: candidates
        .filter((child) => localName(child) !== 'oMathParaPr')
        .map((child, index) => this.convert(child, String(index))),
      display,
      ...(justification && { props: { justification } }),
      sourceXml: this.source.slice(top.start, top.end),
    }
  }

  private convert(element: XmlElement, path: string): MathNode {
    const children = element.children
    // A run with anything else inside isn't read as one, because convertRun looks only at text and
    // properties and would lose the rest. An element without children passes and becomes a run
    // with empty text.
    const isRun = localName(element) === 'r' && children.every((child) => /^(?:rPr|t)$/.test(localName(child)))
    if (isRun) return this.convertRun(children, path)
    const kind = kindsByElement.get(localName(element))
    if (!kind) {
      return createMathNode('opaque', [], {
        id: `math-opaque-${path}`,
        text: textOf(element),
        sourceXml: this.source.slice(element.start, element.end),
      })
    }
    // Properties must not count as content: they would shift the paths of the parts and the number
    // given to fromOmmlProps. Of these, only the element's own, such as "fPr" for "f", is read
    // below.
    const ignored = [`${localName(element)}Pr`, 'ctrlPr', 'argPr']
    const content = children.filter((child) => !ignored.includes(localName(child)))
    const read = Object.fromEntries(
      children
        .filter((child) => localName(child) === ignored[0])
        .flatMap((child) => child.children)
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

  private convertProperty(element: XmlElement): [string, string | boolean][] {
    const prop = propsByElement.get(localName(element))
    if (!prop) return []
    const value = valueOf(element)
    // The result is a list so that an unknown property can vanish in flatMap. A text property
    // without a value becomes empty text, while a flag without one is on.
    return [[prop, texts.has(localName(element)) ? (value ?? '') : isOn(value)]]
  }

  private convertRun(children: readonly XmlElement[], path: string): MathNode {
    let text = children
      .filter((child) => localName(child) === 't')
      .map((child) => textOf(child))
      .join('')
    const props: Record<string, string | boolean> = {}
    const style: Record<string, string> = {}
    // Properties are applied in the order of the markup, so a later one overrides an earlier one
    // that sets the same thing.
    for (const property of children.filter((child) => localName(child) === 'rPr').flatMap((child) => child.children)) {
      const value = valueOf(property)
      if (localName(property) === 'sty') {
        if (value === 'p') props.mathStyle = 'p'
        if (value === 'b' || value === 'bi') style['font-weight'] = 'bold'
        if (value === 'i' || value === 'bi') style['font-style'] = 'italic'
      } else if (localName(property) === 'nor') {
        props.normalText = isOn(value)
        if (props.normalText) style['font-style'] = 'normal'
      } else if (localName(property) === 'scr' && value && Object.hasOwn(alphabetCommands, value)) {
        // The alphabet is carried by the characters themselves and not by a property. An alphabet
        // that isn't in the table leaves the text as it is.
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
}

/** A flag that is there is on unless it says otherwise. */
function isOn(value: string | undefined): boolean {
  return value === undefined || /^(?:1|on|true)$/.test(value)
}

/** A function named "lim" is the operator that people type as `\\lim`. */
function limitFunction(node: MathNode, path: string): MathNode {
  const limits: MathNode[] = []
  let name = mathSlot(node, 'functionName')
  // Peels off one limit per pass. For "lim" in an m:limLow, the first pass keeps the limit as
  // subArgument and moves on to the base; that is a run, so the loop ends.
  while (name.length === 1 && (name[0]!.kind === 'limitLower' || name[0]!.kind === 'limitUpper')) {
    const kind = name[0]!.kind === 'limitLower' ? 'subArgument' : 'superArgument'
    // An operator has one place below and one above. With a second limit on the same side the
    // function stays as it was.
    if (limits.some((limit) => limit.kind === kind)) return node
    limits.push(createMathNode(kind, mathSlot(name[0]!, 'limit'), { id: `math-${kind}-${path}` }))
    name = mathSlot(name[0]!, 'base')
  }
  if (name.map((run) => run.text).join('') !== 'lim') return node
  // Puts the lower limit first however the two were nested, since "subArgument" sorts before
  // "superArgument". The kinds are never equal here, because a repeated one has already returned.
  limits.sort((a, b) => (a.kind < b.kind ? -1 : 1))
  const operand = node.children.filter((child) => child.kind === 'base')
  return createMathNode('nary', [...limits, ...operand], { id: `math-nary-${path}`, props: { char: 'lim' } })
}
