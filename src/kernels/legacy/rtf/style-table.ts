/*
 * Fills a style sheet from the groups of a style table. Every group starts from plain formats; its
 * words change them in place, and its direct text gathers into the name. Table styles and the
 * default character font are passed over.
 */
import { plainParagraph } from '../document/paragraph-format'
import type { StyleSheet } from '../document/styles'
import { plainText } from '../document/text-format'
import { BorderBox } from './border-words'
import type { RtfFonts } from './definitions'
import { ParagraphWords } from './paragraph-words'
import { groupsOf, type RtfGroup } from './syntax'
import { changeText } from './text-words'

/** Stands for no style. */
const NONE = 222

export function readStyles(table: RtfGroup, fonts: RtfFonts, styles: StyleSheet): void {
  for (const group of groupsOf(table)) {
    const paragraph = plainParagraph()
    const text = plainText(fonts.first)
    // Made anew for each group and shared with ParagraphWords, so borders of one style do not
    // reach the next.
    const borders = new BorderBox()
    const words = new ParagraphWords(borders)
    let [kind, number, name] = ['s', 0, '']
    let basedOn: number | undefined
    let next: number | undefined
    for (const node of group.nodes) {
      if (node.kind === 'text') name += fonts.decode(node.bytes, undefined)
      if (node.kind !== 'word') continue
      const { word, value } = node
      // The first branch that takes a word ends the search. It must come before changeText, which
      // would otherwise take cs as a format of the text.
      if (word === 's' || word === 'cs' || word === 'ts') [kind, number] = [word, value ?? 0]
      else if (word === 'sbasedon') basedOn = value
      else if (word === 'snext') next = value
      else if (!changeText(text, word, value) && !words.change(paragraph, word, value)) borders.change(word, value)
    }
    if (kind === 'ts' || (kind === 'cs' && /^default paragraph font/i.test(name))) continue
    // The name ends at its first semicolon, so "heading 1;" becomes "heading 1", and an empty one
    // becomes "Style" with its number. A base of 222 is dropped like a missing one.
    styles.add({
      kind: kind === 's' ? 'paragraph' : 'character',
      number,
      name: name.replace(/;.*/s, '').trim() || `Style ${number}`,
      ...(basedOn === undefined || basedOn === NONE ? {} : { basedOn }),
      ...(next === undefined ? {} : { next }),
      paragraph,
      text,
    })
  }
}
