/*
 * Turns the attribute text of a row into a RowFormat and back. Styles are held one above their
 * number in the file, so that 0 or undefined can mean none, and attributes without a field of
 * their own are collected as text and written back as they were.
 */
import type { RowFormat } from '../store'
import { isOn, numberOf } from './xml-tree'

const ATTRIBUTE = /\s([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g

/** Reads the attributes of a row, without its number. */
export function readRowFormat(attributes: string): RowFormat {
  const format: { -readonly [Name in keyof RowFormat]: RowFormat[Name] } = {}
  let hasStyle = false
  let rest = ''
  for (const [source, name, one, other] of attributes.matchAll(ATTRIBUTE)) {
    const value = one ?? other
    if (name === 'ht') format.height = numberOf(value)
    else if (name === 'customHeight') format.customHeight = isOn(value)
    else if (name === 'hidden') format.hidden = isOn(value)
    else if (name === 's') format.style = Number(value) + 1
    else if (name === 'customFormat') hasStyle = isOn(value)
    else if (name === 'outlineLevel') format.outline = Number(value)
    else if (name === 'collapsed') format.collapsed = isOn(value)
    else rest += source
  }
  // Attributes can come in any order, so this has to wait for the end of the loop: s="4" becomes
  // style 5, but is dropped unless customFormat is on.
  if (!hasStyle) delete format.style
  if (rest) format.attributes = rest
  return format
}

/** `styleIndex` gives the number of a format in the file. */
export function writeRowFormat(format: RowFormat, styleIndex: (style: number) => number): string {
  const { height, customHeight, hidden, filtered, style, outline, collapsed, attributes = '' } = format
  return (
    (style ? ` s="${styleIndex(style - 1)}" customFormat="1"` : '') +
    (height === undefined ? '' : ` ht="${height}"`) +
    (customHeight ? ' customHeight="1"' : '') +
    (hidden || filtered ? ' hidden="1"' : '') +
    (outline ? ` outlineLevel="${outline}"` : '') +
    (collapsed ? ' collapsed="1"' : '') +
    attributes
  )
}
