/*
 * Lists the data connections, embedded controls and add-in parts of a package by following its
 * relationships from the workbook, from each sheet and from the task panes part. Parts are parsed
 * only to learn names and types, and nothing is written back. A list without entries is left out
 * of the result altogether.
 */
import { decodeXmlBytes, type OpenXmlPackage } from '@/ooxml'
import type { WorkbookState } from '@/spreadsheet/session/model'
import { attempt } from '../damaged-part'
import { childrenOf, isOn, parseXmlTree, type XmlNode } from '../xml-tree'

/** What the file holds beside cells and objects. It is only named; its parts stay as they are. */
export type Inventory = Pick<WorkbookState, 'connections' | 'embeddedControls' | 'addInParts'>

/**
 * The position is the number that a connection's `type` holds, so the order must not change: 5
 * gives `oledb`. The empty entry at 0, like an unknown number, ends as `other`.
 */
const CONNECTION_TYPES = ['', 'odbc', 'dao', 'file', 'web', 'oledb', 'text', 'ado', 'dsp']

export function readInventory(
  file: OpenXmlPackage,
  path: string,
  sheets: Iterable<readonly [key: number, sheet: { readonly path: string; readonly text: string }]>,
): Inventory {
  const connections = readConnections(file, file.relatedPart(path, 'connections'))
  const embeddedControls = [...sheets].flatMap(([key, sheet]) => readControls(file, key, sheet))
  const addInParts = readAddIns(file)
  return {
    ...(connections.length ? { connections } : {}),
    ...(embeddedControls.length ? { embeddedControls } : {}),
    ...(addInParts.length ? { addInParts } : {}),
  }
}

/**
 * A missing path or entry gives undefined, which the callers accept as "nothing there".
 */
function readTree(file: OpenXmlPackage, path: string | undefined): XmlNode | undefined {
  const entry = path === undefined ? undefined : file.get(path)
  return entry && attempt(() => parseXmlTree(decodeXmlBytes(entry.bytes())))
}

function readConnections(
  file: OpenXmlPackage,
  path: string | undefined,
): NonNullable<WorkbookState['connections']>[number][] {
  return childrenOf(readTree(file, path), 'connection').map(({ attributes }, index) => {
    // A connection without an id gets its position counted from 1, as text.
    const { id = String(index + 1), name = '', description, type, refreshOnLoad } = attributes
    return {
      id,
      name,
      ...(description ? { description } : {}),
      type: CONNECTION_TYPES[Number(type)] || 'other',
      refreshOnOpen: isOn(refreshOnLoad),
    }
  })
}

function readControls(
  file: OpenXmlPackage,
  key: number,
  { path, text }: { readonly path: string; readonly text: string },
): NonNullable<WorkbookState['embeddedControls']>[number][] {
  const parts = new Map(
    file.loadRelationships(path).flatMap((one) => (/^(?:ctrlProp|control)$/.test(one.kind) ? [[one.id, one]] : [])),
  )
  // The sheet's text is parsed only if its relationships name a control, which spares the work for
  // other sheets.
  const root = parts.size ? attempt(() => parseXmlTree(text)) : undefined
  const controls = new Map<string, NonNullable<WorkbookState['embeddedControls']>[number]>()
  // The same control can occur more than once in a sheet's XML. The id is made from sheet key and
  // `shapeId`, and the first element with a known relationship wins; later ones are skipped.
  for (const { attributes } of root ? descendants(root, 'control') : []) {
    const part = parts.get(attributes['r:id'] ?? '')
    const id = `control-${key}-${attributes.shapeId}`
    if (!part || controls.has(id)) continue
    // A `control` relationship is enough to call it ActiveX. For `ctrlProp` the type is read from
    // the root of the related part, and `control` is the fallback if that fails.
    const type = part.kind === 'control' ? 'ActiveX' : readTree(file, part.partPath)?.attributes.objectType
    controls.set(id, { id, name: attributes.name ?? '', type: type ?? 'control', sheetId: `sheet-${key}` })
  }
  return [...controls.values()]
}

function readAddIns(file: OpenXmlPackage): NonNullable<WorkbookState['addInParts']>[number][] {
  const panes = file.relatedPart(null, 'webextensiontaskpanes')
  if (!panes) return []
  return file.loadRelationships(panes).flatMap(({ kind, partPath }) => {
    const root = kind === 'webextension' ? readTree(file, partPath) : undefined
    // Only the first `reference` is needed, so the generator is advanced once and the rest of the
    // tree isn't searched.
    const name = root && descendants(root, 'reference').next().value?.attributes.id
    // Relationships of other kinds are listed too, without a name; those that lead to no part are
    // dropped.
    return partPath ? [{ path: partPath, type: kind, ...(name ? { name } : {}) }] : []
  })
}

/** Elements of that name at any depth, whatever their prefix. */
function* descendants(node: XmlNode, name: string): Generator<XmlNode, undefined> {
  // Walks in document order, giving a match before its own descendants. `x:control` and `control`
  // both match "control", since without a colon the slice starts at 0.
  for (const child of node.children) {
    if (child.name.slice(child.name.indexOf(':') + 1) === name) yield child
    yield* descendants(child, name)
  }
}
