/*
 * Runs the whole reader component in a real browser against small books that are zipped in memory.
 * Tests open a book through one helper, which mounts the reader, waits until it reports the book
 * as loaded and leaves behind a function that closes it. They then press keys, click, scroll or
 * change preferences, and read the outcome from the status line, the running title and the
 * document in the iframe. Layout follows such input with a delay, so most expectations are retried
 * until they hold. After each test the readers are closed before storage and the shared
 * preferences are put back, because those outlive a single test.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page as screen } from 'vitest/browser'
import { createZipEntry, writeZip } from '@/ooxml'
import EpubReader from './EpubReader.vue'
import { loadPreferences, savePreferences } from './preferences'

/**
 * Forty paragraphs make a story long enough to fill several pages at the window size used here.
 * The id on the heading is what the links in the contents point to.
 */
const story = (id: string) => `<h1 id="${id}">${id}</h1>${'<p>Once upon a time there was a fox.</p>'.repeat(40)}`

/**
 * These archives hold just the files that are passed in, without a META-INF/container.xml, so the
 * reader has to find `b.opf` by itself.
 */
const packed = (files: Readonly<Record<string, string>>) =>
  writeZip(Object.entries(files).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text))))

/** One chapter with two stories, which the contents name. */
function bookNamed(title: string): Uint8Array {
  // Both stories are in one spine item, so going from Fox to Hare stays within a chapter file. Two
  // such books differ in their title alone, and the same title stands for the same book when it is
  // opened again.
  return packed({
    'b.opf': `<package><metadata><title>${title}</title></metadata><manifest>
      <item id="a" href="a.xhtml" media-type="application/xhtml+xml"/>
      <item id="n" href="n.xhtml" properties="nav" media-type="application/xhtml+xml"/></manifest>
      <spine><itemref idref="a"/></spine></package>`,
    'n.xhtml': `<nav><ol><li><a href="a.xhtml#Fox">Fox</a></li><li><a href="a.xhtml#Hare">Hare</a></li></ol></nav>`,
    'a.xhtml': `<html xmlns="http://www.w3.org/1999/xhtml"><body>${story('Fox')}${story('Hare')}</body></html>`,
  })
}

/**
 * The event starts at the body of the outer page, not in the iframe, and bubbles up to listeners
 * on the document or window.
 */
const press = (key: string) => document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))

/**
 * Filled by `opened` and emptied after each test; `splice(0)` takes the functions out, so that
 * none runs twice.
 */
const closings: (() => void)[] = []

// Other files leave windows of their own sizes.
beforeEach(() => screen.viewport(414, 896))
// The order matters: readers are unmounted first, since an open connection would hold up the
// deletion of the database, and an open reader could still write to the storage after it was
// cleared.
afterEach(async () => {
  for (const close of closings.splice(0)) close()
  localStorage.clear()
  // The assignment hands `done` to the request as its success handler. Deleting a database that
  // doesn't exist succeeds as well, so this also ends after tests that created none.
  await new Promise((done) => (indexedDB.deleteDatabase('vornhall.books').onsuccess = done))
  // The shared ref belongs to the module and survives the test. With the storage empty,
  // loadPreferences returns the usual values, and saving them resets the ref.
  savePreferences(loadPreferences())
})

async function opened(source: Uint8Array, form: 'desktop' | 'touch' = 'desktop') {
  const element = document.createElement('div')
  // As wide as the window, whatever is written in it.
  element.style.cssText = 'position: fixed; inset: 0; display: grid'
  // Only an element in the document is laid out and loads its iframe, so this has to come before
  // mounting.
  document.body.append(element)
  const reader = mount(EpubReader, { attachTo: element, props: { source, locale: 'en', form } })
  // Registered before the wait below, so that a reader whose book doesn't load in time is closed
  // too.
  closings.push(() => {
    reader.unmount()
    element.remove()
  })
  // Before the first event `emitted` returns undefined, which fails the expectation and leads to
  // another attempt.
  await vi.waitFor(() => expect(reader.emitted('loaded')).toHaveLength(1))
  return { element, reader }
}

