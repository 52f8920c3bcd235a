import {
  vsdxDeepEqual,
  type VsdxParagraphFormat,
  type VsdxTextAlignment,
  type VsdxTextContent,
  type VsdxTextFormat,
} from '@/diagram/model'
import { escapeXml10Text, newEditableElement, tag } from '@/ooxml'
import { BULLETS } from '../read/text'
import { parseCssColor } from '../sheet/palette'
import { cellTag, setCell, type SheetEditor } from './sheet-editor'

/** The cells of a row that says how characters look. */
function characterCells(format: VsdxTextFormat): [name: string, value: string | number][] {
  const { fontFamily, fontSizePt = 12, color = '#000000', opacity = 1, fontScale = 1, underline = 'none' } = format
  const parsed = parseCssColor(color)
  const style =
    (format.bold ? 1 : 0) | (format.italic ? 2 : 0) | (underline === 'single' ? 4 : 0) | (format.smallCaps ? 8 : 0)
  return [
    ...(fontFamily ? [['Font', fontFamily] as [string, string]] : []),
    ['Color', parsed.color],
    ['Style', style],
    ['Case', format.caps === 'all' ? 1 : format.caps === 'initial' ? 2 : 0],
    ['Pos', format.position === 'superscript' ? 1 : format.position === 'subscript' ? 2 : 0],
    ['FontScale', fontScale],
    ['Size', fontSizePt / 72],
    ['DblUnderline', underline === 'double' ? 1 : 0],
    ['Overline', format.overline ? 1 : 0],
    ['Strikethru', format.strikethrough ? 1 : 0],
    ['ColorTrans', 1 - parsed.opacity * opacity],
  ]
}

const ALIGNMENTS = { left: 0, center: 1, right: 2 }

function paragraphCells(format: VsdxParagraphFormat, alignment: VsdxTextAlignment): [string, string | number][] {
  const { bullet = '', indentFirstPx = 0, indentLeftPx = 0, indentRightPx = 0 } = format
  const known = BULLETS.indexOf(bullet)
  return [
    ['IndFirst', indentFirstPx / 96],
    ['IndLeft', indentLeftPx / 96],
    ['IndRight', indentRightPx / 96],
    ['HorzAlign', ALIGNMENTS[alignment]],
    ['Bullet', known < 0 ? 1 : known],
    ['BulletStr', known < 0 ? bullet : ''],
  ]
}

const rowText = (index: number, cells: readonly [string, string | number][]) =>
  tag('Row', { IX: index }, cells.map(([name, value]) => cellTag(name, value)).join(''))

/** All of a shape's text with its formats. */
export function writeText(editor: SheetEditor, content: VsdxTextContent): void {
  const { textFormat = {}, textAlignment = 'center' } = content
  const runs = content.textRuns?.length
    ? content.textRuns.map((run) => ({
        text: run.text,
        format: run.format ?? textFormat,
        paragraph: run.paragraphFormat ?? {},
        alignment: run.textAlignment ?? textAlignment,
      }))
    : [{ text: content.text ?? '', format: textFormat, paragraph: {}, alignment: textAlignment }]
  const characters: VsdxTextFormat[] = []
  const paragraphs: { readonly paragraph: VsdxParagraphFormat; readonly alignment: VsdxTextAlignment }[] = []
  const placeIn = <T>(list: T[], value: T): number => {
    const known = list.findIndex((one) => vsdxDeepEqual(one, value))
    return known < 0 ? list.push(value) - 1 : known
  }
  let text = ''
  for (const run of runs) {
    const [cp, pp] = [
      placeIn(characters, run.format),
      placeIn(paragraphs, { paragraph: run.paragraph, alignment: run.alignment }),
    ]
    text += `${tag('cp', { IX: cp })}${tag('pp', { IX: pp })}${escapeXml10Text(run.text)}`
  }
  editor.removeSections('Character')
  editor.removeSections('Paragraph')
  const rows = characters.map((format, index) => rowText(index, characterCells(format)))
  editor.addSection(tag('Section', { N: 'Character' }, rows.join('')))
  const lines = paragraphs.map(({ paragraph, alignment }, index) =>
    rowText(index, paragraphCells(paragraph, alignment)),
  )
  editor.addSection(tag('Section', { N: 'Paragraph' }, lines.join('')))
  const { piece } = editor
  piece.drop(piece.child('Text'))
  if (content.text || content.textRuns?.length) {
    piece.insert(tag('Text', {}, `${text}\n`))
  } else piece.insert('<Text></Text>')
}

/** Only the look of a text changed: its characters stay as they are written, with their fields. */
export function writeTextFormat(editor: SheetEditor, before: VsdxTextContent, after: VsdxTextContent): void {
  const old = new Map(characterCells(before.textFormat ?? {}))
  const cells = characterCells(after.textFormat ?? {}).filter(([name, value]) => old.get(name) !== value)
  patchRows(editor, 'Character', cells)
  if (before.textAlignment !== after.textAlignment) {
    patchRows(editor, 'Paragraph', [['HorzAlign', ALIGNMENTS[after.textAlignment ?? 'center']]])
  }
}

function patchRows(editor: SheetEditor, section: string, cells: readonly [string, string | number][]): void {
  if (!cells.length) return
  const owner = editor.ensureSection(section)
  const rows = owner.all('Row')
  if (!rows.length) rows.push(owner.insert(newEditableElement('Row', { IX: 0 })))
  for (const row of rows) for (const [name, value] of cells) setCell(row, name, value)
}
