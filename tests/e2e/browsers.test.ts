/*
 * Writes in documents of five kinds in Firefox and in WebKit, saves them and reads the saved bytes
 * back in this process. Each entry of kinds brings a file, the steps that change it, a reader and
 * the expected result. The loop at the end takes all entries through one page per browser, one
 * after the other. A browser that is not found is skipped with a warning.
 */
import { expect, inject, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import type { VsdxPage, VsdxShape } from '@/diagram/model'
import { VsdxKernelEditorSession } from '@/diagram/session'
import { body } from '@/kernels/docx/document.fixture'
import { createPackage } from '@/kernels/docx/package/new-package'
import { WordKernel } from '@/kernels/docx/word-kernel'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { createKernel } from '@/kernels/vsdx'
import { paragraphText as slideText } from '@/presentation/model'
import { XlsxKernelSession } from '@/spreadsheet/session'
import { newKernel, sessionOf } from '@/spreadsheet/session/session.fixture'
import { paragraphsOf, paragraphText } from '@/word/model'
import type { DrivenPage } from './driven-page'
import { FirefoxPage, findFirefox } from './firefox'
import { findWebKit, WebKitPage } from './webkit'

interface Kind {
  readonly name: string
  readonly make: () => Uint8Array | string | Promise<Uint8Array>
  /**
   * Has to leave the change finished, because saving by keyboard follows directly.
   */
  readonly write: (page: DrivenPage) => Promise<unknown>
  /** What the saved file says where something was written. */
  readonly read: (bytes: Buffer) => unknown
  readonly written: string
}

/**
 * Serves both directions: with pages it makes the file to open, without them it reads the saved
 * one.
 */
const openDrawing = (bytes: Uint8Array, pages?: readonly VsdxPage[]) =>
  VsdxKernelEditorSession.open(OfficeKernelInstance.from(createKernel), bytes, pages).session
const box = { x: 300, y: 250, width: 200, height: 100, zIndex: 1, text: 'Order' }

const kinds: readonly Kind[] = [
  {
    name: 'harbour.docx',
    make: () => createPackage({ body: body('The quay was busy.') }),
    async write(page) {
      await page.click('.qrn-kit-docx-word-inline', 'The quay')
      // End puts the caret behind the sentence, wherever in the words the click landed.
      await page.press('End')
      await page.type(' Rain.')
    },
    read(bytes) {
      const kernel = new WordKernel()
      kernel.open(bytes)
      return paragraphsOf(kernel.document).map(paragraphText).join('|')
    },
    written: 'The quay was busy. Rain.',
  },
  {
    name: 'prices.xlsx',
    make: async () => new Uint8Array(await sessionOf({ A1: 'Tea', B1: 3 }).exportXlsx()),
    async write(page) {
      await page.click('[data-address="B1"]', '3')
      await page.press('ArrowDown')
      // The click chose B1 and the arrow went down to B2, so the formula refers to the cell above
      // and is later read from B2.
      await page.type('=B1*2')
      await page.press('Enter')
    },
    read(bytes) {
      const { workbook } = XlsxKernelSession.open(newKernel(), new Uint8Array(bytes)).getSnapshot()
      return workbook.worksheets[0]!.cells['B2']?.formula
    },
    written: '=B1*2',
  },
  {
    name: 'harbour.pptx',
    make: () => Deck.create().kernel.save(),
    async write(page) {
      // The placeholder is still empty, so it is found by its attribute and not by any text.
      await page.click('.qrn-kit-pptx-stage [data-prompt]', '')
      await page.type('Harbour')
      await page.press('Escape')
    },
    // Joins the text of all text elements on the first slide: placeholders left empty add nothing,
    // while stray text elsewhere would fail the comparison.
    read: (bytes) =>
      Deck.open(new Uint8Array(bytes))
        .model.slides[0]!.elements.flatMap((one) => (one.type === 'text' ? one.paragraphs.map(slideText) : []))
        .join(''),
    written: 'Harbour',
  },
  {
    name: 'plan.vsdx',
    make() {
      // The bytes come back as a plain list of numbers and have to be turned into a Uint8Array
      // before opening.
      const { bytes } = OfficeKernelInstance.from(createKernel).request<{ bytes: number[] }>({ op: 'createBlank' })
      const elements = [{ id: 'shape-1', sourceShapeId: 1, kind: 'shape', shapeType: 'rect', ...box }] as const
      return openDrawing(Uint8Array.from(bytes), [
        { id: 0, name: 'Plan', width: 800, height: 600, elements },
      ]).saveBytes()
    },
    async write(page) {
      await page.click('.qrn-kit-vsdx-viewer__page', '', 2)
      // Selects the old text, Order, so that typing replaces it and the file says Pay alone.
      await page.press('Control+a')
      await page.type('Pay')
      await page.press('Escape')
    },
    read: (bytes) => (openDrawing(new Uint8Array(bytes)).peekPages()[0]!.elements[0] as VsdxShape).text,
    written: 'Pay',
  },
  {
    name: 'notes.md',
    make: () => '# Notes\n',
    async write(page) {
      await page.click('.cm-line', 'Notes')
      await page.press('End')
      await page.type(' today')
    },
    read: String,
    written: '# Notes today\n',
  },
]

/**
 * Looked up once, when the tests are collected. The result decides about skipping, so the
 * assertions in open hold whenever a test really runs.
 */
const [firefox, webkit] = [findFirefox(), findWebKit()]
const browsers = [
  { name: 'Firefox', isThere: firefox, open: (url: string) => FirefoxPage.open(firefox!, url) },
  { name: 'WebKit', isThere: webkit, open: (url: string) => WebKitPage.open(webkit!, url) },
]

for (const { name: browser, isThere, open } of browsers) {
  if (!isThere) console.warn(`No ${browser} here: what is different in that browser is not tested.`)

  test.skipIf(!isThere)(`documents of all kinds are written and saved in ${browser}`, async () => {
    const page = await open(inject('pageUrl'))
    try {
      for (const { name, make, write, read, written } of kinds) {
        await page.openFile(name, await make())
        await write(page)
        await page.press('Control+s')
        // The name is the message of a failed comparison; without it one could not tell which of
        // the kinds went wrong.
        expect(await read(await page.delivered()), name).toBe(written)
      }
      // Asked once at the end, so it covers the work on all documents in this page.
      expect(await page.faults()).toEqual([])
    } finally {
      // Runs after a failed comparison too, so the browser does not stay behind.
      await page.close()
    }
  })
}
