import { chosenXmlBranch, readXmlElement, xmlChild, xmlChildren, type XmlElement, xmlNumber, XmlScanner } from '@/ooxml'

/** An element of a small or middling part. Names have the prefixes of `PREFIXES`, whatever the file uses. */
export type XmlNode = XmlElement
export { xmlChild as childOf, xmlChildren as childrenOf, xmlNumber as numberOf }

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
  [`${MICROSOFT}/drawing/2010/slicer`]: 'sle',
  [`${MICROSOFT}/drawing/2014/chartex`]: 'cx',
  [`${MICROSOFT}/spreadsheetml/2018/threadedcomments`]: 'tc',
  [`${MICROSOFT}/spreadsheetml/2017/dynamicarray`]: 'xda',
  'http://schemas.openxmlformats.org/package/2006/relationships': '',
  'http://schemas.openxmlformats.org/package/2006/content-types': '',
}

/** The root element of a document. */
export function parseXmlTree(source: string | Uint8Array): XmlNode {
  const xml = new XmlScanner(source, { prefixes: PREFIXES })
  let root: XmlNode | undefined
  while (xml.next()) if (xml.kind === 'start') root = readXmlElement(xml)
  if (!root) throw new Error('The document is empty')
  return root
}

/** An element that was cut out of a spreadsheet part in which `prefix` stands for the main namespace. */
export function parseFragment(source: string, prefix: string): XmlNode {
  const declaration = prefix ? `xmlns:${prefix}` : 'xmlns'
  return parseXmlTree(`<part ${declaration}="${MAIN_NAMESPACE}">${source}</part>`).children[0]!
}

/** The `val` attribute of a child, of which many settings consist. */
export function valueOf(node: XmlNode | undefined, name: string): string | undefined {
  return xmlChild(node, name)?.attributes.val
}

/** "1" and "true"; `absent` when there is no such attribute. */
export function isOn(value: string | undefined, absent = false): boolean {
  return value === undefined ? absent : value === '1' || value === 'true' || value === 'on'
}

/** Whether a child switches something on: `<b/>`, `<b val="1"/>`. */
export function hasSwitch(node: XmlNode | undefined, name: string): boolean {
  const child = xmlChild(node, name)
  return child !== undefined && isOn(child.attributes.val, true)
}

/** Elements of that name anywhere below the node, in document order. */
export function* descendantsOf(node: XmlNode | undefined, name: string): Generator<XmlNode, void> {
  for (const child of node?.children ?? []) {
    if (child.name === name) yield child
    else yield* descendantsOf(child, name)
  }
}

const UNDERSTOOD = new Set(['x14', 'x15', 'a14', 'xdr', 'c14', 'v', 'xm', 'x14ac', 'wps', 'cx1', 'cx2', 'cx4', 'cx6'])

/** The children, with the branch that is meant for us in place of each choice. */
export function* contentOf(node: XmlNode | undefined): Generator<XmlNode, void> {
  for (const child of node?.children ?? []) {
    if (child.name !== 'mc:AlternateContent') yield child
    else yield* contentOf(chosenXmlBranch(child, UNDERSTOOD))
  }
}
