import { parseElement, type XmlElement } from '../xml/element'

/** Paragraphs in reading order, those in tables and controls too, but none inside of others. */
const paragraphsIn = ({ children }: XmlElement): XmlElement[] =>
  children.flatMap((child) => (child.name === 'w:p' ? [child] : paragraphsIn(child)))

const textOf = (element: XmlElement): string =>
  element.name === 'w:t' ? element.text : element.children.map(textOf).join('')

/**
 * A note that was written as a list of paragraphs, with the tables that some of them stood in. They stay unless their own
 * paragraphs were taken apart.
 */
export function withNoteTables(before: string, written: string): string {
  const [old, now] = [parseElement(before), parseElement(written)]
  const first = old.children.findIndex(({ name }) => name === 'w:tbl')
  if (first < 0 || now.children.some(({ name }) => name !== 'w:p')) return written
  const held = old.children.slice(first, old.children.findLastIndex(({ name }) => name === 'w:tbl') + 1)
  const inTables = held.flatMap((one) => (one.name === 'w:p' ? [one] : paragraphsIn(one)))
  const isSame = (from: number) =>
    inTables.every((one, index) => textOf(one) === textOf(now.children[from + index] ?? one))
  const above = old.children.slice(0, first).flatMap((one) => (one.name === 'w:p' ? [one] : paragraphsIn(one))).length
  const isWhole = paragraphsIn(old).length === now.children.length
  const places = now.children.flatMap((_, from) => (from + inTables.length <= now.children.length ? [from] : []))
  const start = isWhole ? above : places.find(isSame)
  if (start === undefined) return written
  const next = now.children.slice(start, start + inTables.length)
  let tables = ''
  let at = held[0]!.start
  for (const [index, one] of inTables.entries()) {
    tables += before.slice(at, one.start) + written.slice(next[index]!.start, next[index]!.end)
    at = one.end
  }
  tables += before.slice(at, held.at(-1)!.end)
  return written.slice(0, next[0]!.start) + tables + written.slice(next.at(-1)!.end)
}
