/*
 * Reads the table of styles from its bytes and works out what each style looks like. The
 * constructor cuts the table into stored styles, whose place in the list is their number. Looks
 * are made on demand by following `basedOn` down to a plain look and applying the changes on the
 * way back, so a style's own changes come last. Paragraph looks are kept once made, while table
 * rows and character styles are worked out at each call.
 */
import { type ParagraphFormat, plainParagraph } from '../document/paragraph-format'
import type { StyleSheet } from '../document/styles'
import type { TextFormat } from '../document/text-format'
import { utf16, viewOf } from './file'
import { changeParagraph } from './paragraph-properties'
import { propertiesOf, type Property } from './properties'
import { changeText } from './text-properties'

/**
 * The changes are views into the table's bytes, not copies.
 */
interface StoredStyle {
  readonly kind: number
  readonly name: string
  readonly basedOn: number
  readonly next: number
  readonly changes: readonly Uint8Array[]
}

export interface Look {
  readonly paragraph: ParagraphFormat
  readonly text: TextFormat
}

/**
 * All twelve bits set, the highest number that `basedOn` can hold.
 */
const NONE = 0xfff
const PARAGRAPH = 1
const CHARACTER = 2
const TABLE = 3
/**
 * Ends the recursion when styles are based on each other in a circle.
 */
const DEEPEST = 20

/** The styles of a document. Each says only how it differs from the one that it is based on. */
export class DocStyles {
  private readonly styles: (StoredStyle | undefined)[] = []
  private readonly looks = new Map<number, Look>()
  readonly firstFont: number

  constructor(
    table: Uint8Array,
    private readonly elsewhere: Uint8Array,
  ) {
    const view = viewOf(table)
    const headLength = table.length >= 2 ? view.getUint16(0, true) : 0
    const baseLength = table.length >= 6 ? view.getUint16(4, true) : 10
    // The font stands in the last two of the head's first fourteen bytes, so a shorter head
    // doesn't have it.
    this.firstFont = headLength >= 14 ? view.getUint16(2 + 12, true) : 0
    let at = 2 + headLength
    while (at + 2 <= table.length) {
      const length = view.getUint16(at, true)
      // An empty entry still takes a place; without it all later styles would move to a wrong
      // number.
      this.styles.push(length ? readStyle(table.subarray(at + 2, at + 2 + length), baseLength) : undefined)
      at += 2 + length
    }
  }

  /** The whole look of a style. */
  look(number: number, level = 0): Look {
    const known = this.looks.get(number)
    if (known) return known
    const style = this.styles[number]
    const isOwn = !style || style.basedOn === NONE || style.basedOn === number || level > DEEPEST
    const base = isOwn ? this.plain : this.look(style.basedOn, level + 1)
    // Copies, because the base look is kept for its own style and for others based on it.
    const [paragraph, text] = [{ ...base.paragraph }, { ...base.text }]
    if (style?.kind === PARAGRAPH) {
      const [layout, letters] = style.changes
      // The number of the style stands first.
      for (const one of propertiesOf(layout?.subarray(2) ?? NOTHING, this.elsewhere)) changeParagraph(paragraph, one)
      // Switches compare with the base look, not with `text`, which changes during the loop.
      for (const one of propertiesOf(letters ?? NOTHING, this.elsewhere)) changeText(text, one, base.text)
    }
    // The copied paragraph format still has the number of the base style, so it is set anew.
    const look = { paragraph: { ...paragraph, style: number }, text }
    this.looks.set(number, look)
    return look
  }

  private get plain(): Look {
    return { paragraph: plainParagraph(), text: { size: 20, font: this.firstFont } }
  }

  /** What a table's style says of its rows. */
  *rows(number: number, level = 0): Generator<Property, void> {
    const style = this.styles[number]
    if (style?.kind !== TABLE || level > DEEPEST) return
    // The base style's properties come first, so that this style's own can override them.
    if (style.basedOn !== NONE && style.basedOn !== number) yield* this.rows(style.basedOn, level + 1)
    yield* propertiesOf(style.changes[0] ?? NOTHING, this.elsewhere)
  }

  /** Puts a character style onto a look. */
  addLetters(text: TextFormat, number: number, level = 0): void {
    const style = this.styles[number]
    if (style?.kind !== CHARACTER || level > DEEPEST) return
    if (style.basedOn !== NONE && style.basedOn !== number) this.addLetters(text, style.basedOn, level + 1)
    // Taken after the base style is applied and before this one's changes: if the base made the
    // text bold, "the opposite" here means not bold.
    const before = { ...text }
    for (const one of propertiesOf(style.changes[0] ?? NOTHING, this.elsewhere)) changeText(text, one, before)
  }

  write(sheet: StyleSheet): void {
    this.styles.forEach((style, number) => {
      if (!style || (style.kind !== PARAGRAPH && style.kind !== CHARACTER)) return
      const isCharacter = style.kind === CHARACTER
      if (isCharacter && /^default paragraph font/i.test(style.name)) return
      const { paragraph, text } = isCharacter ? this.plain : this.look(number)
      const own = { ...text }
      if (isCharacter) {
        // Set before the style is applied, so 24 stays only if neither the style nor one below it
        // gives a size.
        own.size = 24
        this.addLetters(own, number)
      }
      sheet.add({
        kind: isCharacter ? 'character' : 'paragraph',
        number,
        name: style.name || `Style ${number}`,
        ...(style.basedOn === NONE ? {} : { basedOn: style.basedOn }),
        next: style.next,
        paragraph,
        text: own,
      })
    })
  }
}

const NOTHING = new Uint8Array(0)

function readStyle(data: Uint8Array, baseLength: number): StoredStyle | undefined {
  if (data.length < baseLength + 2) return undefined
  const view = viewOf(data)
  // Each number packs two values, four low bits and twelve high ones: 0x0021 is kind 1, based on
  // style 2.
  const [kinds, follower] = [view.getUint16(2, true), view.getUint16(4, true)]
  const letters = view.getUint16(baseLength, true)
  // Letters take two bytes each, and two more bytes follow the name. A base of 10 and a name of 6
  // letters put the first change at 10 + 2 + 12 + 2 = 26.
  let at = baseLength + 2 + letters * 2 + 2
  const name = utf16(data.subarray(baseLength + 2, baseLength + 2 + letters * 2))
  const changes: Uint8Array[] = []
  for (let count = follower & 15; count > 0 && at + 2 <= data.length; count--) {
    const length = view.getUint16(at, true)
    changes.push(data.subarray(at + 2, at + 2 + length))
    // Changes of odd length are followed by a filler byte: a length of 5 moves on by 2 + 5 + 1 =
    // 8.
    at += 2 + length + (length & 1)
  }
  // Further names stand behind the first.
  return { kind: kinds & 15, name: name.split(',')[0]!, basedOn: kinds >> 4, next: follower >> 4, changes }
}
