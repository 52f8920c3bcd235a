import type { ListLevel, ListSheet } from '../document/lists'
import { plainParagraph } from '../document/paragraph-format'
import { plainText } from '../document/text-format'
import { type DocFile, T, utf16, viewOf } from './file'
import { changeParagraph } from './paragraph-properties'
import { propertiesOf } from './properties'
import { changeText } from './text-properties'

const LIST = 28
const NOTHING = new Uint8Array(0)

/** Lists stand one after another, and behind them the levels of all. */
export function readLists(file: DocFile, lists: ListSheet): void {
  const table = file.part(T.lists)
  if (table.length >= 2) {
    const view = viewOf(table)
    const levels = new LevelReader(file.after(T.lists))
    for (let index = 0; index < view.getUint16(0, true); index++) {
      const at = 2 + index * LIST
      if (at + LIST > table.length) break
      const count = table[at + 26]! & 1 ? 1 : 9
      lists.add(
        view.getInt32(at, true),
        Array.from({ length: count }, () => levels.next()).filter((level) => level !== undefined),
      )
    }
  }
  readNumbers(file.part(T.listNumbers), lists)
}

/** The numbers by which paragraphs know lists, and behind them where levels begin anew. */
function readNumbers(table: Uint8Array, lists: ListSheet): void {
  if (table.length < 4) return
  const view = viewOf(table)
  const count = Math.min(view.getUint32(0, true), Math.floor((table.length - 4) / 16))
  let at = 4 + count * 16
  const levels = new LevelReader(table)
  for (let index = 0; index < count; index++) {
    const place = 4 + index * 16
    const starts = new Map<number, number>()
    at += 4
    for (let changes = table[place + 12]!; changes > 0 && at + 8 <= table.length; changes--) {
      const flags = view.getUint32(at + 4, true)
      if (flags & 16) starts.set(flags & 15, view.getInt32(at, true))
      at += 8
      if (!(flags & 32)) continue
      levels.at = at
      const level = levels.next()
      if (level && flags & 16) starts.set(flags & 15, level.start)
      at = levels.at
    }
    lists.number(index + 1, view.getInt32(place, true), starts)
  }
}

class LevelReader {
  at = 0

  constructor(private readonly data: Uint8Array) {}

  next(): ListLevel | undefined {
    const { data, at } = this
    if (at + 30 > data.length) return undefined
    const view = viewOf(data)
    const [lettersLength, layoutLength] = [data[at + 24]!, data[at + 25]!]
    const layout = at + 28
    const letters = layout + layoutLength
    const text = letters + lettersLength
    if (text + 2 > data.length) return undefined
    const length = view.getUint16(text, true)
    this.at = text + 2 + length * 2
    const paragraph = plainParagraph()
    for (const one of propertiesOf(data.subarray(layout, letters), NOTHING)) changeParagraph(paragraph, one)
    const look = plainText()
    for (const one of propertiesOf(data.subarray(letters, text), NOTHING)) changeText(look, one, look)
    return {
      start: view.getInt32(at, true),
      kind: data[at + 4]!,
      align: data[at + 5]! & 3,
      followedBy: data[at + 15]!,
      // Small numbers stand for the numbers of levels.
      text: [...utf16(data.subarray(text + 2, this.at))]
        .map((letter) => (letter < '\t' ? `%${letter.charCodeAt(0) + 1}` : letter))
        .join(''),
      paragraph,
      look,
    }
  }
}
