import {
  chosenXmlBranch,
  officeNamespace,
  parseXmlElement,
  xmlChild,
  xmlChildren,
  type XmlElement,
  xmlNumber,
} from '@/ooxml'

/** An element of a small or middling part. Names of the main namespace have no prefix. */
export type XmlNode = XmlElement
export { parseXmlElement as parseXmlTree, xmlChild as childOf, xmlChildren as childrenOf, xmlNumber as numberOf }

export const MAIN_NAMESPACE = officeNamespace('x')!

/** An element that was cut out of a spreadsheet part in which `prefix` stands for the main namespace. */
export function parseFragment(source: string, prefix: string): XmlNode {
  const declaration = prefix ? `xmlns:${prefix}` : 'xmlns'
  return parseXmlElement(`<part ${declaration}="${MAIN_NAMESPACE}">${source}</part>`).children[0]!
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

/** Slicers of tables (sle15) aren't shown: the other branch is a box that says so for another program. */
const UNDERSTOOD = new Set([
  'sle15',
  'x14',
  'x15',
  'a14',
  'xdr',
  'c14',
  'v',
  'xm',
  'x14ac',
  'wps',
  'cx1',
  'cx2',
  'cx4',
  'cx6',
])

/** The children, with the branch that is meant for us in place of each choice. */
export function* contentOf(node: XmlNode | undefined): Generator<XmlNode, void> {
  for (const child of node?.children ?? []) {
    if (child.name !== 'mc:AlternateContent') yield child
    else yield* contentOf(chosenXmlBranch(child, UNDERSTOOD))
  }
}
