/*
 * Mounts the table in which the numbers of a chart are edited, and works it with real keys, clicks
 * and paste events. Cells are found by their accessible names, which are made from series and
 * category names, so renaming one changes how its cells are found. Each edit emits a whole chart,
 * and the tests look at the last one. The emitted chart is not handed back as a prop, so later
 * edits must build on what the table itself holds.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { chartTableOf } from './chart-table'
import UiChartTable from './UiChartTable.vue'

test('the numbers of a chart are typed row by row with Tab, past the buttons that remove something, back with Shift+Tab, and on in a new row', async () => {
  const loans = { name: 'Loans', values: [1, 2] }
  const chart = { title: '', kind: 'column', categories: ['Q1', 'Q2'], series: [loans, { ...loans, name: 'Sales' }] }
  const view = mount(UiChartTable, { attachTo: document.body, props: { chart } })
  await page.getByRole('textbox', { name: 'Name of series 1' }).click()
  // "Slod" is mistyped on purpose: Tab leaves it, Shift+Tab returns, and "Sold" overwrites it.
  // After 58, one Tab reaches the 2 that stays, the next leaves the last number, and Enter there
  // opens the row for May, whose numbers are null until typed.
  await userEvent.keyboard(
    'Lent{Tab}Slod{Tab}{Shift>}{Tab}{/Shift}Sold{Tab}{Tab}41{Tab}7{Tab}April{Tab}58{Tab}{Tab}{Enter}May',
  )
  expect(view.emitted<[typeof chart]>('change')?.at(-1)?.[0]).toMatchObject({
    categories: ['Q1', 'April', 'May'],
    series: [
      { name: 'Lent', values: [41, 58, null] },
      { name: 'Sold', values: [7, 2, null] },
    ],
  })
  view.unmount()
})

test('arrows lead up and down in the numbers of a chart', async () => {
  const chart = { title: '', kind: 'column', categories: ['Q1', 'Q2'], series: [{ name: 'Lent', values: [1, 2] }] }
  const view = mount(UiChartTable, { attachTo: document.body, props: { chart } })
  await page.getByRole('textbox', { name: 'Lent Q1' }).click()
  // The second ArrowDown has no row to go to and stays at Q2. Two steps up then pass Q1 and end in
  // the name of the series, where "Sold" is typed.
  await userEvent.keyboard('41{ArrowDown}58{ArrowDown}{ArrowUp}{ArrowUp}Sold')
  const series = [{ name: 'Sold', values: [41, 58] }]
  expect(view.emitted<[typeof chart]>('change')?.at(-1)?.[0]).toMatchObject({ series })
  view.unmount()
})

test('days are read and written as dates, and stay numbers', async () => {
  // Categories are day serials kept as text: 37261 is 5 January 2002. The date format makes the
  // table show them as dates.
  const table = chartTableOf('line', '', [{ name: 'Lent', values: [1, 2], categories: ['37261.0', '37262'] }], {
    date: { numberFormat: 'm/d/yy' },
  })
  const view = mount(UiChartTable, { attachTo: document.body, props: { chart: table } })
  await page.getByRole('textbox', { name: 'Lent 2002-01-06' }).click()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}2002-02-01')
  // 1 February is 27 days after 5 January, hence 37288. The untouched day also comes out in its
  // plain form, without ".0".
  expect(view.emitted<[typeof table]>('change')?.at(-1)?.[0].categories).toEqual(['37261', '37288'])
  view.unmount()
})

test('bubbles keep their sizes when another one goes, new ones have one, and all can be typed', async () => {
  const points = { name: 'Otters', values: [3, 5, 7], xValues: [1, 2, 4], bubbleSizes: [10, 4, 8] }
  const table = chartTableOf('bubble', '', [points])
  const view = mount(UiChartTable, { attachTo: document.body, props: { chart: table } })
  await page.getByRole('button', { name: 'Remove category' }).first().click()
  await page.getByRole('button', { name: 'Add category' }).click()
  // The new row gets x 6 and value 9. Going back twice passes its x and lands on the bubble size
  // of the row above, where 5 replaces 8; the new bubble keeps the 8 it started with.
  await userEvent.keyboard('6{Tab}9{Shift>}{Tab}{Tab}{/Shift}5')
  expect(view.emitted<[typeof table]>('change')?.at(-1)?.[0]).toMatchObject({
    categories: ['2', '4', '6'],
    series: [{ values: [5, 7, 9], bubbleSizes: [4, 5, 8] }],
  })
  view.unmount()
})

test('points of a series that stand at places of their own stay there while other numbers change', async () => {
  // The two series share no x values. The categories come from the first one, so the second has to
  // keep its 7 and 8 separately.
  const series = [
    { name: 'Otters', values: [3, 5], xValues: [1, 2], color: '#2F6DB5' },
    { name: 'Mink', values: [4, 6], xValues: [7, 8] },
  ]
  const table = chartTableOf('scatter', '', series)
  const view = mount(UiChartTable, { attachTo: document.body, props: { chart: table } })
  const changed = () => view.emitted<[typeof table]>('change')?.at(-1)?.[0]
  await page.getByRole('textbox', { name: 'Otters 1' }).fill('9')
  expect(changed()).toMatchObject({ categories: ['1', '2'], series: [{ values: [9, 5] }, { xValues: [7, 8] }] })
  await page.getByRole('textbox', { name: 'Otters 1' }).fill('3')
  // Compared as JSON text, because toMatchObject would let additional keys pass. Typing the old
  // number again must leave the series exactly as they were.
  expect(JSON.stringify(changed()!.series)).toBe(JSON.stringify(table.series))
  await page.getByRole('textbox', { name: 'X of Mink 2' }).click()
  const clipboardData = new DataTransfer()
  // Two rows of x and y, pasted at the second point: it becomes 10 and 11, and 12 and 13 make a
  // third point.
  clipboardData.setData('text/plain', '10\t11\n12\t13')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => changed()!.series[1]).toMatchObject({ values: [4, 11, 13], xValues: [7, 10, 12] })
  view.unmount()
})

test('who types into a cell goes on there when others add a row above it, and both have what they wrote', async () => {
  const chart = {
    title: 'Loans',
    kind: 'column',
    categories: ['Q1', 'Q2'],
    series: [{ name: 'Lent', values: [1, 2], color: '#2F6DB5' }],
  }
  const view = mount(UiChartTable, { attachTo: document.body, props: { chart } })
  await page.getByRole('textbox', { name: 'Title' }).fill('Loans, in hundreds')
  await page.getByRole('textbox', { name: 'Lent Q2' }).click()
  // With the cursor at the end, 4 turns the 2 into 24. The cell keeps the focus while the chart
  // changes around it.
  await userEvent.keyboard('{End}4')
  const series = [{ name: 'Lent', values: [9, 1, 2], color: '#6B4FA3' }]
  // Somebody chooses other colours for the whole presentation, and adds a row.
  await view.setProps({ chart: { ...chart, series: [{ ...chart.series[0]!, color: '#6B4FA3' }] } })
  // The incoming chart knows neither the new title nor the 24. Q2 moves from the second row to the
  // third, and the 7 typed next must still reach it, giving 247.
  await view.setProps({ chart: { ...chart, kind: 'line', categories: ['Q0', 'Q1', 'Q2'], series } })
  await userEvent.keyboard('7')
  expect(view.emitted<[typeof chart]>('change')?.at(-1)?.[0]).toMatchObject({
    title: 'Loans, in hundreds',
    kind: 'line',
    categories: ['Q0', 'Q1', 'Q2'],
    series: [{ name: 'Lent', values: [9, 1, 247], color: '#6B4FA3' }],
  })
  view.unmount()
})

test('cells that were pasted are taken back, and come again', async () => {
  const chart = { title: '', kind: 'column', categories: ['Q1'], series: [{ name: 'Lent', values: [1] }] }
  const view = mount(UiChartTable, { attachTo: document.body, props: { chart } })
  const categories = () => view.emitted<[typeof chart]>('change')?.at(-1)?.[0].categories
  await page.getByRole('textbox', { name: 'Name of category 1' }).click()
  const clipboardData = new DataTransfer()
  // The first line holds headings, so "Reach" does not become a category; the rows below replace
  // Q1.
  clipboardData.setData('text/plain', 'Reach\tOtters\nMill\t4\nWeir\t6')
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  document.activeElement!.dispatchEvent(paste)
  await expect.poll(categories).toEqual(['Mill', 'Weir'])
  await userEvent.keyboard('{Control>}z{/Control}')
  // One undo takes back the whole paste, not just a single cell of it.
  await expect.poll(categories).toEqual(['Q1'])
  await userEvent.keyboard('{Control>}y{/Control}')
  await expect.poll(categories).toEqual(['Mill', 'Weir'])
  view.unmount()
})