test('the place in a book is kept when another opens right after a page was turned, and the story is named', async () => {
  const { reader } = await opened(bookNamed('One'))
  const title = () => reader.find('.vornix-epub-running.is-top').text()
  expect(title()).toBe('Fox')
  press('End')
  await vi.waitFor(() => expect(title()).toBe('Hare'))
  // Nothing is awaited between the key and the new source, so the other book arrives while the
  // turn may still be under way.
  press('ArrowLeft')
  await reader.setProps({ source: bookNamed('Two') })
  await vi.waitFor(() => expect(reader.emitted('loaded')).toHaveLength(2))

  // The title is part of the storage key, which tells the place in One from that in Two.
  const kept = Object.keys(localStorage).find((key) => key.includes(':One|'))!
  // A lost place would be stored as the beginning, with a fraction of 0.
  expect(JSON.parse(localStorage.getItem(kept)!).position.fraction).toBeGreaterThan(0)
})

test('one reads on beyond damaged pages, also where the book begins with one', async () => {
  // This is also the reading order: the damaged SVG files come first and third, each in front of a
  // good chapter. Their `g` element isn't closed, which is an error in XML.
  const names = ['a.svg', 'b.xhtml', 'c.svg', 'd.xhtml']
  const items = names.map((name) => {
    const type = name.endsWith('svg') ? 'image/svg+xml' : 'application/xhtml+xml'
    return `<item id="${name}" href="${name}" media-type="${type}"/>`
  })
  const page = (text: string) => `<html xmlns="http://www.w3.org/1999/xhtml"><body><p>${text}</p></body></html>`
  const { reader } = await opened(
    packed({
      'b.opf': `<package><metadata><title>Foxes</title></metadata><manifest>${items.join('')}</manifest>
        <spine>${names.map((name) => `<itemref idref="${name}"/>`).join('')}</spine></package>`,
      'a.svg': '<svg><g></svg>',
      'b.xhtml': page('Red'),
      'c.svg': '<svg><g></svg>',
      'd.xhtml': page('Grey'),
    }),
  )
  const words = () => reader.find('iframe').element.contentDocument!.body.textContent
  // There is no wait here: by the time the book counts as loaded, the damaged first page must
  // already have been passed over.
  expect(words()).toBe('Red')
  // The key is part of the retried block and is pressed again at each attempt until the words of
  // the last chapter appear.
  await vi.waitFor(() => {
    press('ArrowRight')
    expect(words()).toBe('Grey')
  })
})

test('a book that was opened in a narrow window in between shows the same page again', async () => {
  const { element, reader } = await opened(bookNamed('One'))
  const status = () => reader.get('.vornix-epub-status span').text()
  // Each turn is awaited before the next key. The space after the number keeps `Page 2 ` from
  // matching page 20.
  const turn = async (page: number) => {
    press('ArrowRight')
    await vi.waitFor(() => expect(status()).toContain(`Page ${page} `))
  }
  for (const page of [2, 3, 4, 5]) await turn(page)
  const read = status()
  // Counts the loaded events so far and waits for one more, because the earlier ones stay in the
  // list. The book is built anew but has the same title, so its kept place applies.
  const reopen = async (right: string) => {
    const loaded = reader.emitted('loaded')!.length
    element.style.right = right
    await reader.setProps({ source: bookNamed('One') })
    await vi.waitFor(() => expect(reader.emitted('loaded')).toHaveLength(loaded + 1))
  }
  // The element is fixed to all sides, so `right` narrows it: from 414 to 324, back to 414, then
  // to 284 and back. It must end at full width, as page numbers can be compared only between equal
  // layouts. A place that was shifted a little at every opening would show up here as another
  // page.
  for (const right of ['90px', '0', '130px', '0']) await reopen(right)
  expect(status()).toBe(read)
})

