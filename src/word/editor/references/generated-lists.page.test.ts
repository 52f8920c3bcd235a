/*
 * Checks in a real browser that tables of contents get right page numbers, on the screen and in
 * the saved file. Each test opens a small document, works in it with mouse and keyboard, and saves
 * it through a callback that receives the file. Two of them read the first number behind PAGEREF
 * out of the saved XML.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body } from '@/kernels/docx/document.fixture'
import { OpenXmlPackage } from '@/ooxml'
import { blockPlainText, collectGeneratedLists } from '@/word/model'
import { openEditor } from '../editor.fixture'

/**
 * The outline level alone makes this a heading for the contents; it has no style.
 */
const HEADING = '<w:p><w:pPr><w:outlineLvl w:val="0"/></w:pPr><w:r><w:t>Chapter</w:t></w:r></w:p>'

test('contents stand above the heading at whose start they are asked for, and are saved with the pages of the screen', async () => {
  const editor = await openEditor(body(HEADING, 'Text'))
  const texts = () => editor.getDocument().blocks.map(blockPlainText)
  await page.getByText('Chapter').first().click()
  await userEvent.keyboard('{Home}')
  await page.getByRole('tab', { name: 'References' }).click()
  await page.getByRole('button', { name: 'Contents' }).first().click()
  await page.getByRole('menuitem', { name: 'Contents', exact: true }).click()
  // The list must end right above the heading, with no empty line left between them.
  await vi.waitFor(() => expect(texts().slice(-2)).toEqual(['Chapter', 'Text']))
  // Entries carry a tab and a number, so the exact text "Chapter" finds the heading, and the block
  // before it is the last entry.
  const entry = () => texts()[texts().indexOf('Chapter') - 1]
  await vi.waitFor(() => expect(entry()).toBe('Chapter\t1'))
  expect(collectGeneratedLists(editor.getDocument())).toHaveLength(1)
  // The caret is back at the heading, so the page break moves it to page 2.
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  // Notes whether the saved file still matched the document at the moment it was delivered.
  const isWhole = vi.fn<(isCurrent?: boolean) => void>()
  await editor.saveFile({ deliver: (_: Blob, isCurrent?: () => boolean) => isWhole(isCurrent?.()) })
  expect(isWhole).toHaveBeenCalledWith(true)
  expect(texts()).toContain('Chapter\t2')
})

test('contents that are saved at once have their page numbers', async () => {
  // So many lines that saving begins before the pages are known.
  const lines = Array.from({ length: 3000 }, (_, line) => `Line ${line} of a long text, which takes a while to lay out`)
  const editor = await openEditor(body('Text', ...lines, HEADING))
  await page.getByText('Text').first().click()
  await page.getByRole('tab', { name: 'References' }).click()
  await page.getByRole('button', { name: 'Contents' }).first().click()
  const item = page.getByRole('menuitem', { name: 'Contents', exact: true })
  await expect.element(item).toBeVisible()
  ;(item.element() as HTMLElement).click()
  const saved: Blob[] = []
  await editor.saveFile({ deliver: (file: Blob) => void saved.push(file) })
  const text = new OpenXmlPackage(new Uint8Array(await saved[0]!.arrayBuffer())).load('word/document.xml')!
  // The heading stands behind all lines, so its page has at least two digits. A missing number
  // gives NaN, which fails too.
  expect(Number(/PAGEREF.*?<w:t>(\d+)</.exec(text)?.[1])).toBeGreaterThan(9)
})

test('contents of a document that was opened are saved with the pages of the screen once the text has moved', async () => {
  // The stored 7 is deliberately not the page on screen, which is 1, so the test can tell a kept
  // number from a written one.
  const entry =
    '<w:p><w:pPr><w:pStyle w:val="TOC1"/></w:pPr><w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:instrText> TOC \\o "1-3" \\h </w:instrText></w:r>' +
    '<w:r><w:fldChar w:fldCharType="separate"/></w:r><w:hyperlink w:anchor="_Toc1"><w:r><w:t>Chapter</w:t><w:tab/></w:r><w:r><w:fldChar w:fldCharType="begin"/></w:r>' +
    '<w:r><w:instrText> PAGEREF _Toc1 \\h </w:instrText></w:r><w:r><w:fldChar w:fldCharType="separate"/></w:r><w:r><w:t>7</w:t></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r></w:hyperlink>' +
    '<w:r><w:fldChar w:fldCharType="end"/></w:r></w:p>'
  // Puts the bookmark around the heading that the entry's PAGEREF names.
  const chapter = HEADING.replace('<w:r>', '<w:bookmarkStart w:id="1" w:name="_Toc1"/><w:r>').replace(
    '</w:r></w:p>',
    '</w:r><w:bookmarkEnd w:id="1"/></w:p>',
  )
  const editor = await openEditor(body(entry, 'Text', chapter))
  const numbers = async () => {
    const saved: Blob[] = []
    await editor.saveFile({ deliver: (file: Blob) => void saved.push(file) })
    const text = new OpenXmlPackage(new Uint8Array(await saved[0]!.arrayBuffer())).load('word/document.xml')!
    return /PAGEREF.*?<w:t>(\d+)</.exec(text)?.[1]
  }
  await page.getByText('Text').first().click()
  await userEvent.keyboard('{End}s')
  // One more letter leaves the heading on page 1, so the number from the file stays.
  expect(await numbers()).toBe('7')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  // The break moves the heading from page 1 to 2, and now the number is written.
  expect(await numbers()).toBe('2')
})
