/*
 * Collects list definitions and the numbers that point at them, then writes both as the numbering
 * markup of a WordprocessingML document. A caller fills the sheet with add and number, or with
 * addOwn for both at once, and toXml reads the two maps at the end. Number and list are joined
 * only in has and toXml, so either may be registered first. Paragraphs and this sheet both pass
 * numbers through listNumber, which keeps the references in step.
 */
import { attribute } from './docx-package'
import type { Colors, Fonts } from './look'
import { listNumber, paragraphElements, type ParagraphFormat } from './paragraph-format'
import { differenceOf, plainText, textElements, type TextFormat } from './text-format'

/** Kinds of numbers, as older files count them. */
const NUMBERS: Readonly<Record<number, string>> = {
  0: 'decimal',
  1: 'upperRoman',
  2: 'lowerRoman',
  3: 'upperLetter',
  4: 'lowerLetter',
  5: 'ordinal',
  6: 'cardinalText',
  7: 'ordinalText',
  22: 'decimalZero',
  23: 'bullet',
  255: 'none',
}
const ALIGNS = ['left', 'center', 'right']
const FOLLOWED_BY = ['tab', 'space', 'nothing']

export interface ListLevel {
  readonly kind: number
  readonly start: number
  readonly align?: number
  readonly followedBy?: number
  /** "%1" stands for the number of the first level. */
  readonly text: string
  readonly paragraph?: ParagraphFormat
  readonly look?: TextFormat
}

interface Numbered {
  readonly list: number
  /** Where levels begin anew. */
  readonly starts: ReadonlyMap<number, number>
}

/** The lists of a document, and the numbers by which paragraphs know them. */
export class ListSheet {
  private readonly lists = new Map<number, readonly ListLevel[]>()
  private readonly numbers = new Map<number, Numbered>()

  constructor(
    private readonly fonts: Fonts,
    private readonly colors: Colors,
  ) {}

  add(list: number, levels: readonly ListLevel[]): void {
    // The format knows levels 0 to 8, so levels past the ninth are dropped. Adding the same list
    // again replaces its levels.
    this.lists.set(list, levels.slice(0, 9))
  }

  number(number: number, list: number, starts: ReadonlyMap<number, number> = new Map()): void {
    this.numbers.set(number, { list, starts })
  }

  /** Adds a list that only some paragraphs have, and gives its number. */
  addOwn(levels: readonly ListLevel[]): number {
    // Both keys lie outside those in use: with numbers 1 and 4 and lists 7 and 9, the result is
    // number 5 for list -1.
    const number = Math.max(0, ...this.numbers.keys()) + 1
    const list = Math.min(0, ...this.lists.keys()) - 1
    this.add(list, levels)
    this.number(number, list)
    return number
  }

  has(number: number | undefined): boolean {
    const found = number === undefined ? undefined : this.numbers.get(number)
    return found !== undefined && this.lists.has(found.list)
  }

  toXml(): string {
    // Lists get fresh ids from 0 in the order they were added, because their own keys may be
    // negative after addOwn.
    const ids = new Map([...this.lists.keys()].map((list, index) => [list, index]))
    const lists = [...this.lists].map(
      ([list, levels]) =>
        `<w:abstractNum w:abstractNumId="${ids.get(list)}"><w:multiLevelType w:val="multilevel"/>` +
        `${levels.map((level, index) => this.level(level, index)).join('')}</w:abstractNum>`,
    )
    const numbers = [...this.numbers].flatMap(([number, { list, starts }]) => {
      // A number whose list was never added is left out, the same case in which has answers false.
      if (!ids.has(list)) return []
      const changes = [...starts].map(
        ([level, start]) => `<w:lvlOverride w:ilvl="${level}"><w:startOverride w:val="${start}"/></w:lvlOverride>`,
      )
      return [
        `<w:num w:numId="${listNumber(number)}"><w:abstractNumId w:val="${ids.get(list)}"/>${changes.join('')}</w:num>`,
      ]
    })
    // The schema wants the abstract lists before the numbers that refer to them.
    return lists.join('') + numbers.join('')
  }

  private level({ kind, start, align = 0, followedBy = 0, text, paragraph, look }: ListLevel, index: number): string {
    const elements = (format: TextFormat) => textElements(format, this.fonts, this.colors)
    // Of the paragraph's layout only tabs and indents reach the level; the empty defaults mean
    // that nothing is written to take a look back.
    const layout = paragraph && differenceOf(paragraphElements(paragraph, this.colors), new Map(), {}, ['tabs', 'ind'])
    // What equals plain text is left out, such as a size of 24.
    const letters = look && differenceOf(elements(look), elements(plainText()), {})
    return (
      `<w:lvl w:ilvl="${index}"><w:start w:val="${start}"/><w:numFmt w:val="${NUMBERS[kind] ?? 'decimal'}"/>` +
      `<w:suff w:val="${FOLLOWED_BY[followedBy] ?? 'tab'}"/><w:lvlText w:val="${attribute(text)}"/>` +
      `<w:lvlJc w:val="${ALIGNS[align] ?? 'left'}"/>${layout ? `<w:pPr>${layout}</w:pPr>` : ''}` +
      `${letters ? `<w:rPr>${letters}</w:rPr>` : ''}</w:lvl>`
    )
  }
}
