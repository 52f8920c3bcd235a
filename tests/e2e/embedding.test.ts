/*
 * Plays the host of an embedded editor or viewer: the tests call `window.embed` in an otherwise
 * separate page and keep the handle it returns as `window.host`. Through that handle they call
 * members by name on `editor`, change `props` while the editor runs, and read the names and
 * payloads gathered in `events`. Functions given to `evaluate` run in the browser and see nothing
 * of the test around them, so values go in as arguments and come back as plain data. A test first
 * waits for `window.embed` and, once embedded, for `ready`, before it touches the document.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { test } from './open-page'
import type {} from './embedding/main'

/**
 * What all editors share. Members and events of one format belong into a group of their own below. Each change is one
 * step to undo, however long the page takes for a letter.
 */
const editors = [
  { format: 'docx', type: (page: Page) => page.keyboard.type('S') },
  {
    format: 'pptx',
    // The click on the prompt opens the title for typing, and Escape leaves it again, so that the
    // text is a finished change before the test goes on to undo it.
    async type(page: Page) {
      await page.locator('.qrn-kit-pptx-stage [data-prompt="Click to add title"]').click()
      await page.keyboard.type('S')
      await page.keyboard.press('Escape')
    },
  },
  {
    format: 'vsdx',
    // No text is typed here: one click in the stencil puts a shape on the page, which is change
    // enough.
    type: (page: Page) => page.locator('.qrn-kit-vsdx-editor__stencil-content button').nth(2).click(),
  },
  {
    format: 'xlsx',
    // Enter finishes the entry in the cell, so the five letters make up a single change.
    async type(page: Page) {
      await page.keyboard.type('Ships')
      await page.keyboard.press('Enter')
    },
  },
] as const

