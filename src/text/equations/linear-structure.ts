/*
 * Where lines, rows and cells of linear text end. This is known before their content is parsed: the text is only cut
 * where nothing is open.
 */

/** One character, command or delimiter command with its delimiter. */
const step =
  /\\(?:left|right|middle)(?![A-Za-z])\s*(?:\\(?:[A-Za-z]+|[^])|[^])?|\\(?:begin|end)\{(?:matrix|aligned)\}|\\(?:[A-Za-z]+|[^])?|[^]/uy

export interface EquationLine {
  readonly text: string
  /** Where the line begins in the whole text. */
  readonly offset: number
}

/** The lines of a text whose line ends are single line feeds. */
export function splitEquationLines(text: string): EquationLine[] {
  const lines: EquationLine[] = []
  const open: Record<string, number> = { braces: 0, parentheses: 0, environments: 0, delimiters: 0 }
  const change = (what: string, by: number) => (open[what] = Math.max(0, open[what]! + by))
  let offset = 0
  for (let at = 0; at < text.length; at = step.lastIndex) {
    const token = readStep(text, at)
    if (token === '{') change('braces', 1)
    else if (token === '}') change('braces', -1)
    else if (token === '(') change('parentheses', 1)
    else if (token === ')') change('parentheses', -1)
    else if (token.startsWith('\\begin{')) change('environments', 1)
    else if (token.startsWith('\\end{')) change('environments', -1)
    else if (/^\\left(?![A-Za-z])/.test(token)) change('delimiters', 1)
    else if (/^\\right(?![A-Za-z])/.test(token)) change('delimiters', -1)
    else if (token === '\n' && Object.values(open).every((depth) => depth === 0)) {
      lines.push({ text: text.slice(offset, at), offset })
      offset = at + 1
    }
  }
  return [...lines, { text: text.slice(offset), offset }]
}

function readStep(text: string, at: number): string {
  step.lastIndex = at
  return step.exec(text)![0]
}

export type EquationEnvironment = 'matrix' | 'aligned'

export interface EnvironmentContent {
  /** The texts of the cells; a line of `aligned` is one cell. */
  readonly rows: readonly (readonly string[])[]
  /** Just after the closing command, or the end of the text. */
  readonly end: number
  readonly isClosed: boolean
}

/** Reads from the start of the first cell to the end of the environment. */
export function readEnvironment(text: string, start: number, environment: EquationEnvironment): EnvironmentContent {
  const rows: string[][] = [[]]
  let cellStart = start
  let depth = 0
  const endCell = (at: number) => rows.at(-1)!.push(text.slice(cellStart, at).trim())
  for (let at = start; at < text.length; at = step.lastIndex) {
    const token = readStep(text, at)
    const end = step.lastIndex
    if (token === '{' || token.startsWith('\\begin{')) depth++
    else if (depth > 0) {
      if (token === '}' || token.startsWith('\\end{')) depth--
    } else if (token === `\\end{${environment}}`) {
      endCell(at)
      return { rows, end, isClosed: true }
    } else if (token === '\\\\' || (token === '&' && environment === 'matrix')) {
      endCell(at)
      cellStart = end
      if (token === '\\\\') rows.push([])
    }
  }
  endCell(text.length)
  return { rows, end: text.length, isClosed: false }
}
