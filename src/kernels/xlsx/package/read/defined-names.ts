import type { SheetSettings } from '../../store'
import type { NameRecord } from '../../store'
import { areaName, parseArea } from '../references'
import { childOf, childrenOf, isOn, type XmlNode } from '../xml-tree'

const BUILT_IN = '_xlnm.'

/** Names of the workbook part. `numbers` are those of all its sheets, also of those that are no worksheets. */
export function readDefinedNames(root: XmlNode, numbers: readonly number[]): NameRecord[] {
  return childrenOf(childOf(root, 'definedNames'), 'definedName').flatMap(({ attributes, text }): NameRecord[] => {
    const { name, localSheetId, hidden, ...rest } = attributes
    const sheet = localSheetId === undefined ? undefined : numbers[Number(localSheetId)]
    if (!name || (localSheetId !== undefined && sheet === undefined)) return []
    // Those of other namespaces would need their declarations.
    const others = Object.fromEntries(Object.entries(rest).filter(([key]) => !/[:]|^xmlns/.test(key)))
    return [
      {
        name,
        source: text,
        ...(sheet === undefined ? {} : { sheet }),
        ...(isOn(hidden) ? { hidden: true } : {}),
        ...(Object.keys(others).length > 0 ? { attributes: others } : {}),
      },
    ]
  })
}

/** Names that stand for settings of a sheet and are no names to people. */
export function isBuiltInName(name: string): boolean {
  return name.startsWith(BUILT_IN)
}

/** What the built-in names of a sheet say: print areas and repeated rows and columns. */
export function readPrintNames(names: readonly NameRecord[], sheet: number): Partial<SheetSettings> {
  const find = (name: string) => names.find((one) => one.sheet === sheet && one.name === BUILT_IN + name)?.source
  const areas = splitReferences(find('Print_Area') ?? '').flatMap((text) => {
    const area = parseArea(text)
    return area ? [areaName(area)] : []
  })
  const titles = splitReferences(find('Print_Titles') ?? '')
  const rows = titles.find((text) => /^\$?\d+:\$?\d+$/.test(text))
  const columns = titles.find((text) => /^\$?[A-Z]+:\$?[A-Z]+$/i.test(text))
  return {
    ...(areas.length ? { printArea: areas } : {}),
    ...(rows ? { printTitleRows: rows } : {}),
    ...(columns ? { printTitleColumns: columns } : {}),
  }
}

/** The references of a list such as `'My, sheet'!$A$1:$B$2,Other!$1:$2`, without their sheets. */
function splitReferences(source: string): string[] {
  const parts = source.match(/(?:'(?:[^']|'')*'|[^,'])+/g) ?? []
  return parts.map((part) => part.slice(part.lastIndexOf('!') + 1).trim()).filter(Boolean)
}