test('the way back leads to what one read before any number of jumps, until one reads on elsewhere', async () => {
  const { reader } = await opened(bookNamed('One'))
  const status = () => reader.get('.vornix-epub-status').text()
  const page = () => Number(/Page (\d+)/.exec(status())![1])
  // Uses `find` rather than `get`, because the tests below also ask whether the button is absent.
  const wayBack = () => reader.find('.vornix-epub-return')
  // Compares just the start of the text, so an entry may show more after its name.
  const goTo = (name: string) =>
    reader
      .findAll('.vornix-epub-navigator button')
      .find((one) => one.text().startsWith(name))!
      .trigger('click')
  const wide = status()
  await reader.get('[aria-pressed]').trigger('click')
  // Beside the contents, the book has more pages.
  await vi.waitFor(() => expect(status()).not.toBe(wide))
  press('ArrowRight')
  await vi.waitFor(() => expect(page()).toBe(2))
  // Two jumps in a row, from page 2 to Hare and on to Fox on page 1. The way back must lead to
  // page 2, where reading stopped, and not to Hare. Once used, it is gone.
  await goTo('Hare')
  await goTo('Fox')
  await vi.waitFor(() => expect(page()).toBe(1))
  await wayBack().trigger('click')
  await vi.waitFor(() => expect(page()).toBe(2))
  expect(wayBack().exists()).toBe(false)
  await goTo('Hare')
  // One page turned after a jump leaves the way back in place; three more turns to the right count
  // as reading on and remove it.
  press('ArrowLeft')
  await vi.waitFor(() => expect(wayBack().exists()).toBe(true))
  for (let turn = 0; turn < 3; turn++) press('ArrowRight')
  await vi.waitFor(() => expect(wayBack().exists()).toBe(false))
  const last = page()
  await goTo('Fox')
  await vi.waitFor(() => expect(wayBack().text()).toContain(`Page ${last} `))
  const small = status()
  // Larger letters change the number of pages. The label on the way back has to follow: if the
  // status now ends in ` of 30`, so must the label, though it was made before the change.
  savePreferences({ ...loadPreferences(), fontSize: 32 })
  await vi.waitFor(() => expect(status()).not.toBe(small))
  const [, pages] = reader.get('.vornix-epub-status span').text().split(' of ')
  expect(wayBack().text()).toMatch(new RegExp(` of ${pages}$`))
})

test('whoever scrolls through a book keeps the place when the window changes or the device is turned', async () => {
  savePreferences({ ...loadPreferences(), flow: 'scrolled' })
  const { element, reader } = await opened(bookNamed('One'))
  const viewport = reader.get('.vornix-epub-viewport').element
  // The greatest possible `scrollTop`, so that `share` runs from 0 at the top to 1 at the bottom.
  const room = () => viewport.scrollHeight - viewport.clientHeight
  const share = () => viewport.scrollTop / room()
  // Until the bars stand, the book may be laid out once more before it knows of the scrolling.
  await vi.waitFor(() => {
    viewport.scrollTop = room() / 2
    // Any value that begins with 4 or 5 counts as the middle. It shows that the reader itself has
    // noticed the scrolling, which setting `scrollTop` alone doesn't prove.
    expect(reader.get('.vornix-epub-slider input').element).toHaveProperty('value', expect.stringMatching(/^[45]/))
  })
  element.style.right = '80px'
  // A fixed pause, because the share is about 0.5 already before the new layout and a retried
  // expectation could pass too early.
  await new Promise((done) => setTimeout(done, 600))
  // One digit of precision allows a difference of less than 0.05, so 0.46 passes and 0.56 doesn't.
  expect(share()).toBeCloseTo(0.5, 1)
})

test('a page that is turned while the window grows is the next one', async () => {
  const { element, reader } = await opened(bookNamed('One'))
  const status = () => reader.get('.vornix-epub-status span').text()
  const wide = status()
  element.style.right = '140px'
  await vi.waitFor(() => expect(status()).not.toBe(wide))
  // The width goes back to full and the key follows at once, before the wider layout can be
  // reported.
  element.style.right = '0'
  press('ArrowRight')
  // The total must be that of the wide layout again, and the number exactly one higher: `Page 1 of
  // 9` would have to become `Page 2 of 9`.
  await vi.waitFor(() => expect(status()).toBe(wide.replace('Page 1 ', 'Page 2 ')))
})

test('columns fit the page, also when a picture arrives right after its width has changed', async () => {
  const { element } = await opened(bookNamed('One'))
  const { contentDocument: page } = element.querySelector('iframe')!
  // These steps run in one go, so the load event comes before a resize observer can report the new
  // width. The picture has no source and wouldn't fire the event by itself.
  element.style.right = '140px'
  page!.body.append(page!.createElement('img'))
  page!.querySelector('img')!.dispatchEvent(new Event('load'))
  // Reading `clientWidth` makes the browser lay out the page first, so this is already the
  // narrowed width.
  const width = element.querySelector('.vornix-epub-viewport')!.clientWidth
  await vi.waitFor(() => expect(page!.documentElement.offsetWidth).toBe(width))
})

