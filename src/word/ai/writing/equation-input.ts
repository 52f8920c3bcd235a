/*
 * Prepares equations and refuses those that can't be read. asEquationInput rewrites linear input
 * to the LaTeX the parser knows, and validateEquationInput checks the finished commands: trees
 * node by node, linear text by parsing it. The two don't call each other.
 */
import { isSafeAuthoredMathAst, type MathLinearInput, parseMathLinear, plainLatex } from '@/text/equations'
import type { DocxCommand, EquationInput } from '@/word/model'
import { invalid, refusal } from '../errors'

function checkTree(node: unknown, path: string, isRoot: boolean): void {
  // The empty object lets null be taken apart here, before the next check refuses it.
  const { kind, sourceXml, children } = (node ?? {}) as Readonly<Record<string, unknown>>
  if (typeof node !== 'object' || node === null || Array.isArray(node)) {
    throw invalid(`${path} must be a Math AST object.`, { path })
  }
  if (kind === 'opaque' || sourceXml !== undefined) {
    const message = `${path} cannot contain opaque nodes or sourceXml. AI-authored equations must use the semantic Math AST or linear input.`
    throw refusal('PermissionDenied', message, { path })
  }
  if (isRoot && kind !== 'root') throw invalid(`${path}.kind must be root.`, { path })
  if (!isRoot && kind === 'root') throw invalid(`${path} cannot contain a nested root node.`, { path })
  if (!Array.isArray(children)) throw invalid(`${path}.children must be an array.`, { path })
  // The path grows with the depth, as in input.root.children[0].children[2]. Leaves need a
  // children array, too.
  for (const [index, child] of children.entries()) checkTree(child, `${path}.children[${index}]`, false)
}

/** The signs that part a formula from the text around it, in LaTeX. */
const DELIMITED = /^(?:\$\$([^]+)\$\$|\$([^$]+)\$|\\\[([^]+)\\\]|\\\(([^]+)\\\))$/

/** An equation as callers write it for the web: in dollar signs, and with more commands than documents have. */
export function asEquationInput(input: EquationInput, isDisplay = false): EquationInput {
  if (input.kind !== 'linear') return input
  const written = input.text.trim()
  // Only one of the four groups can be filled, so "$x^2$" gives "x^2"; text without delimiters
  // gives undefined.
  const formula = DELIMITED.exec(written)?.slice(1).find(Boolean)
  // Delimiters imply LaTeX only where the caller names no syntax. Anything that isn't LaTeX is
  // returned untouched, with its delimiters.
  const { syntax = formula === undefined ? 'unicodeMath' : 'latex' } = input
  if (syntax !== 'latex') return input
  return { ...input, syntax, text: plainLatex(formula ?? written, isDisplay) }
}

/** Equations that can't be read without guessing are refused, with what the reader stumbled over. */
function checkInput(input: EquationInput): void {
  if (input.kind === 'ast') {
    checkTree(input.root, 'input.root', true)
    if (!isSafeAuthoredMathAst(input.root)) throw invalid('input.root is not a sound Math AST.', { path: 'input.root' })
    return
  }
  const { errors } = parseMathLinear(input as MathLinearInput)
  // The message quotes the first error; parseErrors carries them all.
  const [first] = errors ?? []
  if (!first) return
  const message = `Equation input could not be parsed without fallback: ${first.message}`
  throw invalid(message, { path: 'input.text', parseErrors: errors })
}

/**
 * Replacing within math.edit takes a whole tree with its root, inserting takes a node that must
 * not be a root. Other operations and commands pass unchecked.
 */
export function validateEquationInput(command: DocxCommand): void {
  if (command.type === 'math.insert' || command.type === 'math.replace') return checkInput(command.input)
  if (command.type !== 'math.edit') return
  for (const [index, operation] of command.operations.entries()) {
    const path = `operations[${index}]`
    if (operation.type === 'replace') checkTree(operation.root, `${path}.root`, true)
    if (operation.type === 'insert') checkTree(operation.node, `${path}.node`, false)
  }
}
