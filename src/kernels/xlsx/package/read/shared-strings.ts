import type { TextRun } from '@/spreadsheet/session/model'
import { scanOfficeXml, type XmlScanner } from '@/ooxml'
import type { TextTable } from '../../store'
import type { Palette } from '../../styles/color'
import { readFont } from '../../styles/font'
import { unescapeCellText } from '../cell-text'
import type { Steps } from '@/kernels/frame'
import { childOf, childrenOf, parseFragment, type XmlNode } from '../xml-tree'

const TEXTS_AT_ONCE = 10_000

/** Reads the shared texts, piece by piece, into the table. Formatted ones keep their runs. */
export function* readSharedStrings(
  pieces: Iterable<Uint8Array>,
  palette: Palette,
  table: TextTable,
  anchorNames: readonly string[] = [],
): Steps<void> {
  const xml = scanOfficeXml(pieces)
  while (xml.next()) {
    if (xml.kind !== 'start' || xml.name !== 'si') continue
    readItem(xml, palette, table, anchorNames)
    if (table.size % TEXTS_AT_ONCE === 0) yield
  }
}

function readItem(xml: XmlScanner, palette: Palette, table: TextTable, anchorNames: readonly string[]): void {
  const item = xml.depth
  const anchors: Record<string, string> = {}
  const collect = () => {
    for (let i = 0; i < xml.attributeCount; i++) {
      const name = xml.attributeName(i)
      if (anchorNames.includes(name)) anchors[name] = xml.attributeValue(i)
    }
  }
  if (anchorNames.length) collect()
  let text = ''
  let runs: TextRun[] | undefined
  while (xml.nextChild(item)) {
    if (anchorNames.length) collect()
    // Phonetic texts (`rPh`) are no part of what the cell says.
    if (xml.name === 't') text += unescapeCellText(xml.readText())
    else if (xml.name === 'r') {
      const run = readRun(xml, palette)
      ;(runs ??= []).push(run)
      text += run.text
    }
  }
  const number = table.append(text, runs)
  if (Object.keys(anchors).length) table.setAnchors(number, anchors)
}

/** Reads a run element at which the scanner stands. */
function readRun(xml: XmlScanner, palette: Palette): TextRun {
  const run = xml.depth
  let text = ''
  let font = {}
  while (xml.nextChild(run)) {
    if (xml.name === 't') text += unescapeCellText(xml.readText())
    else if (xml.name === 'rPr') font = readFont(readNode(xml), palette)
  }
  return Object.keys(font).length ? { text, font } : { text }
}

/** The element at which the scanner stands, with its children, for settings of a few words. */
function readNode(xml: XmlScanner): XmlNode {
  const attributes: Record<string, string> = {}
  for (let i = 0; i < xml.attributeCount; i++) attributes[xml.attributeName(i)] = xml.attributeValue(i)
  const { name, start, depth } = xml
  const children: XmlNode[] = []
  while (xml.nextChild(depth)) children.push(readNode(xml))
  return { name, attributes, children, text: '', start, end: start, contentStart: start, contentEnd: start }
}

/** Reads the text that stands in a cell itself, an `is` element written with the given prefix. */
export function readInlineText(
  source: string,
  prefix: string,
  palette: Palette,
): { readonly text: string; readonly runs?: readonly TextRun[] } {
  const node = parseFragment(source, prefix)
  const textOf = (parent: XmlNode) =>
    unescapeCellText(
      childrenOf(parent, 't')
        .map((child) => child.text)
        .join(''),
    )
  const runs = childrenOf(node, 'r').map((run): TextRun => {
    const properties = childOf(run, 'rPr')
    return properties ? { text: textOf(run), font: readFont(properties, palette) } : { text: textOf(run) }
  })
  return runs.length ? { text: textOf(node) + runs.map((run) => run.text).join(''), runs } : { text: textOf(node) }
}