test('whoever begins to scroll after turning pages keeps the place', async () => {
  const { reader } = await opened(bookNamed('One'))
  press('ArrowRight')
  await vi.waitFor(() => expect(reader.get('.vornix-epub-status').text()).toContain('Page 2 '))
  await reader.get('[aria-label="Appearance"]').trigger('click')
  const choices = reader.findAll('.vornix-epub-dropdown button')
  await choices.find((choice) => choice.text() === 'Scroll')!.trigger('click')
  // A reader that lost the place would stand at the top with 0; page 2 lies more than 100 pixels
  // down.
  await vi.waitFor(() => expect(reader.get('.vornix-epub-viewport').element.scrollTop).toBeGreaterThan(100))
})

test('a step to the next story or to an end of the chapter has a way back', async () => {
  const { reader } = await opened(bookNamed('One'))
  const title = () => reader.get('.vornix-epub-running.is-top').text()
  const isOnSecond = () => vi.waitFor(() => expect(reader.get('.vornix-epub-status').text()).toContain('Page 2 '))
  // Both kinds of jump start from page 2, so one helper can return there and wait until the status
  // confirms it.
  const goBack = async () => {
    await reader.get('.vornix-epub-return').trigger('click')
    await isOnSecond()
  }
  press('ArrowRight')
  await isOnSecond()
  // The book has a single spine item, so the next chapter here is the next heading in the
  // contents, not another file.
  await reader.get('[aria-label="Next chapter"]').trigger('click')
  await vi.waitFor(() => expect(title()).toBe('Hare'))
  await goBack()
  press('End')
  await vi.waitFor(() => expect(title()).toBe('Hare'))
  await goBack()
})

test('a flick on a touch pad turns one page, however long it runs out', async () => {
  const { reader } = await opened(bookNamed('One'))
  const page = reader.get('[aria-label="Next page"]')
  // The strength rises to 60 and then fades, as with a flick that runs out. Fourteen events 40 ms
  // apart last 560 ms and add up to 438, so a reader that turned at every event, or at every 100
  // of distance, would be well past page 2.
  for (const deltaY of [8, 40, 60, 55, 50, 45, 40, 35, 30, 25, 20, 15, 10, 5]) {
    await page.trigger('wheel', { deltaY })
    await new Promise((done) => setTimeout(done, 40))
  }
  expect(reader.get('.vornix-epub-status').text()).toContain('Page 2 ')
})

test('fingers turn the pages of a comic also beside its pictures', async () => {
  const names = ['a', 'b']
  // The pages have a fixed size of 400 by 200, much flatter than the window of 414 by 896, so a
  // large part of the viewport isn't covered by them.
  const source = packed({
    'b.opf': `<package><metadata><meta property="rendition:layout">pre-paginated</meta></metadata><manifest>
      ${names.map((name) => `<item id="${name}" href="${name}.xhtml" media-type="application/xhtml+xml"/>`).join('')}
      </manifest><spine>${names.map((name) => `<itemref idref="${name}"/>`).join('')}</spine></package>`,
    ...Object.fromEntries(
      names.map((name) => [
        `${name}.xhtml`,
        `<html xmlns="http://www.w3.org/1999/xhtml"><head><meta name="viewport" content="width=400, height=200"/></head>
          <body><p>Page ${name}</p></body></html>`,
      ]),
    ),
  })
  const { element } = await opened(source)
  // The iframe is looked up at every call, so the text is read from whichever one is shown at that
  // moment.
  const text = () => element.querySelector('iframe')!.contentDocument!.body.textContent!.trim()
  const viewport = element.querySelector('.vornix-epub-viewport')!
  // Hides the key helper of the same name within this test. It taps the viewport itself, outside
  // the iframe, at a share of its width: 0.9 of a viewport that starts at 0 and is 400 wide is
  // 360.
  const press = (share: number) => {
    const { left, width } = viewport.getBoundingClientRect()
    const clientX = left + share * width
    viewport.dispatchEvent(new PointerEvent('click', { clientX, pointerType: 'touch', bubbles: true }))
  }
  press(0.9)
  await vi.waitFor(() => expect(text()).toBe('Page b'))
  press(0.1)
  await vi.waitFor(() => expect(text()).toBe('Page a'))
})

