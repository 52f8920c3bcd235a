import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { createZipEntry, writeZip } from '@/ooxml'
import EpubReader from './EpubReader.vue'

const story = (id: string) => `<h1 id="${id}">${id}</h1>${'<p>Once upon a time there was a fox.</p>'.repeat(40)}`

/** One chapter with two stories, which the contents name. */
function bookNamed(title: string): Uint8Array {
  const files = {
    'b.opf': `<package><metadata><title>${title}</title></metadata><manifest>
      <item id="a" href="a.xhtml" media-type="application/xhtml+xml"/>
      <item id="n" href="n.xhtml" properties="nav" media-type="application/xhtml+xml"/></manifest>
      <spine><itemref idref="a"/></spine></package>`,
    'n.xhtml': `<nav><ol><li><a href="a.xhtml#Fox">Fox</a></li><li><a href="a.xhtml#Hare">Hare</a></li></ol></nav>`,
    'a.xhtml': `<html xmlns="http://www.w3.org/1999/xhtml"><body>${story('Fox')}${story('Hare')}</body></html>`,
  }
  return writeZip(Object.entries(files).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text))))
}

const press = (key: string) => document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))

afterEach(() => localStorage.clear())

test('the place in a book is kept when another opens right after a page was turned, and the story is named', async () => {
  const element = document.createElement('div')
  element.style.cssText = 'position: fixed; inset: 0; display: flex'
  document.body.append(element)
  const reader = mount(EpubReader, {
    attachTo: element,
    props: { source: bookNamed('One'), locale: 'en', form: 'desktop' },
  })
  await vi.waitFor(() => expect(reader.emitted('loaded')).toHaveLength(1))
  const title = () => reader.find('.vornix-epub-running.is-top').text()
  expect(title()).toBe('Fox')
  press('End')
  await vi.waitFor(() => expect(title()).toBe('Hare'))
  press('ArrowLeft')
  await reader.setProps({ source: bookNamed('Two') })
  await vi.waitFor(() => expect(reader.emitted('loaded')).toHaveLength(2))

  const kept = Object.keys(localStorage).find((key) => key.includes(':One|'))!
  expect(JSON.parse(localStorage.getItem(kept)!).position.fraction).toBeGreaterThan(0)
  reader.unmount()
  element.remove()
})
