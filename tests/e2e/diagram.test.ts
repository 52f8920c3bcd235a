/*
 * Builds a small drawing with the kernel outside the browser, lets mouse and keyboard work on it
 * in the page, and reads the downloaded file back with the same kernel. The checks on texts,
 * places and formats therefore concern what was saved and not what is on the screen. Shapes,
 * connector and pointer positions share one system of coordinates, a page of 800 by 600, which
 * `placesOn` turns into pixels of the screen. The file saved in the first half is opened again for
 * the second.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import type { VsdxConnector, VsdxPage, VsdxShape } from '@/diagram/model'
import { VsdxKernelEditorSession } from '@/diagram/session'
import { createKernel } from '@/kernels/vsdx'
import { test } from './open-page'

/**
 * Shapes stand in a row 300 apart: number 1 at x = 100, number 2 at x = 400. The connector refers
 * to them by `sourceShapeId`, not by `id`.
 */
const step = (number: number, text: string): VsdxShape => ({
  id: `shape-${number}`,
  sourceShapeId: number,
  kind: 'shape',
  shapeType: 'rect',
  x: 100 + 300 * (number - 1),
  y: 200,
  width: 120,
  height: 60,
  zIndex: number,
  text,
})
/**
 * Runs from the right edge of the first shape, 100 + 120 = 220, to the left edge of the second at
 * 400, at half their height, 200 + 30 = 230.
 */
const line: VsdxConnector = {
  id: 'shape-3',
  sourceShapeId: 3,
  kind: 'connector',
  connectorType: 'elbow',
  path: '',
  x: 220,
  y: 230,
  width: 180,
  height: 0,
  fromShapeId: 1,
  toShapeId: 2,
  zIndex: 3,
}

/**
 * With `pages` the session is given its content, as `drawing` does for a blank file. Left out, the
 * pages are those of the bytes, which is how saved files are read.
 */
function openBytes(bytes: Uint8Array, pages?: readonly VsdxPage[]) {
  return VsdxKernelEditorSession.open(OfficeKernelInstance.from(createKernel), bytes, pages).session
}

function drawing(): Buffer {
  const { bytes } = OfficeKernelInstance.from(createKernel).request<{ bytes: number[] }>({ op: 'createBlank' })
  const elements = [step(1, 'Order'), step(2, 'Deliver'), line]
  return Buffer.from(
    openBytes(Uint8Array.from(bytes), [{ id: 0, name: 'Plan', width: 800, height: 600, elements }]).saveBytes(),
  )
}

async function openDrawing(page: Page, name: string, buffer: Buffer): Promise<void> {
  const mimeType = 'application/vnd.ms-visio.drawing'
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: `${name}.vsdx`, mimeType, buffer })
  // A page of the drawing may have the same name.
  await page.locator('.qrn-kit-ui-workspace-tabs__select[aria-selected="true"]', { hasText: name }).waitFor()
  // The tab can be there before the drawing is painted. Waiting for the canvas keeps the mouse
  // from acting too early.
  await page.locator('.qrn-kit-vsdx-canvas-layer[data-rendered="true"]:visible').waitFor()
}

/** Places of the page on the screen, in its own pixels. */
async function placesOn(page: Page) {
  // Measured once, when called. The places stay right only while the page keeps its position and
  // its zoom.
  const box = (await page.locator('.qrn-kit-vsdx-viewer__page:visible').boundingBox())!
  // 800 and 600 are the size given in `drawing` and must change together with it. On a box 400
  // pixels wide that begins at 50, x = 460 lies at 50 + 230 = 280.
  return (x: number, y: number) => [box.x + (x * box.width) / 800, box.y + (y * box.height) / 600] as const
}

async function saved(page: Page): Promise<Buffer> {
  // The wait starts before the keys are pressed, since a download that began earlier would be
  // missed.
  const download = page.waitForEvent('download')
  await page.keyboard.press('Control+s')
  const chunks: Buffer[] = []
  for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
  return Buffer.concat(chunks)
}

test('a drawing is arranged, typed in, undone, saved and opened again', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await openDrawing(page, 'plan', drawing())
  const place = await placesOn(page)

  // Down by 200, where its connector follows.
  await page.mouse.move(...place(460, 215))
  await page.mouse.down()
  await page.mouse.move(...place(460, 300), { steps: 4 })
  // Alt goes down in the middle of the drag and comes up after the mouse button, so it is held at
  // the moment of the drop.
  await page.keyboard.down('Alt')
  await page.mouse.move(...place(460, 415), { steps: 4 })
  await page.mouse.up()
  await page.keyboard.up('Alt')

  await page.mouse.dblclick(...place(160, 230))
  await page.keyboard.type('Tk')
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Take the order')
  // Escape ends the typing but leaves the shape selected. Delete then removes the shape itself,
  // and undo has to bring it back with its new text.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Delete')
  await page.keyboard.press('Control+z')

  const file = await saved(page)
  const { elements } = openBytes(new Uint8Array(file)).peekPages()[0]!
  const [first, second, connector] = elements as [VsdxShape, VsdxShape, VsdxConnector]
  expect([first.text, second.text]).toEqual(['Take the order', 'Deliver'])
  // Dividing by ten before rounding forgives a few pixels: a shape dropped at 397 still counts as
  // 40.
  expect([first.y, second.y].map((y) => Math.round(y / 10))).toEqual([20, 40])
  expect(connector).toMatchObject({ fromShapeId: 1, toShapeId: 2 })
  // The connector lay flat at 230, so it reaches this far down only if its end went along with the
  // moved shape.
  expect(connector.y + connector.height).toBeGreaterThan(390)

  await openDrawing(page, 'next plan', file)
  await page.locator('[placeholder="Find in drawing"]:visible').fill('take the')
  await page.keyboard.press('Enter')
  await page.getByText('Take the order selected').locator('visible=true').waitFor()

  // A shape is added, and another one is looked for, while somebody types.
  await page.keyboard.press('Escape')
  await page.keyboard.type('Pack')
  // The shape is inserted while Pack is still being typed, so that text must be kept, and the
  // typing that follows must go to the new shape.
  await page.getByRole('button', { name: 'Insert Process' }).locator('visible=true').click()
  await page.keyboard.type('Weigh')
  await page.keyboard.press('Control+f')
  await page.keyboard.type('Deliver')
  await page.keyboard.press('Enter')
  await page.getByText('Deliver selected').waitFor({ state: 'attached' })
  await page.keyboard.press('Escape')
  // A letter that was hit by mistake takes the place of the text.
  await page.keyboard.press('x')
  // Takes back the x, so that Deliver is found in the saved file again.
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+b')
  // Picks up the bold of Deliver. The click below hands it to the first shape, which reaches from
  // 200 to 260, close to its lower edge.
  await page.getByRole('button', { name: 'Format painter' }).locator('visible=true').click()
  // Where a new line could begin.
  await page.mouse.move(...place(160, 250))
  await page.mouse.click(...place(160, 257))
  const shapes = openBytes(new Uint8Array(await saved(page))).peekPages()[0]!.elements as VsdxShape[]
  expect(shapes.flatMap(({ text }) => text ?? [])).toEqual(['Pack', 'Deliver', 'Weigh'])
  // The connector is third and has no text, so it is missing from the list above but counts here.
  // The added shape comes last and was never made bold.
  expect(shapes.map(({ textFormat }) => textFormat?.bold)).toEqual([true, true, undefined, undefined])
})
