/*
 * Tests the presentation editor with mouse and keyboard in a real browser. Decks are built with
 * the kernel outside the page and opened through the file input. What was edited is mostly checked
 * by saving, catching the download and reading it with the same kernel, so those expectations are
 * about the file and not about what the page shows.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { paragraphText, type PptxElement } from '@/presentation/model'
import { test } from './open-page'

const textOf = (element: PptxElement) =>
  element.type === 'text' ? element.paragraphs.map(paragraphText).join('|') : ''

/**
 * Fills title and subtitle of the first slide and returns once the subtitle is on the stage, so
 * that callers can click it right away.
 */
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

/**
 * Starts listening before the shortcut is pressed, since the download could otherwise be missed,
 * then parses the received bytes as a new deck.
 */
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
  await page.keyboard.type(' Twelve ships')
  // Undo followed by redo must bring back both the words and the caret behind them, because "
  // came." is typed straight on.
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Control+y')
  await page.keyboard.type(' came.')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Nobody left')
  await page.keyboard.press('Shift+Home')
  await page.keyboard.press('Control+b')
  await page.getByRole('button', { name: 'Bold', pressed: true }).waitFor()
  // Leaves the text but keeps its box selected, so that the arrows move the box and not the caret.
  await page.keyboard.press('Escape')

  // The box goes to the right, back, and down.
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Control+z')
  await page.keyboard.press('ArrowDown')

  await page.getByRole('button', { name: 'New slide' }).first().click()
  // The deck starts with two slides. The new one goes behind the first, which is why "Ships" is
  // expected second and the slide without text third.
  await expect.poll(() => slides(page).count()).toBe(3)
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
  // Compared with an untouched deck: the step to the right was undone and the step down stayed,
  // hence 0 and 1.
  expect([subtitle!.x - before.x, subtitle!.y - before.y].map(Math.round)).toEqual([0, 1])
  const runs = subtitle!.type === 'text' ? subtitle!.paragraphs[1]!.runs : []
  expect(runs).toMatchObject([{ text: 'Nobody left', bold: true }])
})

test('the keyboard stays with what the mouse last touched', async ({ openPage }) => {
  const page = await openPage({ locale: 'en', viewport: { width: 1600, height: 900 } })
  await openDeck(page)
  const { mouse, keyboard } = page
  const middleOf = async (selector: string) => {
    const { x, y, width, height } = (await page.locator(selector).first().boundingBox())!
    return [x + width / 2, y + height / 2] as const
  }
  const drag = async ([x, y]: readonly [number, number], dx: number, dy: number) => {
    await mouse.move(x, y)
    await mouse.down()
    // The steps send moves in between, so the page sees a drag and not one jump.
    await mouse.move(x + dx, y + dy, { steps: 4 })
    await mouse.up()
  }

  // A text that is typed in keeps its caret while its frame is dragged.
  await onSlide(page, 'The quay').click()
  await keyboard.press('End')
  await drag(await middleOf('[data-editor-resize-handle="s"]'), 0, 40)
  await keyboard.type(' Twelve ships came.')
  await onSlide(page, 'Twelve ships').waitFor()
  await keyboard.press('Escape')

  // The menu of another slide stays open, and is about that slide.
  await page.getByRole('button', { name: 'New slide' }).first().click()
  await slides(page).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Duplicate slide' }).click()
  await expect.poll(() => slides(page).count()).toBe(4)
  await slides(page).first().dragTo(slides(page).nth(2))
  // The first undo takes back the move of the slide, the second the duplicate, which brings 4
  // slides back to 3.
  await keyboard.press('Control+z')
  await keyboard.press('Control+z')
  await expect.poll(() => slides(page).count()).toBe(3)

  // All slides can't go at once.
  await slides(page).first().click()
  await keyboard.press('Control+a')
  await keyboard.press('Delete')
  expect(await slides(page).count()).toBe(3)
  // The oval is later read from the first slide, so that one has to be current before it is drawn.
  await keyboard.press('Home')

  // One click selects a shape, which the arrows move then.
  await page.getByRole('button', { name: 'Shapes' }).click()
  await page.getByRole('button', { name: 'Oval', exact: true }).first().click()
  const [x, y] = await middleOf('.qrn-kit-pptx-stage__sheet')
  await drag([x, y], 120, 80)
  // The oval reaches 120 × 80 from the middle of the sheet. This click falls outside it and drops
  // the selection; the next, at 60 and 40, hits its centre.
  await mouse.click(x + 300, y + 100)
  await mouse.click(x + 60, y + 40)
  const before = await saved(page)
  await keyboard.press('Shift+ArrowRight')
  const after = await saved(page)
  // The shape added last is the last element of the slide.
  const shapeOf = (deck: Deck) => deck.model.slides[0]!.elements.at(-1)!
  expect(shapeOf(after).x - shapeOf(before).x).toBeCloseTo(10)
})

test('what is typed while a new presentation still opens is its title', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await page.route(/pptx-kernel/, async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 800))
    await route.continue()
  })
  await page.getByRole('button', { name: /Presentation/ }).click()
  // 16 letters at 30 ms take about half a second, less than the 800 ms by which the kernel is held
  // back, so the typing ends before the deck can open.
  await page.keyboard.type('Closing the year', { delay: 30 })
  await onSlide(page, 'Closing the year').waitFor()
})
