/*
 * Turns a math tree into Office Math Markup by walking it and joining strings. The walk alternates
 * between writeAll, which takes nodes side by side, and write, which picks the form for one node:
 * a run, foreign markup, a word operator, or an element with its properties first and its parts
 * after them. The tables of the omml module decide the names and the order of both.
 */
import { isBoldStyle, isItalicStyle, type MathAst, type MathNode } from './math-ast'
import { escapeMathXml } from './math-ml'
import { OFFICE_MATH_NS, ommlElements, ommlProperties, ommlSlots, toOmmlProps } from './omml'

/** The equation as Office Math Markup; only its outermost element declares the prefix `m`. */
export function exportMathAstOmml(root: MathAst): string {
  const content = writeAll(root.children)
  const declaration = ` xmlns:m="${OFFICE_MATH_NS}"`
  return root.display
    ? `<m:oMathPara${declaration}><m:oMath>${content}</m:oMath></m:oMathPara>`
    : `<m:oMath${declaration}>${content}</m:oMath>`
}

function writeAll(nodes: readonly MathNode[]): string {
  return nodes.map(write).join('')
}

function write(node: MathNode): string {
  if (node.kind === 'run') return writeRun(node)
  // Foreign markup goes back word for word; only without it does the text stand in, as a plain
  // run.
  if (node.kind === 'opaque') return node.sourceXml ?? (node.text ? `<m:r>${writeText(node.text)}</m:r>` : '')
  const element = ommlElements[node.kind]
  // A kind without an element of its own, such as a group, leaves no trace but its children.
  if (!element) return writeAll(node.children)
  const limits = node.kind === 'nary' ? writeWordOperator(node) : undefined
  if (limits !== undefined) return limits
  // Readers refuse an element that lacks one of its parts, so that empty ones are written too.
  const slots = ommlSlots[node.kind]
  // The order comes from the table, not from the children, and only the first child of each kind
  // is taken.
  const content = slots
    ? slots.map((kind) => {
        const slot = node.children.find((child) => child.kind === kind)
        return `<m:${ommlElements[kind]}>${slot ? writeAll(slot.children) : ''}</m:${ommlElements[kind]}>`
      })
    : node.children.map(write)
  return `<m:${element}>${writeProperties(node, element)}${content.join('')}</m:${element}>`
}

function writeProperties(node: MathNode, element: string): string {
  const props = toOmmlProps(node)
  const written = Object.entries(ommlProperties).flatMap(([name, property]) => {
    const value = props[name]
    // False is left out like undefined, except for a phantom: a missing m:show reads as shown, so
    // a hidden one must say 0.
    const isSaid = name === 'showPhantom' ? node.kind === 'phantom' : value !== undefined && value !== false
    if (!isSaid) return []
    return [`<m:${property} m:val="${typeof value === 'string' ? escapeMathXml(value) : value ? '1' : '0'}"/>`]
  })
  return written.length ? `<m:${element}Pr>${written.join('')}</m:${element}Pr>` : ''
}

/** An operator that is a word, such as "lim", is no character: the markup has it as a function with limits. */
function writeWordOperator(node: MathNode): string | undefined {
  const char = String(node.props?.char ?? '∫')
  // Counts code points, so a single sign beyond 16 bits isn't taken for a word.
  if (Array.from(char).length < 2) return undefined
  const slot = (kind: MathNode['kind']) => node.children.find((child) => child.kind === kind)
  let name = `<m:r><m:rPr><m:sty m:val="p"/></m:rPr>${writeText(char)}</m:r>`
  const { hideSubArgument, hideSuperArgument } = node.props ?? {}
  const sub = hideSubArgument ? undefined : slot('subArgument')
  const sup = hideSuperArgument ? undefined : slot('superArgument')
  // The name is wrapped from the inside out: with both limits, m:limUpp holds m:limLow, which
  // holds the word.
  if (sub) name = `<m:limLow><m:e>${name}</m:e><m:lim>${writeAll(sub.children)}</m:lim></m:limLow>`
  if (sup) name = `<m:limUpp><m:e>${name}</m:e><m:lim>${writeAll(sup.children)}</m:lim></m:limUpp>`
  return `<m:func><m:fName>${name}</m:fName><m:e>${writeAll(slot('base')?.children ?? [])}</m:e></m:func>`
}

function writeRun({ text = '', props = {}, style = {} }: MathNode): string {
  if (!text) return ''
  const isBold = isBoldStyle(style)
  const isItalic = isItalicStyle(style)
  // Upright wins over bold and italic. With none of them the look is empty, and m:sty is left out.
  const look = props.mathStyle === 'p' ? 'p' : `${isBold ? 'b' : ''}${isItalic ? 'i' : ''}`
  const properties = `${props.normalText ? '<m:nor/>' : ''}${look && `<m:sty m:val="${look}"/>`}`
  return `<m:r>${properties && `<m:rPr>${properties}</m:rPr>`}${writeText(text)}</m:r>`
}

function writeText(text: string): string {
  return `<m:t${/^\s|\s$/.test(text) ? ' xml:space="preserve"' : ''}>${escapeMathXml(text)}</m:t>`
}
