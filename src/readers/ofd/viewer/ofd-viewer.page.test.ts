/*
 * Mounts the viewer on a small document of two pages and checks what a host sees of it: the
 * events, the controls and the calls to its own functions. The document is zipped in memory from
 * strings, and it asks for a link to be opened and the toolbar to be hidden, so the tests can
 * follow both wishes. One helper opens each viewer, waits until loading has ended and registers
 * its clean-up.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { registerFileDelivery } from '@/core/host'
import { createZipEntry, writeZip } from '@/ooxml'
import { renderOfdDocument } from '../render/rendering'
import OfdViewer from './OfdViewer.vue'

const cleanups: (() => void)[] = []
// Taking the entries out of the list keeps them from running again after the next test.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

const root = (name: string, content: string) =>
  `<ofd:${name} xmlns:ofd="http://www.ofdspec.org/2016">${content}</ofd:${name}>`
const page = (text: string) =>
  root(
    'Page',
    `<ofd:Content><ofd:Layer ID="9"><ofd:TextObject Boundary="20 20 100 8" Font="3" Size="6">
      <ofd:TextCode X="0" Y="6">${text}</ofd:TextCode></ofd:TextObject></ofd:Layer></ofd:Content>`,
  )
/**
 * Paths inside Document.xml are relative to its folder: 1.xml there is the entry D/1.xml.
 */
const parts = {
  'OFD.xml': root('OFD', '<ofd:DocBody><ofd:DocRoot>D/Document.xml</ofd:DocRoot></ofd:DocBody>'),
  'D/Document.xml': root(
    'Document',
    `<ofd:CommonData><ofd:PageArea><ofd:PhysicalBox>0 0 100 50</ofd:PhysicalBox></ofd:PageArea></ofd:CommonData>
      <ofd:Pages><ofd:Page ID="1" BaseLoc="1.xml"/><ofd:Page ID="2" BaseLoc="2.xml"/></ofd:Pages>
      <ofd:Actions><ofd:Action Event="DO"><ofd:URI URI="https://shop.example/"/></ofd:Action></ofd:Actions>
      <ofd:VPreferences><ofd:HideToolbar>true</ofd:HideToolbar></ofd:VPreferences>`,
  ),
  'D/1.xml': page('Invoice'),
  'D/2.xml': page('Paid'),
}
const source = writeZip(
  Object.entries(parts).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text))),
)

async function open(props: Partial<InstanceType<typeof OfdViewer>['$props']>) {
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '600px'
  const viewer = mount(OfdViewer, { attachTo: host, props: { source, ...props } })
  cleanups.push(
    () => viewer.unmount(),
    () => host.remove(),
  )
  // Either event ends the wait, so a failed load shows up in the expectations of the test and not
  // as a timeout.
  await vi.waitFor(() => expect(viewer.emitted('loaded') ?? viewer.emitted('error')).toBeDefined())
  return viewer
}

test('a host drives the viewer from its own toolbar, and does what documents ask for', async () => {
  const openUri = vi.fn()
  const receipt = { files: [{ name: 'own.txt', blob: new Blob(['own']) }], diagnostics: [] }
  const convert = vi.fn(() => receipt)
  const delivered: string[] = []
  // Takes the place of a real delivery and records the file names. The function it returns joins
  // the clean-ups, so the registration ends with the test.
  cleanups.push(registerFileDelivery(async ({ fileName }) => void delivered.push(fileName)))
  const viewer = await open({ externalToolbar: true, actionHost: { openUri }, convert })
  // The outer list holds the events and the next one the arguments of each, so this says that it
  // was emitted once with one object.
  expect(viewer.emitted('loaded')).toMatchObject([[{ pageCount: 2, format: 'ofd' }]])
  expect(viewer.emitted('preferences')).toMatchObject([[{ hideToolbar: true }]])
  expect(viewer.emitted('permissions')).toMatchObject([[[{ print: { allowed: true } }]]])
  expect(viewer.emitted('action')).toMatchObject([[[{ type: 'URI' }], { documentIndex: 0 }]])
  // The action was announced to the host above, but without allowAutomaticExternalActions the
  // viewer doesn't carry it out by itself.
  expect(openUri, 'nobody asked for it').not.toHaveBeenCalled()
  expect(viewer.text(), 'the host has its own').not.toContain('Page layout')

  const controls = () => viewer.vm.getControls()
  expect(controls()).toMatchObject({ hidden: true, page: 0, matchCount: 0, exporting: false })
  // The lower-case query must find "Paid" on the second page, which is index 1.
  await controls().setQuery('paid')
  await vi.waitFor(() => expect(controls().matchingPages).toEqual([1]))
  await controls().findNext()
  expect(controls().page).toBe(1)
  await controls().setZoom(50)
  expect(controls().zoom).toBe(50)
  await controls().exportFiles('txt')
  expect(convert).toHaveBeenCalledExactlyOnceWith(expect.any(Blob), 'ofd', 'txt', expect.anything())
  // The receipt from convert comes back in the event, and its file reaches the registered delivery
  // under its own name.
  expect([delivered, viewer.emitted('exported')]).toEqual([['own.txt'], [[receipt]]])
})

test('a host may trust documents, and draw them itself', async () => {
  const openUri = vi.fn()
  await open({ actionHost: { openUri }, allowAutomaticExternalActions: true })
  await vi.waitFor(() => expect(openUri).toHaveBeenCalledExactlyOnceWith('https://shop.example/'))

  const drawn = await renderOfdDocument(source)
  // The source has two pages, so a count of 1 shows that the viewer took the host's drawing.
  const own = { ...drawn, pages: drawn.pages.slice(1) }
  const viewer = await open({ preview: () => own })
  expect(viewer.emitted('loaded')).toMatchObject([[{ pageCount: 1 }]])
  expect(viewer.text()).toContain('Paid')
})
