/*
 * Mounts the whole editor in a real browser and checks zones from both sides: as commands that
 * connected applications send, and as limits on what a person can type. Each test opens a document
 * of three paragraphs through a shared helper, then changes props as a host would. Expectations
 * that depend on rendering or typing are polled, because the editor settles asynchronously.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import { paragraphsOf, paragraphText } from '../../model'
import DocxEditor from '../DocxEditor.vue'
import type { DocxEditorProps } from '../editor-props'
import type { HostZoneConfig } from './zone-config'

const cleanups: (() => void)[] = []
// `splice(0)` empties the list while handing it over, so no cleanup runs again after a later test.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

async function open(props: Partial<DocxEditorProps> = {}) {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const editor = mount(DocxEditor, {
    attachTo: host,
    props: { source: openDocument(body('The harbour', 'The ships', 'The quay')).save(), ...props },
  })
  // The editor is unmounted before the element it is attached to is removed.
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  // The tests use the document and its revision straight away, so they may only start once the
  // editor is ready.
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  return { editor, host }
}

test('connected applications read and replace the zones of the host, who may refuse', async () => {
  const { editor } = await open({
    zones: { items: [] },
    permissions: { aiAction: ({ type }) => type !== 'text.replaceAll' },
  })
  const { api } = editor.vm
  const blockId = paragraphsOf(editor.vm.getDocument())[1]!.id
  const read = async () => ((await api.executeCommands({ type: 'zones.get' })) as any).values[0]
  // The base version is a parameter so that the test can also send a stale one; the document
  // revision is always read afresh.
  const set = (baseZoneVersion: number) => {
    const zones = [{ id: 'ships', name: 'Ships', access: 'edit', target: { blockIds: [blockId] } }]
    return api.executeCommands({ type: 'zones.set', zones, baseZoneVersion }, { baseRevision: editor.vm.getRevision() })
  }
  expect(await read()).toEqual({ version: 0, zones: [] })
  // No handler listens for the update yet, so the prop keeps its empty items and the store
  // refuses.
  await expect(set(0)).rejects.toThrow('The host must accept `update:zones`')
  await editor.setProps({ 'onUpdate:zones': (zones: HostZoneConfig) => void editor.setProps({ zones }) })
  // Version 0 is still valid, since the refused attempt changed nothing.
  await set(0)
  expect(await read()).toMatchObject({ version: 1, zones: [{ id: 'ships', access: 'edit', blockIds: ['p1'] }] })
  // The host empties the zones itself. That raises the version past 1, so a write based on 1 must
  // fail.
  await editor.setProps({ zones: { items: [] } })
  await expect(set(1)).rejects.toMatchObject({ code: 'RevisionConflict' })

  // Without the prop there are no zones to read, while other commands still go through the
  // `aiAction` permission, which here denies `text.replaceAll`.
  await editor.setProps({ zones: undefined })
  await expect(read()).rejects.toMatchObject({ code: 'NotSupported' })
  const replace = { type: 'text.replaceAll', query: 'The', replacement: 'A' }
  await expect(api.executeCommands(replace, { baseRevision: editor.vm.getRevision() })).rejects.toMatchObject({
    code: 'PermissionDenied',
  })
})

test('people write only where a zone lets them', async () => {
  const { editor, host } = await open()
  const paragraphs = () => paragraphsOf(editor.vm.getDocument())
  const ships = paragraphs()[1]!.id
  const zones = { items: [{ id: 'ships', access: 'edit' as const, blockIds: [ships] }] }
  await editor.setProps({ zones })
  // One paragraph is in the zone; the other two are named by none and show as read-only.
  await vi.waitFor(() => expect(host.querySelectorAll('[data-kind="zone-edit"]')).toHaveLength(1))
  expect(host.querySelectorAll('[data-kind="zone-readonly"]')).toHaveLength(2)

  await page.getByText('The ships').first().click()
  await userEvent.keyboard('{End} sail')
  await page.getByText('The harbour').first().click()
  await userEvent.keyboard('{End} town')
  // Both paragraphs were typed into, but only " sail" arrives. Typing in the zone first shows that
  // the keyboard works at all.
  await vi.waitFor(() => expect(paragraphs().map(paragraphText)).toEqual(['The harbour', 'The ships sail', 'The quay']))

  // The same keys in the same paragraph now succeed, so it was the zones that held them back.
  await editor.setProps({ zones: { ...zones, enabled: false } })
  await page.getByText('The harbour').first().click()
  await userEvent.keyboard('{End} town')
  await vi.waitFor(() => expect(paragraphText(paragraphs()[0]!)).toBe('The harbour town'))
  expect(host.querySelector('[data-zone-layer]')).toBeNull()
})
