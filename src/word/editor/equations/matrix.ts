/*
 * Finds the matrix that a row or column command is about. The caret's path is followed from the
 * root by child indexes, and the innermost matrix on it is taken. If there is none, a depth-first
 * search answers the first matrix of the equation, with row 0 and column 0.
 */
import type { MathAst, MathCaret, MathNode } from '@/text/equations'

export interface MatrixContext {
  readonly matrixId: string
  readonly rowIndex: number
  readonly columnIndex: number
  readonly rowCount: number
  readonly columnCount: number
}

const firstMatrix = (nodes: readonly MathNode[]): MathNode | undefined => {
  for (const node of nodes) {
    const found = node.kind === 'matrix' ? node : firstMatrix(node.children)
    if (found) return found
  }
  return undefined
}

/** The matrix around the caret, with the cell that it stands in, or else the first one of the equation. */
export function selectedMatrix(tree: MathAst, caret: MathCaret | undefined): MatrixContext | undefined {
  let around: { readonly matrix: MathNode; readonly row: number; readonly column: number } | undefined
  let node: MathAst | MathNode | undefined = tree
  for (const [at, index] of (caret?.slot ?? []).entries()) {
    node = node?.children[index]
    // With a matrix at child 2 of the root, the path [2, 1, 0] means row 1, column 0. Indexes that
    // the path lacks count as 0.
    if (node?.kind === 'matrix')
      around = { matrix: node, row: caret!.slot[at + 1] ?? 0, column: caret!.slot[at + 2] ?? 0 }
  }
  const matrix = around?.matrix ?? firstMatrix(tree.children)
  const rows = matrix?.children.filter(({ kind }) => kind === 'matrixRow') ?? []
  if (!matrix || rows.length === 0) return undefined
  return {
    matrixId: matrix.id,
    rowIndex: around?.row ?? 0,
    columnIndex: around?.column ?? 0,
    rowCount: rows.length,
    columnCount: Math.max(1, ...rows.map(({ children }) => children.length)),
  }
}
