import { FUNCTION_LINES } from './function-list'

export type FunctionCategory =
  | 'financial'
  | 'logical'
  | 'text'
  | 'dateTime'
  | 'lookup'
  | 'maths'
  | 'statistical'
  | 'engineering'
  | 'information'
  | 'database'

export interface FunctionArgument {
  /** As the signature shows it, such as "lookup_value". */
  readonly name: string
  readonly optional?: boolean
  /** The argument, or the group that ends with it, may be given again and again. */
  readonly repeats?: boolean
}

/** What people are told about a worksheet function. How it calculates stands in the kernel, by the same name. */
export interface FunctionEntry {
  /** Upper case, as typed: without the prefixes that files put before newer functions. */
  readonly name: string
  readonly category: FunctionCategory
  readonly arguments: readonly FunctionArgument[]
  readonly description: string
}

/** "SUM(number1, [number2], …)" */
export function functionSignature(entry: FunctionEntry, separator = ','): string {
  const list = entry.arguments.flatMap(({ name, optional, repeats }) => [
    optional ? `[${name}]` : name,
    ...(repeats ? ['…'] : []),
  ])
  return `${entry.name}(${list.join(`${separator} `)})`
}

let entries: ReadonlyMap<string, FunctionEntry> | undefined

/** All worksheet functions by name, in the order of categories. */
export function functionCatalog(): ReadonlyMap<string, FunctionEntry> {
  entries ??= new Map(
    Object.entries(FUNCTION_LINES).flatMap(([category, lines]) =>
      lines
        .trim()
        .split('\n')
        .map((line) => {
          const entry = readEntry(line, category as FunctionCategory)
          return [entry.name, entry] as const
        }),
    ),
  )
  return entries
}

function readEntry(line: string, category: FunctionCategory): FunctionEntry {
  const open = line.indexOf('(')
  const close = line.indexOf(')')
  const list: FunctionArgument[] = []
  let optional = false
  for (const text of line.slice(open + 1, close).split(', ')) {
    const previous = list.at(-1)
    if (text === '…' && previous) list[list.length - 1] = { ...previous, repeats: true }
    else if (text) {
      optional ||= text.startsWith('[')
      const name = text.replace(/[[\]]/g, '')
      list.push(optional ? { name, optional } : { name })
      if (text.endsWith(']')) optional = false
    }
  }
  return { name: line.slice(0, open), category, arguments: list, description: line.slice(close + 2) }
}
