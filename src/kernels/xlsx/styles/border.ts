/*
 * Translates cell borders between the file's XML and `CellBorders`, one side at a time in both
 * directions. Colours go through `readColor` and `writeColor`, so a side keeps its resolved colour
 * and, where there is one, its source. The diagonal is split in the file: its line is a child
 * element, its directions are attributes of the border element itself.
 */
import type { CellBorder, CellBorders } from '@/spreadsheet/session/model'
import { attributeText } from '@/ooxml'
import { childOf, isOn, type XmlNode } from '../package/xml-tree'
import { type Palette, readColor, writeColor } from './color'

/** Reads a `border` element; undefined when it draws nothing. */
export function readBorders(node: XmlNode | undefined, palette: Palette): CellBorders | undefined {
  const side = (name: string, other?: string): CellBorder | undefined => {
    // `other` counts only when the first element is missing: a `left` without a style still hides
    // a `start` that has one.
    const element = childOf(node, name) ?? (other ? childOf(node, other) : undefined)
    const style = element?.attributes.style
    if (!style || style === 'none') return undefined
    const color = readColor(childOf(element, 'color'), palette)
    return { style, ...(color ? { color: color.color } : {}), ...(color?.source ? { colorSource: color.source } : {}) }
  }
  const left = side('left', 'start')
  const right = side('right', 'end')
  const top = side('top')
  const bottom = side('bottom')
  const line = side('diagonal')
  const up = isOn(node?.attributes.diagonalUp)
  const down = isOn(node?.attributes.diagonalDown)
  // One line serves both directions, so a diagonal with a style but no direction draws nothing and
  // is dropped.
  const diagonal = line && (up || down) ? { ...line, ...(up ? { up } : {}), ...(down ? { down } : {}) } : undefined
  if (!(left || right || top || bottom || diagonal)) return undefined
  return {
    ...(top ? { top } : {}),
    ...(bottom ? { bottom } : {}),
    ...(left ? { left } : {}),
    ...(right ? { right } : {}),
    ...(diagonal ? { diagonal } : {}),
  }
}

export function writeBorders(borders: CellBorders): string {
  const side = (name: 'left' | 'right' | 'top' | 'bottom' | 'diagonal') => {
    const border = borders[name]
    if (!border?.style) return `<${name}/>`
    // With neither colour nor source `writeColor` gives an empty string; the automatic colour
    // written instead reads back as black with an `auto` source.
    return `<${name} style="${attributeText(border.style)}">${writeColor('color', border.color, border.colorSource) || '<color auto="1"/>'}</${name}>`
  }
  const { diagonal } = borders
  const directions = (diagonal?.up ? ' diagonalUp="1"' : '') + (diagonal?.down ? ' diagonalDown="1"' : '')
  return `<border${directions}>${side('left')}${side('right')}${side('top')}${side('bottom')}${side('diagonal')}</border>`
}
