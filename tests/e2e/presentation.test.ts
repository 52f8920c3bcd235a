import type { Page } from 'playwright'
import { expect } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { paragraphText, type PptxElement } from '@/presentation/model'
import { test } from './open-page'

const textOf = (element: PptxElement) =>
  element.type === 'text' ? element.paragraphs.map(paragraphText).join('|') : ''

async function openDeck(page: Page): Promise<void> {
  const deck = Deck.create()
  const [title, subtitle] = deck.model.slides[0]!.elements
  deck.run(
    { type: 'rewriteSlideText', slideId: '256', elementId: title!.id, text: 'Harbour' },
    { type: 'rewriteSlideText', slideId: '256', elementId: subtitle!.id, text: 'The quay was busy.' },
  )
  const buffer = Buffer.from(deck.kernel.save())
  const mimeType = 'application/vnd.openxmlformats-officedocument.presentationml.presentation'
  await page.locator('input[type=file]').first().setInputFiles({ name: 'harbour.pptx', mimeType, buffer })
  await onSlide(page, 'The quay').waitFor()
}

const onSlide = (page: Page, part: string) => page.locator('.qrn-kit-pptx-stage').getByText(part).last()
const slides = (page: Page) =>
  page.getByRole('navigation', { name: 'Slides' }).getByRole('button', { name: /^Slide \d/ })

async function saved(page: Page): Promise<Deck> {
  const download = page.waitForEvent('download')
  await page.keyboard.press('Control+s')
  const chunks: Buffer[] = []
  for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
  return Deck.open(new Uint8Array(Buffer.concat(chunks)))
}

test('a presentation is typed in, arranged, undone, saved and opened again', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await openDeck(page)

  await onSlide(page, 'The quay').click()
  await page.keyboard.press('End')
  await page.keyboard.type(' Twelve ships came.')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Nobody left')
  await page.keyboard.press('Shift+Home')
  await page.keyboard.press('Control+b')
  await page.getByRole('button', { name: 'Bold', pressed: true }).waitFor()
  await page.keyboard.press('Escape')

  // The box goes to the right, back, and down.
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Control+z')
  await page.keyboard.press('ArrowDown')

  await page.getByRole('button', { name: 'New slide' }).first().click()
  expect(await slides(page).count()).toBe(3)
  await page.locator('.qrn-kit-pptx-stage [data-prompt="Click to add title"]').click()
  await page.keyboard.type('Ships')

  const before = Deck.create().model.slides[0]!.elements[1]!
  const { slides: written } = (await saved(page)).model
  expect(written.map(({ elements }) => elements.map(textOf).filter(Boolean))).toEqual([
    ['Harbour', 'The quay was busy. Twelve ships came.|Nobody left'],
    ['Ships'],
    [],
  ])
  const [, subtitle] = written[0]!.elements
  expect([subtitle!.x - before.x, subtitle!.y - before.y].map(Math.round)).toEqual([0, 1])
  const runs = subtitle!.type === 'text' ? subtitle!.paragraphs[1]!.runs : []
  expect(runs).toMatchObject([{ text: 'Nobody left', bold: true }])
})
