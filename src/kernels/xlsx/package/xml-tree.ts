import { XmlScanner } from '@/ooxml'

/** An element of a small or middling part. Names have the prefixes of `PREFIXES`, whatever the file uses. */
export interface XmlNode {
  readonly name: string
  readonly attributes: Readonly<Record<string, string>>
  readonly children: readonly XmlNode[]
  /** The element's own characters, without those of its children. */
  readonly text: string
  /** Source offsets of the whole element, and of what stands between its tags. */
  readonly start: number
  readonly end: number
  readonly contentStart: number
  readonly contentEnd: number
}

const OFFICE = 'http://schemas.openxmlformats.org'
const STRICT = 'http://purl.oclc.org/ooxml'
const MICROSOFT = 'http://schemas.microsoft.com/office'

export const MAIN_NAMESPACE = `${OFFICE}/spreadsheetml/2006/main`

export const PREFIXES: Readonly<Record<string, string>> = {
  [MAIN_NAMESPACE]: '',
  [`${STRICT}/spreadsheetml/main`]: '',
  [`${OFFICE}/officeDocument/2006/relationships`]: 'r',
  [`${STRICT}/officeDocument/relationships`]: 'r',
  [`${OFFICE}/drawingml/2006/main`]: 'a',
  [`${STRICT}/drawingml/main`]: 'a',
  [`${OFFICE}/drawingml/2006/spreadsheetDrawing`]: 'xdr',
  [`${STRICT}/drawingml/spreadsheetDrawing`]: 'xdr',
  [`${OFFICE}/drawingml/2006/chart`]: 'c',
  [`${STRICT}/drawingml/chart`]: 'c',
  [`${OFFICE}/markup-compatibility/2006`]: 'mc',
  [`${MICROSOFT}/spreadsheetml/2009/9/main`]: 'x14',
  [`${MICROSOFT}/spreadsheetml/2010/11/main`]: 'x15',
  [`${MICROSOFT}/excel/2006/main`]: 'xm',
  [`${MICROSOFT}/drawing/2014/chartex`]: 'cx',
  [`${MICROSOFT}/spreadsheetml/2018/threadedcomments`]: 'tc',
  [`${MICROSOFT}/spreadsheetml/2017/dynamicarray`]: 'xda',
  'http://schemas.openxmlformats.org/package/2006/relationships': '',
  'http://schemas.openxmlformats.org/package/2006/content-types': '',
}

interface OpenNode {
  name: string
  attributes: Record<string, string>
  children: XmlNode[]
  text: string
  start: number
  end: number
  contentStart: number
  contentEnd: number
}

/** The root element of a document. */
export function parseXmlTree(source: string | Uint8Array): XmlNode {
  const xml = new XmlScanner(source, { prefixes: PREFIXES })
  const open: OpenNode[] = []
  let root: XmlNode | undefined
  while (xml.next()) {
    const parent = open.at(-1)
    if (xml.kind === 'start') {
      const attributes: Record<string, string> = {}
      for (let i = 0; i < xml.attributeCount; i++) attributes[xml.attributeName(i)] = xml.attributeValue(i)
      const { name, start, end } = xml
      const node = { name, attributes, children: [], text: '', start, end, contentStart: end, contentEnd: end }
      if (parent) parent.children.push(node)
      else root = node
      open.push(node)
    } else if (xml.kind === 'end') {
      const node = open.pop()!
      node.contentEnd = xml.start
      node.end = xml.end
    } else if (parent && (xml.kind === 'text' || xml.kind === 'cdata')) parent.text += xml.characters
  }
  if (!root) throw new Error('The document is empty')
  return root
}

/** An element that was cut out of a spreadsheet part in which `prefix` stands for the main namespace. */
export function parseFragment(source: string, prefix: string): XmlNode {
  const declaration = prefix ? `xmlns:${prefix}` : 'xmlns'
  return parseXmlTree(`<part ${declaration}="${MAIN_NAMESPACE}">${source}</part>`).children[0]!
}

export function childOf(node: XmlNode | undefined, name: string): XmlNode | undefined {
  return node?.children.find((child) => child.name === name)
}

export function childrenOf(node: XmlNode | undefined, name: string): readonly XmlNode[] {
  return node?.children.filter((child) => child.name === name) ?? []
}

/** The `val` attribute of a child, of which many settings consist. */
export function valueOf(node: XmlNode | undefined, name: string): string | undefined {
  return childOf(node, name)?.attributes.val
}

/** "1" and "true"; `absent` when there is no such attribute. */
export function isOn(value: string | undefined, absent = false): boolean {
  return value === undefined ? absent : value === '1' || value === 'true' || value === 'on'
}

/** Whether a child switches something on: `<b/>`, `<b val="1"/>`. */
export function hasSwitch(node: XmlNode | undefined, name: string): boolean {
  const child = childOf(node, name)
  return child !== undefined && isOn(child.attributes.val, true)
}

export function numberOf(value: string | undefined): number | undefined {
  if (value === undefined || value.trim() === '') return undefined
  const number = Number(value)
  return Number.isFinite(number) ? number : undefined
}

/** Elements of that name anywhere below the node, in document order. */
export function* descendantsOf(node: XmlNode | undefined, name: string): Generator<XmlNode, void> {
  for (const child of node?.children ?? []) {
    if (child.name === name) yield child
    else yield* descendantsOf(child, name)
  }
}

const UNDERSTOOD = new Set(['x14', 'x15', 'a14', 'xdr', 'c14', 'v', 'xm', 'x14ac', 'wps'])

/** The children, with the branch that is meant for us in place of each choice. */
export function* contentOf(node: XmlNode | undefined): Generator<XmlNode, void> {
  for (const child of node?.children ?? []) {
    if (child.name !== 'mc:AlternateContent') yield child
    else {
      const chosen =
        child.children.find(
          ({ name, attributes }) =>
            name === 'mc:Choice' && (attributes.Requires ?? '').split(/\s+/).every((prefix) => UNDERSTOOD.has(prefix)),
        ) ?? childOf(child, 'mc:Fallback')
      yield* contentOf(chosen)
    }
  }
}
