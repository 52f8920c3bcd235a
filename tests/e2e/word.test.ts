/*
 * Drives the Word editor in a real browser, by keyboard, menus and dialogs. Most tests build a
 * small package in memory, hand it to the page's file input and wait for its text to show. Results
 * are checked on the visible page or in the file that the page hands over, which is then read in
 * the test's own process by `WordKernel` or a PDF library. The shared helpers expect a document
 * containing "The quay" and look only at the document in front.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect } from 'vitest'
import type { Page } from 'playwright'
import { body } from '@/kernels/docx/document.fixture'
import { createPackage } from '@/kernels/docx/package/new-package'
import { WordKernel } from '@/kernels/docx/word-kernel'
import { paragraphsOf, paragraphText, walkInlineNodes } from '@/word/model'
import { test } from './open-page'

async function openDocument(page: Page, bytes: Uint8Array, name = 'harbour.docx'): Promise<void> {
  const mimeType = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name, mimeType, buffer: Buffer.from(bytes) })
  // Waits for the document to be drawn, so each document that is passed in has to contain these
  // words.
  await text(page, 'The quay').waitFor()
}

/** Text on the page that is in front. */
const text = (page: Page, part: string) =>
  page.locator('.qrn-kit-docx-word-page:visible').getByText(part, { exact: false }).first()

/** The file that an action of the person hands over. */
async function delivered(page: Page, act: () => Promise<void>): Promise<Uint8Array> {
  // The wait begins before the action, because a download that started earlier than the wait would
  // be missed.
  const download = page.waitForEvent('download')
  await act()
  const chunks: Buffer[] = []
  for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
  return new Uint8Array(Buffer.concat(chunks))
}

test('what is written and searched while a Word file still opens is there once it is open', async ({ openPage }) => {
  // The promise runs its callback at once, so `goOn` is set before anything can call it.
  let goOn!: () => void
  const hasWritten = new Promise<void>((resolve) => (goOn = resolve))
  const before = (page: Page) =>
    page.route(/-kernel-/, async (route) => {
      await hasWritten
      await route.continue()
    })
  const page = await openPage({ locale: 'en', before })
  const buffer = Buffer.from(createPackage({ body: body('The quay was busy.') }))
  await page.locator('input[type=file]').first().setInputFiles({ name: 'harbour.docx', mimeType: '', buffer })
  // Typed in two goes, before and after the loading overlay is seen. Both have to end up in front
  // of the document's own text, in the order of typing.
  await page.keyboard.type('On ')
  await page.locator('.qrn-kit-ui-loading-overlay').waitFor()
  await page.keyboard.type('Monday: ')
  await page.keyboard.press('PageDown')
  // From here the keys belong to the search: "busy" has to end up in the Find box, not in the
  // document.
  await page.keyboard.press('Control+f')
  await page.keyboard.type('busy')
  goOn()
  await text(page, 'On Monday: The quay was busy.').waitFor()
  await expect.poll(() => page.getByRole('textbox', { name: 'Find', exact: true }).inputValue()).toBe('busy')
})

