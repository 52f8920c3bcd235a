import {
  vsdxDeepEqual,
  type VsdxJoinedPart,
  type VsdxParagraphFormat,
  type VsdxShape,
  type VsdxTextAlignment,
  type VsdxTextContent,
  type VsdxTextFormat,
  type VsdxTextRun,
} from '@/diagram/model'
import { escapeXml10Text, newEditableElement, tag } from '@/ooxml'
import { likePlace, typedChanges } from '@/text/differences'
import { isEastAsianFamily } from '@/text/fonts'
import { beginsRightToLeft, RIGHT_TO_LEFT } from '@/text/scripts'
import { isDateFormula } from '../read/dates'
import { fieldText } from '../read/field-text'
import { withoutGaps } from '../read/record'
import { BULLETS, marksOf, PAGE_FIELDS, type ShownField, shownFieldAt } from '../read/text'
import { parseCssColor } from '../sheet/palette'
import type { ShapeCells } from '../sheet/shape-cells'
import type { TextMark } from '../sheet/sheet'
import { cellTag, isRowName, setCell, type SheetEditor } from './sheet-editor'

/** The cells of a row that says how characters look. */
function characterCells(format: VsdxTextFormat): [name: string, value: string | number][] {
  const { fontFamily, fontSizePt = 12, color = '#000000', opacity = 1, fontScale = 1, underline = 'none' } = format
  const parsed = parseCssColor(color)
  const style =
    (format.bold ? 1 : 0) | (format.italic ? 2 : 0) | (underline === 'single' ? 4 : 0) | (format.smallCaps ? 8 : 0)
  // Chinese, Japanese and Korean letters go by a font of their own.
  const fonts = !fontFamily ? [] : isEastAsianFamily(fontFamily) ? ['Font', 'AsianFont'] : ['Font']
  return [
    ...fonts.map((name): [string, string] => [name, fontFamily!]),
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

function paragraphCells({ paragraph, alignment, isRightToLeft }: WordLook): [string, string | number][] {
  const { bullet = '', indentFirstPx = 0, indentLeftPx = 0, indentRightPx = 0 } = paragraph
  const known = BULLETS.indexOf(bullet)
  return [
    ['IndFirst', indentFirstPx / 96],
    ['IndLeft', indentLeftPx / 96],
    ['IndRight', indentRightPx / 96],
    ['HorzAlign', ALIGNMENTS[alignment]],
    ['Bullet', known < 0 ? 1 : known],
    ['BulletStr', known < 0 ? bullet : ''],
    ...(isRightToLeft ? [['Flags', 1] satisfies [string, number]] : []),
  ]
}

interface WordLook {
  readonly format: VsdxTextFormat
  readonly paragraph: VsdxParagraphFormat
  readonly alignment: VsdxTextAlignment
  readonly isRightToLeft?: boolean
}
type Stretch = WordLook & { readonly text: string; readonly field?: ShownField }

/** Whether both show the same, whatever date that is now. */
const isSameField = (a: ShownField | undefined, b: ShownField): boolean =>
  a?.pageField === b.pageField &&
  vsdxDeepEqual(a?.dataField && { ...a.dataField, date: undefined }, b.dataField && { ...b.dataField, date: undefined })

const pick = ({ pageField, dataField }: VsdxTextRun): ShownField => ({ pageField, dataField })

/** Stretches of one look. */
function looksOf({ text = '', textRuns, textFormat = {}, textAlignment = 'center' }: VsdxTextContent): Stretch[] {
  const looks = (textRuns?.length ? textRuns : [{ text }]).map((run): Stretch => ({
    text: run.text,
    format: run.format ?? textFormat,
    paragraph: run.paragraphFormat ?? {},
    alignment: run.textAlignment ?? textAlignment,
    ...((run.pageField || run.dataField) && { field: withoutGaps(pick(run)) }),
  }))
  const whole = looks.map((run) => run.text).join('')
  if (!RIGHT_TO_LEFT.test(whole)) return looks
  // Each paragraph runs as its first letter says, as on the screen.
  const ways = whole.split('\n').map((paragraph) => beginsRightToLeft(paragraph) ?? false)
  let at = 0
  return looks.flatMap((run) =>
    run.text.split(/(?<=\n)/).map((part) => {
      const isRightToLeft = ways[at]!
      if (part.endsWith('\n')) at++
      return { ...run, text: part, isRightToLeft }
    }),
  )
}

const characterLook = ({ format }: WordLook) => characterCells(format)

/**
 * All of a shape's text with its formats. Each stretch has a row of its own, in the order of the text: some programs
 * hand out letters to rows one after the other.
 */
export function writeText(editor: SheetEditor, content: VsdxTextContent): void {
  const rows = { Character: [] as string[], Paragraph: [] as string[] }
  const placeIn = (section: 'Character' | 'Paragraph', cells: readonly [string, string | number][]): number => {
    const row = cells.map(([name, value]) => cellTag(name, value)).join('')
    return row === rows[section].at(-1) ? rows[section].length - 1 : rows[section].push(row) - 1
  }
  let text = ''
  const fields: string[] = []
  for (const run of looksOf(content)) {
    const [cp, pp] = [placeIn('Character', characterLook(run)), placeIn('Paragraph', paragraphCells(run))]
    const formula = run.field && formulaFor(run.field, content)
    const words = escapeXml10Text(run.text)
    const written = formula ? tag('fld', { IX: fields.length }, words) : words
    if (formula) fields.push(fieldRow(fields.length, run.text, formula, run.field!))
    text += `${tag('cp', { IX: cp })}${tag('pp', { IX: pp })}${written}`
  }
  if (fields.length) {
    editor.removeSections('Field')
    editor.addSection(tag('Section', { N: 'Field' }, fields.join('')))
  }
  for (const section of ['Character', 'Paragraph'] as const) {
    editor.removeSections(section)
    const written = rows[section].map((cells, index) => tag('Row', { IX: index }, cells))
    editor.addSection(tag('Section', { N: section }, written.join('')))
  }
  putText(editor, content.text || content.textRuns?.length ? text : undefined)
}

/** What computes a field of a new text; nothing where that can't be said there. */
function formulaFor({ pageField, dataField }: ShownField, content: VsdxTextContent): string | undefined {
  if (pageField) return PAGE_FIELDS[pageField]
  if (!dataField || dataField.ofGroup) return undefined
  if (dataField.date !== undefined) return isDateFormula(dataField.name) ? dataField.name : undefined
  const { shapeData = {} } = content as Partial<VsdxShape>
  const parts = (dataField.joined ?? [dataField]).map(({ name, text = '' }: VsdxJoinedPart) => {
    if (name !== undefined) return name in shapeData && isRowName(name) ? `Prop.${name}` : undefined
    return text
      .split('\n')
      .map((line) => `"${line.replaceAll('"', '""')}"`)
      .join('&CHAR(10)&')
  })
  return parts.includes(undefined) ? undefined : parts.join('&')
}

function fieldRow(row: number, text: string, formula: string, { pageField, dataField }: ShownField): string {
  const unit = dataField ? dataField.unit : pageField === 'name' ? 'STR' : undefined
  const { format = 'esc(0)' } = dataField ?? {}
  const value = cellTag('Value', dataField?.date ?? text, { formula, unit })
  return tag('Row', { IX: row }, value + cellTag('Format', format, { unit: 'STR' }))
}

/** Some programs show what a field's row has, not what stands in the text. */
function setFieldValue(editor: SheetEditor, row: string, text: string, { dataField }: ShownField): void {
  const { unit, format, joined, date } = dataField ?? {}
  const isValue =
    unit === 'STR' ||
    joined !== undefined ||
    date !== undefined ||
    (Number.isFinite(Number(text)) && fieldText(text, format, unit) === text)
  if (dataField && !isValue) return
  const section = editor.ensureSection('Field')
  const known = section.all('Row').find(({ attributes }) => attributes.IX === row)
  const owner = known ?? section.insert(newEditableElement('Row', { IX: row }))
  setCell(owner, 'Value', date ?? text, { formula: owner.child('Cell', 'N', 'Value')?.attributes.F ?? 'Inh' })
}

/** No text, also where the master has one. */
export const writeNoText = (editor: SheetEditor): void => putText(editor, undefined)

function putText({ piece }: SheetEditor, markup: string | undefined): void {
  piece.drop(piece.child('Text'))
  piece.insert(markup === undefined ? '<Text></Text>' : tag('Text', {}, `${markup}\n`))
}

/** A letter as the file has it: with its rows of formats, and the field that shows it. */
interface WrittenLetter {
  readonly letter: string
  readonly cp: string
  readonly pp: string
  readonly tp?: string
  readonly field?: Extract<TextMark, { readonly kind: 'fld' }>
}

function writtenLetters(cells: ShapeCells): WrittenLetter[] {
  let rows: Pick<WrittenLetter, 'cp' | 'pp' | 'tp'> = { cp: '0', pp: '0' }
  const letters: WrittenLetter[] = []
  for (const mark of marksOf(cells)) {
    if (typeof mark !== 'string' && mark.kind !== 'fld') {
      rows = { ...rows, [mark.kind]: mark.row }
      continue
    }
    const [text, field] = typeof mark === 'string' ? [mark] : [mark.text, mark]
    for (const letter of text.replaceAll(/\r\n?/g, '\n').split(''))
      letters.push({ letter, ...rows, ...(field && { field }) })
  }
  // The file ends each text with a line break that isn't shown.
  if (letters.at(-1)?.letter === '\n') letters.pop()
  return letters
}

/**
 * What changed in a text that the file has. Rows of formats that are still right stay as they are, others take over
 * what the model doesn't know from those that their letters had, and fields whose text nobody touched go on working.
 */
export function changeText(
  editor: SheetEditor,
  before: VsdxTextContent,
  after: VsdxTextContent,
  cells: ShapeCells,
): void {
  const letters = writtenLetters(cells)
  const shown = letters.map(({ letter }) => (letter === '\u2028' ? '\n' : letter)).join('')
  const looksBefore = looksOf(before).flatMap((run) => Array<WordLook>(run.text.length).fill(run))
  if (shown !== (before.text ?? '')) return writeText(editor, after)
  if (shown === '') {
    const [cp, pp] = [cells.rows('Character')[0]?.key, cells.rows('Paragraph')[0]?.key]
    if (cp === undefined && pp === undefined) return writeText(editor, after)
    letters.push({ letter: '', cp: cp ?? '0', pp: pp ?? '0' })
    looksBefore.push(looksOf(before)[0]!)
  }
  const runs = looksOf(after)
  const text = runs.map((run) => run.text).join('')
  if (text === '') return putText(editor, undefined)

  const rowFor = {
    Character: formatRows(editor, cells, 'Character', characterLook),
    Paragraph: formatRows(editor, cells, 'Paragraph', paragraphCells),
  }
  letters.forEach(({ cp, pp }, index) => {
    rowFor.Character.learn(cp, looksBefore[index]!)
    rowFor.Paragraph.learn(pp, looksBefore[index]!)
  })
  const fieldRows = new Set(letters.flatMap(({ field }) => (field ? [field.row] : [])))
  const fields = Array.from(fieldRows, (row) => ({ row, field: shownFieldAt(cells, row) }))
  const origins = originsOf(shown, text)
  const looks = runs.flatMap((run) => Array<Stretch>(run.text.length).fill(run))
  let markup = ''
  let last: Partial<WrittenLetter> = {}
  for (let index = 0; index < text.length;) {
    const { at, isKept } = origins[index]!
    const source = letters[at]!
    const cp = rowFor.Character.next(looks[index]!, source.cp)
    const pp = rowFor.Paragraph.next(looks[index]!, source.pp)
    if (cp !== last.cp) markup += tag('cp', { IX: cp })
    if (pp !== last.pp) markup += tag('pp', { IX: pp })
    if (source.tp !== undefined && source.tp !== last.tp) markup += tag('tp', { IX: source.tp })
    last = { cp, pp, ...(source.tp !== undefined && { tp: source.tp }) }
    const look = looks[index]!
    const fieldOfLook = look.field && fields.find(({ field }) => isSameField(field, look.field!))
    if (fieldOfLook) {
      markup += tag('fld', { IX: fieldOfLook.row }, escapeXml10Text(look.text))
      setFieldValue(editor, fieldOfLook.row, look.text, look.field!)
      index += look.text.length
      continue
    }
    const { field } = source
    const length = field?.text.length ?? 0
    const isWhole =
      field &&
      letters[at - 1]?.field !== field &&
      Array.from({ length }, (_, step) => origins[index + step]).every(
        (one, step) => one?.isKept && one.at === at + step && looks[index + step] === looks[index],
      )
    if (isWhole && isKept) {
      markup += tag('fld', { IX: field.row }, escapeXml10Text(field.text))
      index += length
    } else {
      // Both halves of a sign outside the basic plane are written at once.
      const next = isKept ? source.letter : text[index]!
      const isFirstHalf = /[\uD800-\uDBFF]/.test(next) && index + 1 < text.length
      markup += escapeXml10Text(isFirstHalf ? next + text[index + 1]! : next)
      index += isFirstHalf ? 2 : 1
    }
  }
  rowFor.Character.write()
  rowFor.Paragraph.write()
  putText(editor, markup)
}

/** For each letter of a text the one of the text before that it was, or whose look it takes. */
function originsOf(before: string, after: string): { readonly at: number; readonly isKept: boolean }[] {
  const origins: { at: number; isKept: boolean }[] = []
  let place = 0
  const keepUntil = (end: number) => {
    for (; place < end; place++) origins.push({ at: place, isKept: true })
  }
  for (const change of typedChanges(before, after)) {
    const { start, end, text } = change
    keepUntil(start)
    const at = likePlace(change)
    for (let count = 0; count < text.length; count++) origins.push({ at, isKept: false })
    place = end
  }
  keepUntil(before.length)
  return origins
}

/** A row as it was before the change, with the cells of it that are new. */
interface ChosenRow {
  readonly from: string
  readonly wanted: readonly [string, string | number][]
  readonly changed: readonly [string, string | number][]
  readonly dropped: readonly string[]
}

/**
 * The rows of a section that formats text, by what the model knows of them. The text takes them one after the other:
 * some programs hand out its letters in the order of rows, and give one even to a row that no stretch has.
 */
function formatRows(
  editor: SheetEditor,
  cells: ShapeCells,
  section: 'Character' | 'Paragraph',
  cellsOf: (look: WordLook) => [name: string, value: string | number][],
) {
  const known = new Map<string, [string, string | number][]>()
  const chosen: ChosenRow[] = []
  const choose = (wanted: [string, string | number][], near: string): ChosenRow => {
    const isSame = (row: string) => vsdxDeepEqual(known.get(row), wanted)
    const from = isSame(near) ? near : ([...known.keys()].find(isSame) ?? near)
    const old = new Map(known.get(from))
    return {
      from,
      wanted,
      changed: wanted.filter(([name, value]) => old.get(name) !== value),
      dropped: [...old.keys()].filter((name) => !wanted.some(([one]) => one === name)),
    }
  }
  /** All that a row says, with what is inherited. */
  const written = ({ from, wanted, changed, dropped }: ChosenRow, row: string, said: ReadonlySet<string>): string => {
    const names = new Set([...cells.rowCellNames(section, from), ...(cells.master?.rowCellNames(section, row) ?? [])])
    const kept = [...names].flatMap((name) => {
      const value = cells.formatText(section, from, name)
      if (value === undefined || dropped.includes(name) || changed.some(([one]) => one === name)) return []
      const [formula, unit] = [cells.formulaAt(section, from, name), cells.rowUnit(section, from, name)]
      return [{ name, markup: cellTag(name, value, { formula, unit }) }]
    })
    const isNew = ([name]: (typeof wanted)[number]) => said.has(name) && !kept.some((one) => one.name === name)
    const added = wanted.filter(isNew).map(([name, value]) => cellTag(name, value))
    return [...kept.map(({ markup }) => markup), ...added].join('')
  }
  return {
    learn(row: string, look: WordLook) {
      if (!known.has(row)) known.set(row, cellsOf(look))
    },
    /** The row of the next letter, which had that one or stands beside one that had it. */
    next(look: WordLook, near: string): string {
      const row = choose(cellsOf(look), near)
      if (!vsdxDeepEqual(row, chosen.at(-1))) chosen.push(row)
      return String(chosen.length - 1)
    },
    write() {
      const rows = chosen.map((one, index) => ({ ...one, IX: String(index) }))
      // Some programs go on with what the row before says, where one says nothing.
      const first = rows.findIndex(({ changed }) => changed.length > 0)
      const said = new Set(rows.flatMap(({ changed }) => changed.map(([name]) => name)))
      const isKept = ({ from, changed, dropped, IX }: (typeof rows)[number]) =>
        from === IX && !changed.length && !dropped.length && (first < 0 || Number(IX) < first)
      if (rows.every(isKept)) return
      const owner = editor.ensureSection(section)
      for (const row of rows) {
        const before = owner.child('Row', 'IX', row.IX)
        if (isKept(row) && (before || cells.master?.rows(section).some(({ key }) => key === row.IX))) continue
        const markup = tag('Row', { IX: row.IX }, written(row, row.IX, said))
        if (before) owner.replace(before, markup)
        else owner.insert(markup)
      }
    },
  }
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