test.for(editors)(
  'a host embeds one editor, hears of its document and keeps it: $format',
  async (editor, { openPage }) => {
    // The size is fixed because the right click further down aims at a point of the window.
    const page = await openPage({ embedding: true, locale: 'en', viewport: { width: 1400, height: 900 } })
    const { format } = editor
    // The page's own script provides `embed`, which may take longer than loading the page.
    await page.waitForFunction(() => window.embed !== undefined)
    await page.evaluate(async (format) => {
      // Lives in the page, next to the adapter that uses it. A version's place in this list is
      // also its id.
      const kept: { version: object; blob: Blob }[] = []
      const slots = { 'titlebar-content': ({ title }: Record<string, unknown>) => `Our ${String(title)}` }
      const given = {
        locale: 'en-US',
        fileName: `harbour.${format}`,
        recoveryEnabled: false,
        // Versions are kept as a host's service would.
        versionAdapter: {
          // Newest first, so the first Restore button belongs to the version saved last.
          list: async () => kept.map(({ version }) => version).toReversed(),
          // Once `loses` is set, just 9 bytes of the file come back, which no editor can open.
          // Otherwise the end is undefined and `slice` gives the whole blob.
          load: async ({ versionId }: { versionId: string }) =>
            kept[Number(versionId)]!.blob.slice(0, window.host.props.loses ? 9 : undefined),
          async save({ documentId, blob, label }: { documentId: string; blob: Blob; label?: string }) {
            // The id is the length before the push, so the first version gets 0 and is found at
            // `kept[0]`.
            const version = { id: String(kept.length), documentId, format, label, createdAt: new Date().toISOString() }
            kept.push({ version, blob })
            return version
          },
        },
      }
      window.host = await window.embed(format, given, slots)
    }, format)
    // Calls a member of the editor by its name and waits for its promise, if it returns one.
    // Arguments and results must survive the way between test and browser, so blobs are dealt with
    // inside the page instead.
    const ask = (member: string, ...values: unknown[]) =>
      page.evaluate(([name, given]) => window.host.editor[name]!(...given) as Promise<unknown>, [
        member,
        values,
      ] as const)
    // Names in the order in which they were heard, from the start or from the last time the list
    // was emptied.
    const heard = () => page.evaluate(() => window.host.events.map(({ name }) => name))
    await expect.poll(() => ask('ready')).toBe(true)
    // Other events may come in between, so the checks ask whether names are present and not for an
    // exact list.
    await expect.poll(heard).toEqual(expect.arrayContaining(['ready', 'loaded']))
    expect(await ask('isDirty')).toBe(false)
    // Runs in the page as it stands and returns just the number, since the manifest itself isn't
    // needed here.
    const commands = () => {
      const { api } = window.host.editor as unknown as {
        readonly api: { getCommandManifest(): { readonly commands: readonly unknown[] } }
      }
      return api.getCommandManifest().commands.length
    }
    expect(await page.evaluate(commands)).toBeGreaterThan(20)

    await editor.type(page)
    await expect.poll(() => ask('isDirty')).toBe(true)
    await expect.poll(heard).toContain('change')
    // The host runs commands of the editor's by their names.
    const run = (id: string) => page.evaluate((name) => window.host.commands.run(name), `${format}.${id}`)
    await run('edit.undo')
    // Undo leads back to the state that was loaded, and the document counts as unchanged again.
    // Redo makes it changed once more.
    await expect.poll(() => ask('isDirty')).toBe(false)
    await run('edit.redo')
    await expect.poll(() => ask('isDirty')).toBe(true)

    // A version is saved, and later one goes back to it.
    await ask('openVersionHistory')
    await page.getByRole('button', { name: 'Save version' }).click()
    await expect.poll(heard).toEqual(expect.arrayContaining(['versionSaved', 'update:rightPanelOpen']))
    await page.getByRole('button', { name: 'Restore' }).first().click()
    await expect.poll(heard).toContain('versionRestored')
    await page.getByRole('button', { name: 'Open as copy' }).click()
    // The copy is left to the host: the editor reports the wish as an event, and this host does
    // nothing further with it.
    await expect.poll(heard).toContain('versionOpenCopy')
    // One that can't be opened leaves the document as it is.
    await page.evaluate(() => void (window.host.props.loses = true))
    await page.getByRole('button', { name: 'Restore' }).first().click()
    await expect.poll(heard).toContain('error')
    // The failure belongs to the version and not to the open document, so there is no load error
    // and the editor stays ready.
    expect(await ask('getLoadError')).toBeUndefined()
    expect(await ask('ready')).toBe(true)

    // The host takes the file, which makes the document saved; then it opens that file by an address.
    await page.evaluate(async () => {
      const { editor } = window.host
      let file: unknown
      // With `deliver` the blob goes to the host's function. It is kept in a variable of the page
      // because the next step makes an address of it.
      await editor.saveFile!({ deliver: (blob: Blob) => void (file = blob) })
      // Changing the prop is enough to make the running editor load the file. There is no call to
      // open it.
      window.host.props.source = URL.createObjectURL(file as Blob)
    })
    await expect.poll(heard).toEqual(expect.arrayContaining(['saved', 'progress']))
    await expect.poll(() => ask('ready')).toBe(true)
    // The document was changed before it was saved and opened anew, so this would be true if
    // either step had left the old state behind.
    expect(await ask('isDirty')).toBe(false)

    // What can't be opened is told, and the editor goes on with something else.
    await ask('open', 'data:,no%20document')
    // The address can be read but holds plain words. The comparison is made in the page, so that a
    // boolean comes back and not the error itself.
    expect(await page.evaluate(() => window.host.editor.getLoadError!() !== undefined)).toBe(true)
    await ask('newFile')
    expect(await ask('ready')).toBe(true)

    const title = page.getByRole('banner', { name: 'Title bar' })
    // The new document isn't the old one's file.
    await expect.poll(() => title.innerText()).toMatch(/Our (?:Document|presentation|Drawing|workbook)/)

    // A dropped file takes the place of a document without changes.
    await page.evaluate(async () => {
      const { editor } = window.host
      const files = new DataTransfer()
      // The name has no extension that could tell the format. The title must show the name as it
      // was given.
      files.items.add(new File([(await editor.exportFile!()) as Blob], 'island'))
      const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer: files })
      // Dispatched on the header, so a drop need not hit the document itself to be taken.
      document.querySelector('header')!.dispatchEvent(drop)
    })
    await expect.poll(() => title.innerText()).toContain('Our island')

    // Of a file that can't be written, person and host hear once.
    await page.evaluate(() => {
      // Errors heard earlier in this test would spoil the count below, so the list is emptied in
      // place.
      window.host.events.length = 0
      // Saving ends in a click on a link, as downloads in browsers do. The replacement makes that
      // click throw for the rest of this page's life.
      HTMLAnchorElement.prototype.click = () => {
        throw new Error('The disk is full.')
      }
    })
    await page.keyboard.press('Control+s')
    await page.getByText('Your changes are still available. The disk is full.').first().waitFor()
    expect((await heard()).filter((name) => name === 'error')).toHaveLength(1)

    // The host chooses what stands around the document.
    const set = (props: object) => page.evaluate((given) => void Object.assign(window.host.props, given), props)
    const menu = page.getByRole('menu')
    const rightClick = () => page.mouse.click(760, 420, { button: 'right' })
    // Shows first that a right click at this point does open a menu. Without that, its absence
    // below would prove nothing.
    await rightClick()
    await menu.first().waitFor()
    await page.keyboard.press('Escape')
    // The first menu must be gone before the next attempt, or it would be counted there.
    await expect.poll(() => menu.count()).toBe(0)
    await set({ menus: false, ribbonSections: { 'home.clipboard': false } })
    // The title bar goes together with the menus. Its disappearance also shows that the new props
    // have reached the editor.
    await expect.poll(() => title.count()).toBe(0)
    await rightClick()
    // Time for a menu that must not come.
    await page.waitForTimeout(300)
    // Counted once, after the pause. A poll for 0 would succeed at once, before a late menu had
    // its chance.
    expect(await menu.count()).toBe(0)
    expect(await page.getByRole('group', { name: 'Clipboard' }).count()).toBe(0)
    // The prop takes two forms. An object switches the named sections off and leaves the rest,
    // while a list names the sections that remain, so Clipboard returns and Font goes.
    await set({ ribbonSections: ['home.clipboard'], chrome: false })
    await expect.poll(() => page.getByRole('group', { name: 'Clipboard' }).count()).toBe(1)
    await expect.poll(() => page.getByRole('group', { name: 'Font' }).count()).toBe(0)
    expect(await page.getByRole('slider', { name: 'Zoom' }).count()).toBe(0)

    await ask('destroy')
    // The handle outlives the editor: `ready` can still be called after `destroy` and answers
    // false.
    expect(await ask('ready')).toBe(false)
  },
)

