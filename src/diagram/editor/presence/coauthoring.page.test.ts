import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { TestService } from '../../../core/collaboration/service.fixture'
import type { VsdxPage } from '../../model'
import { DrawingCoauthoringSession } from '../../collaboration'
import { createVsdx, openVsdxEditing } from '../../session'
import VsdxEditor from '../VsdxEditor.vue'

const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('two people draw on one page, and see each other', async () => {
  await page.viewport(1280, 1000)
  const source = await createVsdx()
  const service = new TestService({ format: 'vsdx' })
  const join = async (name: string) => {
    const host = document.body.appendChild(document.createElement('div'))
    host.style.height = '500px'
    const editor = mount(VsdxEditor, {
      attachTo: host,
      props: {
        source: source.slice(),
        fileName: 'harbour.vsdx',
        onCollaborationSelectionChange: (selection) => service.present(name, { selection }),
      },
    })
    cleanups.push(
      () => editor.unmount(),
      () => host.remove(),
    )
    await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
    // Both stay where they have drawn until the end.
    await editor.vm.joinCollaboration(service.join(name, { baseRevision: 0 }), { leaseIdleMs: 120_000 })
    const elements = () => (editor.vm.getDocument().pages as readonly VsdxPage[])[0]!.elements
    return { editor, host, elements }
  }
  const ann = await join('Ann')
  const bob = await join('Bob')

  ann.host.querySelector<HTMLElement>('.qrn-kit-ui-shape-stencil-item')!.click()
  await expect.poll(() => ann.elements().length).toBe(1)
  await expect.poll(() => bob.elements()).toEqual(ann.elements())
  await expect.poll(() => bob.host.querySelector('.qrn-kit-vsdx-presence-flag')?.textContent?.trim()).toBe('Ann')

  // Ann is at work on this page, and Bob is told so. What he types then isn't meant for the shape that he had selected.
  const bobsChoice = () => bob.editor.emitted('selectionChange')?.at(-1)
  bob.host.querySelector<HTMLElement>('[role="application"]')!.focus()
  await userEvent.keyboard('{Control>}a{/Control}')
  await expect.poll(bobsChoice).toEqual([[ann.elements()[0]!.id]])
  bob.host.querySelector<HTMLElement>('.qrn-kit-ui-shape-stencil-item')!.click()
  await expect.element(page.getByText('Ann is working on this part.')).toBeVisible()
  await expect.element(page.getByText('Change refused by Ann')).toBeVisible()
  expect(bob.elements()).toEqual(ann.elements())
  expect(bobsChoice()).toEqual([[]])

  // Pages say who is on them; of many people the first three.
  const [first] = ann.editor.vm.getDocument().pages as readonly VsdxPage[]
  for (const name of ['...', 'Cat', 'Dan']) {
    const { session } = await openVsdxEditing(source.slice())
    const joined = new DrawingCoauthoringSession(session, service.join(name, { baseRevision: 0 }))
    cleanups.push(() => joined.leave())
    service.present(name, { selection: { pageId: first!.id, elementIds: [] } })
  }
  const markers = () => bob.host.querySelector('.qrn-kit-vsdx-presence-markers')
  await expect.poll(() => markers()?.getAttribute('aria-label')).toBe('Ann, ..., Cat, Dan')
  expect(Array.from(markers()!.children, ({ textContent }) => textContent)).toEqual(['A', '?', 'C', '+1'])

  ann.editor.vm.undo()
  await expect.poll(() => bob.elements()).toEqual([])

  // Once something could be done again, nothing is said of it any more.
  const draw = () => {
    bob.host.querySelector<HTMLElement>('.qrn-kit-ui-shape-stencil-item')!.click()
    service.expireLeases()
    return bob.elements().length
  }
  await expect.poll(draw).toBeGreaterThan(0)
  await expect.element(page.getByText('Change refused by Ann')).not.toBeInTheDocument()
  await expect.poll(() => ann.elements()).toEqual(bob.elements())

  // What the service has stored isn't unsaved any more.
  const unsaved = () => [ann, bob].map(({ editor }) => editor.vm.isDirty())
  expect(unsaved()).toEqual([true, true])
  service.store()
  await expect.poll(unsaved).toEqual([false, false])

  // Whom the service shuts out learns that nobody gets the changes any more.
  service.tell('Bob', { type: 'terminated' })
  await expect.element(page.getByText('This document is no longer shared.')).toBeVisible()
})
