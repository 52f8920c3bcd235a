/*
 * Reads the lists of an RTF document and writes them as the numbering of a Word document.
 * `readLists` stores the finished XML of the levels by list id, `readOverrides` records which
 * number stands for which list, and `plainList` adds lists that old paragraphs describe
 * themselves. `toXml` joins all of it, so it has to come last. Fonts and colours are looked up
 * while levels are built, and therefore have to be read before.
 */
import { escapeXml10Attribute } from '@/ooxml'
import { BorderBox } from './borders'
import { cleaned, type RtfColors, type RtfFonts } from './definitions'
import { listNumber, paragraphElements, ParagraphWords, plainParagraph } from './paragraph-format'
import { findGroup, groupsOf, purposeOf, type RtfGroup, wordValue } from './syntax'
import { changeText, differenceOf, plainText, textElements } from './text-format'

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
/**
 * Both are indexed by the number in the file: alignment 2 is "right", and 1 for what follows is
 * "space".
 */
const ALIGNS = ['left', 'center', 'right']
const FOLLOWED_BY = ['tab', 'space', 'nothing']

/** An old list of one paragraph: its letters or numbers stand in the paragraph itself. */
export interface PlainList {
  readonly isBullet: boolean
  readonly text: string
  readonly font: number | undefined
  readonly kind: number
  readonly start: number
}

export class RtfLists {
  /** Levels by the list's number. */
  private readonly lists = new Map<number, string>()
  /**
   * In the order read; `list` is a key of `lists`, though that list may not exist.
   */
  private readonly overrides: { readonly number: number; readonly list: number; readonly starts: string }[] = []
  /**
   * Numbers already given to plain lists, by a key made of their look.
   */
  private readonly plain = new Map<string, number>()

  constructor(
    private readonly fonts: RtfFonts,
    private readonly colors: RtfColors,
  ) {}

  readLists(table: RtfGroup): void {
    for (const list of groupsOf(table)) {
      const levels = groupsOf(list).filter((group) => purposeOf(group).word === 'listlevel')
      // Word knows nine levels, 0 to 8; further ones are dropped. A list with an id seen before
      // replaces the earlier one.
      this.lists.set(
        wordValue(list, 'listid') ?? 0,
        levels
          .slice(0, 9)
          .map((level, index) => this.level(level, index))
          .join(''),
      )
    }
  }

  readOverrides(table: RtfGroup): void {
    for (const one of groupsOf(table)) {
      const starts = groupsOf(one)
        .filter((group) => purposeOf(group).word === 'lfolevel')
        .map((level, index) => {
          const start = wordValue(level, 'levelstartat')
          // An empty string keeps the place of a level without a start, so that the index of the
          // next one stays right.
          return start === undefined
            ? ''
            : `<w:lvlOverride w:ilvl="${index}"><w:startOverride w:val="${start}"/></w:lvlOverride>`
        })
      this.overrides.push({
        number: wordValue(one, 'ls') ?? 0,
        list: wordValue(one, 'listid') ?? 0,
        starts: starts.join(''),
      })
    }
  }

  /**
   * A number counts only if the list it points to was read as well.
   */
  has(number: number | undefined): boolean {
    return this.overrides.some((one) => one.number === number && this.lists.has(one.list))
  }

  /** The number of the list that old paragraphs of the same look share. */
  plainList({ isBullet, text, font, kind, start }: PlainList): number {
    // Any difference in look makes another list: the same bullet in two fonts gets two numbers.
    const key = JSON.stringify([isBullet, text, font, kind, start])
    const known = this.plain.get(key)
    if (known) return known
    // One above the highest number in use: after 1 and 4 comes 5, and without overrides 1. The
    // override table has to be read before, or it could bring the same number again.
    const number = Math.max(0, ...this.overrides.map((one) => one.number)) + 1
    const name = this.fonts.nameOf(font)
    // Only a bullet needs its font, since its letter may mean another picture elsewhere.
    const look =
      isBullet && name ? `<w:rPr><w:rFonts w:ascii="${name}" w:hAnsi="${name}" w:hint="default"/></w:rPr>` : ''
    // Number 5 is stored under -5, so each plain list has its own entry.
    const id = -number
    this.lists.set(
      id,
      `<w:lvl w:ilvl="0"><w:start w:val="${start}"/><w:numFmt w:val="${isBullet ? 'bullet' : (NUMBERS[kind] ?? 'decimal')}"/>` +
        `<w:lvlText w:val="${escapeXml10Attribute(cleaned(text))}"/><w:lvlJc w:val="left"/>${look}</w:lvl>`,
    )
    // With an override of its own, the list is found by `has` and written by `toXml` like those
    // from the tables.
    this.overrides.push({ number, list: id, starts: '' })
    this.plain.set(key, number)
    return number
  }

