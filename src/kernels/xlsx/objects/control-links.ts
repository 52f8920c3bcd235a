import { attributeText, type PackageEditor } from '@/ooxml'
import { sheetPrefixText } from '@/spreadsheet/session/model'
import { followMoves } from '../cell-moves'
import { boxesText, sideText } from '../package/damaged-part'
import type { SheetSource } from '../package/read/sheet-reader'
import { areaName, parseArea } from '../package/references'
import { parseXmlTree } from '../package/xml-tree'
import type { SheetArea, WorkbookContent } from '../store'

/** What names cells in a control's own part, and in the drawing for older programs. */
const LINKS = {
  ctrlProp: /(\sfmla(?:Link|Range|Txbx|Group)=")([^"]*)/g,
  vmlDrawing: /(<x:Fmla(?:Link|Range|Txbx|Group)>)([^<]*)/g,
}

/** The markup of controls with other cells. */
export const withLinks = (markup: string, kind: keyof typeof LINKS, follow: (link: string) => string): string =>
  markup.replace(LINKS[kind], (_, start: string, link: string) => {
    const { value = '' } = parseXmlTree(`<link value="${link}"/>`).attributes
    return start + attributeText(follow(value))
  })

type Sheets = WorkbookContent['sheets']
const namesOf = (sheets: Sheets) => new Map(sheets.map(({ key, name }) => [key, name]))

/** Tells what a link of a sheet says now. `move` answers where its cells stand, `present` is the sheet that it is on. */
export function linkFollower(
  own: number,
  present: number,
  before: Sheets,
  now: Sheets,
  move: (place: SheetArea) => SheetArea | undefined,
): (text: string) => string {
  const [oldNames, newNames] = [namesOf(before), namesOf(now)]
  return (text) => {
    const [, quoted, plain, cells = ''] = /^(?:'((?:[^']|'')+)'!|([^'!]+)!)?([^!]+)$/.exec(text) ?? []
    const name = quoted?.replaceAll("''", "'") ?? plain
    const sheet = name === undefined ? own : [...oldNames].find(([, one]) => one === name)?.[0]
    const area = parseArea(cells)
    if (!area || sheet === undefined) return text
    const next = move({ ...area, sheet })
    const nextName = next && newNames.get(next.sheet)
    if (!next || nextName === undefined) return '#REF!'
    const address = areaName(next)
    const isElsewhere = name !== undefined || next.sheet !== present
    return (
      (isElsewhere ? sheetPrefixText(nextName) : '') +
      (cells.includes('$') ? address.replace(/([A-Z]+)(\d+)/g, '$$$1$$$2') : address)
    )
  }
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
  const newNames = namesOf(content.sheets)
  const isSame = before.moves === content.moves && before.sheets.every(({ key, name }) => newNames.get(key) === name)
  if (isSame) return
  for (const [own, { path }] of sources) {
    if (!newNames.has(own)) continue
    const move = (place: SheetArea) => followMoves(place, before.moves, content.moves)
    const follow = linkFollower(own, own, before.sheets, content.sheets, move)
    for (const kind of ['ctrlProp', 'vmlDrawing'] as const) {
      for (const [, part] of editor.relationshipsOf(path, kind)) {
        const text = kind === 'vmlDrawing' ? boxesText(editor, part) : sideText(editor, part)
        const next = text && withLinks(text, kind, follow)
        if (next !== text) editor.write(part, next!)
      }
    }
  }
}
