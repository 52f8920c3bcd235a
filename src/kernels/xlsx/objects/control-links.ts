import { attributeText, type PackageEditor } from '@/ooxml'
import { sheetPrefixText } from '@/spreadsheet/session/model'
import { followMoves } from '../cell-moves'
import { boxesText, sideText } from '../package/damaged-part'
import type { SheetSource } from '../package/read/sheet-reader'
import { areaName, parseArea } from '../package/references'
import { parseXmlTree } from '../package/xml-tree'
import type { WorkbookContent } from '../store'

/** What names cells in a control's own part, and in the drawing for older programs. */
export const controlLinks = {
  ctrlProp: /(\sfmla(?:Link|Range|Txbx|Group)=")([^"]*)/g,
  vmlDrawing: /(<x:Fmla(?:Link|Range|Txbx|Group)>)([^<]*)/g,
}

/**
 * The cells that form controls write to, and take their entries from, move with everything else. They are named in a part of
 * the control and in the drawing for older programs.
 */
export function followControlLinks(
  editor: PackageEditor,
  sources: ReadonlyMap<number, SheetSource>,
  before: WorkbookContent,
  content: WorkbookContent,
): void {
  const names = (sheets: WorkbookContent['sheets']) => new Map(sheets.map(({ key, name }) => [key, name]))
  const [oldNames, newNames] = [names(before.sheets), names(content.sheets)]
  const isSame = before.moves === content.moves && [...oldNames].every(([key, name]) => newNames.get(key) === name)
  if (isSame) return
  for (const [own, { path }] of sources) {
    if (!newNames.has(own)) continue
    const follow = (text: string): string => {
      const [, quoted, plain, cells = ''] = /^(?:'((?:[^']|'')+)'!|([^'!]+)!)?([^!]+)$/.exec(text) ?? []
      const name = quoted?.replaceAll("''", "'") ?? plain
      const sheet = name === undefined ? own : [...oldNames].find(([, one]) => one === name)?.[0]
      const area = parseArea(cells)
      if (!area || sheet === undefined) return text
      const next = followMoves({ ...area, sheet }, before.moves, content.moves)
      const nextName = next && newNames.get(next.sheet)
      if (!next || nextName === undefined) return '#REF!'
      const address = areaName(next)
      const isElsewhere = name !== undefined || next.sheet !== own
      return (
        (isElsewhere ? sheetPrefixText(nextName) : '') +
        (cells.includes('$') ? address.replace(/([A-Z]+)(\d+)/g, '$$$1$$$2') : address)
      )
    }
    for (const [kind, links] of Object.entries(controlLinks)) {
      for (const [, part] of editor.relationshipsOf(path, kind)) {
        const text = kind === 'vmlDrawing' ? boxesText(editor, part) : sideText(editor, part)
        const next = text?.replace(links, (_, start: string, link: string) => {
          const { value = '' } = parseXmlTree(`<link value="${link}"/>`).attributes
          return start + attributeText(follow(value))
        })
        if (next !== undefined && next !== text) editor.write(part, next)
      }
    }
  }
}
