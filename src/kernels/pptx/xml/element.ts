import { chosenXmlBranch, parseXmlElement, xmlChild, xmlChildren, type XmlElement, xmlNumber, xmlShare } from '@/ooxml'

export type { XmlElement }
export {
  parseXmlElement as parseElement,
  xmlChild as childOf,
  xmlChildren as childrenNamed,
  xmlNumber as numberOf,
  xmlShare as shareOf,
}

type Maybe = XmlElement | undefined

/** Follows a path of child names. */
export function findIn(element: Maybe, ...names: readonly string[]): XmlElement | undefined {
  let at = element
  for (const name of names) at = xmlChild(at, name)
  return at
}

/** The first element of a name, however deep. */
export function descendant(element: Maybe, name: string): XmlElement | undefined {
  for (const child of element?.children ?? []) {
    const found = child.name === name ? child : descendant(child, name)
    if (found) return found
  }
  return undefined
}

/** A child by its local name: shapes have the same parts in several namespaces. */
export function childNamed(element: Maybe, local: string): XmlElement | undefined {
  if (!element) return undefined
  for (const child of element.children) {
    const { name } = child
    if (name.length > local.length && name.endsWith(local) && name.charCodeAt(name.length - local.length - 1) === 58) {
      return child
    }
  }
  return undefined
}

/** The content of an extension by the name of its element. */
export function extensionOf(element: Maybe, name: string): XmlElement | undefined {
  const list = childNamed(element, 'extLst')
  for (const extension of list?.children ?? []) {
    const found = xmlChild(extension, name)
    if (found) return found
  }
  return undefined
}

export const isOn = (value: string | undefined): boolean => value === '1' || value === 'true' || value === 'on'

/** A flag that may be absent. */
export const flagOf = (value: string | undefined): boolean | undefined =>
  value === undefined ? undefined : isOn(value)

const LENGTH = /^\s*([+-]?(?:\d+\.?\d*|\.\d+))\s*(mm|cm|in|pt|pc|pi)?\s*$/
const EMU_BY_UNIT: Readonly<Record<string, number>> = {
  mm: 36_000,
  cm: 360_000,
  in: 914_400,
  pt: 12_700,
  pc: 152_400,
  pi: 152_400,
}

/** English metric units, or a number with its unit, as pixels. */
export function pixelsOf(text: string | undefined): number | undefined {
  if (text === undefined) return undefined
  const plain = Number(text)
  if (Number.isFinite(plain) && text !== '') return plain / 9525
  const match = LENGTH.exec(text)
  return match ? (Number(match[1]) * (EMU_BY_UNIT[match[2] ?? ''] ?? 1)) / 9525 : undefined
}

/** What we can show of the newer markup; models in three dimensions are shown by their picture. */
const UNDERSTOOD = new Set(
  'p14 p15 p16 p159 p188 a14 m14 a16 asvg ahyp cx cx1 cx2 cx4 c14 c16r2 c16r3 aink iact'.split(' '),
)

export const chosenBranch = (element: XmlElement): XmlElement | undefined => chosenXmlBranch(element, UNDERSTOOD)

/** The children, with the chosen branch in the place of each choice. */
export function contentOf(element: Maybe): readonly XmlElement[] {
  if (!element) return []
  if (!element.children.some((child) => child.name === 'mc:AlternateContent')) return element.children
  return element.children.flatMap((child) =>
    child.name === 'mc:AlternateContent' ? contentOf(chosenBranch(child)) : [child],
  )
}

/** The record without members that say nothing. */
export function defined<T extends object>(record: T): T {
  for (const key in record) {
    if (record[key as keyof T] === undefined) {
      const kept: Record<string, unknown> = {}
      for (const name in record) if (record[name] !== undefined) kept[name] = record[name]
      return kept as T
    }
  }
  return record
}