test('a host of a Word editor chooses panels, puts its own things into it, and seals what is saved', async ({
  openPage,
}) => {
  const page = await openPage({ embedding: true, locale: 'en', viewport: { width: 1400, height: 900 } })
  await page.waitForFunction(() => window.embed !== undefined)
  await page.evaluate(async () => {
    const slots = {
      'file-actions': () => 'Own files',
      'insert-actions': () => 'Own parts',
      'content-controls': ({ controls }: Record<string, unknown>) => `Own ${(controls as unknown[]).length} controls`,
    }
    // Whatever blob `seal` returns is what saving hands out. This one contains the file's name, so
    // the result can be recognised by its text.
    const packageSecurity = { seal: async ({ fileName }: { fileName: string }) => ({ blob: new Blob([fileName]) }) }
    window.host = await window.embed(
      'docx',
      {
        locale: 'en-US',
        recoveryEnabled: false,
        documentName: 'Charter',
        packageSecurity,
        comments: true,
        mode: 'readonly',
        leftPanelOpen: true,
        objectPanelPlacement: { images: 'left' },
      },
      slots,
    )
  })
  const ask = (member: string, ...values: unknown[]) =>
    page.evaluate(([name, given]) => window.host.editor[name]!(...given) as Promise<unknown>, [member, values] as const)
  await expect.poll(() => ask('ready')).toBe(true)
  // The editor starts as readonly and shows no ribbon. `setMode` brings it, and the slots in the
  // ribbon can be looked for after that.
  expect(await page.getByRole('tab', { name: 'Home' }).count()).toBe(0)
  await ask('setMode', 'edit')
  await page.getByText('Own files').waitFor()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByText('Own parts').waitFor()
  // Pictures is a tab because `objectPanelPlacement` puts that panel on the left, where
  // `leftPanelOpen` has it in view.
  await page.getByRole('tab', { name: 'Pictures' }).click()
  await ask('openContentControlsPanel')
  // The slot is called with the controls of the document, and a new document has none.
  await page.getByText('Own 0 controls').waitFor()
  // Reads the blob in the page. The document name Charter went through `seal` without an extension
  // being added.
  expect(await page.evaluate(async () => ((await window.host.editor['saveFile']!()) as Blob).text())).toBe('Charter')

  // Comments are heard of under the pointer, until the host wants none.
  await page.locator('[contenteditable="true"]').first().click()
  await page.keyboard.type('Harbour')
  await page.evaluate(async () => {
    const { editor } = window.host
    const { blocks } = editor['getDocument']!() as { readonly blocks: readonly { readonly id: string }[] }
    // Places are a block and an offset in its text. From 0 to 7 covers the seven letters of
    // Harbour, which gives the pointer something to hover over.
    const at = (offset: number) => ({ blockId: blocks[0]!.id, offset })
    editor['dispatch']!({ type: 'comment.add', text: 'Which one?', range: { anchor: at(0), focus: at(7) } })
  })
  await page.locator('[data-comment-id]').first().hover()
  const heard = () => page.evaluate(() => window.host.events.map(({ name }) => name))
  await expect.poll(heard).toContain('commentHover')
  await page.getByRole('tab', { name: 'Review' }).click()
  // The group is seen once before the prop is switched off, so that the count of 0 below means it
  // was taken away.
  await expect.poll(() => page.getByRole('group', { name: 'Comments' }).count()).toBe(1)
  await page.evaluate(() => void (window.host.props['comments'] = false))
  await expect.poll(() => page.getByRole('group', { name: 'Comments' }).count()).toBe(0)
})

