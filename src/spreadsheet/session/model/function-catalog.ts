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
export function functionSignature(entry: FunctionEntry): string {
  const list = entry.arguments.map((argument) => (argument.optional ? `[${argument.name}]` : argument.name))
  if (entry.arguments.at(-1)?.repeats) list.push('…')
  return `${entry.name}(${list.join(', ')})`
}