test('a Word document is typed in, formatted, undone, saved and opened again', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await openDocument(page, createPackage({ body: body('Harbour report', 'The quay was busy.') }))

  await text(page, 'The quay').click()
  await page.keyboard.press('End')
  await page.keyboard.type(' Twelve ships came.')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Nobody left')
  await text(page, 'Nobody left').waitFor()
  // The new paragraph fits on one line, so this selects it whole and nothing else turns bold.
  await page.keyboard.press('Shift+Home')
  await page.keyboard.press('Control+b')
  await page.getByRole('button', { name: 'Bold', pressed: true }).waitFor()

  await text(page, 'Harbour report').click()
  await page.getByRole('button', { name: 'Centre' }).click()
  await page.getByRole('button', { name: 'Centre', pressed: true }).waitFor()
  // The click before left only a caret, so Italic changes no existing text. The single undo that
  // follows is expected to reach the centring.
  await page.getByRole('button', { name: 'Italic' }).click()
  await page.keyboard.press('Control+z')
  // The button's state tells when the undo has taken effect; pressing redo earlier would prove
  // nothing.
  await page.getByRole('button', { name: 'Centre', pressed: false }).waitFor()
  await page.keyboard.press('Control+y')
  await page.getByRole('button', { name: 'Centre', pressed: true }).waitFor()

  const bytes = await delivered(page, () => page.keyboard.press('Control+s'))
  // A kernel outside the page reads the saved bytes, so the checks rest on the file and not on
  // what the editor still holds in memory.
  const kernel = new WordKernel()
  kernel.open(bytes)
  const paragraphs = paragraphsOf(kernel.document)
  expect(paragraphs.map(paragraphText)).toEqual([
    'Harbour report',
    'The quay was busy. Twelve ships came.',
    'Nobody left',
  ])
  expect(paragraphs[0]!.format.alignment).toBe('center')
  const bold: string[] = []
  walkInlineNodes(kernel.document.blocks, (node) => {
    if (node.type === 'text' && node.format.bold) bold.push(node.text)
  })
  // Bold text may be spread over several nodes, hence the join. Comparing the whole string also
  // shows that nothing else became bold.
  expect(bold.join('')).toBe('Nobody left')

  await openDocument(page, bytes, 'again.docx')
  await text(page, 'Twelve ships came.').waitFor()
})

test('a Word document becomes a PDF file with its fonts', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await openDocument(page, createPackage({ body: body('Harbour report', 'The quay was busy.') }))
  const bytes = await delivered(page, async () => {
    await page.getByRole('button', { name: 'Export' }).first().click()
    await page.getByText('PDF', { exact: true }).last().click()
  })
  // Without this option, the library would write metadata of its own while loading.
  const pdf = await PDFDocument.load(bytes, { updateMetadata: false })
  // The title is the file's name without its ending: "harbour.docx" gives "harbour".
  expect([pdf.getPageCount(), pdf.getTitle()]).toEqual([1, 'harbour'])
  const fonts = pdf.context.enumerateIndirectObjects().map(([, object]) => String(object))
  // An embedded subset has a tag and a plus sign before its name, as in "/BaseFont /ABCDEF+Name".
  // The same font object also needs a ToUnicode map, by which readers turn glyphs back into text
  // for copying and searching.
  expect(fonts.some((font) => /\/BaseFont \/\w+\+/.test(font) && font.includes('/ToUnicode'))).toBe(true)
})

test('whoever has a Word document open gets the rest of the editor without a connection', async ({ openPage }) => {
  const fetched: string[] = []
  const before = async (page: Page) => void page.on('requestfinished', (request) => fetched.push(request.url()))
  const page = await openPage({ locale: 'en', fetchesAhead: true, before })
  await openDocument(page, createPackage({ body: body('The quay was busy.') }))
  // Parts that the test hasn't used yet. Seeing them fetched shows that they were loaded ahead,
  // without a click that asks for them.
  for (const part of ['EquationTab', 'UiSmartArtThumbnail', 'render-pages']) {
    await expect.poll(() => fetched.some((url) => url.includes(part))).toBe(true)
  }
  // What is still on its way would be reported as a fault.
  let known = 0
  // Compares the count of the last call with the present one and stores the latter. With 42
  // requests finished, the first call compares 0 with 42 and says no; if none is added in the next
  // three seconds, the second compares 42 with 42 and says yes.
  const isQuiet = () => known === (known = fetched.length)
  await expect.poll(isQuiet, { interval: 3000 }).toBe(true)
  await page.context().setOffline(true)
  // From here on, the tab, the dialog and its choices have to come from what was fetched before.
  await page.getByRole('tab', { name: 'Insert', exact: true }).click()
  await page.getByRole('button', { name: 'Insert a SmartArt diagram' }).click()
  await page.getByRole('option').first().waitFor()
})

