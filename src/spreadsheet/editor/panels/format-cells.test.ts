/*
 * Checks which spreadsheet actions come out when fields of a cell-format dialog change. Each row
 * of the table gives ranges, changed fields, the expected actions and, where the starting look
 * matters, a style to read the first fields from. The actions are compared in order, so the table
 * also fixes the sequence within a batch.
 */
import { expect, test } from 'vitest'
import { type CellRecord, parseRangeAddress } from '../../session'
import { type FormatFields, formatCellsActions, readFormatFields } from './format-cells'

/**
 * B2, B3 and C3 hold this very object. Looks are joined by identity, so a separate literal per
 * cell would split the expected B2:B3 into two actions.
 */
const red = { fill: '#FF0000', font: { verticalAlign: 'superscript' } } as const
const cells: Record<string, CellRecord> = {
  B2: { style: red },
  B3: { style: red },
  B4: { value: 1 },
  C3: { style: red },
}

/** What the dialog sends for these changes, shortened to type, range and the interesting rest. */
function actions(ranges: readonly string[], changes: Partial<FormatFields>, style = {}) {
  // The changes are laid over the fields just read, so whatever a row of the table leaves out
  // counts as untouched.
  const before = readFormatFields(style, {}, false)
  const found = formatCellsActions({ id: 's', cells }, ranges.map(parseRangeAddress), before, { ...before, ...changes })
  // The remaining values keep the order in which the action was built: style comes before replace,
  // hence the trailing true.
  return found.map(({ type, range, ...rest }: any) => {
    delete rest.sheet
    delete rest.onlyShown
    return [type.split('.')[1], range, ...Object.values(rest)]
  })
}
const line = { style: 'thin', color: '#000000' }

test.each<[string, readonly string[], Partial<FormatFields>, unknown[], object?]>([
  ['nothing changed', ['B2:C4'], {}, []],
  ['an emptied size', ['B2'], { size: '' as unknown as number }, []],
  [
    'only what changed',
    ['B2', 'D4'],
    { bold: true, indent: 20 },
    [
      ['format', 'B2', { indent: 15, font: { bold: true } }],
      ['format', 'D4', { indent: 15, font: { bold: true } }],
    ],
  ],
  [
    'downwards text, for which the row makes room',
    ['B2'],
    { angle: -45 },
    [
      ['format', 'B2', { textRotation: 135 }],
      ['autofit', undefined, 1, 1],
    ],
  ],
  ['no fill', ['B2:C4'], { isFillTouched: true, fillKind: 'none' }, [['clear', 'B2:C4', 'fill']]],
  [
    'no raised text',
    ['B2:B4'],
    { position: 'normal' },
    [['format', 'B2:B3', { fill: '#FF0000', font: {} }, true]],
    red,
  ],
  [
    'inside lines',
    ['B2:B4'],
    { borders: { insideHorizontal: line, insideVertical: line } },
    [['format', 'B2:B3', { borders: { bottom: line } }]],
  ],
  [
    'both diagonals',
    ['B2'],
    { borders: { diagonalUp: line, diagonalDown: { style: 'thick' } } },
    [['format', 'B2', { borders: { diagonal: { ...line, up: true, down: true } } }]],
  ],
  [
    'one cell isn’t merged',
    ['B2', 'B3:C3'],
    { isMerged: true },
    [
      ['unmerge', 'B2'],
      ['unmerge', 'B3:C3'],
      ['merge', 'B3:C3'],
    ],
  ],
])('%s', (_, ranges, changes, expected, style) => {
  expect(actions(ranges, changes, style)).toEqual(expected)
})
