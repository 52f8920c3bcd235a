/*
 * Checks in a real layout that measured columns follow the table's direction, and that merged
 * cells interrupt the lines between rows and columns. Each test builds a table of fixed widths,
 * measures it at scale 1 and removes it again.
 */
import { expect, test } from 'vitest'
import { bandAt, measureTable } from './table-bands'

// From right to left, column 0 takes the rightmost 100 pixels of 250 and so starts at 150;
// position 20 then falls into column 2.
test.each([
  ['ltr', [0, 100, 150], 0],
  ['rtl', [150, 100, 0], 2],
])('the columns of a table that runs %s', (direction, starts, leftmost) => {
  const cells = [100, 50, 100].map(
    (width, column) => `<td data-word-column-index="${column}" style="width:${width}px;padding:0">`,
  )
  const holder = document.createElement('div')
  holder.innerHTML = `<table style="direction:${direction};border-collapse:collapse;table-layout:fixed;width:250px">
    <colgroup><col><col><col></colgroup><tr>${cells.join('')}</tr></table>`
  // Elements outside the document have empty boxes, so the table must be attached before it is
  // measured.
  document.body.append(holder)
  try {
    const { columns } = measureTable(holder.querySelector('table')!, 1)
    expect(columns.map(({ start }) => Math.round(start))).toEqual(starts)
    expect(bandAt(columns, 20)).toBe(leftmost)
  } finally {
    holder.remove()
  }
})

test('edges lie where cells end, not within merged ones', () => {
  const holder = document.createElement('div')
  const cell = (column: number, spans = '') => `<td data-word-column-index="${column}" ${spans} style="padding:0">`
  holder.innerHTML = `<table style="border-collapse:collapse;table-layout:fixed;width:300px"><colgroup><col><col><col></colgroup>
    <tr style="height:20px">${cell(0, 'rowspan="2"')}${cell(1, 'colspan="2"')}</tr>
    <tr style="height:30px">${cell(1)}${cell(2)}</tr></table>`
  document.body.append(holder)
  try {
    const { rows, columns } = measureTable(holder.querySelector('table')!, 1)
    // The cell over two rows ends with the second one, which leaves the first row the line from
    // 100 to 300.
    expect(rows[0]!.lines).toEqual([{ start: 100, end: 300 }])
    expect(columns[1]!.lines).toEqual([{ start: 20, end: 50 }])
  } finally {
    holder.remove()
  }
})