test('a host of a Word editor finds places, takes parts out and brings others in', async ({ openPage }) => {
  const page = await openPage({ embedding: true, locale: 'en', viewport: { width: 1400, height: 900 } })
  await page.waitForFunction(() => window.embed !== undefined)
  await page.evaluate(async () => {
    window.host = await window.embed('docx', {
      locale: 'en-US',
      fileName: 'harbour.docx',
      recoveryEnabled: false,
    })
  })
  await expect.poll(() => page.evaluate(() => window.host.editor['ready']!())).toBe(true)
  // Makes three paragraphs of their own, which the steps below address as blocks 0, 1 and 2.
  for (const text of ['First ship', 'Second ship', 'Third ship']) {
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  const answers = await page.evaluate(async () => {
    const { editor, props } = window.host
    const { blocks } = editor['getDocument']!() as { readonly blocks: readonly { readonly id: string }[] }
    // Offsets 0 to 5 of the first paragraph are the word First, without ship. The part therefore
    // adds nothing for `replaceAll` to find.
    const part = (await editor['exportSelectionAsDocx']!({
      anchor: { blockId: blocks[0]!.id, offset: 0 },
      focus: { blockId: blocks[0]!.id, offset: 5 },
    })) as Blob
    await editor['insertDocument']!(part)
    const replaced = await editor['replaceAll']!('ship', 'boat')
    const text = editor['getPlainText']!()
    // Uses the id read before the insertion and the replacement. The zone still has to hold the
    // second paragraph, now with its new wording.
    props['zones'] = { items: [{ id: 'berth', access: 'edit', blockIds: [blocks[1]!.id] }] }
    return {
      replaced,
      text,
      found: await editor['scrollToLocator']!('body/para[2]', [{ text: 'boat' }]),
      missing: await editor['scrollToLocator']!('body/table[0]'),
      zone: await editor['getZoneContent']!('berth'),
      next: await editor['navigateZone']!(1),
    }
  })
  // Three ships were typed and none came with the inserted part, hence 3 replacements. The
  // document has no table yet, so that locator finds nothing and answers false without throwing.
  expect(answers).toMatchObject({ found: true, missing: false, zone: 'Second boat', next: 'berth', replaced: 3 })
  // One from the paragraph that was typed, one from the inserted copy.
  expect(String(answers.text).match(/First/g)).toHaveLength(2)

  // The host gives content controls a look of its own, and hears what was clicked.
  await page.evaluate(() => {
    const { editor, props } = window.host
    // The zone from the step before is withdrawn, so that it has no say in what follows.
    props['zones'] = undefined
    const { blocks } = editor['getDocument']!() as { readonly blocks: readonly { readonly id: string }[] }
    editor['dispatch']!({ type: 'contentControl.insert', blockIds: [blocks[2]!.id], title: 'Berths' })
    // The control was inserted with the title Berths, but the label that the host resolves is the
    // one to be found as a button.
    props['contentControlPresentation'] = { resolve: () => ({ label: { text: 'Filled by us', visibility: 'always' } }) }
  })
  await page.getByRole('button', { name: 'Filled by us' }).click()
  await page.getByText('Third boat').click()
  const heard = () => page.evaluate(() => window.host.events.map(({ name }) => name))
  await expect
    .poll(heard)
    .toEqual(expect.arrayContaining(['contentControlViewChange', 'clickContentControl', 'pointerHit']))

  // Its entries in the context menu fit what was pressed.
  await page.evaluate(() => {
    const { editor, props } = window.host
    editor['dispatch']!({ type: 'table.insert', rows: 1, columns: 1 })
    // The prop may be a function, called with what was pressed. The label is built from
    // `target.type`, so the entry reads cell only if the table's cell was recognised.
    props['contextMenuItems'] = ({ target }: { readonly target: { readonly type: string } }) => [
      { id: 'host', label: `Ask about this ${target.type}`, run: () => {} },
    ]
  })
  await page.locator('td').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Ask about this cell' }).waitFor()
  await page.keyboard.press('Escape')

  // Reading leaves the text alone, and ends with the view that there was.
  await page.evaluate(() => window.host.editor['setLayout']!('reading'))
  await expect.poll(heard).toContain('modeChange')
  await expect.poll(() => page.getByRole('tab', { name: 'Home' }).count()).toBe(0)
  // The same member that starts reading also ends it, and the ribbon must come back as it was.
  await page.evaluate(() => window.host.editor['toggleReadingMode']!())
  await page.getByRole('tab', { name: 'Home' }).waitFor()
})

test('a host of a slide editor chooses what it shows, takes slides out, and gives pictures new bytes', async ({
  openPage,
}) => {
  const page = await openPage({ embedding: true, locale: 'en', viewport: { width: 1400, height: 900 } })
  await page.waitForFunction(() => window.embed !== undefined)
  await page.evaluate(async () => {
    window.host = await window.embed('pptx', {
      locale: 'en-US',
      recoveryEnabled: false,
      viewMenu: false,
      leftPanelClosable: false,
      ribbonSections: { 'home.clipboard': false },
    })
  })
  await expect.poll(() => page.evaluate(() => window.host.editor['ready']!())).toBe(true)
  // Wait for a group that should be there first. The two counts of 0 below would also hold for a
  // ribbon that isn't drawn yet.
  await expect.poll(() => page.getByRole('group', { name: 'Font' }).count()).toBe(1)
  expect(await page.getByRole('group', { name: 'Clipboard' }).count()).toBe(0)
  expect(await page.getByRole('tab', { name: 'View', exact: true }).count()).toBe(0)
  const answers = await page.evaluate(async () => {
    const { editor } = window.host
    // Draws a square of one colour in the page, so that the test needs no image files and can tell
    // old and new picture by a single pixel.
    const picture = async (color: string) => {
      const canvas = new OffscreenCanvas(4, 4)
      const context = canvas.getContext('2d')!
      context.fillStyle = color
      context.fillRect(0, 0, 4, 4)
      return canvas.convertToBlob()
    }
    // `addImage` takes its picture as an address, so the blob is turned into a data URL. The
    // replacement further down takes the blob itself.
    const urlOf = async (blob: Blob) =>
      new Promise<string>((resolve) => {
        const reader = new FileReader()
        reader.addEventListener('load', () => resolve(reader.result as string))
        reader.readAsDataURL(blob)
      })
    type Deck = { slides: { id: string; elements: { id: string; type: string }[] }[] }
    // Asks for the document each time it is called, because the steps below change it and even
    // open another.
    const deck = () => editor['getDocument']!() as Deck
    const slideId = deck().slides[0]!.id
    editor['run']!([
      { type: 'addImage', slideId, src: await urlOf(await picture('red')), width: 400, height: 400 },
      { type: 'createSlide' },
    ])
    const one = (await editor['exportSlides']!([0])) as Blob
    // The exported slide takes the place of the whole deck, which had two slides. From here on
    // there is one, and slide and image are looked up again in it.
    await editor['open']!(one)
    const { slides } = deck()
    const image = slides[0]!.elements.find(({ type }) => type === 'image')!
    await editor['replacePictureMedia']!(slides[0]!.id, image.id, await picture('lime'))
    const { pageCount } = (await editor['exportPdf']!()) as { pageCount: number }
    const { slideIds } = editor['captureSlideExportTarget']!([0]) as { slideIds: string[] }
    // Taken after the picture was replaced, yet compared with the file that was opened: the source
    // package is the one that came in, not the current state.
    const original = editor['getSourcePackage']!() as Blob
    // The comparisons are made here because blobs can't be returned from the page. Two of the
    // results are therefore plain booleans.
    return { count: slides.length, pageCount, isSame: slideIds[0] === slides[0]!.id, size: original.size === one.size }
  })
  expect(answers).toEqual({ count: 1, pageCount: 1, isSame: true, size: true })
  const shown = page.locator('.qrn-kit-pptx-stage img').first()
  const colour = () =>
    shown.evaluate(async (image: HTMLImageElement) => {
      // Without this wait the picture might be drawn before its new bytes are decoded.
      await image.decode()
      const context = new OffscreenCanvas(1, 1).getContext('2d')!
      // Shrinks the picture to one pixel. It has a single colour, so that pixel stands for the
      // whole.
      context.drawImage(image, 0, 0, 1, 1)
      return [...context.getImageData(0, 0, 1, 1).data]
    })
  // Lime is full green, 0, 255, 0, and opaque. Red would give 255, 0, 0, so this passes only with
  // the new bytes on the stage.
  await expect.poll(colour).toEqual([0, 255, 0, 255])

  // Readers have no ribbon; they start the show below the slide.
  await page.evaluate(() => void (window.host.props['readonly'] = true))
  await expect.poll(() => page.getByRole('tab', { name: 'Home' }).count()).toBe(0)
  await page.getByRole('button', { name: 'Slide show' }).click()
  await page.getByRole('dialog', { name: 'Slide show' }).waitFor()
})

test('a host of a slide editor works with its slides, hears of the view, and puts its own things around it', async ({
  openPage,
}) => {
  const page = await openPage({ embedding: true, locale: 'en', viewport: { width: 1400, height: 900 } })
  await page.waitForFunction(() => window.embed !== undefined)
  await page.evaluate(async () => {
    const given = {
      locale: 'en-US',
      comments: true,
      recoveryEnabled: false,
      currentUser: { id: 'ada', name: 'Ada Lovelace', avatarUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' },
      customRibbonTabs: [{ id: 'ships', label: 'Ships' }],
    }
    const slots = {
      'ribbon-tab': () => 'All ships',
      'titlebar-actions': () => 'Our action',
      'insert-actions': () => 'Insert a ship',
    }
    window.host = await window.embed('pptx', given, slots)
  })
  await expect.poll(() => page.evaluate(() => window.host.editor['ready']!())).toBe(true)
  const answers = await page.evaluate(async () => {
    const { editor } = window.host
    const slides = () => (editor['getDocument']!() as { slides: { id: string; hidden?: boolean }[] }).slides
    const hidden = () => slides().map((slide) => slide.hidden === true)
    // Turns a thrown error into text. Otherwise it would end the whole evaluation and the other
    // answers would be lost.
    const failure = (work: () => unknown) => {
      try {
        return work()
      } catch (error) {
        return String(error)
      }
    }
    // A new deck has one slide, so there are three after this, with indexes 0 to 2.
    editor['run']!([{ type: 'createSlide' }, { type: 'createSlide' }])
    editor['setSelectedSlideIndexes']!([2, 0])
    // Names its slides by index and doesn't go by the selection made just before, which was 2 and
    // 0. Hence slides 1 and 2 are hidden, and 0 is not.
    editor['setSlidesHidden']!([1, 2], true)
    const before = hidden()
    // Takes back the hiding as one step, for both slides. The two added slides stay.
    editor['undo']!()
    const taken = (await editor['exportSlides']!([0, 1])) as Blob
    // Two copies join the three slides, which makes the five entries of `after`.
    await editor['insertSlides']!(taken, { index: 1 })
    // Asks for the slide at index 3. `getSlide` counts from 1, so it answers 4 below.
    const found = editor['scrollToLocator']!({ slideId: slides()[3]!.id })
    return {
      before,
      after: hidden(),
      refused: failure(() => editor['setSelectedSlideIndexes']!([1.5])),
      found,
      slide: editor['getSlide']!(),
      alone: ((await editor['exportSlidesIndividually']!([0, 4])) as unknown[]).length,
    }
  })
  expect(answers).toEqual({
    before: [false, true, true],
    after: [false, false, false, false, false],
    refused: 'RangeError: Slide index out of range: 1.5',
    found: true,
    slide: 4,
    alone: 2,
  })

  await page.evaluate(() => {
    // Emptied so that the names below come from the four calls that follow and not from loading.
    window.host.events.length = 0
    const { editor } = window.host
    editor['openCommentsPanel']!()
    editor['closeLeftPanel']!()
    editor['setSlide']!(2)
    editor['setZoom']!(80)
  })
  const heard = () => page.evaluate(() => window.host.events.map(({ name }) => name))
  const told = ['update:commentsOpen', 'update:leftPanelOpen', 'update:slide', 'update:zoom', 'selectionChange']
  await expect.poll(heard).toEqual(expect.arrayContaining(told))

  await page.getByText('Our action').waitFor()
  await page.getByRole('tab', { name: 'Ships' }).click()
  await page.getByText('All ships').waitFor()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByText('Insert a ship').waitFor()
  await page.getByRole('tab', { name: 'Review' }).click()
  await page.getByRole('button', { name: 'New comment' }).click()
  await page.keyboard.type('More sails')
  await page.keyboard.press('Control+Enter')
  await page.locator('.qrn-kit-pptx-dock img').first().waitFor()
})

test('a host of a Word viewer lets people take chapters out of a document', async ({ openPage }) => {
  const page = await openPage({ embedding: true, locale: 'en', viewport: { width: 1400, height: 900 } })
  await page.waitForFunction(() => window.embed !== undefined)
  await page.evaluate(async () => {
    window.host = await window.embed('docx', { locale: 'en-US', fileName: 'a.docx', recoveryEnabled: false })
  })
  await expect.poll(() => page.evaluate(() => window.host.editor['ready']!())).toBe(true)
  for (const text of ['Harbour', 'Ships lie here.', 'Docks']) {
    // The shortcut makes headings of Harbour and Docks, so each begins a chapter. The line between
    // them stays ordinary text and belongs to Harbour.
    if (text !== 'Ships lie here.') await page.keyboard.press('Control+Alt+1')
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  await page.evaluate(async () => {
    // Fetched while the first editor is still there. The blob stays in the page and becomes the
    // viewer's source.
    const source = await window.host.editor['exportFile']!()
    // Puts a fresh, empty element with the same id in the editor's place, so that the viewer
    // doesn't share one with it.
    document.querySelector('#editor')!.replaceWith(Object.assign(document.createElement('div'), { id: 'editor' }))
    window.host = await window.embed('docx-viewer', { locale: 'en-US', source, contentSelector: true })
  })
  await page.getByRole('checkbox', { name: 'Harbour' }).check()
  await page.getByRole('button', { name: 'Use selected content' }).click()
  const heard = () => page.evaluate(() => window.host.events.map(({ name }) => name))
  await expect.poll(heard).toContain('content-export')
  await expect.poll(heard).toEqual(expect.arrayContaining(['load-start', 'loaded', 'content-selection-change']))
  await page.evaluate(() => {
    // The payload of the event is the file with the chosen chapter. As `base` it is set against
    // the open document, which brings the switch for scrolling together.
    window.host.props['base'] = window.host.events.find(({ name }) => name === 'content-export')!.payload[0]
  })
  await page.getByRole('checkbox', { name: 'Scroll together' }).uncheck()
  await expect.poll(heard).toContain('update:syncScroll')
  // Ends the comparison before the extracted file is opened on its own.
  await page.evaluate(() => (window.host.props['base'] = null))
  await page.evaluate(() => {
    const file = window.host.events.find(({ name }) => name === 'content-export')!.payload[0]
    window.host.props['source'] = file
  })
  const text = () => page.evaluate(() => window.host.editor['getPlainText']!())
  // Docks came last in the whole document, so looking behind the sentence is enough. The `s` flag
  // lets the dot cross line breaks, without which a later line could hide it.
  await expect.poll(text).toMatch(/Ships lie here\.(?!.*Docks)/s)
})

test('a host of a slide viewer reads it by commands, opens its panels and hears how it opened', async ({
  openPage,
}) => {
  const page = await openPage({ embedding: true, locale: 'en', viewport: { width: 1400, height: 900 } })
  await page.waitForFunction(() => window.embed !== undefined)
  await page.evaluate(async () => {
    const drawn: string[] = []
    const hear = (event: Event) => drawn.push((event as CustomEvent<HTMLElement[]>).detail[0]!.tagName)
    // Listens before the viewer is embedded, as the first slide might otherwise be drawn unheard.
    // Capturing on the document also catches events that don't bubble.
    document.addEventListener('qrn-pptx-slide-rendered', hear, { capture: true })
    const slots = {
      'titlebar-actions': ({ viewer }: Record<string, unknown>) => `Viewer ${'executeCommands' in (viewer as object)}`,
    }
    window.host = await window.embed('pptx-viewer', { locale: 'en-US' }, slots)
    // Hands the same array on, not a copy, so slides drawn later are in it when the answers are
    // collected.
    Object.assign(window.host, { drawn })
  })
  await expect.poll(() => page.evaluate(() => window.host.editor['ready']!())).toBe(true)
  await page.getByText('Viewer true').waitFor()
  const answers = await page.evaluate(async () => {
    const { editor, events } = window.host
    const read = (await editor['executeCommands']!({ type: 'context.get' })) as { values: { access: string }[] }
    // The refusal is expected, so its code is caught and returned. Had the write gone through, the
    // answer would be `written` and the comparison would fail.
    const write = await (editor['executeCommands']!({ type: 'createSlide' }, { baseRevision: 0 }) as Promise<unknown>)
      .then(() => 'written')
      .catch(({ code }: { code: string }) => code)
    editor['openRightPanel']!()
    // Gives the event of the opened panel a turn to arrive before the events are read.
    await new Promise((resolve) => setTimeout(resolve))
    return {
      access: read.values[0]!.access,
      write,
      state: editor['getState']!(),
      measures: performance
        .getEntriesByType('measure')
        .flatMap(({ name }) => /^qrn-pptx:open:(.*)/.exec(name)?.[1] ?? []),
      drawn: (window.host as unknown as { drawn: string[] }).drawn,
      panels: events.filter(({ name }) => name === 'update:rightPanelOpen').map(({ payload }) => payload[0]),
    }
  })
  // The revision is still 0 and the document unchanged after the refused write. The names of the
  // measures are what follows `qrn-pptx:open:`, so `qrn-pptx:open:ready` gives `ready`, and other
  // measures are dropped.
  expect(answers).toEqual({
    access: 'read',
    write: 'ReadOnly',
    state: { revision: 0, dirty: false, readonly: true },
    measures: ['parsed', 'first-slide', 'ready'],
    drawn: ['SECTION'],
    panels: [true],
  })
})
