import type { FieldNode, InlineNode } from '../records/inline'

/** The one grammar of field codes. Readers never fail: what they don't understand falls back to the defaults. */

/** Quoted texts without their quotes, and words; there is no escaping inside quotes. */
export function tokenizeFieldInstruction(instruction: string | undefined): string[] {
  return Array.from(
    (instruction ?? '').matchAll(/"([^"]*)"|'([^']*)'|\S+/g),
    (match) => match[1] ?? match[2] ?? match[0],
  )
}

export interface FieldInstruction {
  /** In capitals; empty for an empty instruction. */
  readonly fieldType: string
  readonly target?: string
  readonly tokens: readonly string[]
  readonly hyperlink: boolean
  readonly preserveFormatting: boolean
  /** "n", "r" or "w": how a paragraph's number is given. */
  readonly numberSwitch?: 'n' | 'r' | 'w'
  readonly relativePosition?: true
  readonly noteReferenceFormat?: true
}

const isSwitch = (token: string) => token.startsWith('\\')

/**
 * What a field says that stands for something to be written, as in old letters: "[Click here and type the name]". It has
 * no result, but its code tells.
 */
export const promptOfField = (instruction: string): string | undefined =>
  /^\s*(?:MACROBUTTON|GOTOBUTTON)\s+\S+\s+(\S.*?)\s*$/is.exec(instruction)?.[1]

export function parseFieldInstruction(instruction: string | undefined): FieldInstruction {
  const tokens = tokenizeFieldInstruction(instruction)
  const fieldType = (tokens[0] ?? '').toLocaleUpperCase()
  const has = (name: string) => tokens.some((token) => token.toLowerCase() === name)
  const target = tokens[1] !== undefined && !isSwitch(tokens[1]) ? tokens[1] : undefined
  const number = /\\([nrw])(?=\s|\\|$)/i.exec(instruction ?? '')?.[1]?.toLowerCase() as 'n' | 'r' | 'w' | undefined
  return {
    fieldType,
    ...(target !== undefined && { target }),
    tokens,
    hyperlink: has('\\h'),
    preserveFormatting: tokens.some((token) => token.toUpperCase() === 'MERGEFORMAT'),
    ...(number && { numberSwitch: number }),
    ...(has('\\p') && { relativePosition: true }),
    ...(fieldType === 'NOTEREF' && has('\\f') && { noteReferenceFormat: true }),
  }
}

/** A field's type in capitals: the one it was read with, else that of its instruction. */
export function fieldTypeOf(field: Pick<FieldNode, 'fieldType' | 'instruction'>): string {
  return field.fieldType ? field.fieldType.toLocaleUpperCase() : parseFieldInstruction(field.instruction).fieldType
}

const REFERENCES: readonly string[] = ['REF', 'PAGEREF', 'NOTEREF']

const PAGE_NUMBERS: ReadonlySet<string> = new Set(['PAGE', 'NUMPAGES', 'SECTIONPAGES', 'PAGEREF'])

/** Whether a field shows a number of pages, which is counted anew whenever it is drawn. */
export const isPageNumberField = (field: Pick<FieldNode, 'fieldType' | 'instruction'>): boolean =>
  PAGE_NUMBERS.has(fieldTypeOf(field))

/** Where a click on a field leads: an address, or "#" and the name of a bookmark. */
export function fieldLinkTarget(field: Pick<FieldNode, 'fieldType' | 'instruction'>): string | undefined {
  const type = fieldTypeOf(field)
  if (type !== 'HYPERLINK' && !REFERENCES.includes(type)) return undefined
  const { tokens, target, hyperlink } = parseFieldInstruction(field.instruction)
  if (type !== 'HYPERLINK') return hyperlink && target ? `#${target}` : undefined
  const anchor = new FieldSwitches(tokens).argument('l')
  return anchor ? `${target ?? ''}#${anchor}` : target
}

/** An entry that only a table of contents reads. */
export function isTcField(node: InlineNode): boolean {
  if (node.type !== 'field') return false
  return (node.fieldType || tokenizeFieldInstruction(node.instruction)[0] || '').toUpperCase() === 'TC'
}

/** A HYPERLINK field of which nothing shows. */
export function isHiddenHyperlinkField(node: InlineNode): boolean {
  return (
    node.type === 'field' &&
    node.__hiddenHyperlinkCode === true &&
    node.instruction.trim().toUpperCase() === 'HYPERLINK'
  )
}

/** The switches of an instruction; a switch's argument is the token after it, unless that is a switch too. */
export class FieldSwitches {
  constructor(private readonly tokens: readonly string[]) {}

  has(letter: string): boolean {
    return this.indexOf(letter) >= 0
  }

  argument(letter: string): string | undefined {
    const index = this.indexOf(letter)
    const next = index < 0 ? undefined : this.tokens[index + 1]
    return next === undefined || isSwitch(next) ? undefined : next
  }

  private indexOf(letter: string): number {
    return this.tokens.findIndex((token) => token.toLowerCase() === `\\${letter}`)
  }
}
