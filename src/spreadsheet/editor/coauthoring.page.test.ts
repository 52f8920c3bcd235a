/*
 * Runs several real editors side by side in one browser page, joined through a test service in
 * memory, and checks that what one person does reaches the others. Each test shares a small
 * workbook between Ann and Bob, acts through clicks, keys or commands, and polls until the other
 * editor has caught up. Besides cell values the tests cover what belongs to one person only: the
 * selection, text that isn't entered yet, an open panel and a deletion made while offline.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { TestService } from '../../core/collaboration/service.fixture'
import { sessionOf } from '../session/session.fixture'
import XlsxEditor from './XlsxEditor.vue'

/**
 * Run in the order they were added, so that an editor is unmounted before its host goes. Splicing
 * empties the list for the next test.
 */
const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

async function shareWorkbook(cells: Parameters<typeof sessionOf>[0]) {
  await page.viewport(1280, 1200)
  // Everybody opens this same package, which is what revision 0 stands for when they join.
  const source = new Blob([await sessionOf(cells).exportXlsx()])
  const service = new TestService({ format: 'xlsx' })
  const open = async (name: string, collaborationState?: Uint8Array) => {
    const host = document.body.appendChild(document.createElement('div'))
    // Locators name it by its words, if it has no id, and these change.
    host.id = `editor-${name}`
    host.style.height = '600px'
    const editor = mount(XlsxEditor, {
      attachTo: host,
      props: {
        source,
        fileName: 'prices.xlsx',
        currentUser: { id: name, name },
        ...(collaborationState && { collaborationState }),
        onCollaborationSelectionChange: (selection) => service.present(name, { selection }),
      },
    })
    cleanups.push(
      () => editor.unmount(),
      () => host.remove(),
    )
    await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
    // Reads the workbook anew at each call, so that polling sees later changes; an empty cell
    // gives undefined.
    const cell = (address: string) => editor.vm.getWorkbook()!.worksheets[0]!.cells[address]?.value
    return { editor, host, cell, place: page.elementLocator(host) }
  }
  const join = async (name: string) => {
    const opened = await open(name)
    await opened.editor.vm.joinCollaboration(service.join(name, { baseRevision: 0 }))
    return opened
  }
  // Ann has joined before Bob's editor is even opened.
  return { service, open, ann: await join('Ann'), bob: await join('Bob') }
}

test('two people work in one workbook, and see each other', async () => {
  const { service, open, ann, bob } = await shareWorkbook({ A1: 'Tea', B1: 3, A2: 'Rice', B2: '=B1*2' })

  // Keys go to whatever has the focus, so a click into the right editor has to come before typing.
  await ann.place.getByRole('gridcell', { name: '3', exact: true }).click()
  await userEvent.keyboard('5{Enter}')
  await expect.poll(() => bob.cell('B1')).toBe(5)
  // B2 holds =B1*2, so Bob's editor has to show 5 * 2 = 10 and not just take over the 5.
  await expect.element(bob.place.getByRole('gridcell', { name: '10', exact: true })).toBeVisible()
  await expect.poll(() => bob.host.querySelector('.qrn-kit-xlsx-presence')?.textContent).toContain('Ann')

  await bob.place.getByRole('gridcell', { name: 'Rice' }).click()
  await userEvent.keyboard('Corn{Enter}')
  await expect.poll(() => ann.cell('A2')).toBe('Corn')
  // Cas never joins: the exported state over the same package is enough to show both changes, and
  // opening it leaves nothing unsaved.
  const late = await open('Cas', ann.editor.vm.exportCollaborationState())
  expect([late.cell('A2'), late.cell('B1'), late.editor.vm.isDirty()]).toEqual(['Corn', 5, false])

  // What the service has stored isn't unsaved any more.
  const unsaved = () => [ann, bob].map(({ editor }) => editor.vm.isDirty())
  expect(unsaved()).toEqual([true, true])
  service.store()
  await expect.poll(unsaved).toEqual([false, false])

  // Whom the service shuts out learns that nobody gets the changes any more.
  service.tell('Bob', { type: 'terminated' })
  await expect.element(page.getByText('This document is no longer shared.')).toBeVisible()
})

test('a chart stays selected when somebody else inserts a row above it', async () => {
  const { ann, bob } = await shareWorkbook({ A1: 'Tea', B1: 3, A2: 'Rice', B2: 4 })
  const change = (type: string, fields: object) => {
    // Read just before each command, because the revision moves on with every change.
    const { revision: baseRevision } = bob.editor.vm.getContext()
    return bob.editor.vm.executeCommands([{ type, sheet: 'sheet-1', ...fields }], { baseRevision })
  }
  await change('chart.create', { range: 'A1:B2', options: { type: 'column' } })
  const chart = () => ann.host.querySelector('[data-sheet-object]')
  await expect.poll(chart).not.toBeNull()
  await userEvent.click(chart()!)
  const isSelected = () => ann.host.querySelector('[data-editor-resize-handle]') !== null
  expect(isSelected()).toBe(true)
  await change('row.insert', { index: 0, count: 1 })
  // Tea moves from A1 to A2, which shows that the insertion has reached Ann before her selection
  // is checked again.
  await expect.poll(() => ann.cell('A2')).toBe('Tea')
  expect(isSelected()).toBe(true)
})

