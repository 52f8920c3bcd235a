import type { OpenXmlPackage } from '@/ooxml'
import type { CellValue, ExternalLink } from '@/spreadsheet/session/model'
import { childOf, childrenOf, isOn, parseXmlTree, type XmlNode } from '../xml-tree'

/** Links to other workbooks in the order in which formulas number them, with the values that were last seen there. */
export function readExternalLinks(file: OpenXmlPackage, path: string, root: XmlNode): ExternalLink[] {
  const relationships = file.loadRelationships(path)
  return childrenOf(childOf(root, 'externalReferences'), 'externalReference').map(
    ({ attributes }, index): ExternalLink => {
      const part = relationships.find(({ id }) => id === attributes['r:id'])?.partPath
      const id = `link-${index + 1}`
      const empty = { id, name: id, target: '', sheetNames: [], cachedValues: {} }
      if (!part) return empty
      try {
        const book = childOf(parseXmlTree(file.load(part) ?? ''), 'externalBook')
        const target = file.loadRelationships(part).find((one) => one.id === book?.attributes['r:id'])?.target ?? ''
        const name = decodeName(target.slice(Math.max(target.lastIndexOf('/'), target.lastIndexOf('\\')) + 1))
        const sheetNames = childrenOf(childOf(book, 'sheetNames'), 'sheetName').map((node) => node.attributes.val ?? '')
        const cachedValues: Record<string, Record<string, CellValue>> = {}
        let refreshOnOpen = false
        for (const data of childrenOf(childOf(book, 'sheetDataSet'), 'sheetData')) {
          const sheet = sheetNames[Number(data.attributes.sheetId)]
          if (sheet === undefined) continue
          if (isOn(data.attributes.refreshError)) refreshOnOpen = true
          const values: Record<string, CellValue> = (cachedValues[sheet] = {})
          for (const row of childrenOf(data, 'row')) {
            for (const cell of childrenOf(row, 'cell')) values[cell.attributes.r ?? ''] = readValue(cell)
          }
        }
        const definedNames = childrenOf(childOf(book, 'definedNames'), 'definedName').flatMap(({ attributes: own }) => {
          const sheet = sheetNames[Number(own.sheetId ?? -1)]
          const formula = own.refersTo?.replace(/^=/, '')
          return own.name && formula ? [{ name: own.name, formula, ...(sheet === undefined ? {} : { sheet }) }] : []
        })
        return {
          id,
          name: name || id,
          target,
          sheetNames,
          cachedValues,
          ...(definedNames.length ? { definedNames } : {}),
          ...(refreshOnOpen ? { refreshOnOpen } : {}),
        }
      } catch {
        // A damaged link keeps its number, so that the others keep theirs; its part stays in the file.
        return empty
      }
    },
  )
}

function readValue(cell: XmlNode): CellValue {
  const text = childOf(cell, 'v')?.text ?? ''
  switch (cell.attributes.t) {
    case 'b':
      return text === '1' || text === 'true'
    case 'str':
    case 'e':
      return text
    default:
      return text.trim() && Number.isFinite(Number(text)) ? Number(text) : text
  }
}

function decodeName(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}