test('text takes its footnote along into another document', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  // The id 2 ties this note to the reference in `marked`; both have to agree. The name `text`
  // hides the helper of the same name within this test, which is why pages are searched by locator
  // below.
  const text = `<w:footnotes xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:footnote w:id="2">${body('So they say.')}</w:footnote></w:footnotes>`
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.footnotes+xml'
  const marked = '<w:p><w:r><w:t>The quay was busy</w:t></w:r><w:r><w:footnoteReference w:id="2"/></w:r></w:p>'
  const parts = [{ path: 'word/footnotes.xml', kind: 'footnotes', type, text }]
  await openDocument(page, createPackage({ body: marked, parts }))
  await page.getByText('The quay').first().click()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')

  // The second document has no notes of its own, so a note that is found in it later can only have
  // come with the paste.
  await openDocument(page, createPackage({ body: body('Report: The quay') }), 'report.docx')
  await page.locator('.qrn-kit-docx-word-page:visible').getByText('Report').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Control+v')
  await page.locator('.qrn-kit-docx-word-page:visible').getByText('So they say.').waitFor()
  const kernel = new WordKernel()
  kernel.open(await delivered(page, () => page.keyboard.press('Control+s')))
  expect(kernel.document.footnotes.map((note) => note.text.trim())).toEqual(['So they say.'])
})

/**
 * Builds a black picture inside the page and pastes it with an event made by script, so the
 * system's clipboard isn't touched. The event goes to the focused element: if the document doesn't
 * have the keyboard, the picture doesn't reach it.
 */
const pastePicture = (page: Page) =>
  page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 120, height: 60 })
    canvas.getContext('2d')!.fillRect(0, 0, 120, 60)
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([blob!], 'shot.png', { type: 'image/png' }))
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  })

test('one types on after every kind of command', async ({ openPage }) => {
  const page = await openPage({ locale: 'en', viewport: { width: 1440, height: 900 } })
  await openDocument(page, createPackage({ body: body('The quay was busy.') }))
  await text(page, 'The quay').click()
  await page.keyboard.press('End')
  const tab = (name: string) => page.getByRole('tab', { name, exact: true }).click()
  // Playwright ignores `exact` when the name is a pattern, so /^Undo/ also fits a label that goes
  // on after that word.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click()
  const dialog = page.getByRole('dialog')
  const picture = page.locator('.qrn-kit-docx-word-page:visible img')

  // The commands run in this order on one document, and each starts from the caret, text and
  // pictures that the previous ones left. Moving or removing one changes what the later ones find,
  // above all the picture counts, which go 1, 2, 1.
  const commands: readonly [name: string, give: () => Promise<unknown>][] = [
    ['a button', () => button('Bold')],
    ['a button above the ribbon', () => button(/^Undo/)],
    [
      'a menu',
      async () => {
        await button('Line spacing')
        await page.getByRole('menuitemcheckbox', { name: '1.5' }).click()
      },
    ],
    [
      'a dialog',
      async () => {
        await button(/^Paragraph/)
        await dialog.getByRole('button', { name: /^(OK|Apply)$/ }).click()
      },
    ],
    [
      'a dialog left by its key',
      async () => {
        await button(/^Paragraph/)
        // Escape pressed before the dialog is there would go to the document instead, and the
        // dialog would then stay open.
        await dialog.waitFor()
        await page.keyboard.press('Escape')
      },
    ],
    [
      'a dialog with text of its own',
      async () => {
        await tab('Insert')
        await button('Header')
        await dialog.getByRole('textbox', { name: 'Document' }).click()
        await page.keyboard.type('Sheet ')
        await dialog.getByRole('button', { name: 'Insert field' }).click()
        await page.getByRole('menuitem', { name: 'Page number', exact: true }).click()
        await page.keyboard.type(' of many')
        // The field has to show its value among the typed words: "Sheet ", then the page number 1,
        // then " of many".
        await dialog.getByText('Sheet 1 of many').waitFor()
        await dialog.getByRole('button', { name: 'Apply' }).click()
      },
    ],
    [
      'a panel',
      async () => {
        await button('Symbol')
        await page.getByRole('button', { name: /©|Copyright/ }).click()
      },
    ],
    [
      'a picture before the caret',
      async () => {
        await pastePicture(page)
        await picture.waitFor()
      },
    ],
    [
      'a picture alone in its paragraph',
      async () => {
        await page.keyboard.press('Enter')
        await pastePicture(page)
        await expect.poll(() => picture.count()).toBe(2)
        // Puts the caret before the picture, so the text typed next shares a paragraph with it.
        await page.keyboard.press('Home')
      },
    ],
    [
      'a picture that is gone',
      async () => {
        // The last round typed before this picture, so End goes behind it and Backspace takes the
        // picture, not a letter. The first picture stays.
        await page.keyboard.press('End')
        await page.keyboard.press('Backspace')
        await expect.poll(() => picture.count()).toBe(1)
      },
    ],
  ]
  for (const [index, [name, give]] of commands.entries()) {
    // No click comes between the command and the typing: the document has to get the keyboard back
    // by itself.
    await give()
    // The index keeps the texts apart, so that an earlier round can't satisfy a later check; the
    // fourth command types "q3 z". The space matters too, since it would press a button that had
    // kept the keyboard.
    const typed = `q${index} z`
    await page.keyboard.type(typed)
    await expect
      .poll(() => page.locator('.qrn-kit-docx-word-page').first().textContent(), { message: name })
      .toContain(typed)
  }
})

