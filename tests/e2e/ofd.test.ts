/*
 * Builds a three-page OFD document in memory and opens it in the built page, once on a desktop and
 * once on a phone. Small templates write the XML, which is zipped when the module loads, and both
 * tests hand the same bytes to the file input. The first test moves on by link, bookmark and
 * search before it exports, so the page on which one step ends is where the next one begins.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect } from 'vitest'
import { createZipEntry, writeZip } from '@/ooxml'
import { phone, test } from './open-page'

const root = (name: string, content: string) =>
  `<ofd:${name} xmlns:ofd="http://www.ofdspec.org/2016">${content}</ofd:${name}>`
const goTo = (page: number) =>
  `<ofd:Actions><ofd:Action Event="CLICK"><ofd:Goto><ofd:Dest Type="XYZ" PageID="${page}" Left="0" Top="0" Zoom="0"/></ofd:Goto></ofd:Action></ofd:Actions>`
const page = (text: string, actions = '') =>
  root(
    'Page',
    `<ofd:Content><ofd:Layer ID="9"><ofd:TextObject Boundary="20 20 100 8" Font="3" Size="6">${actions}
      <ofd:TextCode X="0" Y="6">${text}</ofd:TextCode></ofd:TextObject></ofd:Layer></ofd:Content>`,
  )
/**
 * Locations in the XML are relative to the file that names them: D/Document.xml asks for 1.xml,
 * which is stored as D/1.xml.
 */
const files = {
  'OFD.xml': root('OFD', '<ofd:DocBody><ofd:DocRoot>D/Document.xml</ofd:DocRoot></ofd:DocBody>'),
  'D/Document.xml': root(
    'Document',
    `<ofd:CommonData><ofd:PageArea><ofd:PhysicalBox>0 0 210 297</ofd:PhysicalBox></ofd:PageArea></ofd:CommonData>
      <ofd:Pages><ofd:Page ID="1" BaseLoc="1.xml"/><ofd:Page ID="2" BaseLoc="2.xml"/><ofd:Page ID="3" BaseLoc="3.xml"/></ofd:Pages>
      <ofd:Outlines><ofd:OutlineElem Title="The stamp">${goTo(3)}</ofd:OutlineElem></ofd:Outlines>`,
  ),
  'D/1.xml': page('Invoice of the bakery', goTo(2)),
  'D/2.xml': page('Twelve loaves').replace(
    '</ofd:Layer>',
    `<ofd:TextObject Boundary="80 20 60 8" Font="3" Size="6"><ofd:TextCode X="0" Y="6">of rye</ofd:TextCode></ofd:TextObject></ofd:Layer>`,
  ),
  'D/3.xml': page('Stamped and paid'),
}
const entries = Object.entries(files).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text)))
const file = { name: 'bakery.ofd', mimeType: 'application/ofd', buffer: Buffer.from(writeZip(entries)) }

test('an OFD document is read, searched and exported', async ({ openPage }) => {
  const tab = await openPage({ locale: 'en' })
  await tab.locator('input[type=file]').first().setInputFiles(file)
  await tab.getByText('Page 1 of 3').waitFor()
  await tab.getByRole('button', { name: 'Document action Goto' }).click()
  await tab.getByText('Page 2 of 3').waitFor()
  // What was drawn in two pieces is one line.
  const copied = await tab.getByText('Twelve loaves').evaluate((piece) => {
    // The parent is selected rather than the piece, so that its neighbour "of rye" lies in the
    // selection, too.
    getSelection()!.selectAllChildren(piece.parentElement!)
    const clipboardData = new DataTransfer()
    // A copy event made by a script fills no clipboard by itself: what is read back is what a
    // listener of the page wrote.
    piece.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, cancelable: true, clipboardData }))
    return clipboardData.getData('text/plain')
  })
  expect(copied).toBe('Twelve loaves of rye')
  await tab.getByRole('tab', { name: 'Bookmarks' }).click()
  await tab.getByText('The stamp').click()
  await tab.getByText('Page 3 of 3').waitFor()

  // The bookmark has led to page 3 and these words stand on page 1 alone, so only the match can
  // bring that page up.
  await tab.getByPlaceholder('Find text').fill('of the bakery')
  await tab.keyboard.press('Enter')
  await tab.getByText('Page 1 of 3').waitFor()
  await tab.locator('.vornix-ofd-page__mark[data-current]').waitFor()

  await tab.getByRole('tab', { name: 'File', exact: true }).click()
  const exported = async (format: string) => {
    // The wait begins before the click, because a download that had already started would be
    // missed.
    const download = tab.waitForEvent('download')
    await tab.getByRole('button', { name: 'Export' }).click()
    await tab.getByText(format, { exact: true }).click()
    const chunks: Buffer[] = []
    for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
    return Buffer.concat(chunks)
  }
  expect((await exported('TXT')).toString()).toBe(
    'Invoice of the bakery\n\f\nTwelve loaves of rye\n\f\nStamped and paid',
  )
  const pdf = await PDFDocument.load(await exported('PDF'))
  // 297 mm are 297 / 25.4 × 72 = 841.9 points, which round to 842.
  expect(pdf.getPages().map((sheet) => Math.round(sheet.getHeight()))).toEqual([842, 842, 842])
})

test('its bookmarks are at hand on a phone', async ({ openPage }) => {
  const tab = await openPage({ ...phone, locale: 'en' })
  await tab.locator('input[type=file]').first().setInputFiles(file)
  // Playwright taps only in a context with touch, which the phone's options switch on.
  await tab.getByRole('button', { name: 'Bookmarks' }).tap()
  await tab.getByText('The stamp', { exact: true }).tap()
  await tab.getByText('Page 3 of 3').waitFor()
})
