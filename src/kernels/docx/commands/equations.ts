/*
 * Inserts, replaces, edits, moves and deletes equations. The tree in `ast` is the source of truth:
 * whenever it or the display changes, `equation` rebuilds the MathML, the fallback text and the
 * compatibility from it. The ids of the parts follow from their places and are given anew at that
 * point, so an id from before an edit may name another part afterwards. Changes and moves are
 * handed to `changeObject` and `moveObject` together with a function that makes a renamed copy.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  createMathPlaceholder,
  createMathRoot,
  type MathAst,
  mathAstTextFallback,
  mathCompatibility,
  type MathNode,
  type MathSyntax,
  normalizeMathAst,
  parseMathLinear,
  renderMathAstMathMl,
} from '@/text/equations'
import { type EquationInput, type EquationNode, type EquationOperation } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { deleteNode, findNode, type FoundNode } from '../edit/inline-nodes'
import { changeObject, moveObject } from '../track/objects'
import type { CommandFamily } from './family'

/** Nodes are numbered by their place, so that every participant names them alike. */
function numbered(root: MathAst, equationId: string): MathAst {
  // One counter runs through the whole tree, a parent before its children. In equation m1 the
  // first part is m1-1, its only child m1-2 and the next sibling m1-3.
  let count = 0
  const visit = (node: MathNode): MathNode => ({
    ...node,
    id: `${equationId}-${++count}`,
    children: node.children.map(visit),
  })
  return { ...root, id: `${equationId}-root`, children: root.children.map(visit) }
}

/**
 * A tree is taken as it is. Text is parsed, and errors in it do not refuse the command; they are
 * returned to be stored with the equation.
 */
function treeOf(input: EquationInput): { readonly root: MathAst; readonly parseErrors: readonly unknown[] } {
  if (input.kind === 'ast') return { root: input.root, parseErrors: [] }
  const { text, syntax, multiline } = input
  const { root, errors } = parseMathLinear({
    text,
    ...(syntax !== undefined && { syntax: syntax as MathSyntax }),
    ...(multiline && { multiline: 'equationArray' }),
  })
  return { root, parseErrors: errors }
}

/** An equation with all that follows from its tree. Its old markup is gone then. */
function equation(
  node: Pick<EquationNode, 'id'> & Partial<EquationNode>,
  tree: MathAst,
  parseErrors: readonly unknown[] = [],
): EquationNode {
  const { ooxml: _, parseErrors: __, ...rest } = node
  // Numbered after normalizing, so that the ids fit the final tree. The display that the node
  // already has wins over that of the tree, so replacing the content does not turn an inline
  // equation into a displayed one.
  const ast = { ...numbered(normalizeMathAst(tree), node.id), display: node.display ?? tree.display }
  return {
    ...rest,
    type: 'math',
    ast,
    mathMl: renderMathAstMathMl(ast),
    textFallback: mathAstTextFallback(ast),
    display: ast.display,
    dirty: true,
    compatibility: mathCompatibility(ast) as NonNullable<EquationNode['compatibility']>,
    ...(parseErrors.length > 0 && { parseErrors }),
  }
}

function changeTree(root: MathAst, id: string, change: (node: MathNode) => readonly MathNode[]): MathAst {
  let isFound = false
  // The part is replaced by whatever `change` returns: an empty list deletes it, two nodes put a
  // sibling beside it. The result is not searched again. The root itself is not compared, so its
  // id ends in NotFound.
  const visit = (nodes: readonly MathNode[]): MathNode[] =>
    nodes.flatMap((node) => {
      if (node.id !== id) return [{ ...node, children: visit(node.children) }]
      isFound = true
      return change(node)
    })
  const children = visit(root.children)
  if (!isFound) throw new KernelFailure('NotFound', `Part ${id} of the equation not found.`)
  return { ...root, children }
}

/**
 * The empty ids are provisional; `equation` numbers the whole tree once the operations are done.
 */
const emptyCell = (): MathNode => ({ id: '', kind: 'base', children: [createMathPlaceholder('')] })

type MatrixOperation = Extract<EquationOperation, { readonly matrixId: string }>