test('what is typed while a document of the "New" menu still opens stands in it, and the document has the keyboard', async ({
  openPage,
}) => {
  const page = await openPage({ locale: 'en' })
  await page.route(/compact-kernel/, async (route) => {
    // Longer than the menu needs to vanish and to give the keyboard to its button.
    await new Promise((resolve) => setTimeout(resolve, 2000))
    await route.continue()
  })
  await page.getByRole('button', { name: 'New' }).first().click()
  await page.getByRole('menuitem', { name: 'Document' }).first().click()
  // Seven keys, 30 ms apart, are through long before the two seconds of delay are over, so the
  // whole word is typed while the kernel is still on its way.
  await page.keyboard.type('Harbour', { delay: 30 })
  await text(page, 'Harbour').waitFor()
  // Typed without a click, which only works if the opened document has taken the keyboard.
  await page.keyboard.type(' report')
  await text(page, 'Harbour report').waitFor()
})

test('a comparison is unsaved work until somebody saves it', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await openDocument(page, createPackage({ body: body('Harbour report', 'The quay was busy.') }))
  await page.getByRole('tab', { name: 'Review' }).click()
  await page.getByRole('button', { name: 'Compare' }).click()
  await page.getByRole('menuitem', { name: 'Mark differences' }).click()
  const dialog = page.getByRole('dialog', { name: 'Compare documents' })
  // Differs from the open document in one word, "empty" for "busy", so the comparison has
  // something to mark.
  const older = Buffer.from(createPackage({ body: body('Harbour report', 'The quay was empty.') }))
  await dialog.locator('input[type=file]').first().setInputFiles({ name: 'older.docx', mimeType: '', buffer: older })
  await dialog.getByRole('button', { name: 'Compare', exact: true }).click()

  const close = page.getByRole('button', { name: 'Close harbour (compared)' })
  await page.getByRole('img', { name: 'Unsaved changes' }).waitFor()
  await close.click()
  const question = page.getByRole('dialog', { name: 'Save changes?' })
  // The bytes aren't looked at; what counts is that saving from the question hands over a file.
  // After that the tab closes without asking again.
  await delivered(page, () => question.getByRole('button', { name: 'Save' }).click())
  await close.waitFor({ state: 'detached' })
})