test('the wheel turns pages and scrolls also over the arrows beside them', async () => {
  const { reader } = await opened(bookNamed('One'))
  // The wheel event goes to the arrow button, which lies beside the text, and not to the page or
  // its viewport.
  const roll = () => reader.get('[aria-label="Next page"]').trigger('wheel', { deltaY: 100 })
  await roll()
  await vi.waitFor(() => expect(reader.get('.vornix-epub-status').text()).toContain('Page 2 '))
  savePreferences({ ...loadPreferences(), flow: 'scrolled' })
  const { element } = reader.get('.vornix-epub-viewport')
  // Page 2 turns into a scroll position below the top. Waiting for it makes sure that the new
  // layout stands before the wheel is tried again.
  await vi.waitFor(() => expect(element.scrollTop).toBeGreaterThan(0))
  const before = element.scrollTop
  await roll()
  // Checked without a retry, so the scrolling has to begin while the event is being handled.
  expect(element.scrollTop).toBeGreaterThan(before)
})

test('what is chosen in one open book holds in all, which keep their places', async () => {
  const { element, reader } = await opened(bookNamed('One'))
  press('ArrowRight')
  await vi.waitFor(() => expect(reader.get('.vornix-epub-status').text()).toContain('Page 2 '))
  // The first book stays mounted but has no size while the choices are made in the other, so it
  // must catch up once it is shown again.
  element.style.display = 'none'
  const other = (await opened(bookNamed('Two'))).reader
  await other.get('[aria-label="Appearance"]').trigger('click')
  const choose = (name: string) =>
    other
      .findAll('.vornix-epub-dropdown button')
      .find((choice) => choice.text().endsWith(name))!
      .trigger('click')
  await choose('Scroll')
  await choose('Dark')
  element.style.display = 'grid'
  await vi.waitFor(() => expect(reader.get('.vornix-epub-viewport').element.scrollTop).toBeGreaterThan(100))
  const page = element.querySelector('iframe')!.contentDocument!
  // The text colour of the dark theme, #d6d3cd, as the browser reports it: d6 is 214, d3 is 211
  // and cd is 205.
  expect(getComputedStyle(page.body).color).toBe('rgb(214, 211, 205)')
})

test('bookmarks and found words are listed below the story in which they stand', async () => {
  const { element, reader } = await opened(bookNamed('One'))
  press('End')
  await vi.waitFor(() => expect(reader.get('.vornix-epub-running.is-top').text()).toBe('Hare'))
  await reader.get('[aria-label="Add bookmark"]').trigger('click')
  // Goes back to Fox before the list is opened, so that Hare above the bookmark must come from the
  // bookmark's own place and not from the current page.
  press('Home')
  await reader.get('[aria-pressed]').trigger('click')
  const bookmarks = reader.findAll('[role=tab]').find((tab) => tab.text().startsWith('Bookmarks'))!
  await bookmarks.trigger('click')
  expect(reader.get('.vornix-epub-kept strong').text()).toBe('Hare')

  const search = () =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'f', ctrlKey: true, bubbles: true }))
  search()
  await vi.waitFor(() => expect(element.querySelector('input[type=search]')).not.toBeNull())
  await reader.get('input[type=search]').setValue('once')
  const sections = () => reader.findAll('.vornix-epub-results h3').map((section) => section.text())
  // Each story has forty matches of `once`, found although the text has a capital letter. They are
  // below the search limit, and neighbours share a heading, so exactly two sections remain.
  await vi.waitFor(() => expect(sections()).toEqual(['Fox', 'Hare']))
  await reader.get('.vornix-epub-results button').trigger('keydown', { key: 'Escape' })
  expect(reader.find('.vornix-epub-results').exists()).toBe(false)

  // What is typed next takes the place of the words before.
  search()
  const field = await vi.waitFor(() => reader.get<HTMLInputElement>('input[type=search]').element)
  // The selected part of the field must be the whole former query, so that typing replaces it.
  expect(field.value.slice(field.selectionStart!, field.selectionEnd!)).toBe('once')
})