function changeMatrix(matrix: MathNode, { type, index }: MatrixOperation): MathNode {
  const rows = matrix.children
  // The widest row counts, and at least 1, so that a new row in an empty matrix still gets a cell.
  const columns = Math.max(1, ...rows.map((row) => row.children.length))
  // Kept within the matrix: inserting a row at 9 into two rows puts it at 2, the end. Negative
  // numbers become 0.
  const at = Math.max(0, Math.min(index, type.endsWith('Row') ? rows.length : columns))
  const withCells = (change: (cells: readonly MathNode[]) => readonly MathNode[]): MathNode => ({
    ...matrix,
    children: rows.map((row) => ({ ...row, children: change(row.children) })),
  })
  switch (type) {
    case 'matrix.insertRow': {
      const row: MathNode = { id: '', kind: 'matrixRow', children: Array.from({ length: columns }, emptyCell) }
      return { ...matrix, children: rows.toSpliced(at, 0, row) }
    }
    case 'matrix.insertColumn':
      return withCells((cells) => cells.toSpliced(at, 0, emptyCell()))
    case 'matrix.deleteRow':
      // The last row stays, as does the last column below; the matrix is then returned unchanged.
      return rows.length > 1 ? { ...matrix, children: rows.toSpliced(at, 1) } : matrix
    case 'matrix.deleteColumn':
      return columns > 1 ? withCells((cells) => cells.toSpliced(at, 1)) : matrix
  }
}

function applyOperation(root: MathAst, operation: EquationOperation): MathAst {
  switch (operation.type) {
    case 'replace':
      return operation.root
    case 'insert': {
      const { node, nodeId } = operation
      if (!node) throw new KernelFailure('InvalidArgument', 'Name the part to insert.')
      // Without a `nodeId` the part goes to the end of the top level, otherwise right behind the
      // named one, on the same level.
      if (nodeId === undefined) return { ...root, children: [...root.children, node] }
      return changeTree(root, nodeId, (before) => [before, node])
    }
    case 'delete': {
      const id = operation.nodeId ?? operation.node?.id
      if (id === undefined) throw new KernelFailure('InvalidArgument', 'Name the part to delete.')
      return changeTree(root, id, () => [])
    }
    default:
      return changeTree(root, operation.matrixId, (matrix) => [changeMatrix(matrix, operation)])
  }
}

const find = (edit: DocumentEdit, id: string) => findNode(edit, id, 'Equation', 'math')

/** One that no longer stands where it was read. */
function withoutSource(equation: EquationNode): EquationNode {
  // Drops the fields that tie the equation to the place it was read from.
  const { sourcePath: _, sourceType: __, sourceId: ___, sourceAnchors: ____, ...node } = equation
  return node
}

/** The same equation under another name. */
const named = ({ ast, ...node }: EquationNode, id: string): EquationNode => ({
  ...node,
  id,
  ...(ast && { ast: numbered(ast, id) }),
})

/**
 * When tracked, the new version gives up its tie to the source. The last argument makes a copy of
 * the old equation, so `found.node` must still be the state before the change.
 */
const change = (edit: DocumentEdit, found: FoundNode<EquationNode>, next: EquationNode): void =>
  changeObject(edit, found, edit.isTracked ? withoutSource(next) : next, (id) => named(found.node, id))

export const equationCommands = {
  'math.insert'(edit, { at, input, display }) {
    const { root, parseErrors } = treeOf(input)
    const id = edit.ids.next('insert')
    edit.insertInlines(at, [equation({ id, display: display ?? root.display }, root, parseErrors)])
  },
  'math.replace'(edit, { mathId, input }) {
    const found = find(edit, mathId)
    const { root, parseErrors } = treeOf(input)
    change(edit, found, equation(found.node, root, parseErrors))
  },
  'math.edit'(edit, { mathId, operations }) {
    const found = find(edit, mathId)
    // The operations build on each other, but ids are not renumbered in between: later ones still
    // name parts by the ids from before the edit. If one throws, the equation has not been touched
    // yet.
    const root = operations.reduce(applyOperation, found.node.ast ?? createMathRoot([]))
    change(edit, found, equation(found.node, root))
  },
  'math.setDisplay'(edit, { mathId, display }) {
    const found = find(edit, mathId)
    // A missing display counts as false, so nothing is recorded if the equation already looks as
    // asked.
    if (Boolean(found.node.display) === display) return
    const root = found.node.ast ?? createMathRoot([])
    change(edit, found, equation({ ...found.node, display }, root))
  },
  'math.move'(edit, { mathId, at }) {
    const found = find(edit, mathId)
    const node = withoutSource(found.node)
    moveObject(edit, found, at, node, () => named(node, edit.ids.next('insert')))
  },
  'math.delete': (edit, { mathId }) => deleteNode(edit, find(edit, mathId)),
} satisfies CommandFamily
