/*
 * This test mounts the palette in a real browser page and works it by keyboard alone, over a
 * registry with one command that succeeds and one that throws. The failing one goes first, because
 * the palette must still be open for the second half.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../controls/dialog/DialogPanel.vue'
import { EditorCommandRegistry } from './registry'
import CommandPalette from './CommandPalette.vue'

enableAutoUnmount(afterEach)
afterAll(disableAutoUnmount)

test('a command is found and run by keyboard; one that fails leaves the list open', async () => {
  const registry = new EditorCommandRegistry()
  const run = vi.fn()
  const add = (id: string, label: string, work: () => void) =>
    registry.register({ descriptor: { id, label, category: 'Edit', format: 'docx' }, run: work })
  add('docx.a', 'Align left', run)
  add('docx.b', 'Bold', () => {
    throw new Error('Nothing is selected.')
  })
  const palette = mount(CommandPalette, {
    props: { registry, context: { format: 'docx', documentId: 'a' }, modelValue: true },
    attachTo: document.body,
  })
  const input = () => document.querySelector<HTMLInputElement>('.qrn-kit-ui-command-palette__input')
  // Typing goes to whatever has the focus, so this must be waited for. A missing input becomes
  // `undefined`, which `activeElement` never is, so the check can't pass by two nulls.
  await vi.waitFor(() => expect(document.activeElement).toBe(input() ?? undefined), 10_000)

  // "Align left" has no "b" in any of its texts, so the query leaves "Bold" as the sole match.
  await userEvent.keyboard('bold{Enter}')
  await vi.waitFor(() =>
    expect(document.querySelector('[role="dialog"] [role="status"]')?.textContent).toBe('Nothing is selected.'),
  )
  expect([palette.emitted('error')?.length, palette.emitted('close')]).toEqual([1, undefined])

  // With an empty query both commands score 0, and the failed run wasn't recorded as recent, so
  // the label decides and "Align left" leads.
  await userEvent.fill(input()!, '')
  await userEvent.keyboard('{ArrowDown}{ArrowUp}{Home}{Enter}')
  await vi.waitFor(() => expect(palette.emitted('close')).toHaveLength(1))
  expect(run).toHaveBeenCalledOnce()
})
