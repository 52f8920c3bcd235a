/*
 * Builds the list of external links, each with the sheet names, cached cell values and defined
 * names that its part holds. Every reference gives exactly one link, even if its part is missing
 * or can't be read, because formulas refer to links by position. Settings that the application
 * keeps itself are matched by target and take precedence for the name.
 */
import type { OpenXmlPackage } from '@/ooxml'
import type { CellValue, ExternalLink } from '@/spreadsheet/session/model'
import type { OwnLinkSettings } from '../own-settings'
import { childOf, childrenOf, parseXmlTree, type XmlNode } from '../xml-tree'

/** Links to other workbooks in the order in which formulas number them, with the values that were last seen there. */
export function readExternalLinks(
  file: OpenXmlPackage,
  path: string,
  root: XmlNode,
  ownSettings: readonly OwnLinkSettings[] = [],
): ExternalLink[] {
  const relationships = file.loadRelationships(path)
  return childrenOf(childOf(root, 'externalReferences'), 'externalReference').map(
    ({ attributes }, index): ExternalLink => {
      // Two lookups lead to the target: the reference's `r:id` finds the link's part among the
      // workbook's relationships, then the `r:id` of `externalBook` finds the target among those
      // of that part.
      const part = relationships.find(({ id }) => id === attributes['r:id'])?.partPath
      const id = `link-${index + 1}`
      const empty = { id, name: id, target: '', sheetNames: [], cachedValues: {} }
      if (!part) return empty
      try {
        const book = childOf(parseXmlTree(file.load(part) ?? ''), 'externalBook')
        const written = file.loadRelationships(part).find((one) => one.id === book?.attributes['r:id'])?.target ?? ''
        const target = written.replaceAll('%20', ' ')
        // The comparison uses the target with spaces in place of `%20`, so the settings must hold
        // it in that form.
        const own = ownSettings.find((one) => one.target === target)
        const sheetNames = childrenOf(childOf(book, 'sheetNames'), 'sheetName').map((node) => node.attributes.val ?? '')
        const cachedValues: Record<string, Record<string, CellValue>> = {}
        for (const data of childrenOf(childOf(book, 'sheetDataSet'), 'sheetData')) {
          // `sheetId` is a zero-based index into `sheetNames`. Data for an index without a name is
          // skipped, as there would be no key for it.
          const sheet = sheetNames[Number(data.attributes.sheetId)]
          if (sheet === undefined) continue
          const values: Record<string, CellValue> = (cachedValues[sheet] = {})
          for (const row of childrenOf(data, 'row')) {
            for (const cell of childrenOf(row, 'cell')) values[cell.attributes.r ?? ''] = readValue(cell)
          }
        }
        const definedNames = childrenOf(childOf(book, 'definedNames'), 'definedName').flatMap(
          ({ attributes: given }) => {
            // A name without `sheetId` looks up index -1 and so gets no `sheet`. The formula loses
            // its leading equals sign: `=Data!$A$1` is kept as `Data!$A$1`.
            const sheet = sheetNames[Number(given.sheetId ?? -1)]
            const formula = given.refersTo?.replace(/^=/, '')
            return given.name && formula
              ? [{ name: given.name, formula, ...(sheet === undefined ? {} : { sheet }) }]
              : []
          },
        )
        return {
          id,
          name: own?.name ?? (linkedFileName(target) || id),
          target,
          sheetNames,
          cachedValues,
          ...(definedNames.length ? { definedNames } : {}),
          ...(own?.refreshOnOpen ? { refreshOnOpen: true } : {}),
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
      // The check for blank text comes first because `Number('')` is 0, which would turn an empty
      // cell into a zero.
      return text.trim() && Number.isFinite(Number(text)) ? Number(text) : text
  }
}

/** What a link is called as long as nobody gives it another name. */
export function linkedFileName(target: string): string {
  // Both kinds of slash count, so `C:\data\Plan.xlsx` gives `Plan.xlsx`. Without a slash the index
  // is -1 + 1 = 0 and the whole target is taken.
  const name = target.slice(Math.max(target.lastIndexOf('/'), target.lastIndexOf('\\')) + 1)
  try {
    // Throws on a percent sign that starts no valid escape, as in `50%.xlsx`; the name is then
    // used undecoded.
    return decodeURIComponent(name)
  } catch {
    return name
  }
}
