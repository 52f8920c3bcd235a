import { expect, test } from 'vitest'
import { bandAt, measureTable } from './table-bands'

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
  document.body.append(holder)
  try {
    const { columns } = measureTable(holder.querySelector('table')!, 1)
    expect(columns.map(({ start }) => Math.round(start))).toEqual(starts)
    expect(bandAt(columns, 20)).toBe(leftmost)
  } finally {
    holder.remove()
  }
})
