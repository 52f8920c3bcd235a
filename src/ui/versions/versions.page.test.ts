/*
 * Mounts the version history panel and the two dialogs in a real browser page and checks which
 * events they emit and which buttons they offer. The components are driven from outside: a test
 * passes props, presses something, reads `emitted()`, and where needed passes the next props
 * itself. Buttons are looked up in the whole document by their English names, so each component is
 * attached to the body and must be gone before the next test starts.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../controls/dialog/DialogPanel.vue'
import RecoveryDialog from './RecoveryDialog.vue'
import VersionConflictDialog from './VersionConflictDialog.vue'
import VersionHistoryPanel from './VersionHistoryPanel.vue'

// A component left from an earlier test would leave its buttons in the page, and `button` would
// find those first.
enableAutoUnmount(afterEach)
// The hook is state of the test library, which refuses to be enabled twice without being disabled
// in between.
afterAll(disableAutoUnmount)

/**
 * Searches anew at each call, as rendering may replace elements. The name must match in full:
 * "Restore" doesn't find "Restore unsaved changes?".
 */
const button = (name: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('button, [role="menuitem"]')].find(
    ({ textContent, ariaLabel }) => textContent.trim() === name || ariaLabel === name,
  )
const shown = (name: string) => vi.waitFor(() => expect(button(name)).toBeDefined(), 10_000)

test('versions are saved with or without a name, chosen and restored', async () => {
  const versions = [
    { id: '2', documentId: 'a', format: 'docx', createdAt: '2026-01-02T10:00:00Z', label: ' Draft ', size: 2048 },
    { id: '1', documentId: 'a', format: 'docx', createdAt: '2026-01-01T10:00:00Z', label: ' ' },
  ]
  const panel = mount(VersionHistoryPanel, { props: { versions, canRestore: true }, attachTo: document.body })
  await userEvent.fill(panel.get('input').element, '   ')
  await panel.get('form').trigger('submit')
  await userEvent.fill(panel.get('input').element, ' Final ')
  await panel.get('form').trigger('submit')
  // Spaces alone count as no name, so the first event carries no argument; " Final " arrives as
  // "Final".
  expect(panel.emitted('save')).toEqual([[], ['Final']])

  // The second label is blank, so its title falls back to the date, recognised here by its year.
  expect(panel.findAll('li strong').map((title) => title.text())).toEqual(['Draft', expect.stringContaining('2026')])
  expect(button('Restore')).toBeUndefined()
  await panel.get('li button').trigger('click')
  expect(panel.emitted('select')).toEqual([[versions[0]]])
  // Choosing only emits `select`; the panel offers "Restore" once the choice comes back as a prop.
  await panel.setProps({ selectedId: '2' })
  expect(button('Compare')).toBeUndefined()
  button('Restore')!.click()
  expect(panel.emitted('restore')).toEqual([[versions[0]]])

  await panel.setProps({ error: 'Offline' })
  expect([panel.find('li').exists(), panel.get('[role="alert"] p').text()]).toEqual([false, 'Offline'])
})

test('a conflict offers only what the editor can do', async () => {
  const dialog = mount(VersionConflictDialog, { props: { modelValue: true }, attachTo: document.body })
  await shown('Save mine as a copy')
  expect(button('Merge')).toBeUndefined()
  button('More options')!.click()
  await shown('Keep my version')
  // Looked for with the menu open, since a missing entry proves nothing while the menu is closed.
  expect(button('Compare')).toBeUndefined()
  button('Keep my version')!.click()
  expect(dialog.emitted('keepLocal')).toHaveLength(1)
})

test('without a record there is nothing to restore', async () => {
  const dialog = mount(RecoveryDialog, { props: { modelValue: true }, attachTo: document.body })
  await shown('Restore')
  expect(button('Restore')!.disabled).toBe(true)
  const record = {
    documentId: 'a',
    format: 'docx',
    revision: 1,
    createdAt: '2026-01-01T10:00:00Z',
    blob: new Blob(['1']),
  }
  // Awaited so that the button is enabled before the click; a disabled one ignores it.
  await dialog.setProps({ record })
  button('Restore')!.click()
  expect(dialog.emitted('restore')).toHaveLength(1)
})

test('a press gives up only the work that people had time to read about', async () => {
  const recordOf = (documentId: string) => {
    const createdAt = '2026-01-01T10:00:00Z'
    return { documentId, format: 'docx', revision: 1, createdAt, blob: new Blob(['1']) }
  }
  const dialog = mount(RecoveryDialog, {
    props: {
      modelValue: true,
      record: recordOf('a'),
      // Stands in for the owner of the dialog, which answers a discard with the next record while
      // the dialog stays open.
      onDiscard: () => void dialog.setProps({ record: recordOf('b') }),
    },
    attachTo: document.body,
  })
  await shown('Discard changes')
  // `timeStamp` is read-only on an event, so a property of its own hides the inherited one. A
  // `detail` of 1 marks a press by pointer; keys give 0.
  const pressed = (timeStamp: number) => {
    const click = new MouseEvent('click', { bubbles: true, detail: 1 })
    Object.defineProperty(click, 'timeStamp', { value: timeStamp })
    button('Discard changes')!.dispatchEvent(click)
  }
  // Meant for the document, where the question came up.
  await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))
  pressed(performance.now())
  expect(dialog.emitted('discard')).toBeUndefined()

  await new Promise((read) => setTimeout(read, 700))
  // The first click discards "a" and brings up "b"; the second lands on a question nobody has read
  // yet and must not discard it.
  await userEvent.dblClick(button('Discard changes')!)
  await vi.waitFor(() => expect(document.body.textContent).toContain('There are more changes'))
  // The space bar has to reach "Restore", not the button just clicked, hence one discard and one
  // restore.
  await userEvent.keyboard(' ')
  expect([dialog.emitted('discard')?.length, dialog.emitted('restore')?.length]).toEqual([1, 1])
})