test('what is being typed stays with its cell when somebody else moves that', async () => {
  const { service, ann, bob } = await shareWorkbook({ A1: 'Tea', A2: 'Rice', A3: 'Salt' })
  const column = ({ cell }: typeof ann) => ['A1', 'A2', 'A3', 'A4'].map(cell)
  /** Until then whoever was last at work keeps the other out. */
  const pause = () => expect.poll(() => service.leaseCount).toBe(0)
  async function change(type: string, index: number) {
    const { revision: baseRevision } = bob.editor.vm.getContext()
    await bob.editor.vm.executeCommands([{ type, sheet: 'sheet-1', index, count: 1 }], { baseRevision })
    // Both columns must agree before the test goes on, or the next keys could come before the
    // change.
    await expect.poll(() => column(ann)).toEqual(column(bob))
  }

  await ann.place.getByRole('gridcell', { name: 'Rice' }).click()
  await userEvent.keyboard('Corn')
  // Corn isn't entered yet. The new first row moves Rice from A2 to A3, and that is where Corn
  // must end up.
  await change('row.insert', 0)
  await pause()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => column(bob)).toEqual([undefined, 'Tea', 'Corn', 'Salt'])

  // The selection has gone on from there. Once the cell is deleted, the text goes nowhere else.
  await pause()
  await userEvent.keyboard('Pepper')
  // Enter led from A3 to A4, where Salt stands. Index 3 counts from 0 and so means row 4, the one
  // being typed into.
  await change('row.delete', 3)
  await expect.element(page.getByText(/deleted A4 .*“Pepper”/)).toBeVisible()
  await pause()
  await userEvent.keyboard('{Enter}')
  expect(column(ann)).toEqual([undefined, 'Tea', 'Corn', undefined])

  // Nor does it when the whole sheet is deleted.
  const run = (type: string, fields: object) => {
    const { revision: baseRevision } = bob.editor.vm.getContext()
    return bob.editor.vm.executeCommands([{ type, ...fields }], { baseRevision })
  }
  await run('sheet.add', {})
  const sheets = () => ann.editor.vm.getWorkbook()!.worksheets.map(({ id }) => id)
  await expect.poll(() => sheets().length).toBe(2)
  await ann.place.getByRole('gridcell', { name: 'Tea' }).click()
  // Goes to the added sheet and leaves a word half typed in its first cell.
  await userEvent.keyboard('{Control>}{PageDown}{/Control}Sal')
  // Whoever types goes on at once, however busy this machine is.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now())
  cleanups.push(() => clock.mockRestore())
  // The second sheet is the added one, where Ann is typing.
  await run('sheet.delete', { sheet: sheets()[1] })
  await expect.poll(() => sheets().length).toBe(1)
  // These letters come after the sheet is gone, yet the message must have the whole word, Sal and
  // mon together, and the first sheet must stay as it was.
  await userEvent.keyboard('mon{Enter}')
  await expect.element(page.getByText(/deleted .*A1 .*“Salmon”/)).toBeVisible()
  expect(column(ann)).toEqual([undefined, 'Tea', 'Corn', undefined])
})

test('a panel stays with its cells while somebody else moves them', async () => {
  const { ann, bob } = await shareWorkbook({ A1: 'Tea', A2: 'Rice', A3: 'Salt' })
  await ann.place.getByRole('gridcell', { name: 'Rice' }).click()
  await userEvent.keyboard('{Control>}k{/Control}')
  const cells = page.getByRole('dialog').getByRole('textbox', { name: 'Cells' })
  await expect.element(cells).toHaveValue('A2')
  const { revision: baseRevision } = bob.editor.vm.getContext()
  await bob.editor.vm.executeCommands([{ type: 'row.insert', sheet: 'sheet-1', index: 0, count: 1 }], { baseRevision })
  // The field follows Rice from A2 to A3 although nobody touched the dialog.
  await expect.element(cells).toHaveValue('A3')
})

test('a deleted row that comes back because others wrote in it is selected again', async () => {
  const { service, ann, bob } = await shareWorkbook({ A1: 'Tea', A2: 'Rice', A3: 'Salt' })
  await bob.place.getByRole('gridcell', { name: 'Rice' }).click()
  // Cut off first, so that the deletion stays with Bob while Ann writes into the same row.
  service.disconnect('Bob')
  // Shift and Space select the whole row, Control and minus delete it; Salt then moves up to A2
  // for Bob.
  await userEvent.keyboard('{Shift>} {/Shift}{Control>}-{/Control}')
  await expect.poll(() => bob.cell('A2')).toBe('Salt')
  await ann.place.getByRole('gridcell', { name: 'Rice' }).click()
  await userEvent.keyboard('Corn{Enter}')
  // Only Ann's change has arrived at the service, so Bob's deletion meets it when he reconnects.
  await expect.poll(() => service.revision).toBe(1)
  service.reconnect('Bob')
  // The row is back with Ann's text, and Salt is pushed down to A3 again.
  await expect.poll(() => [bob.cell('A2'), bob.cell('A3')]).toEqual(['Corn', 'Salt'])
  expect(bob.editor.vm.getContext()).toMatchObject({ selection: { range: 'A2:Z2' } })
})