test('found words stay in sight when larger letters push them to the next page', async () => {
  // Nine lines stand before and after the searched one, so larger letters move it down the
  // chapter.
  const lines = '<p>Once upon a time there was a fox.</p>'.repeat(9)
  const { element, reader } = await opened(
    packed({
      'b.opf': `<package><manifest><item id="a" href="a.xhtml" media-type="application/xhtml+xml"/></manifest>
        <spine><itemref idref="a"/></spine></package>`,
      'a.xhtml': `<html xmlns="http://www.w3.org/1999/xhtml"><body>${lines}<p id="b">A badger came.</p>${lines}</body></html>`,
    }),
    'touch',
  )
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'f', ctrlKey: true, bubbles: true }))
  await vi.waitFor(() => expect(element.querySelector('input[type=search]')).not.toBeNull())
  await reader.get('input[type=search]').setValue('badger')
  await vi.waitFor(() => expect(reader.find('.vornix-epub-results button').exists()).toBe(true))
  await reader.get('.vornix-epub-results button').trigger('click')
  press('Home')
  const frame = element.querySelector('iframe')!
  const page = frame.contentDocument!
  // Twice the usual size of 18. The computed size is awaited next, since positions measured before
  // that would belong to the old layout.
  savePreferences({ ...loadPreferences(), fontSize: 36 })
  await vi.waitFor(() => expect(getComputedStyle(page.getElementById('b')!).fontSize).toBe('36px'))
  // A rectangle inside the iframe is measured from the iframe's own edge, so the frame's position
  // is added. With the frame at -414 and the paragraph at 434, it stands at 20 and is in sight.
  const left = () => frame.getBoundingClientRect().left + page.getElementById('b')!.getBoundingClientRect().left
  await vi.waitFor(() => expect([left() >= 0, left() < innerWidth]).toEqual([true, true]))
})

test('whoever has read on from found words keeps the place when the chapter is parted into pages', async () => {
  savePreferences({ ...loadPreferences(), flow: 'scrolled' })
  const { element, reader } = await opened(bookNamed('One'))
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'f', ctrlKey: true, bubbles: true }))
  await vi.waitFor(() => expect(element.querySelector('input[type=search]')).not.toBeNull())
  await reader.get('input[type=search]').setValue('once')
  await vi.waitFor(() => expect(reader.find('.vornix-epub-results button').exists()).toBe(true))
  await reader.get('.vornix-epub-results button').trigger('click')
  const title = () => reader.get('.vornix-epub-running.is-top').text()
  const viewport = reader.get('.vornix-epub-viewport').element
  // The first match is in Fox. Scrolling to the bottom is repeated until the title says Hare,
  // which proves that the reader has taken note of the new place.
  await vi.waitFor(() => {
    viewport.scrollTop = viewport.scrollHeight
    expect(title()).toBe('Hare')
  })
  savePreferences({ ...loadPreferences(), flow: 'paginated' })
  // Matches any page except the first: `Page 1 ` is refused, while `Page 12 ` passes because no
  // space follows the 1.
  await vi.waitFor(() => expect(reader.get('.vornix-epub-status').text()).toMatch(/Page (?!1 )/))
  expect(title()).toBe('Hare')
})

test('a key that is held leads on into the next chapter', async () => {
  const names = ['a', 'b']
  const source = packed({
    'b.opf': `<package><manifest>${names.map((name) => `<item id="${name}" href="${name}.xhtml" media-type="application/xhtml+xml"/>`).join('')}
      </manifest><spine>${names.map((name) => `<itemref idref="${name}"/>`).join('')}</spine></package>`,
    ...Object.fromEntries(
      names.map((name) => [
        `${name}.xhtml`,
        `<html xmlns="http://www.w3.org/1999/xhtml"><body><p>Chapter ${name}</p></body></html>`,
      ]),
    ),
  })
  const { element } = await opened(source)
  // A key every 10 ms, without waiting for the next chapter to load. The book ends with b, so
  // further presses can't lead past it.
  const held = setInterval(() => press('ArrowRight'), 10)
  const text = () => element.querySelector('iframe')!.contentDocument!.body.textContent
  // The interval is cleared on failure too, or it would keep pressing keys during the tests that
  // follow.
  await vi.waitFor(() => expect(text()).toBe('Chapter b'), 5000).finally(() => clearInterval(held))
})

test('the pages of a Hebrew chapter follow to the left, also in a book that names no direction', async () => {
  // The direction is given on the chapter's root element alone; the spine names none.
  const source = packed({
    'b.opf': `<package><manifest><item id="a" href="a.xhtml" media-type="application/xhtml+xml"/></manifest>
      <spine><itemref idref="a"/></spine></package>`,
    'a.xhtml': `<html xmlns="http://www.w3.org/1999/xhtml" dir="rtl"><body>${'<p>שועל אחד הלך ביער.</p>'.repeat(90)}</body></html>`,
  })
  const { reader } = await opened(source)
  // To the left is onward here, and the button for the next page accordingly isn't the one at the
  // right.
  press('ArrowLeft')
  await vi.waitFor(() => expect(reader.get('.vornix-epub-status').text()).toContain('Page 2 '))
  expect(reader.get('[aria-label="Next page"]').classes()).not.toContain('is-right')
})