  private level(group: RtfGroup, index: number): string {
    const paragraph = plainParagraph()
    const text = plainText()
    const words = new ParagraphWords(new BorderBox())
    for (const node of group.nodes) {
      if (node.kind !== 'word') continue
      // `changeText` goes first and says whether the word was its own; the rest is tried as a
      // paragraph word.
      if (!changeText(text, node.word, node.value)) words.change(paragraph, node.word, node.value)
    }
    const number = (word: string) => wordValue(group, word)
    const kind = number('levelnfcn') ?? number('levelnfc') ?? 0
    const layout = differenceOf(paragraphElements(paragraph, this.colors), new Map(), {}, ['tabs', 'ind'])
    // Compared with plain text, so that the level carries just what differs from it.
    const look = differenceOf(
      textElements(text, this.fonts, this.colors),
      textElements(plainText(), this.fonts, this.colors),
      {},
    )
    // The order of the elements is fixed by the WordprocessingML schema: start, format, suffix,
    // text, alignment, then paragraph and text properties. Unknown kinds fall back to "decimal",
    // unknown alignments to "left".
    return (
      `<w:lvl w:ilvl="${index}"><w:start w:val="${number('levelstartat') ?? 1}"/><w:numFmt w:val="${NUMBERS[kind] ?? 'decimal'}"/>` +
      `<w:suff w:val="${FOLLOWED_BY[number('levelfollow') ?? 0] ?? 'tab'}"/>` +
      `<w:lvlText w:val="${escapeXml10Attribute(this.levelText(group, text.font))}"/>` +
      `<w:lvlJc w:val="${ALIGNS[number('leveljcn') ?? number('leveljc') ?? 0] ?? 'left'}"/>` +
      `${layout ? `<w:pPr>${layout}</w:pPr>` : ''}${look ? `<w:rPr>${look}</w:rPr>` : ''}</w:lvl>`
    )
  }

  /** The text begins with its length; small numbers in it stand for the numbers of levels. */
  private levelText(group: RtfGroup, font: number | undefined): string {
    const content = findGroup(group, 'leveltext')
    let text = ''
    let skipped = 0
    for (const node of content?.nodes ?? []) {
      if (node.kind === 'word' && node.word === 'u') {
        text += String.fromCharCode((node.value ?? 0) & 0xffff)
        // The byte that follows stands in for the same letter and is left out of the next text.
        skipped = 1
      } else if (node.kind === 'text') {
        const isFirst = text === ''
        const bytes = node.bytes.subarray(skipped)
        skipped = 0
        let at = 0
        for (const [place, byte] of bytes.entries()) {
          // Bytes from 0 to 8 are places for level numbers, and the first byte of all is the
          // length, whatever its value. So 4, 0, ".", 1, ".", ";" becomes "\0%1.%2.;".
          if (byte > 8 && !(isFirst && place === 0)) continue
          text += this.fonts.decode(bytes.subarray(at, place), font)
          text += isFirst && place === 0 ? '\0' : `%${byte + 1}`
          at = place + 1
        }
        text += this.fonts.decode(bytes.subarray(at), font)
      }
    }
    // Drops the mark for the length and everything from the last semicolon on: "%1.%2." is left.
    return cleaned(text.slice(1).replace(/;[^;]*$/, ''))
  }

  toXml(): string {
    // Ids from the file are replaced by 0, 1, 2 and so on, in the order in which the lists were
    // stored.
    const ids = new Map([...this.lists.keys()].map((list, index) => [list, index]))
    const lists = [...this.lists].map(
      ([list, levels]) =>
        `<w:abstractNum w:abstractNumId="${ids.get(list)}"><w:multiLevelType w:val="multilevel"/>${levels}</w:abstractNum>`,
    )
    // An override without its list is left out, as it would point to an abstract list that isn't
    // written.
    const numbers = this.overrides
      .filter(({ list }) => ids.has(list))
      .map(
        ({ number, list, starts }) =>
          `<w:num w:numId="${listNumber(number)}"><w:abstractNumId w:val="${ids.get(list)}"/>${starts}</w:num>`,
      )
    // The schema wants all abstract lists ahead of the numbers that use them.
    return lists.join('') + numbers.join('')
  }
}
