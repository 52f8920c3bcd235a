/*
 * Turns the list tables of an RTF document into entries of a `ListSheet`. `readLists` adds the
 * levels of each list under its id, and `readListNumbers` ties the numbers that paragraphs use to
 * those ids, with other starts where given. Fonts should be read before, since the text of a level
 * is decoded with them.
 */
import type { ListLevel, ListSheet } from '../document/lists'
import { plainParagraph } from '../document/paragraph-format'
import { plainText } from '../document/text-format'
import { BorderBox } from './border-words'
import type { RtfFonts } from './definitions'
import { ParagraphWords } from './paragraph-words'
import { findGroup, groupsOf, purposeOf, type RtfGroup, wordValue } from './syntax'
import { changeText } from './text-words'

export function readLists(table: RtfGroup, fonts: RtfFonts, lists: ListSheet): void {
  for (const list of groupsOf(table)) {
    const levels = groupsOf(list).filter((group) => purposeOf(group).word === 'listlevel')
    lists.add(
      wordValue(list, 'listid') ?? 0,
      levels.map((level) => readLevel(level, fonts)),
    )
  }
}

export function readListNumbers(table: RtfGroup, lists: ListSheet): void {
  for (const one of groupsOf(table)) {
    const levels = groupsOf(one).filter((group) => purposeOf(group).word === 'lfolevel')
    // Levels without a start still count for the index: if only the second group has one, 5, the
    // map is {1 → 5}.
    const starts = levels.flatMap((level, index): [number, number][] => {
      const start = wordValue(level, 'levelstartat')
      return start === undefined ? [] : [[index, start]]
    })
    lists.number(wordValue(one, 'ls') ?? 0, wordValue(one, 'listid') ?? 0, new Map(starts))
  }
}

function readLevel(group: RtfGroup, fonts: RtfFonts): ListLevel {
  const paragraph = plainParagraph()
  const look = plainText()
  const words = new ParagraphWords(new BorderBox())
  for (const node of group.nodes) {
    if (node.kind !== 'word') continue
    // Text words get the first try; paragraph words see only what `changeText` turns down.
    if (!changeText(look, node.word, node.value)) words.change(paragraph, node.word, node.value)
  }
  const number = (word: string) => wordValue(group, word)
  // The newer `levelnfcn` goes before `levelnfc`, and `leveljcn` before `leveljc`.
  return {
    kind: number('levelnfcn') ?? number('levelnfc') ?? 0,
    start: number('levelstartat') ?? 1,
    align: number('leveljcn') ?? number('leveljc') ?? 0,
    followedBy: number('levelfollow') ?? 0,
    text: levelText(group, look.font, fonts),
    paragraph,
    look,
  }
}

/** The text begins with its length; small numbers in it stand for the numbers of levels. */
function levelText(group: RtfGroup, font: number | undefined, fonts: RtfFonts): string {
  let text = ''
  let skipped = 0
  for (const node of findGroup(group, 'leveltext')?.nodes ?? []) {
    if (node.kind === 'word' && node.word === 'u') {
      text += String.fromCharCode((node.value ?? 0) & 0xffff)
      // The first byte after a `u` word is the substitute for readers without Unicode, and would
      // double the letter.
      skipped = 1
    } else if (node.kind === 'text') {
      const isFirst = text === ''
      const bytes = node.bytes.subarray(skipped)
      skipped = 0
      let at = 0
      for (const [place, byte] of bytes.entries()) {
        // Only the very first byte is a length, even when it is above 8. It becomes "\0", which
        // also keeps `text` from being empty, so no later byte is taken for a length.
        const isLength = isFirst && place === 0
        if (byte > 8 && !isLength) continue
        // The bytes 3, "(", 0, ")", ";" give "\0(%1);", and the last step cuts that to "(%1)".
        text += fonts.decode(bytes.subarray(at, place), font) + (isLength ? '\0' : `%${byte + 1}`)
        at = place + 1
      }
      text += fonts.decode(bytes.subarray(at), font)
    }
  }
  return text.slice(1).replace(/;[^;]*$/, '')
}