const flows = ['paginated', 'scrolled'] as const
test('in an English book the pages of a Hebrew chapter follow as all others do, and its wide table and formula stay on the page', async () => {
  // Sixteen long words in one row, and twenty sums in the formula below, need far more than the
  // 414 pixels of the window unless the reader makes them fit.
  const cells = '<td>Performances</td>'.repeat(16)
  const formula = `<math display="block">${'<mi>x</mi><mo>+</mo>'.repeat(20)}</math>`
  const source = packed({
    'b.opf': `<package><metadata><language>en</language></metadata>
      <manifest><item id="a" href="a.xhtml" media-type="application/xhtml+xml"/></manifest>
      <spine><itemref idref="a"/></spine></package>`,
    'a.xhtml': `<html xmlns="http://www.w3.org/1999/xhtml" dir="rtl"><body><table><tr>${cells}</tr></table>${formula}
      ${'<p>שועל אחד הלך ביער.</p>'.repeat(90)}</body></html>`,
  })
  const { reader } = await opened(source)
  const { body } = reader.get<HTMLIFrameElement>('iframe').element.contentDocument!
  const boxes = [...body.querySelectorAll('td, mi')].map((cell) => cell.getBoundingClientRect())
  // The leftmost and rightmost edges stand for all cells and symbols. They are measured inside the
  // iframe, so 0 and 414 are the edges of the page.
  expect(Math.min(...boxes.map(({ left }) => left))).toBeGreaterThanOrEqual(0)
  expect(Math.max(...boxes.map(({ right }) => right))).toBeLessThanOrEqual(414)
  // The text still runs from right to left; just the order of the pages follows the book, so
  // ArrowRight leads to page 2.
  expect(getComputedStyle(body.querySelector('p')!).direction).toBe('rtl')
  press('ArrowRight')
  await vi.waitFor(() => expect(reader.get('.vornix-epub-status').text()).toContain('Page 2 '))
})

test.each(flows)('on a phone the bars leave their lines to who reads on, %s', async (flow) => {
  savePreferences({ ...loadPreferences(), flow })
  const { element, reader } = await opened(bookNamed('One'), 'touch')
  // Compares with the text `false`, so a missing attribute doesn't count as shown.
  const areBarsShown = () => reader.get('.vornix-epub-bar.is-bottom').attributes('aria-hidden') === 'false'
  expect(areBarsShown()).toBe(true)
  const page = element.querySelector('iframe')!.contentDocument!
  const touch = (type: string, screenX: number) => {
    const finger = new Touch({ identifier: 1, target: page.body, screenX, screenY: 200 })
    // When a finger is lifted it is no longer in `touches` but still in `changedTouches`, as
    // browsers report it.
    const touches = type === 'touchend' ? [] : [finger]
    page.body.dispatchEvent(
      new TouchEvent(type, { touches, changedTouches: [finger], bubbles: true, cancelable: true }),
    )
  }
  // A swipe of 200 pixels to the left at constant height. It has to hide the bars in both flows,
  // also where pages are scrolled.
  touch('touchstart', 300)
  touch('touchmove', 100)
  touch('touchend', 100)
  await vi.waitFor(() => expect(areBarsShown()).toBe(false))
})

test('what is copied at night is as dark as the book, with its emphasis, lists and pictures', async () => {
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="20" height="10"/>'
  const source = packed({
    'b.opf': `<package><manifest><item id="a" href="a.xhtml" media-type="application/xhtml+xml"/>
      <item id="p" href="p.svg" media-type="image/svg+xml"/></manifest><spine><itemref idref="a"/></spine></package>`,
    'p.svg': picture,
    'a.xhtml': `<html xmlns="http://www.w3.org/1999/xhtml"><head><style>.it { font-style: italic } .line { display: block }
      .number { float: right }</style></head><body>
      <h2>Fox</h2><p>A <span class="it">red</span> fox.</p><p><img src="p.svg" alt="Fox"/></p><ol><li>one</li><li>two</li></ol>
      <blockquote><span class="line">O fox,<span class="number">10</span></span><span class="line">O hare</span></blockquote>
      </body></html>`,
  })
  // The dark theme is on, yet the HTML expected below holds no colour: the theme's own colours
  // mustn't travel along with the copy.
  savePreferences({ ...loadPreferences(), theme: 'dark' })
  const { element } = await opened(source)
  const page = element.querySelector('iframe')!.contentDocument!
  // The event carries its own DataTransfer, which can be read straight after the dispatch without
  // touching the system's clipboard. White space is evened out, so that line breaks in the source
  // don't matter.
  const copy = () => {
    const clipboardData = new DataTransfer()
    page.body.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
    return clipboardData.getData('text/html').replaceAll(/\s+/g, ' ').replaceAll('> <', '><').trim()
  }
  page.getSelection()!.selectAllChildren(page.body)
  // What the book's classes do has to survive without its style sheet: italics become an inline
  // style, block spans become `div` elements, and a space parts the floated number from the verse.
  // The picture is embedded as a data URL with its size of 20 by 10.
  expect(copy()).toBe(
    '<h2>Fox</h2><p>A <span style="font-style: italic">red</span> fox.</p>' +
      `<p><img src="data:image/svg+xml;base64,${btoa(picture)}" alt="Fox" width="20" height="10"></p>` +
      '<ol><li>one</li><li>two</li></ol>' +
      '<blockquote><div>O fox,<span> 10</span></div><div>O hare</div></blockquote>',
  )
  // Here the selection lies wholly inside the span, whose emphasis must be copied all the same.
  page.getSelection()!.selectAllChildren(page.querySelector('.it')!)
  expect(copy()).toBe('<span style="font-style: italic">red</span>')
})

test('a note that was closed before it was saved is there when one opens it again', async () => {
  const { element, reader } = await opened(bookNamed('One'))
  const page = element.querySelector('iframe')!.contentDocument!
  page.getSelection()!.selectAllChildren(page.querySelector('p')!)
  const choose = async (name: string) => {
    // The buttons appear some time after the selection was made, so their text is awaited before
    // one is looked for.
    await vi.waitFor(() => expect(reader.find('.vornix-epub-popovers').text()).toContain(name))
    const button = reader.findAll('.vornix-epub-popovers button').find((each) => each.text() === name)!
    await button.trigger('click')
  }
  await choose('Add note')
  await reader.get('textarea').setValue('A long thought')
  // A press beside the note closes it without saving. The text isn't lost: it must be back in the
  // field when the note is opened from the list.
  await reader.get('.vornix-epub-scrim').trigger('pointerdown')
  expect(reader.find('textarea').exists()).toBe(false)

  await reader.get('[aria-pressed]').trigger('click')
  const notes = reader.findAll('[role=tab]').find((tab) => tab.text().startsWith('Notes'))!
  await notes.trigger('click')
  await reader.get('[aria-label="Add note"]').trigger('click')
  expect(reader.get('textarea').element.value).toBe('A long thought')
  // Cancel, unlike closing, throws the draft away, so the field is empty the next time.
  await choose('Cancel')
  await reader.get('[aria-label="Add note"]').trigger('click')
  expect(reader.get('textarea').element.value).toBe('')

  await reader.get('textarea').setValue('A short one')
  // Ctrl and Enter save and close in one step, after which the note's text is shown in the reader.
  await reader.get('textarea').trigger('keydown', { key: 'Enter', ctrlKey: true })
  expect(reader.find('textarea').exists()).toBe(false)
  expect(reader.text()).toContain('A short one')
})

test('letters become larger also in a book that gives them a fixed size', async () => {
  const source = packed({
    'b.opf': `<package><manifest><item id="a" href="a.xhtml" media-type="application/xhtml+xml"/></manifest>
      <spine><itemref idref="a"/></spine></package>`,
    'a.xhtml': `<html xmlns="http://www.w3.org/1999/xhtml"><head><style>
      body { font: 12px/14px serif } @media screen { .note { font-size: 9pt } }</style></head>
      <body><p>Fox</p><p class="note">Hare</p><p style="font-size: small">Owl</p></body></html>`,
  })
  const { element } = await opened(source)
  const page = element.querySelector('iframe')!.contentDocument!
  const sizes = () => [...page.querySelectorAll('p')].map((line) => parseFloat(getComputedStyle(line).fontSize))
  // The first line inherits 12px from the body, 9pt is 12px too, and `small` is 13px. At the usual
  // size of 18 the book's own sizes stay as they are.
  expect(sizes()).toEqual([12, 12, 13])
  savePreferences({ ...loadPreferences(), fontSize: 36 })
  // 36 is twice the usual 18, so every size doubles, whether it comes from a shorthand, a media
  // rule or a style attribute.
  await vi.waitFor(() => expect(sizes()).toEqual([24, 24, 26]))
})
